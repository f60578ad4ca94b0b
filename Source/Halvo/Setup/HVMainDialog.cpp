/*
 * Drives the main setup window through the callbacks Initialize, Click, Change and OpenList.
 * Initialize fills the controls from m_configuration. OK, the test and the explorer go through
 * WithValidFields, which validates the fields, applies them to a copy and hands over that copy, so
 * m_configuration takes the values of this window only after a successful save. The logging and
 * SSL windows edit m_configuration directly, and ReadFields picks up their changes because it
 * starts from that object. m_loadedLists remembers which lists are filled until the server's
 * address changes.
 */
#include "Halvo/Setup/HVMainDialog.h"

#include <algorithm>
#include <sstream>

#include "DriverSupport/Product/DSProductHelper.h"
#include "Halvo/Core/HVAuthentication.h"
#include "Halvo/Core/HVUtils.h"
#include "Halvo/Setup/FieldChecks.h"
#include "Halvo/Setup/HVDialogUtils.h"
#include "Halvo/Setup/HVLoggingDialog.h"
#include "Halvo/Setup/HVSSLOptionsDialog.h"
#include "Halvo/Setup/HVSetupConnection.h"
#include "Halvo/Setup/HVSetupException.h"
#include "Halvo/Setup/HVTestResultDialog.h"
#include "Halvo/Setup/HalvoExplorer.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "Support/StringUtils.h"

namespace Kovra::Halvo {
namespace {

namespace DSProductHelper = DriverSupport::DSProductHelper;
using namespace SetupWindow;
using DriverSupport::StringId;
using HVDialogUtils::GetItemText;
using HVDialogUtils::GetText;
using Mode = DSNConfiguration::Mode;

// Maps a text field to the setting that it edits.
struct Field {
  int control;
  const char16_t* key;
  // The connection type that uses the field, or Unknown if both do.
  ConnectionType connectionType = ConnectionType::Unknown;
};
// This table drives loading, the check for blank fields, validation and saving, so an entry added
// here takes part in all of them. A field with a connection type is mandatory while that type is
// selected, and is stored only then. The password is not listed: Initialize doesn't fill it in,
// and ReadFields passes it to SetPassword.
constexpr Field kFields[] = {
    {kDescription, u"Description"},
    {kQuorum, u"ZKQuorum", ConnectionType::ZooKeeper},
    {kClusterId, u"ZKClusterID", ConnectionType::ZooKeeper},
    {kHost, u"Host", ConnectionType::Direct},
    {kPort, u"Port", ConnectionType::Direct},
    {kUser, u"UID"},
    {kKrbServiceHost, u"KrbServiceHost"},
    {kKrbServiceName, u"KrbServiceName"},
    {kDelegationUser, u"DelegationUID"},
    {kCatalog, u"Catalog"},
    {kSchema, u"Schema"},
    {kAdvancedProperties, u"AdvancedProperties"},
};

// Returns the caption of the label that precedes a control, without its colon.
std::string GetLabel(int control) {
  // The order of kMainControls matters here: the control must be in the table, and the entry just
  // before it must be its label.
  const Control* const at = std::ranges::find(kMainControls, control, &Control::id);
  std::string label = at[-1].caption;
  if (label.ends_with(':')) label.pop_back();
  return label;
}

// Returns the text in which the window shows the advanced properties: each is on a line of its own.
std::string PutOnLines(std::string_view properties) {
  std::string lines;
  while (!properties.empty()) {
    // The length includes the semicolon. Without one, find returns npos, so the minimum is size -
    // 1 and the whole rest is taken. For "a=1;b=2" the lengths are 4 and 3, which gives the lines
    // "a=1;" and "b=2". The loop condition keeps size - 1 from wrapping around.
    const std::size_t length = std::min(properties.find(';'), properties.size() - 1) + 1;
    lines.append(Support::StringUtils::Trim(properties.substr(0, length))) += '\n';
    properties.remove_prefix(length);
  }
  return lines;
}

// Reverses PutOnLines. The semicolon at the end of a line is optional.
std::string JoinLines(const std::string& text) {
  std::istringstream lines(text);
  std::string properties;
  for (std::string line; std::getline(lines, line);) {
    const std::string_view property = Support::StringUtils::Trim(line);
    // A semicolon is added only between two properties, and only if the text so far doesn't end
    // with one. Blank lines add nothing, so the lines "a=1", "" and "b=2;" become "a=1;b=2;".
    if (!property.empty() && !properties.empty() && !properties.ends_with(';')) properties += ';';
    properties += property;
  }
  return properties;
}

bool IsBlank(const IWindow& window, int control) { return GetItemText(window, control).empty(); }

ConnectionType GetConnectionType(const IWindow& window) {
  return window.IsChecked(kDirect) ? ConnectionType::Direct : ConnectionType::ZooKeeper;
}

AuthenticationType GetAuthenticationType(const std::string& name) {
  try {
    return ParseAuthenticationType(Support::Utf8ToWString(name));
  } catch (const Support::ErrorException&) {
    return AuthenticationType::None;  // an unsupported type
  }
}

const char* DescribeMode(Mode mode) {
  if (mode == Mode::NewDSN) return "Creating a new DSN.";
  return mode == Mode::ExistingDSN ? "Modifying existing DSN." : "Showing a connection dialog.";
}

const char* DescribeSelection(AuthenticationType type) {
  switch (type) {
    case AuthenticationType::Username:
      return "Selected Username.";
    case AuthenticationType::Plain:
      return "Selected Plain/Basic Authentication.";
    case AuthenticationType::Kerberos:
      return "Selected Kerberos Authentication.";
    case AuthenticationType::QorvSasl:
      return "Selected QorvSASL Authentication.";
    default:
      return "Selected Other/No Authentication.";
  }
}

}  // namespace

// The dialog keeps references to all three arguments. A defaulted `save` is a temporary that lives
// until the call of Show has ended, which is long enough because the dialog doesn't outlive Run.
bool HVMainDialog::Show(IDesktop& desktop, DSNConfiguration& configuration, const Save& save) {
  HVMainDialog dialog(desktop, configuration, save);
  dialog.LogEntrance("Show");
  return desktop.Run(WindowType::Main, dialog);
}

void HVMainDialog::Log(Support::LogLevel level, const char* function, const char* message) const {
  // The message is passed as an argument of "%s", so a percent sign in it isn't read as a format
  // specifier.
  m_configuration.GetLog().Log(level, "Kovra::Halvo", "HVMainDialog", function, "%s", message);
}

void HVMainDialog::LogEntrance(const char* function) const {
  m_configuration.GetLog().LogFunctionEntrance("Kovra::Halvo", "HVMainDialog", function);
}

void HVMainDialog::Initialize(IWindow& window) {
  LogEntrance("Initialize");
  Log(Support::LogLevel::Trace, "Initialize", DescribeMode(m_configuration.GetMode()));
  window.SetVisible(kIcon, DSProductHelper::GetVendorName() == "Kovra");
  window.SetVisible(kExplorer, !HVUtils::IsHalvoExplorerSuppressed());
  window.SetVisible(kSslOptions, HVUtils::IsSslSupported());
  InitializeDialogText(window);

  // Preview supplies the typed settings for the check boxes and the connection type, whereas most
  // text fields show what Get returns.
  const HVConnectionSettings shown = m_configuration.Preview();
  window.SetText(kName, m_configuration.GetDSN().GetAsUtf8());
  for (const Field& field : kFields) window.SetText(field.control, m_configuration.Get(field.key));
  // The stored value may be enclosed in braces, which the field doesn't show.
  window.SetText(kAdvancedProperties, PutOnLines(shown.advancedProperties));
  InitializeAuthenticationCombobox(window);
  window.SetChecked(kUseOnlySspi, shown.useOnlySspi);
  window.SetChecked(kSpnRequired, shown.isSpnRequired);
  window.SetChecked(shown.connectionType == ConnectionType::ZooKeeper ? kZooKeeper : kDirect, true);

  // Only a new data source can be named here. A connection prompt also locks the description and
  // the asynchronous option, and hides the buttons for the test and the logging options.
  window.SetEnabled(kName, m_configuration.GetMode() == Mode::NewDSN);
  window.SetEnabled(kDescription, !IsPrompt());
  window.SetEnabled(kDisableAsync, !IsPrompt());
  window.SetVisible(kTest, !IsPrompt());
  window.SetVisible(kLoggingOptions, !IsPrompt());
  // In a connection prompt the disabled check box shows the value from KovraSettingReader,
  // otherwise the one from the configuration. Only the exact text "1" checks it.
  window.SetChecked(kDisableAsync, (IsPrompt() ? Support::KovraSettingReader::ReadSetting("DisableAsync")
                                               : m_configuration.Get(u"DisableAsync")) == "1");
  // These calls come last because they read the controls filled above: first the selected
  // authentication type, then the connection type. The second one also sets the state of OK and
  // Test, for which it needs the text fields.
  EnableAuthenticationControls(window);
  UpdateConnectionTypeControls(window);
}

void HVMainDialog::InitializeDialogText(IWindow& window) const {
  window.SetText(kTitle, DSProductHelper::GetDriverName() +
                             GetText(IsPrompt() ? StringId::PromptTitleSuffix : StringId::SetupTitleSuffix));
  window.SetText(kVersion, "v" + DSProductHelper::GetDriverVersion() + GetText(StringId::Suffix64Bit));
  if (HVUtils::IsDrillReferenceSuppressed()) window.SetText(kDirect, "Direct to Server");
}

void HVMainDialog::InitializeAuthenticationCombobox(IWindow& window) const {
  window.SetList(kAuthenticationType, GetAuthenticationTypeNames());
  // The stored name is parsed and converted back, so the list shows the name that belongs to the
  // parsed type. A name that can't be parsed is shown as the entry for None instead of stopping
  // the window from opening.
  window.SetText(kAuthenticationType, GetAuthenticationTypeName(
                                          GetAuthenticationType(m_configuration.Get(u"AuthenticationType"))));
  const bool hasKerberos = HVUtils::IsKerberosAuthSupported();
  window.SetVisible(kUseOnlySspi, hasKerberos);
  window.SetVisible(kSpnRequired, hasKerberos);
}

void HVMainDialog::Click(IWindow& window, int control) {
  switch (control) {
    case kOk:
      return DoOkAction(window);
    case kCancel:
      LogEntrance("DoCancelAction");
      return window.Close(false);
    case kZooKeeper:
    case kDirect:
      // The two types reach the server through different fields, so catalogs and schemas loaded
      // for one type may not fit the other. They are loaded again when their list next opens.
      ForgetServerLists();
      return UpdateConnectionTypeControls(window);
    case kTest:
      LogEntrance("DoTestAction");
      return WithValidFields(window, [&](DSNConfiguration& configuration) {
        HVTestResultDialog::Show(m_desktop, configuration);
      });
    case kExplorer:
      return WithValidFields(
          window, [&](DSNConfiguration& configuration) { HalvoExplorer::Show(m_desktop, configuration); });
    case kLoggingOptions:
      LogEntrance("DoLoggingDialogAction");
      // This window gets m_configuration itself, not a copy from WithValidFields. It can therefore
      // open while fields of the main window are still invalid, and its changes reach the test,
      // the lists and OK through ReadFields.
      HVLoggingDialog::Show(m_desktop, m_configuration);
      return;
    case kSslOptions:
      LogEntrance("DoSSLOptionsDialogAction");
      HVSSLOptionsDialog::Show(m_desktop, m_configuration);
      return;
  }
}

void HVMainDialog::Change(IWindow& window, int control) {
  if (control == kAuthenticationType) CheckEnableAuthenticationControls(window);
  // InitializeComboboxes skips lists that are marked as loaded, so without this step the user
  // would still see the catalogs and schemas of the previous address. The advanced properties
  // count as part of the address.
  for (const int address : {kHost, kPort, kQuorum, kClusterId, kAdvancedProperties}) {
    if (control == address) ForgetServerLists();
  }
  CheckEnableButtons(window);
}

void HVMainDialog::InitializeComboboxes(IWindow& window, int control) {
  if (m_loadedLists.contains(control)) return;
  LogEntrance("InitializeComboboxes");
  const auto log = [&](const char* message) {
    Log(Support::LogLevel::Info, "InitializeComboboxes", message);
  };
  try {
    if (control == kAuthenticationType) {
      log("Initialize authentication dropdown.");  // Initialize has already filled this list
    } else {
      DSI::DSIConnSettingRequestMap settings;
      // The current contents of the fields are used, including changes that aren't saved yet.
      // ValidateFields isn't called here, so the user can open a list while other fields are
      // incomplete, and a failure to connect is reported by the handler below.
      ReadFields(window).UpdateConnectionSettings(settings);
      const bool isCatalog = control == kCatalog;
      log(isCatalog ? "Initialize catalog dropdown. Connection String Generated."
                    : "Initialize schema dropdown. Connection String Generated.");
      std::vector<std::string> names;
      // The work runs on another thread, so it uses only local data and doesn't touch the window.
      // The connection is created and destroyed inside it, which keeps both connecting and
      // disconnecting off the thread that repaints. SetList follows after Await, back on the
      // calling thread.
      HVDialogUtils::Await(m_desktop, [&] {
        HVSetupConnection connection(settings);
        names = isCatalog ? connection.GetCatalogs() : connection.GetSchemas();
      });
      std::ranges::sort(names);
      window.SetList(control, names);
    }
    // The list is marked only after it has been filled. After an exception it stays unmarked, so
    // opening it again makes a new attempt.
    m_loadedLists.insert(control);
  } catch (...) {
    HVDialogUtils::ShowErrorMessage(
        m_desktop, HVDialogUtils::DescribeCurrentError(m_configuration.GetLog(), "HVMainDialog"));
  }
}

void HVMainDialog::CheckEnableAuthenticationControls(IWindow& window) const {
  LogEntrance("CheckEnableAuthenticationControls");
  const AuthenticationType type = EnableAuthenticationControls(window);
  Log(Support::LogLevel::Info, "CheckEnableAuthenticationControls", DescribeSelection(type));
}

// Username enables the user field, Plain adds the password, and Kerberos enables its four controls
// instead. Delegation is available for every type except None, and with None all of these controls
// are disabled. ReadFields doesn't look at the enabled state, so text left in a disabled one of
// these fields is still stored.
AuthenticationType HVMainDialog::EnableAuthenticationControls(IWindow& window) {
  const AuthenticationType type = GetAuthenticationType(window.GetText(kAuthenticationType));
  const bool isPlain = type == AuthenticationType::Plain, isKerberos = type == AuthenticationType::Kerberos;
  window.SetEnabled(kUser, isPlain || type == AuthenticationType::Username);
  window.SetEnabled(kPassword, isPlain);
  window.SetEnabled(kDelegationUser, type != AuthenticationType::None);
  for (const int control : {kKrbServiceHost, kKrbServiceName, kUseOnlySspi, kSpnRequired})
    window.SetEnabled(control, isKerberos);
  return type;
}

void HVMainDialog::UpdateConnectionTypeControls(IWindow& window) const {
  const bool isDirect = GetConnectionType(window) == ConnectionType::Direct;
  for (const int control : {kQuorum, kQuorumLabel, kClusterId, kClusterIdLabel})
    window.SetEnabled(control, !isDirect);
  for (const int control : {kHost, kPort}) window.SetEnabled(control, isDirect);
  // The connection type decides which fields are mandatory, so OK and Test must be evaluated again
  // after a switch.
  CheckEnableButtons(window);
}

void HVMainDialog::CheckEnableButtons(IWindow& window) const {
  LogEntrance("CheckEnableButtons");
  bool isComplete = IsPrompt() || !IsBlank(window, kName);
  for (const Field& field : kFields) {
    // GetConnectionType returns only Direct or ZooKeeper, so fields marked Unknown never match and
    // may be blank at this point. With Direct, for example, only the host and the port are
    // required. A missing user name is reported later, by ValidateFields.
    if (field.connectionType == GetConnectionType(window) && IsBlank(window, field.control))
      isComplete = false;
  }
  window.SetEnabled(kOk, isComplete);
  window.SetEnabled(kTest, isComplete);
}

std::string HVMainDialog::GetValue(const IWindow& window, int control) const {
  if (control != kAdvancedProperties) return GetItemText(window, control);
  const std::string text = window.GetText(control), stored = m_configuration.Preview().advancedProperties;
  // Splitting and joining can alter a value: "a={x; y}" is shown as "a={x;" and "y}", and
  // JoinLines would return "a={x;y}" without the space. Text that the user hasn't edited therefore
  // yields the stored value itself. The comparison needs the raw text, because GetItemText would
  // replace the line breaks.
  return text == PutOnLines(stored) ? stored : JoinLines(text);
}

std::string HVMainDialog::ValidateFields(const IWindow& window) const {
  LogEntrance("ValidateFields");
  // The converted string is a temporary that lives until the end of the return statement, so the
  // view stays valid during the check.
  const auto passes = [&](bool (*check)(std::u16string_view), int control) {
    return check(Support::Utf8ToWString(GetValue(window, control)).GetView());
  };
  // The format checks cover only the address of the selected connection type.
  if (window.IsChecked(kDirect)) {
    if (!passes(FieldChecks::IsHostName, kHost) || !passes(FieldChecks::IsPort, kPort)) {
      return "Incorrect Hostname or Port format.\n\nHost names can start and end with alphanumeric "
             "characters but "
             "they cannot contain symbols except hyphens and periods.\nPorts are integers from 1-65535.";
    }
  } else {
    if (!passes(FieldChecks::IsQuorum, kQuorum)) {
      return "Incorrect Zookeeper format.\n\nZookeeper addresses are lists of colon-separated hostnames and "
             "ports. "
             "Each item on the list is separated by a comma.\nEg. host1:port1,host2:port2";
    }
    if (!passes(FieldChecks::IsClusterId, kClusterId)) {
      return "Incorrect Cluster ID format. \n\nCluster ID cannot contain symbols except hyphens, periods "
             "and "
             "underscores. A path to the Cluster ID is optional (default path '" +
             HVUtils::GetZKQuorumRoot() + "').";
    }
  }
  const AuthenticationType type = GetAuthenticationType(window.GetText(kAuthenticationType));
  const bool hasUser = type == AuthenticationType::Username || type == AuthenticationType::Plain;
  if (hasUser && IsBlank(window, kUser)) {
    return "Username cannot be empty. \nPlease select \"No Authentication\" if a username is not required.";
  }
  // The service host and name are mandatory only if the user has checked kSpnRequired. Otherwise
  // Kerberos is accepted with both of them blank.
  if (type == AuthenticationType::Kerberos && window.IsChecked(kSpnRequired)) {
    if (IsBlank(window, kKrbServiceHost)) return "Host FQDN cannot be empty for Kerberos authentication.";
    if (IsBlank(window, kKrbServiceName)) return "Service name cannot be empty for Kerberos authentication.";
  }
  // The driver accepts more than this check does, so a stored value must not prevent other changes.
  const bool isStored = GetValue(window, kAdvancedProperties) == m_configuration.Preview().advancedProperties;
  if (!isStored && !passes(FieldChecks::IsAdvancedProperties, kAdvancedProperties)) {
    return "Incorrect Advanced Properties format. \n\nAdvanced properties are semicolon-separated key-value "
           "pairs.\n"
           "Eg. key1=value1;key2=value2";
  }
  // A connection prompt skips the ValidateValue checks. In the other modes they cover every entry
  // of kFields, so a value left in a field of the unselected connection type can also be reported.
  if (IsPrompt()) return {};
  for (const Field& field : kFields) {
    const std::string problem =
        DSNConfiguration::ValidateValue(field.key, Support::Utf8ToWString(GetValue(window, field.control)));
    if (!problem.empty()) return "The field \"" + GetLabel(field.control) + "\" " + problem;
  }
  return {};
}

DSNConfiguration HVMainDialog::ReadFields(const IWindow& window) const {
  DSNConfiguration configuration = m_configuration;
  const ConnectionType type = GetConnectionType(window);
  for (const Field& field : kFields) {
    // Settings of the other connection type keep their previous values, so text typed into its
    // fields before a switch is not stored.
    if (field.connectionType == ConnectionType::Unknown || field.connectionType == type)
      configuration.Set(field.key, GetValue(window, field.control));
  }
  configuration.Set(u"ConnectionType", type == ConnectionType::Direct ? "Direct" : "ZooKeeper");
  configuration.Set(u"AuthenticationType", window.GetText(kAuthenticationType));
  // The password is read with GetText because GetItemText would trim it and replace tabs, which
  // would change a password that contains such characters.
  configuration.SetPassword(window.GetText(kPassword));
  configuration.SetFlag(u"krbSpnConfigurationsRequired", window.IsChecked(kSpnRequired));
  configuration.SetFlag(u"UseOnlySSPI", window.IsChecked(kUseOnlySspi));
  configuration.SetFlag(u"DisableAsync", window.IsChecked(kDisableAsync));
  return configuration;
}

template <class Body>
void HVMainDialog::WithValidFields(const IWindow& window, Body&& body) {
  std::string problem = ValidateFields(window);
  // The block covers `body` as well as the reading of the fields. A rejected data source name or a
  // failed save thus ends in the same message box as a validation problem, and the window stays
  // open.
  try {
    if (problem.empty()) {
      DSNConfiguration configuration = ReadFields(window);
      // GetItemText is not used here: a tab in the name must be rejected, not replaced.
      if (!IsPrompt()) configuration.SetDSN(std::string(Support::StringUtils::Trim(window.GetText(kName))));
      // Success leaves the method here, so the message box below appears only if there is a
      // problem to show.
      return body(configuration);
    }
  } catch (...) {
    problem = HVDialogUtils::DescribeCurrentError(m_configuration.GetLog(), "HVMainDialog");
  }
  HVDialogUtils::ShowErrorMessage(m_desktop, problem);
}

void HVMainDialog::DoOkAction(IWindow& window) {
  LogEntrance("DoOkAction");
  WithValidFields(window, [&](DSNConfiguration& configuration) {
    const std::string question = "A data source named \"" + configuration.GetDSN().GetAsUtf8() +
                                 "\" already exists. Do you want to replace it?";
    // A refusal returns normally: no error is shown, nothing is saved, and the user can enter
    // another name.
    if (configuration.IsNameInUse() && !m_desktop.Ask(window.GetText(kTitle), question)) return;
    // The order matters. If m_save throws, m_configuration hasn't been assigned and the window
    // hasn't been closed, so the user can correct the fields and try again.
    if (m_save) m_save(configuration);
    m_configuration = configuration;
    window.Close(true);
  });
}

}  // namespace Kovra::Halvo
