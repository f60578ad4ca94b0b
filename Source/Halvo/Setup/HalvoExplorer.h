#pragma once

#include "Halvo/Setup/DSNConfiguration.h"
#include "SetupWindow/SetupWindow.h"

// A tool for browsing a server's data, which some products come with. Its file lies beside the driver's
// library.
namespace Kovra::Halvo::HalvoExplorer {

// Everything that a connection needs, as a connection string without a data source.
Support::kovra_wstring BuildConnectionString(const DSNConfiguration& configuration);

// Starts the tool, which finds that string on its standard input: nobody else can read it there. If it runs
// already, its window comes forward. Does nothing if there is no such tool.
void Show(SetupWindow::IDesktop& desktop, const DSNConfiguration& configuration);

}  // namespace Kovra::Halvo::HalvoExplorer
