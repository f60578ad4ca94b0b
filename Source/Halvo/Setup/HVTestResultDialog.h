#pragma once

#include "Halvo/Setup/DSNConfiguration.h"
#include "SetupWindow/SetupWindow.h"

namespace Kovra::Halvo::HVTestResultDialog {

// Makes a test connection with the given settings and shows the result in a window.
void Show(SetupWindow::IDesktop& desktop, const DSNConfiguration& configuration);

}  // namespace Kovra::Halvo::HVTestResultDialog
