#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

// The windows in which people set up data sources. What they mean is the driver's affair: it has a handler
// for each and knows this header only. What they look like is that of a module beside the driver's library,
// which the driver loads when it shows the first one, and never unloads.
//
// Texts are UTF-8. Everything here is called on the thread that opened the windows, but for the work of
// Await.
namespace Kovra::SetupWindow {

enum class Kind {
  Title,  // the title of the window
  Icon,   // its small icon, there only when made visible
  Label,  // text beside the control that follows, and as enabled as the driver says
  Group,  // a frame with a caption around the controls up to GroupEnd
  GroupEnd,
  Text,         // a line
  Lines,        // a few lines; the Tab key leaves them
  Number,       // a line that takes digits only
  Password,     // a line that shows none of its characters
  Choice,       // a list of which one entry is chosen, or none
  Suggestions,  // a line with a list beside it, which the driver fills when it is about to open
  Check,
  Radio,  // one of those of its window is checked
  Button,
  OkButton,      // pressed by the Enter key, too
  CancelButton,  // pressed by the Escape key and by closing the window, too
  Report,        // lines that can be read and copied, but not changed
};

struct Control {
  int id;  // the widget's name, so that tests find it; 0 for those that never change
  Kind kind;
  const char* caption = "";  // until the driver sets another
  int maxLength = 0;         // characters that can be typed; 0: any number
};

// The controls of each window, in the order of the Tab key. Where they stand is up to the module; which of
// them are enabled and visible the driver says.

enum MainControl {
  kIcon = 183,
  kTitle = 3,  // in every window
  kOk = 1,     // in every window but that of SSL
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

// Which data source, how to reach Drill, and as whom.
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
    {kAdvancedProperties, Kind::Lines},
    {kDisableAsync, Kind::Check, "Disable Async"},
    {kLoggingOptions, Kind::Button, "Logging Options..."},
    {kExplorer, Kind::Button, "Halvo Explorer..."},
    {kVersion, Kind::Label},  // in a corner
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

// How the connection is encrypted.
inline constexpr Control kSslControls[] = {
    {kTitle, Kind::Title, "SSL Options"},
    {kEnableSsl, Kind::Check, "Enable SSL"},
    {kDisableHostVerification, Kind::Check, "Disable Hostname Verification"},
    {kDisableCertificateVerification, Kind::Check, "Disable Certificate Verification"},
    {kUseSystemTrustStore, Kind::Check, "Use System Truststore"},
    {kExactTls, Kind::Radio, "Exact TLS Version:"},  // with its field beside it, as the next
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

// Whether the connection worked, and if not, why. Escape closes it, too.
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

// One window while it is open. A control that the window doesn't have is empty, and setting it does nothing.
class IWindow {
 public:
  virtual ~IWindow() = default;

  // What stands in a line or in lines, or the entry that is chosen in a list; of other controls the caption.
  // Nothing is trimmed.
  virtual std::string GetText(int control) const = 0;
  // For a Choice: chooses the entry with that text, or none if there is no such entry.
  virtual void SetText(int control, const std::string& text) = 0;
  virtual bool IsChecked(int control) const = 0;
  virtual void SetChecked(int control, bool isChecked) = 0;
  // The entries of a Choice, none of which is then chosen, or of Suggestions, whose text stays.
  virtual void SetList(int control, const std::vector<std::string>& entries) = 0;
  virtual void SetEnabled(int control, bool isEnabled) = 0;
  virtual void SetVisible(int control, bool isVisible) = 0;

  // Ends Run, with that answer, when the handler returns.
  virtual void Close(bool isConfirmed) = 0;
};

// The driver's side of a window. It hears only of what the user does, not of what it sets itself.
class IWindowHandler {
 public:
  virtual ~IWindowHandler() = default;

  virtual void Initialize(IWindow& window) = 0;  // before it is shown
  // A button was pressed, or a Check or Radio has changed. Of two Radios only the one that is now checked.
  virtual void Click(IWindow& window, int control) = 0;
  // Another text, or another entry of a Choice.
  virtual void Change(IWindow& window, int control) = 0;
  // The list of Suggestions is about to open. It opens when this returns, if it has entries.
  virtual void OpenList(IWindow& window, int control) = 0;
};

// A desktop to show windows on. Each one stands over that which was shown before it, and keeps it from taking
// input until it is closed.
class IDesktop {
 public:
  virtual ~IDesktop() = default;

  // Shows a window until its handler closes it. What the handler throws closes it, too, and leaves from here.
  virtual bool Run(WindowType type, IWindowHandler& handler) = 0;
  // An error or a question in a box of its own. A box that can't be shown is left out; the answer is then no.
  virtual void ShowError(const std::string& title, const std::string& text) = 0;
  virtual bool Ask(const std::string& title, const std::string& question) = 0;
  // The path of a file that exists. None when the user gives up.
  virtual std::optional<std::string> PickFile() = 0;
  // Brings the main window of another program to the front, where the desktop lets programs do that.
  virtual void BringForward(int processId) = 0;
  // Does work that may take minutes on a thread of its own, and returns when it is done and the thread is
  // gone. Meanwhile the windows are painted, but take no input and can't be closed. The work throws nothing.
  virtual void Await(const std::function<void()>& work) = 0;
};

// What the module exports under the name below. `parent` is the window that the application named, or null:
// an opaque value that is never followed. Without a desktop it gives null and says why, in one sentence. It
// throws nothing.
using OpenDesktop = std::unique_ptr<IDesktop> (*)(void* parent, std::string& reason);
inline constexpr char kOpenDesktop[] = "KovraOpenDesktop";
inline constexpr char kModuleFile[] = "libHalvoSetupWindow.so";  // beside the driver's library

}  // namespace Kovra::SetupWindow
