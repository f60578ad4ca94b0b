#pragma once

#include <gtk/gtk.h>

#include "SetupWindow/SetupWindow.h"

namespace Kovra::SetupWindow {

inline constexpr int kGap = 6;  // pixels between widgets

// Puts controls into a window, one after the other. Labels, radio buttons and checks begin a row, what
// follows stands beside them; groups that follow one another stand side by side.
class Layout {
 public:
  Layout(GtkWindow* window, std::span<const Control> controls);

  void Add(const Control& control, GtkWidget* widget);

 private:
  GtkWidget* BeginRow(GtkWidget* first);
  void Join(GtkWidget* widget, bool expands);

  const bool m_isWide;
  GtkWidget* const m_top;
  GtkWidget* m_grid;  // of the window or of a group
  GtkWidget* m_groups = nullptr;
  GtkWidget* m_row = nullptr;
  GtkLabel* m_label = nullptr;
  int m_rowCount = 0;  // in all grids; gaps between the numbers don't show
  bool m_isSecond = false;
  bool m_isEmpty = true;
  bool m_hasField = false;
};

}  // namespace Kovra::SetupWindow
