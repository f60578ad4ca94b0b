/*
 * Connects the setup code to the GTK window library, which is loaded only when a window is needed,
 * so that a missing GTK yields a reason to show instead of a driver that can't load. OpenDesktop
 * comes first, since its result is what ShowErrorMessage and Await work on. The other functions
 * prepare text and turn exceptions into messages.
 */
#include "Halvo/Setup/HVDialogUtils.h"

#include <dlfcn.h>
#include <unistd.h>

#include <exception>

#include "DSI/Core/IDriver.h"
#include "DSI/Core/SharedSingletonManager.h"
#include "DriverSupport/Product/DSProductHelper.h"
#include "Support/Exceptions/ErrorException.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/StringUtils.h"

namespace Kovra::Halvo::HVDialogUtils {

std::unique_ptr<IDesktop> OpenDesktop(void* parentWindow, std::string& reason) {
  // Initializing GTK 3 aborts the process if another major version is already loaded.
  for (const char* other : {"libgtk-x11-2.0.so.0", "libgtk-4.so.1"}) {
    // RTLD_NOLOAD gives a handle only if the library is already in the process. The handle still
    // adds a reference, which dlclose gives back.
    if (void* const library = dlopen(other, RTLD_LAZY | RTLD_NOLOAD)) {
      dlclose(library);
      reason = "this application uses GTK 2 or GTK 4; use an application without them, such as halvo-setup";
      return nullptr;
    }
  }
  const std::string path = Support::Platform::GetModuleFolder() + SetupWindow::kModuleFile;
  // Checked separately so that a library that was never built gets different advice from one whose
  // dependencies are missing.
  if (access(path.c_str(), F_OK) != 0) {
    reason =
        "the driver was built without GTK (" + path +
        " is missing); install the development package of GTK 3, then build and install the driver again";
    return nullptr;
  }
  // GTK can't be unloaded.
  void* const module = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
  if (!module) {
    // Reading the message also clears it, so it is fetched once. It can be null, and then the path
    // takes its place.
    const char* const error = dlerror();
    reason = "its library can't be loaded; install GTK 3 (" + std::string(error ? error : path) + ")";
    return nullptr;
  }
  const auto open = reinterpret_cast<SetupWindow::OpenDesktop>(dlsym(module, SetupWindow::kOpenDesktop));
  if (open) return open(parentWindow, reason);
  reason = path + " belongs to another driver; reinstall this driver";
  return nullptr;
}

// Pasted line breaks and tabs become spaces, because DSNConfiguration::ValidateValue refuses
// control characters. This happens before trimming, so those at the ends disappear.
std::string GetItemText(const IWindow& window, int control) {
  std::string text = window.GetText(control);
  for (char& c : text) {
    if (c == '\n' || c == '\r' || c == '\t') c = ' ';
  }
  return std::string(Support::StringUtils::Trim(text));
}

std::string GetText(StringId id) {
  return DriverSupport::DSProductHelper::LoadStringResource(id).GetAsUtf8();
}

void ShowErrorMessage(IDesktop& desktop, const std::string& text) {
  desktop.ShowError(GetText(StringId::ErrorTitle), text);
}

// Call this only while an exception is being handled: it rethrows the current one to select the
// message by type, and without one `throw` would terminate the process.
std::string DescribeCurrentError(Support::ILogger& log, const char* className) {
  Support::ErrorException::LogCurrentException(&log, "Kovra::Halvo", className, "DescribeCurrentError");
  try {
    throw;
  } catch (Support::ErrorException& error) {
    return error
        .GetMessageText(&DSI::GetCurrentDriver()->GetMessageSource(),
                        Support::KovraSettingReader::GetDriverLocale())
        .GetAsUtf8();
  } catch (const std::exception& error) {
    return error.what();
  } catch (...) {
    return GetText(StringId::RequestFailed);
  }
}

// The exception is held back and rethrown here, so that it doesn't pass through the desktop's own
// code. IDesktop::Await must not return before `work` has ended, because the callback refers to
// local variables.
void Await(IDesktop& desktop, const std::function<void()>& work) {
  std::exception_ptr failure;
  desktop.Await([&] {
    try {
      work();
    } catch (...) {
      failure = std::current_exception();
    }
  });
  if (failure) std::rethrow_exception(failure);
}

}  // namespace Kovra::Halvo::HVDialogUtils
