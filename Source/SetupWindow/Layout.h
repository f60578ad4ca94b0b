#pragma once

#include <gtk/gtk.h>

#include "SetupWindow/SetupWindow.h"

namespace Kovra::SetupWindow {

inline constexpr int kGap = 6;  // pixels between widgets

// Arranges the widgets of a Form in the order in which they are added. A label, radio button or check box
// starts a row, and the following widgets are placed to its right. Consecutive groups are placed side by
// side. The window owns the widgets; this object is needed only while they are added.
class Layout {
 public:
  Layout(GtkWindow* window, std::span<const Control> controls);

  void Add(const Control& control, GtkWidget* widget);

 private:
  GtkWidget* BeginRow(GtkWidget* first);
  void AddToRow(GtkWidget* widget, bool expands);

  const bool m_isWide;  // the window has groups
  GtkWidget* const m_top;
  GtkWidget* m_grid;              // the grid being filled: m_top or a group's grid
  GtkWidget* m_groups = nullptr;  // the row that holds consecutive groups
  GtkWidget* m_row = nullptr;     // the box being filled
  GtkLabel* m_label = nullptr;    // the label of m_row, if it has one
  int m_rowCount = 0;             // counted across all grids; unused rows take no space
  bool m_isRightHalf = false;
  bool m_isRowEmpty = true;
  bool m_rowHasField = false;
};

}  // namespace Kovra::SetupWindow
