#pragma once

#include "Halvo/Setup/DSNConfiguration.h"
#include "SetupWindow/SetupWindow.h"

namespace Kovra::Halvo::HVLoggingDialog {

// Lets the user choose what the driver logs, for all connections. OK changes the configuration at once.
bool Show(SetupWindow::IDesktop& desktop, DSNConfiguration& configuration);

}  // namespace Kovra::Halvo::HVLoggingDialog
