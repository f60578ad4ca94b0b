/*
 * Paints a 32 by 32 pixel icon in memory with Cairo and copies it into a new pixbuf.
 */
#include "SetupWindow/Icon.h"

#include <gdk/gdk.h>

#include <initializer_list>

namespace Kovra::SetupWindow {

// The icon is the usual database symbol: three stacked disks.
GdkPixbuf* DrawIcon() {
  constexpr int kSize = 32;
  cairo_surface_t* surface = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, kSize, kSize);
  cairo_t* cairo = cairo_create(surface);
  // Goes from the bottom up, so that each disk overlaps the one below.
  for (const double y : {24.0, 16.5, 9.0}) {
    cairo_save(cairo);
    cairo_translate(cairo, kSize / 2, y);
    cairo_scale(cairo, 13, 6);
    cairo_arc(cairo, 0, 0, 1, 0, 2 * G_PI);
    // The scale turns a unit circle into an ellipse. Undoing it before the stroke keeps the
    // outline equally thick all round.
    cairo_restore(cairo);
    cairo_set_source_rgb(cairo, 0.16, 0.42, 0.69);
    cairo_fill_preserve(cairo);
    cairo_set_source_rgb(cairo, 0.85, 0.92, 0.98);
    cairo_set_line_width(cairo, 1.5);
    cairo_stroke(cairo);
  }
  cairo_destroy(cairo);
  GdkPixbuf* icon = gdk_pixbuf_get_from_surface(surface, 0, 0, kSize, kSize);
  cairo_surface_destroy(surface);
  return icon;
}

}  // namespace Kovra::SetupWindow
