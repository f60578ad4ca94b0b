/*
 * Turns a table of controls into a modal GTK window and connects it to an IWindowHandler. The
 * constructor makes a Field for each control, lets Layout place it and connects its signals. Run
 * has the handler fill in the fields, shows the window and loops until Close. User actions reach
 * the handler through Notify, and the handler works on controls by id through the IWindow methods.
 * The flag m_suppressesNotifications is shared by both directions, so that changes made by the
 * program do not come back as user actions.
 */
#include "SetupWindow/Form.h"

#include <algorithm>
#include <cctype>
#include <utility>

#include "SetupWindow/Icon.h"
#include "SetupWindow/Layout.h"

namespace Kovra::SetupWindow {

namespace {

// Applies to reports only; editable text areas take their line count from the table.
constexpr int kReportLineCount = 10;

// Strings that GLib allocates must go back through g_free, not delete. unique_ptr skips the call
// for null.
struct FreeText {
  void operator()(char* text) const { g_free(text); }
};
using OwnedText = std::unique_ptr<char, FreeText>;

// The view owns the buffer, so callers must not release it.
GtkTextBuffer* GetBuffer(GtkWidget* lines) { return gtk_text_view_get_buffer(GTK_TEXT_VIEW(lines)); }

// Puts a text view into a frame with room for `lineCount` lines, and with scroll bars if there is more text.
GtkWidget* AddFrame(GtkWidget* lines, int lineCount) {
  // Measures the height in the view's own font: n - 1 line breaks make n lines, so ten lines need
  // nine breaks. `lineCount` must be at least 1, since a negative string length would throw.
  PangoLayout* const layout = gtk_widget_create_pango_layout(lines, std::string(lineCount - 1, '\n').c_str());
  int height = 0;
  pango_layout_get_pixel_size(layout, nullptr, &height);
  g_object_unref(layout);

  GtkWidget* const widget = gtk_scrolled_window_new(nullptr, nullptr);
  GtkScrolledWindow* const frame = GTK_SCROLLED_WINDOW(widget);
  gtk_scrolled_window_set_shadow_type(frame, GTK_SHADOW_IN);
  gtk_scrolled_window_set_overlay_scrolling(frame, false);  // keeps the scroll bars in sight
  // The view's top and bottom margins use up about one kGap of the extra height.
  gtk_widget_set_size_request(widget, -1, height + 2 * kGap);
  gtk_container_add(GTK_CONTAINER(frame), lines);
  return widget;
}

GtkWidget* MakeTextView(bool isReport) {
  GtkWidget* const lines = gtk_text_view_new();
  GtkTextView* const view = GTK_TEXT_VIEW(lines);
  // The Tab key moves on to the next control instead of inserting a tab.
  gtk_text_view_set_accepts_tab(view, false);
  gtk_text_view_set_wrap_mode(view, GTK_WRAP_WORD);  // wrapping inside words would display hyphens
  gtk_text_view_set_editable(view, !isReport);
  gtk_text_view_set_cursor_visible(view, !isReport);
  gtk_text_view_set_left_margin(view, kGap);
  gtk_text_view_set_right_margin(view, kGap);
  gtk_text_view_set_top_margin(view, kGap / 2);
  gtk_text_view_set_bottom_margin(view, kGap / 2);
  return lines;
}

// Runs before GTK inserts the text and rejects it as a whole: pasting "12a" inserts nothing, not
// "12". GTK emits the same signal when the program sets the text, so SetText on a number field is
// filtered too. The lambda takes unsigned char because isdigit is undefined for negative values,
// which bytes of UTF-8 text can have.
void AcceptOnlyDigits(GtkEditable* entry, const char* text, int length, int*, void*) {
  if (!std::all_of(text, text + length, [](unsigned char c) { return std::isdigit(c); }))
    g_signal_stop_emission_by_name(entry, "insert-text");
}

}  // namespace

// Builds the whole window but neither shows it nor calls the handler; both happen in Run. A null
// parent centers the window on the screen.
Form::Form(std::span<const Control> controls, IWindowHandler& handler, GtkWindow* parent)
    : m_handler(handler),
      m_window(GTK_WINDOW(gtk_window_new(GTK_WINDOW_TOPLEVEL))),
      m_loop(g_main_loop_new(nullptr, false)) {
  gtk_window_set_transient_for(m_window, parent);
  gtk_window_set_modal(m_window, true);
  gtk_window_set_resizable(m_window, false);
  gtk_window_set_type_hint(m_window, GDK_WINDOW_TYPE_HINT_DIALOG);
  gtk_window_set_position(m_window, parent ? GTK_WIN_POS_CENTER_ON_PARENT : GTK_WIN_POS_CENTER);

  // The layout holds only the state needed while controls are placed, so it can go when the
  // constructor ends. It depends on getting the controls in table order.
  Layout layout(m_window, controls);
  for (const Control& control : controls) {
    Field& field = CreateField(control);
    layout.Add(control, field.frame);
    ConnectSignals(field);
    if (control.kind == Kind::OkButton) {
      // GTK accepts a widget as the default only if this is set first. The entries activate the
      // default widget, so Enter in one of them clicks OK.
      gtk_widget_set_can_default(field.widget, true);
      gtk_window_set_default(m_window, field.widget);
      m_cancelButton = field.widget;
    }
    if (control.kind == Kind::CancelButton) m_cancelButton = field.widget;
  }
  // Closing the window clicks the button, so the handler sees an ordinary Click and decides
  // whether to call Close. Returning true keeps GTK from destroying the window, which is left to
  // the destructor.
  const auto cancel = +[](GtkWidget*, GdkEvent*, Form* form) -> gboolean {
    gtk_button_clicked(GTK_BUTTON(form->m_cancelButton));
    return true;
  };
  g_signal_connect(m_window, "delete-event", G_CALLBACK(cancel), this);
  // Escape takes the same path, because gtk_window_close leads to a delete-event. Other keys
  // return false and go on to the focused control.
  const auto onKey = +[](GtkWidget* window, GdkEventKey* event, Form*) -> gboolean {
    if (event->keyval == GDK_KEY_Escape) gtk_window_close(GTK_WINDOW(window));
    return event->keyval == GDK_KEY_Escape;
  };
  g_signal_connect(m_window, "key-press-event", G_CALLBACK(onKey), this);
}

Form::~Form() {
  // m_fields is destroyed after this body, so the Field pointers held by signal handlers stay
  // valid while the widgets go away.
  gtk_widget_destroy(GTK_WIDGET(m_window));
  // Flushing removes the window from the screen now; the application may never run a main loop.
  gdk_display_flush(gdk_display_get_default());
  g_main_loop_unref(m_loop);
}

bool Form::Run() {
  // Filling in the initial values must not look like editing, so the handler gets no Change or
  // Click for it.
  WithoutNotifications([&] { m_handler.Initialize(*this); });
  gtk_widget_show(GTK_WIDGET(m_window));
  g_main_loop_run(m_loop);
  // The loop has ended and no GTK frames lie between here and the caller, so the exception can
  // travel on. It takes precedence over the confirmation.
  if (m_failure) std::rethrow_exception(m_failure);
  return m_isConfirmed;
}

// Ends only this form's loop. The window stays on the screen until the form is destroyed.
void Form::Close(bool isConfirmed) {
  m_isConfirmed = isConfirmed;
  g_main_loop_quit(m_loop);
}

// Returns null for an unknown id, which the public methods treat as an empty value or as nothing
// to do. If several controls share an id, the first in the table is found.
const Form::Field* Form::Find(int control) const {
  const auto found =
      std::ranges::find_if(m_fields, [&](const Field& field) { return field.control->id == control; });
  return found == m_fields.end() ? nullptr : &*found;
}

Form::Field& Form::CreateField(const Control& control) {
  Field& field = m_fields.emplace_back(this, &control);
  switch (control.kind) {
    case Kind::Title:
      gtk_window_set_title(m_window, control.caption);
      [[fallthrough]];
    case Kind::Icon:
    case Kind::GroupEnd:
      // These kinds have no widget of their own. `frame` stays null, which is fine for Layout
      // because it does not use the widget of these kinds.
      field.widget = GTK_WIDGET(m_window);
      return field;
    case Kind::Label:
      field.widget = gtk_label_new(control.caption);
      gtk_label_set_xalign(GTK_LABEL(field.widget), 0);
      break;
    case Kind::Group:
      field.widget = gtk_frame_new(control.caption);
      break;
    case Kind::Lines:
    case Kind::Report: {
      const bool isReport = control.kind == Kind::Report;
      field.widget = MakeTextView(isReport);
      field.frame = AddFrame(field.widget, isReport ? kReportLineCount : control.lineCount);
      break;
    }
    case Kind::Text:
    case Kind::Number:
    case Kind::Password:
    case Kind::Suggestions:
      field.widget = gtk_entry_new();
      // GTK takes a limit of 0 as no limit.
      gtk_entry_set_max_length(GTK_ENTRY(field.widget), control.maxLength);
      gtk_entry_set_activates_default(GTK_ENTRY(field.widget), true);
      gtk_entry_set_visibility(GTK_ENTRY(field.widget), control.kind != Kind::Password);
      if (control.kind == Kind::Number) gtk_entry_set_width_chars(GTK_ENTRY(field.widget), 6);
      if (control.kind == Kind::Password)
        gtk_entry_set_input_purpose(GTK_ENTRY(field.widget), GTK_INPUT_PURPOSE_PASSWORD);
      break;
    case Kind::Choice:
      field.widget = gtk_combo_box_text_new();
      break;
    case Kind::Check:
      field.widget = gtk_check_button_new_with_label(control.caption);
      break;
    case Kind::Radio:
      // Joining the first radio button puts all radio buttons of the window into one group, even
      // if they sit in different frames. Checking one unchecks the others.
      field.widget = gtk_radio_button_new_with_label_from_widget(
          m_firstRadio ? GTK_RADIO_BUTTON(m_firstRadio) : nullptr, control.caption);
      if (!m_firstRadio) m_firstRadio = field.widget;
      break;
    case Kind::Button:
    case Kind::OkButton:
    case Kind::CancelButton:
      field.widget = gtk_button_new_with_label(control.caption);
      break;
  }
  // Only text areas have a frame by now, their scrolled window. For suggestions the frame becomes
  // a box, which holds the entry and later the button that opens the list.
  if (!field.frame) field.frame = field.widget;
  if (control.kind == Kind::Suggestions) {
    field.frame = gtk_box_new(GTK_ORIENTATION_HORIZONTAL, 0);
    gtk_style_context_add_class(gtk_widget_get_style_context(field.frame), GTK_STYLE_CLASS_LINKED);
    gtk_box_pack_start(GTK_BOX(field.frame), field.widget, true, true, 0);
  }
  gtk_widget_set_name(field.widget, std::to_string(control.id).c_str());
  gtk_widget_show_all(field.frame);
  return field;
}

// The callbacks receive the Field as their user data and find the form and the control id through
// it.
void Form::ConnectSignals(Field& field) {
  // The first parameter is the emitter, which differs between entries, combo boxes and text
  // buffers. Taking it as void* lets one function serve them all.
  const auto onEdit = +[](void*, Field* edited) { edited->form->Notify(&IWindowHandler::Change, *edited); };
  const auto onPress =
      +[](void*, Field* pressed) { pressed->form->Notify(&IWindowHandler::Click, *pressed); };
  switch (field.control->kind) {
    case Kind::Number:
      g_signal_connect(field.widget, "insert-text", G_CALLBACK(AcceptOnlyDigits), nullptr);
      [[fallthrough]];
    case Kind::Text:
    case Kind::Password:
      g_signal_connect(field.widget, "changed", G_CALLBACK(onEdit), &field);
      return;
    case Kind::Choice: {
      g_signal_connect(field.widget, "changed", G_CALLBACK(onEdit), &field);
      const auto onPopup = +[](GtkWidget* list, GParamSpec*, Field* opened) {
        // The property changes both when the list opens and when it closes; only opening is
        // reported.
        gboolean isOpen = false;
        g_object_get(list, "popup-shown", &isOpen, nullptr);
        if (isOpen) opened->form->Notify(&IWindowHandler::OpenList, *opened);
      };
      g_signal_connect(field.widget, "notify::popup-shown", G_CALLBACK(onPopup), &field);
      return;
    }
    case Kind::Suggestions: {
      g_signal_connect(field.widget, "changed", G_CALLBACK(onEdit), &field);
      GtkWidget* const button = gtk_button_new_from_icon_name("pan-down-symbolic", GTK_ICON_SIZE_BUTTON);
      gtk_widget_set_name(button, (std::to_string(field.control->id) + "List").c_str());
      gtk_box_pack_start(GTK_BOX(field.frame), button, false, true, 0);
      // CreateField has already shown the frame and what was in it, so a button added later must
      // be shown separately.
      gtk_widget_show(button);
      const auto onOpen = +[](GtkWidget*, Field* opened) { opened->form->OpenList(*opened); };
      g_signal_connect(button, "clicked", G_CALLBACK(onOpen), &field);
      return;
    }
    case Kind::Lines: {
      const auto onType =
          +[](GtkTextBuffer* buffer, GtkTextIter* place, char* text, int length, Field* typed) {
            const int limit = typed->control->maxLength;
            const bool isTyped = limit > 0 && !typed->form->m_suppressesNotifications;
            // Counts characters, not bytes, and rejects an insertion as a whole. With a limit of
            // 100 and 98 characters present, pasting two is accepted and pasting three is not.
            // Text set by the program passes, since notifications are suppressed then, and a limit
            // of 0 turns the check off.
            if (isTyped && gtk_text_buffer_get_char_count(buffer) + g_utf8_strlen(text, length) > limit)
              g_signal_stop_emission_by_name(buffer, "insert-text");
            (void)place;
          };
      g_signal_connect(GetBuffer(field.widget), "insert-text", G_CALLBACK(onType), &field);
      g_signal_connect(GetBuffer(field.widget), "changed", G_CALLBACK(onEdit), &field);
      return;
    }
    case Kind::Check:
      g_signal_connect(field.widget, "toggled", G_CALLBACK(onPress), &field);
      return;
    case Kind::Radio: {
      const auto onToggle = +[](GtkToggleButton* button, Field* toggled) {
        // Choosing a radio button toggles two of them, the old one off and the new one on. Only
        // the new one counts as a click.
        if (gtk_toggle_button_get_active(button)) toggled->form->Notify(&IWindowHandler::Click, *toggled);
      };
      g_signal_connect(field.widget, "toggled", G_CALLBACK(onToggle), &field);
      return;
    }
    case Kind::Button:
    case Kind::OkButton:
    case Kind::CancelButton:
      g_signal_connect(field.widget, "clicked", G_CALLBACK(onPress), &field);
      return;
    default:
      return;
  }
}

void Form::Notify(void (IWindowHandler::*event)(IWindow&, int), const Field& field) noexcept {
  // Suppressed events are dropped, not delivered later.
  if (m_suppressesNotifications) return;
  try {
    (m_handler.*event)(*this, field.control->id);
  } catch (...) {
    m_failure = std::current_exception();
    Close(false);
  }
}

template <class Change>
void Form::WithoutNotifications(Change&& change) {
  // Restoring the previous value instead of false allows nesting: when Initialize calls SetText
  // inside Run, the inner call leaves notifications suppressed for the rest of Initialize.
  const bool wasSuppressing = std::exchange(m_suppressesNotifications, true);
  change();
  m_suppressesNotifications = wasSuppressing;
}

void Form::OpenList(const Field& field) {
  // The handler goes first so that it can supply the entries with SetList, which stores them in
  // this same field. Without entries no menu appears.
  Notify(&IWindowHandler::OpenList, field);
  if (field.suggestions.empty()) return;
  GtkWidget* const menu = gtk_menu_new();
  gtk_menu_attach_to_widget(GTK_MENU(menu), field.frame, nullptr);
  for (const std::string& suggestion : field.suggestions) {
    // An item made with a plain label shows underscores as they are, so the text read back on
    // activation equals the suggestion.
    GtkWidget* const item = gtk_menu_item_new_with_label(suggestion.c_str());
    const auto onChoose = +[](GtkMenuItem* chosen, GtkEntry* entry) {
      // Setting the entry emits "changed", so the handler gets the same Change event as for
      // typing.
      gtk_entry_set_text(entry, gtk_menu_item_get_label(chosen));
    };
    g_signal_connect(item, "activate", G_CALLBACK(onChoose), field.widget);
    gtk_menu_shell_append(GTK_MENU_SHELL(menu), item);
  }
  const auto onClosed = +[](GtkWidget* closed, void*) {
    // Destruction is deferred because the item's activation may still be pending. The extra reference keeps
    // the menu alive if its window is destroyed first.
    g_idle_add_once(
        +[](void* widget) {
          gtk_widget_destroy(GTK_WIDGET(widget));
          g_object_unref(widget);
        },
        g_object_ref(closed));
  };
  // The signal comes when the menu is finished with, whether or not an item was chosen.
  g_signal_connect(menu, "selection-done", G_CALLBACK(onClosed), nullptr);
  gtk_widget_show_all(menu);
  // The menu's top left corner meets the bottom left corner of the field, so it opens like a
  // drop-down list.
  gtk_menu_popup_at_widget(GTK_MENU(menu), field.frame, GDK_GRAVITY_SOUTH_WEST, GDK_GRAVITY_NORTH_WEST,
                           nullptr);
}

std::string Form::GetText(int control) const {
  const Field* const field = Find(control);
  if (!field) return "";
  // Some GTK getters return null for an absent text, from which a std::string must not be built.
  const auto orEmpty = [](const char* text) { return std::string(text ? text : ""); };
  switch (field->control->kind) {
    case Kind::Title:
      return orEmpty(gtk_window_get_title(m_window));
    case Kind::Label:
      return gtk_label_get_text(GTK_LABEL(field->widget));
    case Kind::Group:
      return orEmpty(gtk_frame_get_label(GTK_FRAME(field->widget)));
    case Kind::Text:
    case Kind::Number:
    case Kind::Password:
    case Kind::Suggestions:
      return gtk_entry_get_text(GTK_ENTRY(field->widget));
    case Kind::Lines:
    case Kind::Report: {
      GtkTextIter begin, end;
      gtk_text_buffer_get_bounds(GetBuffer(field->widget), &begin, &end);
      // The temporary lives to the end of the statement, so the result is copied before the buffer
      // is freed.
      return OwnedText(gtk_text_buffer_get_text(GetBuffer(field->widget), &begin, &end, true)).get();
    }
    case Kind::Choice:
      // GTK returns null if no entry is selected, which becomes an empty string.
      return orEmpty(OwnedText(gtk_combo_box_text_get_active_text(GTK_COMBO_BOX_TEXT(field->widget))).get());
    case Kind::Check:
    case Kind::Radio:
    case Kind::Button:
    case Kind::OkButton:
    case Kind::CancelButton:
      return orEmpty(gtk_button_get_label(GTK_BUTTON(field->widget)));
    default:
      return "";
  }
}

void Form::SetText(int control, const std::string& text) {
  const Field* const field = Find(control);
  if (!field) return;
  WithoutNotifications([&] {
    switch (field->control->kind) {
      case Kind::Title:
        return gtk_window_set_title(m_window, text.c_str());
      case Kind::Label:
        return gtk_label_set_text(GTK_LABEL(field->widget), text.c_str());
      case Kind::Group:
        return gtk_frame_set_label(GTK_FRAME(field->widget), text.c_str());
      case Kind::Text:
      case Kind::Number:
      case Kind::Password:
      case Kind::Suggestions: {
        // The limit applies only to typing, so a longer stored value must not be truncated.
        const int limit = field->control->maxLength;
        const auto length = static_cast<int>(g_utf8_strlen(text.c_str(), -1));
        // With a limit of 10, a text of 14 characters raises the limit to 14, while one of 5
        // leaves it at 10. Without a limit the entry stays unlimited. The new limit must be in
        // place before the text is set, because GTK cuts the text to it.
        gtk_entry_set_max_length(GTK_ENTRY(field->widget), limit > 0 ? std::max(limit, length) : 0);
        return gtk_entry_set_text(GTK_ENTRY(field->widget), text.c_str());
      }
      case Kind::Lines:
      case Kind::Report:
        return gtk_text_buffer_set_text(GetBuffer(field->widget), text.c_str(), -1);
      case Kind::Choice: {
        GtkComboBox* const list = GTK_COMBO_BOX(field->widget);
        gtk_combo_box_set_active(list, -1);
        const int count = gtk_tree_model_iter_n_children(gtk_combo_box_get_model(list), nullptr);
        // Selects the entries one by one until GetText returns the wanted text, so the first match
        // wins. Each step emits "changed", which is suppressed here. Without a match nothing stays
        // selected, and GetText then returns an empty string.
        for (int i = 0; i < count; ++i) {
          gtk_combo_box_set_active(list, i);
          if (GetText(control) == text) return;
        }
        return gtk_combo_box_set_active(list, -1);
      }
      case Kind::Check:
      case Kind::Radio:
      case Kind::Button:
      case Kind::OkButton:
      case Kind::CancelButton:
        return gtk_button_set_label(GTK_BUTTON(field->widget), text.c_str());
      default:
        return;
    }
  });
}

bool Form::IsChecked(int control) const {
  const Field* const field = Find(control);
  // Check boxes and radio buttons both derive from GtkToggleButton; other kinds of controls count
  // as unchecked.
  return field && GTK_IS_TOGGLE_BUTTON(field->widget) &&
         gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(field->widget));
}

// GTK keeps one radio button of a group active, so a radio button is cleared by checking another
// one, not by passing false for it.
void Form::SetChecked(int control, bool isChecked) {
  const Field* const field = Find(control);
  if (!field || !GTK_IS_TOGGLE_BUTTON(field->widget)) return;
  WithoutNotifications([&] { gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(field->widget), isChecked); });
}

void Form::SetList(int control, const std::vector<std::string>& entries) {
  const Field* const field = Find(control);
  if (!field) return;
  if (field->control->kind == Kind::Suggestions) {
    // The entries are only stored here; OpenList builds its menu from them each time.
    const_cast<Field*>(field)->suggestions = entries;
  } else if (field->control->kind == Kind::Choice) {
    WithoutNotifications([&] {
      GtkComboBoxText* const list = GTK_COMBO_BOX_TEXT(field->widget);
      // This also clears the selection, so a caller that wants to keep a value must set it again
      // with SetText.
      gtk_combo_box_text_remove_all(list);
      for (const std::string& entry : entries) gtk_combo_box_text_append_text(list, entry.c_str());
    });
  }
}

void Form::SetEnabled(int control, bool isEnabled) {
  // GTK disables the contents of a container along with it, so disabling a group disables the
  // controls inside it.
  if (const Field* const field = Find(control)) gtk_widget_set_sensitive(field->frame, isEnabled);
}

void Form::SetVisible(int control, bool isVisible) {
  const Field* const field = Find(control);
  if (!field) return;
  // A label is a control of its own and stays visible when the field beside it is hidden.
  if (field->control->kind != Kind::Icon) return gtk_widget_set_visible(field->frame, isVisible);
  // The icon belongs to the window and has no widget, so showing it means setting a picture and
  // hiding it means setting none. The window takes its own reference.
  GdkPixbuf* const icon = isVisible ? DrawIcon() : nullptr;
  gtk_window_set_icon(m_window, icon);
  if (icon) g_object_unref(icon);
}

}  // namespace Kovra::SetupWindow
