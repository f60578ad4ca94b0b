#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

// The interface between the driver and the GTK module that draws the setup windows. The driver implements the
// behavior of each window in an IWindowHandler and depends only on this header. The module implements
// IDesktop and IWindow. It is installed next to the driver's library, which loads it on first use and never
// unloads it.
//
// Strings are UTF-8. All calls happen on the thread that opened the desktop; only the work passed to
// IDesktop::Await runs on another thread.
namespace Kovra::SetupWindow {

enum class Kind {
  Title,  // the title of the window
  Icon,   // the icon of the window, shown only after SetVisible
  Label,  // a caption for the control that follows
  Group,  // a captioned frame around the controls up to GroupEnd
  GroupEnd,
  Text,         // a single-line text field
  Lines,        // a multi-line text field; the Tab key moves the focus
  Number,       // a text field that accepts only digits
  Password,     // a text field that hides its content
  Choice,       // a drop-down list with at most one selected entry
  Suggestions,  // a text field with a drop-down list that the handler fills in OpenList
  Check,
  Radio,  // all radio buttons of a window form one group
  Button,
  OkButton,      // also activated by the Enter key
  CancelButton,  // also activated by the Escape key and by closing the window
  Report,        // read-only text that can be copied
};

struct Control {
  int id;  // also the name of the widget, for tests; 0 if the driver never refers to the control
  Kind kind;
  const char* caption = "";  // the initial caption
  int maxLength = 0;         // the maximum number of characters that the user can type; 0 for no limit
  int lineCount = 3;         // the height of a Lines field
};

// The tables below list the controls of each window in tab order. The module decides the layout, and the
// driver decides which controls are enabled and visible.

enum MainControl {
  kIcon = 183,
  kTitle = 3,  // in every window
  kOk = 1,     // in every window except SSL Options, which has kSslOk
  kCancel = 2,
  kName = 1031,
  kNameLabel = 1037,
  kDescription = 1032,
  kDescriptionLabel = 1038,
  kConnectionGroup = 1039,
  kZooKeeper = 1019,
  kQuorum = 1026,
  kQuorumLabel = 1027,
  kClusterId = 1052,
  kClusterIdLabel = 1053,
  kDirect = 1021,
  kHost = 1022,
  kPort = 1025,
  kAuthenticationGroup = 1040,
  kAuthenticationType = 1054,
  kUser = 1055,
  kPassword = 1056,
  kKrbServiceHost = 1057,
  kKrbServiceName = 1058,
  kDelegationUser = 1059,
  kUseOnlySspi = 1061,
  kSpnRequired = 1062,
  kSslOptions = 1063,
  kCatalog = 1023,
  kCatalogLabel = 1034,
  kSchema = 1024,
  kSchemaLabel = 1035,
  kAdvancedProperties = 1030,
  kAdvancedPropertiesLabel = 1036,
  kDisableAsync = 1060,
  kLoggingOptions = 1029,
  kExplorer = 1033,
  kVersion = 1020,
  kTest = 1028,
};

// The main window: the data source's name, the server's address and the authentication.
inline constexpr Control kMainControls[] = {
    {kTitle, Kind::Title},
    {kIcon, Kind::Icon},
    {kNameLabel, Kind::Label, "Data Source Name:"},
    {kName, Kind::Text, "", 32},
    {kDescriptionLabel, Kind::Label, "Description:"},
    {kDescription, Kind::Lines, "", 260},
    {kConnectionGroup, Kind::Group, "Connection Type"},
    {kZooKeeper, Kind::Radio, "Zookeeper Quorum"},
    {kQuorumLabel, Kind::Label, "Quorum:"},
    {kQuorum, Kind::Lines},
    {kClusterIdLabel, Kind::Label, "Cluster ID:"},
    {kClusterId, Kind::Text},
    {kDirect, Kind::Radio, "Direct to Drillbit"},
    {kHost, Kind::Text},
    {0, Kind::Label, ":"},  // between the host and its port
    {kPort, Kind::Number},
    {0, Kind::GroupEnd},
    {kAuthenticationGroup, Kind::Group, "Authentication"},
    {0, Kind::Label, "Authentication Type:"},
    {kAuthenticationType, Kind::Choice},
    {0, Kind::Label, "User:"},
    {kUser, Kind::Text},
    {0, Kind::Label, "Password:"},
    {kPassword, Kind::Password},
    {0, Kind::Label, "Host FQDN:"},
    {kKrbServiceHost, Kind::Text},
    {0, Kind::Label, "Service Name:"},
    {kKrbServiceName, Kind::Text},
    {0, Kind::Label, "Delegation UID:"},
    {kDelegationUser, Kind::Text},
    {kUseOnlySspi, Kind::Check, "Use only SSPI"},
    {kSpnRequired, Kind::Check, "Kerberos SPN Configuration Required"},
    {kSslOptions, Kind::Button, "SSL Options"},
    {0, Kind::GroupEnd},
    {kCatalogLabel, Kind::Label, "Catalog:"},
    {kCatalog, Kind::Suggestions},
    {kSchemaLabel, Kind::Label, "Default Schema:"},
    {kSchema, Kind::Suggestions},
    {kAdvancedPropertiesLabel, Kind::Label, "Advanced Properties:"},
    {.id = kAdvancedProperties, .kind = Kind::Lines, .lineCount = 7},
    {kDisableAsync, Kind::Check, "Disable Async"},
    {kLoggingOptions, Kind::Button, "Logging Options..."},
    {kExplorer, Kind::Button, "Halvo Explorer..."},
    {kVersion, Kind::Label},  // the driver's version
    {kTest, Kind::Button, "Test..."},
    {kOk, Kind::OkButton, "OK"},
    {kCancel, Kind::CancelButton, "Cancel"},
};

enum SslControl {
  kEnableSsl = 1064,
  kDisableHostVerification = 1065,
  kDisableCertificateVerification = 1066,
  kUseSystemTrustStore = 1067,
  kExactTls = 1080,
  kExactTlsVersion = 1071,
  kMinimumTls = 1081,
  kMinimumTlsVersion = 1082,
  kTrustedCertificateLabel = 1069,
  kTrustedCertificate = 1068,
  kBrowse = 1075,
  kSslOk = 1073,
};

// The SSL Options window.
inline constexpr Control kSslControls[] = {
    {kTitle, Kind::Title, "SSL Options"},
    {kEnableSsl, Kind::Check, "Enable SSL"},
    {kDisableHostVerification, Kind::Check, "Disable Hostname Verification"},
    {kDisableCertificateVerification, Kind::Check, "Disable Certificate Verification"},
    {kUseSystemTrustStore, Kind::Check, "Use System Truststore"},
    {kExactTls, Kind::Radio, "Exact TLS Version:"},
    {kExactTlsVersion, Kind::Text},
    {kMinimumTls, Kind::Radio, "Minimum TLS Version:"},
    {kMinimumTlsVersion, Kind::Choice},
    {kTrustedCertificateLabel, Kind::Label, "Trusted Certificate:"},
    {kTrustedCertificate, Kind::Text},  // the path of a file
    {kBrowse, Kind::Button, "Browse..."},
    {kSslOk, Kind::OkButton, "OK"},
    {kCancel, Kind::CancelButton, "Cancel"},
};

enum LoggingControl {
  kLogLevelLabel = 1015,
  kLogLevel = 1014,
  kLogPathLabel = 1016,
  kLogPath = 1013,
  kLogNamespaceLabel = 1017,
  kLogNamespace = 1012,
};

// The Logging Options window.
inline constexpr Control kLoggingControls[] = {
    {kTitle, Kind::Title, "Logging Options"},
    {kLogLevelLabel, Kind::Label, "Log Level:"},
    {kLogLevel, Kind::Choice},
    {kLogPathLabel, Kind::Label, "Log Path:"},
    {kLogPath, Kind::Text},
    {kLogNamespaceLabel, Kind::Label, "Log Namespace:"},
    {kLogNamespace, Kind::Text},
    {kOk, Kind::OkButton, "OK"},
    {kCancel, Kind::CancelButton, "Cancel"},
};

enum TestResultControl { kTestResult = 1018 };

// The window that shows the result of a test connection. The Escape key also closes it.
inline constexpr Control kTestResultControls[] = {
    {kTitle, Kind::Title, "Test Results"},
    {kTestResult, Kind::Report},
    {kOk, Kind::OkButton, "OK"},
};

enum class WindowType { Main, Ssl, Logging, TestResult };

constexpr std::span<const Control> GetControls(WindowType type) {
  switch (type) {
    case WindowType::Main:
      return kMainControls;
    case WindowType::Ssl:
      return kSslControls;
    case WindowType::Logging:
      return kLoggingControls;
    case WindowType::TestResult:
      return kTestResultControls;
  }
  return {};
}

// An open window. IDesktop::Run owns it and passes it to the handler. For a control that the window doesn't
// have, getters return an empty string or false, and setters do nothing.
class IWindow {
 public:
  virtual ~IWindow() = default;

  // Returns the content of a text field, the selected entry of a Choice, or the caption of any other control.
  // The text is not trimmed.
  virtual std::string GetText(int control) const = 0;
  // Sets the text that GetText returns. For a Choice, it selects the entry with that text, or clears the
  // selection if there is none.
  virtual void SetText(int control, const std::string& text) = 0;
  virtual bool IsChecked(int control) const = 0;
  virtual void SetChecked(int control, bool isChecked) = 0;
  // Replaces the entries of a list. A Choice loses its selection; a Suggestions field keeps its text.
  virtual void SetList(int control, const std::vector<std::string>& entries) = 0;
  virtual void SetEnabled(int control, bool isEnabled) = 0;
  virtual void SetVisible(int control, bool isVisible) = 0;

  // Closes the window once the handler returns. IDesktop::Run then returns `isConfirmed`.
  virtual void Close(bool isConfirmed) = 0;
};

// The driver's event handler for a window. It is notified only of the user's actions, not of the changes that
// it makes through IWindow.
class IWindowHandler {
 public:
  virtual ~IWindowHandler() = default;

  // Is called before the window is shown.
  virtual void Initialize(IWindow& window) = 0;
  // Is called when a button is pressed, a Check is toggled or a Radio becomes selected.
  virtual void Click(IWindow& window, int control) = 0;
  // Is called when the content of a text field or the selection of a Choice changes.
  virtual void Change(IWindow& window, int control) = 0;
  // Is called before the list of a Suggestions field opens, which it does only if it then has entries, and
  // when the list of a Choice opens.
  virtual void OpenList(IWindow& window, int control) = 0;
};

// Shows windows on the user's display. The caller of OpenDesktop owns it. Windows are modal: each one blocks
// input to the previous one until it is closed.
class IDesktop {
 public:
  virtual ~IDesktop() = default;

  // Shows a window until its handler closes it, and returns the value passed to IWindow::Close. If the
  // handler throws, the window is closed and the exception is rethrown.
  virtual bool Run(WindowType type, IWindowHandler& handler) = 0;
  // Shows an error in a message box.
  virtual void ShowError(const std::string& title, const std::string& text) = 0;
  // Asks a question in a message box. Returns true only if the user answers Yes.
  virtual bool Ask(const std::string& title, const std::string& question) = 0;
  // Lets the user choose an existing file. Returns its path, or nullopt if the user cancels.
  virtual std::optional<std::string> PickFile() = 0;
  // Raises the windows of another process, if the window system allows it.
  virtual void BringForward(int processId) = 0;
  // Runs `work` on another thread and returns after that thread has ended. Meanwhile the windows repaint, but
  // accept no input and can't be closed. `work` must not throw.
  virtual void Await(const std::function<void()>& work) = 0;
};

// The function that the module exports under the name kOpenDesktop. `parent` is the application's window
// handle or null, and is never dereferenced. If no window can be shown, the function returns null and sets
// `reason` to a clause that can follow "because". It doesn't throw.
using OpenDesktop = std::unique_ptr<IDesktop> (*)(void* parent, std::string& reason);
inline constexpr char kOpenDesktop[] = "KovraOpenDesktop";
inline constexpr char kModuleFile[] = "libHalvoSetupWindow.so";  // in the folder of the driver's library

}  // namespace Kovra::SetupWindow
