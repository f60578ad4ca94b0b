#pragma once

#include <gdk-pixbuf/gdk-pixbuf.h>

namespace Kovra::SetupWindow {

GdkPixbuf* DrawIcon();  // the caller's

}  // namespace Kovra::SetupWindow
