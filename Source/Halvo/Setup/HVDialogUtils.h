#pragma once

#include <functional>
#include <memory>
#include <string>

#include "DriverSupport/Product/StringId.h"
#include "SetupWindow/SetupWindow.h"
#include "Support/ILogger.h"
#include "Support/kovra_wstring.h"

// Helpers that the setup windows share.
namespace Kovra::Halvo::HVDialogUtils {

using DriverSupport::StringId;
using SetupWindow::IDesktop;
using SetupWindow::IWindow;

// Loads the GTK module and opens the desktop. Loading on demand means that an application needs GTK only if
// it shows a window. Returns null if no window can be shown, and then sets `reason` to a clause that can
// follow "because".
std::unique_ptr<IDesktop> OpenDesktop(void* parentWindow, std::string& reason);

// Returns the text of a control, trimmed and with line breaks and tabs replaced by spaces.
std::string GetItemText(const IWindow& window, int control);
// Returns a string resource as UTF-8.
std::string GetText(StringId id);

void ShowErrorMessage(IDesktop& desktop, const std::string& text);
// Logs the current exception and returns its message for the user. It must be called from a catch block.
std::string DescribeCurrentError(Support::ILogger& log, const char* className);

// Runs `work` on another thread while the windows keep repainting, and rethrows any exception that it throws.
void Await(IDesktop& desktop, const std::function<void()>& work);

}  // namespace Kovra::Halvo::HVDialogUtils
