#pragma once

#include "Halvo/Setup/DSNConfiguration.h"
#include "SetupWindow/SetupWindow.h"

namespace Kovra::Halvo::HVTestResultDialog {

// Connects once with these settings, and shows whether that worked.
void Show(SetupWindow::IDesktop& desktop, const DSNConfiguration& configuration);

}  // namespace Kovra::Halvo::HVTestResultDialog
