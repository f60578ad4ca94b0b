// What the ODBC installer calls to add, change or remove a data source: SQLConfigDataSource loads this
// library, because odbcinst.ini names it as the driver's "Setup".

#include <odbcinst.h>

#include "DSI/Core/IDriver.h"
#include "DSI/Core/SharedSingletonManager.h"
#include "Halvo/Setup/DSNConfiguration.h"
#include "Halvo/Setup/HVDialogUtils.h"
#include "Halvo/Setup/HVMainDialog.h"
#include "Halvo/Setup/HVSetupException.h"

namespace Kovra::Halvo {
namespace {

using Code = HVSetupException::Code;
using Support::kovra_wstring;

// The driver's services, while a request runs.
class StartedDriver {
 public:
  StartedDriver() { DSI::SharedSingletonManager::Acquire(); }
  ~StartedDriver() { DSI::SharedSingletonManager::Release(); }
  StartedDriver(const StartedDriver&) = delete;
  StartedDriver& operator=(const StartedDriver&) = delete;
};

void Log(const char* format, const std::string& name = {}) {
  DSI::GetCurrentDriver()->GetDriverLog().Log(Support::LogLevel::Info, "Kovra::Halvo", "ConfigDSN",
                                              "ConfigDSNInternal", format, name.c_str());
}

// Lets the user change the settings and keeps them. Without a window nothing can be asked.
void EditAndSave(void* parentWindow, DSNConfiguration& configuration) {
  std::string reason;
  const auto desktop = HVDialogUtils::OpenDesktop(parentWindow, reason);
  if (!desktop)
    throw HVSetupException(Code::RequestFailed, "The window can't be shown, because " + reason + ".");
  if (!HVMainDialog::Show(*desktop, configuration)) return;
  Log("Saving settings for DSN: %s", configuration.GetDSN().GetAsUtf8());
  configuration.Save();
}

// On a screen, if there is one.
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

// The installer is C: nothing may be thrown at it. It shows the error that is posted last.
template <class Character>
BOOL ConfigDSNSafely(void* parentWindow, WORD request, const Character* driver, const Character* attributes) {
  DWORD code = ODBC_ERROR_REQUEST_FAILED;
  std::string text = "Request failed.";
  try {
    const StartedDriver started;
    try {
      return ConfigDSNInternal(parentWindow, request, driver, attributes);
    } catch (const HVSetupException& error) {
      code = error.GetInstallerErrorCode();
      text = error.what();
      ShowErrorMessage(parentWindow, text);
    } catch (...) {
      text = HVDialogUtils::DescribeCurrentError(DSI::GetCurrentDriver()->GetDriverLog(), "ConfigDSN");
    }
  } catch (const std::exception& error) {
    text = error.what();
  } catch (...) {
  }
  UWORD mode;
  SQLGetConfigMode(&mode);  // which forgets the library's own errors: they say less
  SQLPostInstallerError(code, text.c_str());
  return false;
}

}  // namespace
}  // namespace Kovra::Halvo

#pragma GCC visibility push(default)

// Texts are UTF-8, as odbc.ini is. Each ends at the first zero: of the attributes only the first counts,
// which names the data source.
BOOL INSTAPI ConfigDSN(HWND parentWindow, WORD request, LPCSTR driver, LPCSTR attributes) {
  return Kovra::Halvo::ConfigDSNSafely(parentWindow, request, driver, attributes);
}
BOOL INSTAPI ConfigDSNW(HWND parentWindow, WORD request, LPCWSTR driver, LPCWSTR attributes) {
  return Kovra::Halvo::ConfigDSNSafely(parentWindow, request, reinterpret_cast<const char16_t*>(driver),
                                       reinterpret_cast<const char16_t*>(attributes));
}

#pragma GCC visibility pop
