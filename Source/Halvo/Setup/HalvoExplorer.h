#pragma once

#include "Halvo/Setup/DSNConfiguration.h"
#include "SetupWindow/SetupWindow.h"

// Launches Halvo Explorer, an optional program for browsing a server's data. If it is installed, it is in the
// folder of the driver's library.
namespace Kovra::Halvo::HalvoExplorer {

// Returns a DSN-less connection string for the configuration. The string may contain the password.
Support::kovra_wstring BuildConnectionString(const DSNConfiguration& configuration);

// Starts the program and passes the connection string on its standard input, where other users can't read it.
// If the program is already running, raises its window instead. Does nothing if the program isn't installed.
void Show(SetupWindow::IDesktop& desktop, const DSNConfiguration& configuration);

}  // namespace Kovra::Halvo::HalvoExplorer
