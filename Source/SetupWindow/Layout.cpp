/*
 * Arranges the controls of a window in a grid, working from their kinds and their order. Add
 * receives them one by one: some kinds begin a row through BeginRow, and others join the current
 * row through AddToRow. The current grid, row and label carry over between calls, so the calls
 * must follow the table. Groups get grids of their own.
 */
#include "SetupWindow/Layout.h"

#include <algorithm>
#include <string_view>

namespace Kovra::SetupWindow {

namespace {

constexpr int kMinimumWidth = 560;  // for windows without groups, so that paths fit

GtkWidget* MakeGrid() {
  GtkWidget* const grid = gtk_grid_new();
  gtk_grid_set_row_spacing(GTK_GRID(grid), kGap);
  gtk_grid_set_column_spacing(GTK_GRID(grid), 2 * kGap);
  // Form shows only the window itself, so the grids must be made visible here.
  gtk_widget_show(grid);
  return grid;
}

}  // namespace

Layout::Layout(GtkWindow* window, std::span<const Control> controls)
    : m_isWide(std::ranges::find(controls, Kind::Group, &Control::kind) != controls.end()),
      m_top(MakeGrid()),
      m_grid(m_top) {
  gtk_container_set_border_width(GTK_CONTAINER(window), 2 * kGap);
  gtk_container_add(GTK_CONTAINER(window), m_top);
  if (!m_isWide) gtk_widget_set_size_request(m_top, kMinimumWidth, -1);
}

void Layout::Add(const Control& control, GtkWidget* widget) {
  // Adjacent groups share a row. Any other control outside a group ends that row, so the next
  // group starts a new one. GroupEnd does not, since the group's own grid is still current when it
  // arrives.
  if (control.kind != Kind::Group && m_grid == m_top) m_groups = nullptr;
  switch (control.kind) {
    case Kind::Title:
    case Kind::Icon:
      return;
    case Kind::Group:
      if (!m_groups) m_groups = BeginRow(nullptr);
      gtk_box_set_spacing(GTK_BOX(m_groups), 2 * kGap);
      gtk_box_pack_start(GTK_BOX(m_groups), widget, true, true, 0);
      m_grid = MakeGrid();
      gtk_container_set_border_width(GTK_CONTAINER(m_grid), kGap);
      gtk_container_add(GTK_CONTAINER(widget), m_grid);
      return;
    case Kind::GroupEnd:
      m_grid = m_top;
      return;
    case Kind::Label:
      if (std::string_view(control.caption) == ":") return AddToRow(widget, false);
      [[fallthrough]];
    case Kind::Radio:
      BeginRow(widget);
      return;
    case Kind::Check:
    case Kind::Report:
      BeginRow(nullptr);
      // A check box does not count as a field, so an OK button after it joins its row; after a
      // report the button begins a new one.
      m_rowHasField = control.kind == Kind::Report;
      return AddToRow(widget, true);
    case Kind::OkButton:
      if (m_rowHasField) BeginRow(nullptr);
      [[fallthrough]];
    case Kind::Button:
    case Kind::CancelButton:
      if (m_isRowEmpty) gtk_widget_set_halign(m_row, GTK_ALIGN_END);
      return AddToRow(widget, false);
    default:
      m_rowHasField = true;
      return AddToRow(widget, control.kind != Kind::Number);
  }
}

// Starts a row to the right of `first`, or a full-width row if `first` is null. In a wide window, two labeled
// fields outside the groups share one grid row.
GtkWidget* Layout::BeginRow(GtkWidget* first) {
  const bool canPair = m_isWide && m_grid == m_top;
  const bool isRightHalf = canPair && first && m_label && m_rowHasField && !m_isRightHalf;
  // In a wide window, a first label takes column 0 and its box columns 1 to 3. When a second
  // labeled field follows, that box shrinks to column 1, the new label goes to column 2 and its
  // box to column 3. A third begins a new row, because m_isRightHalf is then set.
  if (isRightHalf) gtk_container_child_set(GTK_CONTAINER(m_grid), m_row, "width", 1, nullptr);
  const int left = isRightHalf ? 2 : 0, width = canPair && !isRightHalf ? 4 : 2;
  if (!isRightHalf) ++m_rowCount;
  m_isRightHalf = isRightHalf;

  m_row = gtk_box_new(GTK_ORIENTATION_HORIZONTAL, kGap);
  gtk_widget_set_hexpand(m_row, true);
  gtk_widget_show(m_row);
  if (first) gtk_widget_set_valign(m_row, GTK_ALIGN_CENTER);
  if (first) gtk_grid_attach(GTK_GRID(m_grid), first, left, m_rowCount, 1, 1);
  // !!first is 1 or 0: a leading widget takes one column, so the box starts one further right and
  // is one narrower.
  gtk_grid_attach(GTK_GRID(m_grid), m_row, left + !!first, m_rowCount, width - !!first, 1);
  m_label = first && GTK_IS_LABEL(first) ? GTK_LABEL(first) : nullptr;
  m_isRowEmpty = true;
  m_rowHasField = false;
  return m_row;
}

void Layout::AddToRow(GtkWidget* widget, bool expands) {
  gtk_box_pack_start(GTK_BOX(m_row), widget, expands, true, 0);
  if (m_label && expands) gtk_label_set_mnemonic_widget(m_label, widget);  // for screen readers
  m_isRowEmpty = false;
}

}  // namespace Kovra::SetupWindow
