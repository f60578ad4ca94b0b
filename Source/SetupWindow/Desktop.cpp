/*
 * Runs the setup dialogs with GTK. KovraOpenDesktop acquires GLib's default main context, starts
 * GTK if necessary and returns a Desktop, which holds the context until it is destroyed. Run, the
 * message boxes and the file dialog block their caller in a nested main loop until the user is
 * done. They share m_front, the window opened last by Run: it is the parent of the next window and
 * shows the busy cursor. Await keeps events flowing while a worker thread does slow work.
 */
#include <gtk/gtk.h>
#ifdef GDK_WINDOWING_X11
#include <gdk/gdkx.h>
#endif

#include <thread>
#include <utility>
#include <vector>

#include "SetupWindow/Form.h"
#include "SetupWindow/SetupWindow.h"

namespace Kovra::SetupWindow {

namespace {

// The GTK implementation of IDesktop.
class Desktop : public IDesktop {
 public:
  // The calling thread must have acquired GLib's default main context. The destructor releases it.
  Desktop() = default;
  ~Desktop() override { g_main_context_release(nullptr); }
  Desktop(const Desktop&) = delete;
  Desktop& operator=(const Desktop&) = delete;

  // The form takes the current front window as its parent before ParentScope puts the form's own
  // window in that place. On return the scope ends first, because it is declared last, so m_front
  // is restored before the form destroys its window. Calls can nest: a window opened from a
  // handler gives m_front back to the one below it.
  bool Run(WindowType type, IWindowHandler& handler) override {
    Form form(GetControls(type), handler, m_front);
    const ParentScope scope(*this, form.GetWindow());
    return form.Run();
  }

  void ShowError(const std::string& title, const std::string& text) override {
    ShowMessage(GTK_MESSAGE_WARNING, GTK_BUTTONS_OK, title, text);
  }

  // Both the No button and closing the box count as false.
  bool Ask(const std::string& title, const std::string& question) override {
    return ShowMessage(GTK_MESSAGE_QUESTION, GTK_BUTTONS_YES_NO, title, question) == GTK_RESPONSE_YES;
  }

  std::optional<std::string> PickFile() override {
    GtkWidget* const dialog =
        gtk_file_chooser_dialog_new(nullptr, m_front, GTK_FILE_CHOOSER_ACTION_OPEN, "_Cancel",
                                    GTK_RESPONSE_CANCEL, "_Open", GTK_RESPONSE_ACCEPT, nullptr);
    // Stays empty if the user cancels or closes the dialog, or if the chosen file has no local
    // path, for which GTK returns null.
    std::optional<std::string> path;
    if (gtk_dialog_run(GTK_DIALOG(dialog)) == GTK_RESPONSE_ACCEPT) {
      char* const name = gtk_file_chooser_get_filename(GTK_FILE_CHOOSER(dialog));
      if (name) path = name;
      g_free(name);
    }
    gtk_widget_destroy(dialog);
    return path;
  }

  void BringForward(int processId) override {
#ifdef GDK_WINDOWING_X11
    GdkDisplay* const display = gdk_display_get_default();
    // A GTK built with X11 support can still run on Wayland, which has no such window list.
    if (!GDK_IS_X11_DISPLAY(display)) return;
    // The window manager publishes its windows on the root window, and a window may name its
    // process in a property of its own. Windows without that property are passed over, and every
    // match is asked to take the focus.
    for (const unsigned long id : GetProperty(gdk_get_default_root_window(), "_NET_CLIENT_LIST")) {
      GdkWindow* const window = gdk_x11_window_foreign_new_for_display(display, id);
      if (!window) continue;  // the window has just been closed
      const std::vector<unsigned long> owner = GetProperty(window, "_NET_WM_PID");
      if (!owner.empty() && owner[0] == static_cast<unsigned long>(processId))
        gdk_window_focus(window, GDK_CURRENT_TIME);
      g_object_unref(window);
    }
#endif
  }

  void Await(const std::function<void()>& work) override {
    // An invisible widget grabs the input, so that the windows ignore it.
    GtkWidget* const inputSink = gtk_invisible_new();
    gtk_widget_show(inputSink);
    gtk_grab_add(inputSink);
    SetCursor("wait");

    GMainLoop* const loop = g_main_loop_new(nullptr, false);
    // The work runs off the GTK thread, so it must not touch widgets. The idle callback runs on
    // this thread, inside the loop below, so the loop cannot miss the signal to quit even if the
    // work ends before the loop starts.
    std::thread worker([&] {
      work();
      g_idle_add_once(
          +[](void* ended) { g_main_loop_quit(static_cast<GMainLoop*>(ended)); }, loop);
    });
    g_main_loop_run(loop);
    // Destroying a std::thread that has not been joined would terminate the process.
    worker.join();
    g_main_loop_unref(loop);

    SetCursor(nullptr);
    gtk_grab_remove(inputSink);
    gtk_widget_destroy(inputSink);
  }

 private:
  // Makes a window the parent of new windows for the lifetime of this object.
  class ParentScope {
   public:
    ParentScope(Desktop& desktop, GtkWindow* window)
        : m_desktop(desktop), m_previous(std::exchange(desktop.m_front, window)) {}
    ~ParentScope() { m_desktop.m_front = m_previous; }
    ParentScope(const ParentScope&) = delete;

   private:
    Desktop& m_desktop;
    GtkWindow* const m_previous;
  };

#ifdef GDK_WINDOWING_X11
  // Reads a property made of 32-bit items, which GDK delivers as an array of unsigned long even
  // where long has 64 bits. The size is in bytes: with 8-byte longs, 24 bytes give three values. A
  // property that cannot be read gives an empty result.
  static std::vector<unsigned long> GetProperty(GdkWindow* window, const char* name) {
    int size = 0;
    unsigned char* data = nullptr;
    if (!gdk_property_get(window, gdk_atom_intern(name, false), GDK_NONE, 0, 1 << 20, false, nullptr, nullptr,
                          &size, &data))
      return {};
    const auto* const numbers = reinterpret_cast<const unsigned long*>(data);
    std::vector<unsigned long> values(numbers, numbers + size / sizeof(unsigned long));
    g_free(data);
    return values;
  }
#endif

  int ShowMessage(GtkMessageType type, GtkButtonsType buttons, const std::string& title,
                  const std::string& text) {
    // Passing the text through "%s" keeps percent signs in it from being read as format
    // directives.
    GtkWidget* const box =
        gtk_message_dialog_new(m_front, GTK_DIALOG_MODAL, type, buttons, "%s", text.c_str());
    gtk_window_set_title(GTK_WINDOW(box), title.c_str());
    if (!m_front) gtk_window_set_position(GTK_WINDOW(box), GTK_WIN_POS_CENTER);
    const int answer = gtk_dialog_run(GTK_DIALOG(box));
    gtk_widget_destroy(box);
    // Takes the box off the screen now, even if no main loop runs afterwards.
    gdk_display_flush(gdk_display_get_default());
    return answer;
  }

  void SetCursor(const char* name) {
    // A widget has a GdkWindow only once it is realized, so this can be null even with a front
    // window.
    GdkWindow* const window = m_front ? gtk_widget_get_window(GTK_WIDGET(m_front)) : nullptr;
    if (!window) return;
    GdkCursor* const cursor = name ? gdk_cursor_new_from_name(gdk_window_get_display(window), name) : nullptr;
    // A null cursor restores the inherited one. The window keeps its own reference, so ours can be
    // dropped.
    gdk_window_set_cursor(window, cursor);
    if (cursor) g_object_unref(cursor);
  }

  GtkWindow* m_front = nullptr;
};

// Initializes GTK unless the application has already done so. Returns false if there is no display.
bool StartGtk() {
  if (gdk_display_get_default()) return true;
  // GTK would otherwise call setlocale, which changes how the application formats numbers.
  static const bool leavesLocaleAlone = (gtk_disable_setlocale(), true);
  (void)leavesLocaleAlone;
  // Unlike gtk_init, this reports a missing display to the caller instead of ending the process.
  return gtk_init_check(nullptr, nullptr);
}

}  // namespace

// On success the acquired context passes to the Desktop, whose destructor releases it. On failure
// nothing stays acquired, and `reason` tells the user what to do. GLib counts acquisitions per
// owner, so a thread that already owns the context can acquire it again.
extern "C" [[gnu::visibility("default")]] std::unique_ptr<IDesktop> KovraOpenDesktop(void*,
                                                                                     std::string& reason) {
  // Only the thread that owns GLib's main context may show windows. If another thread owns it, this function
  // fails instead of waiting, because that thread may never release it.
  if (!g_main_context_acquire(nullptr)) {
    reason = "another thread runs this application's windows; call the driver from that thread";
    return nullptr;
  }
  if (!StartGtk()) {
    g_main_context_release(nullptr);
    reason =
        "there is no display: set DISPLAY or WAYLAND_DISPLAY, or put all settings in odbc.ini or the "
        "connection string";
    return nullptr;
  }
  return std::make_unique<Desktop>();
}

// An extern "C" symbol carries no parameter types, so a signature that differs from OpenDesktop
// would not be noticed at link time. Here it stops the build.
static_assert(std::is_same_v<decltype(&KovraOpenDesktop), OpenDesktop>);

}  // namespace Kovra::SetupWindow
