#pragma once

#include <functional>
#include <memory>
#include <string>

#include "DriverSupport/Product/StringId.h"
#include "SetupWindow/SetupWindow.h"
#include "Support/ILogger.h"
#include "Support/kovra_wstring.h"

// What the setup's windows have in common.
namespace Kovra::Halvo::HVDialogUtils {

using DriverSupport::StringId;
using SetupWindow::IDesktop;
using SetupWindow::IWindow;

// Loads the windows, which nobody needs who only connects. Null if none can be shown; the reason is the end
// of a sentence.
std::unique_ptr<IDesktop> OpenDesktop(void* parentWindow, std::string& reason);

// Without the blanks at both ends, in one line.
std::string GetItemText(const IWindow& window, int control);
std::string GetText(StringId id);

void ShowErrorMessage(IDesktop& desktop, const std::string& text);
// Inside a catch block: what the user shall read. It is logged, too.
std::string DescribeCurrentError(Support::ILogger& log, const char* className);

// Does work that may take long while the windows are painted. What it throws comes out here.
void Await(IDesktop& desktop, const std::function<void()>& work);

}  // namespace Kovra::Halvo::HVDialogUtils
