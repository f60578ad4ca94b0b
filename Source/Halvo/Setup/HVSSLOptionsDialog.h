#pragma once

#include "Halvo/Setup/DSNConfiguration.h"
#include "SetupWindow/SetupWindow.h"

namespace Kovra::Halvo::HVSSLOptionsDialog {

// Shows the SSL Options window. If the user presses OK, it updates `configuration` and returns true.
bool Show(SetupWindow::IDesktop& desktop, DSNConfiguration& configuration);

}  // namespace Kovra::Halvo::HVSSLOptionsDialog
