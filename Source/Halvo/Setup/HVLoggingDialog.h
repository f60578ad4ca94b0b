#pragma once

#include "Halvo/Setup/DSNConfiguration.h"
#include "SetupWindow/SetupWindow.h"

namespace Kovra::Halvo::HVLoggingDialog {

// Shows the Logging Options window, whose settings apply to all connections. If the user presses OK, it
// updates `configuration` and returns true.
bool Show(SetupWindow::IDesktop& desktop, DSNConfiguration& configuration);

}  // namespace Kovra::Halvo::HVLoggingDialog
