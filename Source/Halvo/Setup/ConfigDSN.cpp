// The entry points that the ODBC installer calls to add, change or remove a data source. SQLConfigDataSource
// loads this library because odbcinst.ini names it in the driver's "Setup" entry.

#include <odbcinst.h>

#include "DSI/Client/DSIMessageSource.h"
#include "DSI/Core/IDriver.h"
#include "DSI/Core/SharedSingletonManager.h"
#include "Halvo/Setup/DSNConfiguration.h"
#include "Halvo/Setup/HVDialogUtils.h"
#include "Halvo/Setup/HVMainDialog.h"
#include "Halvo/Setup/HVSetupException.h"
#include "Support/Exceptions/ErrorException.h"

namespace Kovra::Halvo {
namespace {

using Code = HVSetupException::Code;
using Support::kovra_wstring;

// Keeps the driver initialized for the duration of a request.
class DriverScope {
 public:
  DriverScope() { DSI::SharedSingletonManager::Acquire(); }
  ~DriverScope() { DSI::SharedSingletonManager::Release(); }
  DriverScope(const DriverScope&) = delete;
  DriverScope& operator=(const DriverScope&) = delete;
};

void Log(const char* format, const std::string& name = {}) {
  DSI::GetCurrentDriver()->GetDriverLog().Log(Support::LogLevel::Info, "Kovra::Halvo", "ConfigDSN",
                                              "ConfigDSNInternal", format, name.c_str());
}

void PostInstallerError(DWORD code, const std::string& text) {
  UWORD mode;
  SQLGetConfigMode(&mode);  // clears the installer's own errors, which are less specific than ours
  SQLPostInstallerError(code, text.c_str());
}

// Shows the main window, and saves the settings when the user presses OK. Throws if no window can be shown.
void EditAndSave(void* parentWindow, DSNConfiguration& configuration) {
  std::string reason;
  const auto desktop = HVDialogUtils::OpenDesktop(parentWindow, reason);
  if (!desktop)
    throw HVSetupException(Code::RequestFailed, "The window can't be shown, because " + reason + ".");
  const auto save = [](const DSNConfiguration& edited) {
    Log("Saving settings for DSN: %s", edited.GetDSN().GetAsUtf8());
    edited.Save();
  };
  // A canceled request succeeds, so halvo-setup needs this code to recognize it.
  if (!HVMainDialog::Show(*desktop, configuration, save))
    PostInstallerError(ODBC_ERROR_USER_CANCELED, "The user canceled the request.");
}

// Shows a message box, if a display is available.
void ShowErrorMessage(void* parentWindow, const std::string& text) {
  std::string ignored;
  if (const auto desktop = HVDialogUtils::OpenDesktop(parentWindow, ignored))
    HVDialogUtils::ShowErrorMessage(*desktop, text);
}

bool ConfigDSNInternal(void* parentWindow, WORD request, const kovra_wstring& driver,
                       const kovra_wstring& attributes) {
  Support::ILogger& log = DSI::GetCurrentDriver()->GetDriverLog();
  log.LogFunctionEntrance("Kovra::Halvo", "ConfigDSN", "ConfigDSNInternal");
  DSNConfiguration configuration(driver, log);
  switch (request) {
    case ODBC_ADD_DSN:
    case ODBC_ADD_SYS_DSN:
      Log("Adding new DSN.");
      configuration.LoadDefaults();
      EditAndSave(parentWindow, configuration);
      return true;
    case ODBC_CONFIG_DSN:
    case ODBC_CONFIG_SYS_DSN:
      Log("Modifying existing DSN.");
      configuration.Load(attributes);
      Log("Loaded settings for DSN: %s", configuration.GetDSN().GetAsUtf8());
      EditAndSave(parentWindow, configuration);
      return true;
    case ODBC_REMOVE_DSN:
    case ODBC_REMOVE_SYS_DSN:
      configuration.Load(attributes);
      Log("Removing DSN: %s", configuration.GetDSN().GetAsUtf8());
      configuration.Remove();
      return true;
  }
  throw HVSetupException(Code::InvalidRequest);
}

// Runs a request and turns any exception into an installer error, because the caller is C code.
template <class Character>
BOOL ConfigDSNSafely(void* parentWindow, WORD request, const Character* driver, const Character* attributes) {
  DWORD code = ODBC_ERROR_REQUEST_FAILED;
  std::string text = "Request failed.";
  try {
    const DriverScope scope;
    try {
      return ConfigDSNInternal(parentWindow, request, driver, attributes);
    } catch (const HVSetupException& error) {
      code = error.GetInstallerErrorCode();
      text = error.what();
      ShowErrorMessage(parentWindow, text);
    } catch (...) {
      text = HVDialogUtils::DescribeCurrentError(DSI::GetCurrentDriver()->GetDriverLog(), "ConfigDSN");
    }
  } catch (...) {
    // The driver couldn't start, so it has no message source.
    try {
      DSI::DSIMessageSource messages;
      text = Support::DescribeCurrentException(&messages, Support::KovraSettingReader::GetDriverLocale())
                 .GetAsUtf8();
    } catch (...) {
    }
  }
  PostInstallerError(code, text);
  return false;
}

}  // namespace
}  // namespace Kovra::Halvo

#pragma GCC visibility push(default)

// Narrow strings are UTF-8, like odbc.ini. `attributes` is a list of null-terminated strings, of which only
// the first is read; it must name the data source.
BOOL INSTAPI ConfigDSN(HWND parentWindow, WORD request, LPCSTR driver, LPCSTR attributes) {
  return Kovra::Halvo::ConfigDSNSafely(parentWindow, request, driver, attributes);
}
BOOL INSTAPI ConfigDSNW(HWND parentWindow, WORD request, LPCWSTR driver, LPCWSTR attributes) {
  return Kovra::Halvo::ConfigDSNSafely(parentWindow, request, reinterpret_cast<const char16_t*>(driver),
                                       reinterpret_cast<const char16_t*>(attributes));
}

#pragma GCC visibility pop
