#pragma once

#include "Halvo/Setup/DSNConfiguration.h"
#include "SetupWindow/SetupWindow.h"

namespace Kovra::Halvo::HVSSLOptionsDialog {

// Lets the user choose how the connection is encrypted. OK changes the configuration at once.
bool Show(SetupWindow::IDesktop& desktop, DSNConfiguration& configuration);

}  // namespace Kovra::Halvo::HVSSLOptionsDialog
