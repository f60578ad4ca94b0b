#pragma once

#include <gdk-pixbuf/gdk-pixbuf.h>

namespace Kovra::SetupWindow {

// Draws the icon of the main window. The caller owns the returned reference.
GdkPixbuf* DrawIcon();

}  // namespace Kovra::SetupWindow
