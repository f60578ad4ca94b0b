/*
 * Adds and edits ODBC data sources through the installer library while a simulated user operates
 * the GTK windows that this opens. The tests queue actions in a SimulatedUser and then call Add or
 * Configure, which blocks until the windows are closed; meanwhile a GLib timer runs the actions
 * from the main loop. Actions look up their widgets in the window that holds the GTK grab.
 * Afterwards the tests compare the texts that were read and the content of user.ini. The
 * SimulatedUser must exist before the blocking call, because its actions are what closes the
 * windows.
 */
#include <gmock/gmock.h>
#include <gtk/gtk.h>
#include <odbcinst.h>

#include <cstdlib>
#include <deque>
#include <functional>
#include <thread>

#include "SetupWindow/SetupWindow.h"
#include "TemporaryFolder.h"

// Drives the real GTK windows on a virtual X display.
namespace Kovra {
namespace {

using namespace SetupWindow;
using testing::AllOf;
using testing::HasSubstr;

// Returns the window or menu that currently receives input.
GtkWidget* GetFront() { return gtk_grab_get_current(); }

// Searches depth first and returns the first match. A null root is returned as it is, so callers
// can pass the result of GetFront while no window is open.
GtkWidget* Find(GtkWidget* root, const std::function<bool(GtkWidget*)>& isWanted) {
  if (!root || isWanted(root)) return root;
  if (!GTK_IS_CONTAINER(root)) return nullptr;
  GList* const children = gtk_container_get_children(GTK_CONTAINER(root));
  GtkWidget* found = nullptr;
  for (GList* child = children; child && !found; child = child->next)
    found = Find(GTK_WIDGET(child->data), isWanted);
  // The list belongs to the caller, but the widgets in it still belong to their container.
  g_list_free(children);
  return found;
}

// The module names each widget after the id of its control.
std::string Widget(int control) { return std::to_string(control); }

// Returns the enabled widget with this name, or null if there is none.
GtkWidget* FindControl(const std::string& name) {
  return Find(GetFront(), [&](GtkWidget* widget) {
    // A disabled widget counts as missing, so an action that needs it is retried until the window
    // enables it.
    return gtk_widget_get_name(widget) == name && gtk_widget_is_sensitive(widget);
  });
}

// One step of the simulated user. It returns false if its widget isn't available yet, and is then retried.
using Action = std::function<bool()>;

Action Type(const std::string& name, const char* text) {
  // The action runs after Type has returned, so it holds a copy of the name. Of the text it copies
  // only the pointer, which must stay valid, as that of a string literal does.
  return [=] {
    GtkWidget* const entry = FindControl(name);
    if (entry) gtk_entry_set_text(GTK_ENTRY(entry), text);
    return entry != nullptr;
  };
}

Action Press(const std::string& name) {
  return [=] {
    GtkWidget* const button = FindControl(name);
    // The click handler runs inside this call. If it waits for another window, the call returns
    // only once that window is closed.
    if (button) gtk_button_clicked(GTK_BUTTON(button));
    return button != nullptr;
  };
}

// Closes the front window if it has exactly this type.
Action Close(GType type) {
  return [=] {
    GtkWidget* const front = GetFront();
    // A message dialog is also a GtkWindow. Only the exact type makes Close(GTK_TYPE_WINDOW) wait
    // while a dialog is still in front.
    const bool isWanted = front && G_OBJECT_TYPE(front) == type;
    if (isWanted) gtk_window_close(GTK_WINDOW(front));
    return isWanted;
  };
}

Action Choose(const std::string& label) {
  return [=] {
    // An open menu holds the grab, so GetFront returns it. Its items are found by their visible
    // label.
    GtkWidget* const item = Find(GetFront(), [&](GtkWidget* widget) {
      return GTK_IS_MENU_ITEM(widget) && gtk_menu_item_get_label(GTK_MENU_ITEM(widget)) == label;
    });
    if (item) gtk_menu_shell_activate_item(GTK_MENU_SHELL(gtk_widget_get_parent(item)), item, true);
    return item != nullptr;
  };
}

Action Read(const std::string& name, std::string& text) {
  // The text is stored when the action runs, so the caller's string must outlive the action.
  return [=, &text] {
    GtkWidget* const lines = FindControl(name);
    if (!lines) return false;
    GtkTextBuffer* const buffer = gtk_text_view_get_buffer(GTK_TEXT_VIEW(lines));
    GtkTextIter begin, end;
    gtk_text_buffer_get_bounds(buffer, &begin, &end);
    char* const content = gtk_text_buffer_get_text(buffer, &begin, &end, true);
    text = content;
    g_free(content);
    return true;
  };
}

Action TypeLines(const std::string& name, const char* text) {
  return [=] {
    GtkWidget* const lines = FindControl(name);
    if (lines) gtk_text_buffer_set_text(gtk_text_view_get_buffer(GTK_TEXT_VIEW(lines)), text, -1);
    return lines != nullptr;
  };
}

// Performs the actions in order, from a timer in GLib's main loop.
class SimulatedUser {
 public:
  explicit SimulatedUser(std::deque<Action> actions)
      : m_actions(std::move(actions)), m_timer(g_timeout_source_new(20)) {
    // An action may block in a nested main loop until a window closes.
    g_source_set_can_recurse(m_timer, true);
    // The timer keeps a pointer to this object, so the object must stay at its address until the
    // destructor removes the timer.
    g_source_set_callback(m_timer, &SimulatedUser::RunNextAction, this, nullptr);
    g_source_attach(m_timer, nullptr);
  }
  ~SimulatedUser() {
    // Destroying the source detaches it, so no later callback can reach this object. The unref
    // then releases the reference that g_timeout_source_new returned.
    g_source_destroy(m_timer);
    g_source_unref(m_timer);
  }
  SimulatedUser(const SimulatedUser&) = delete;

  // A result of 0 shows that each action found its widget. Otherwise the windows closed before the
  // user was done.
  std::size_t CountRemainingActions() const { return m_actions.size(); }

 private:
  static gboolean RunNextAction(void* data) {
    auto& actions = static_cast<SimulatedUser*>(data)->m_actions;
    if (actions.empty()) return true;
    Action action = std::move(actions.front());
    // The action must leave the queue before it runs. If it blocks in a nested loop, the timer
    // fires again there and has to find the next action, not the same one. An action that fails
    // goes back to the front, which keeps the order.
    actions.pop_front();
    if (!action()) actions.push_front(std::move(action));
    return true;
  }

  std::deque<Action> m_actions;
  GSource* const m_timer;
};

class WindowTest : public testing::Test {
 protected:
  // GoogleTest creates a new fixture for each test, so user.ini starts empty each time. The
  // variables direct the installer library to the temporary folder, away from the data sources of
  // the machine.
  WindowTest() {
    s_folder.Write("odbcinst.ini", "[Halvo]\nDriver=" DRIVER_FOLDER "/libHalvoODBC.so\nSetup=" DRIVER_FOLDER
                                   "/libHalvoODBC.so\n");
    s_folder.Write("user.ini", "");
    setenv("ODBCSYSINI", s_folder.GetPath("").c_str(), 1);
    setenv("ODBCINI", s_folder.GetPath("user.ini").c_str(), 1);
    setenv("GDK_BACKEND", "x11", 1);  // avoids the developer's own Wayland display
  }

  static std::string Add() { return Configure(ODBC_ADD_DSN, ""); }
  // Returns "done", or the text of the first installer error.
  static std::string Configure(WORD request, const char* attributes) {
    if (SQLConfigDataSource(nullptr, request, "Halvo", attributes)) return "done";
    DWORD code = 0;
    char text[500] = "";
    SQLInstallerError(1, &code, text, sizeof text, nullptr);
    return text;
  }

  // The installer library remembers the path of odbcinst.ini, so all tests share one folder.
  inline static const TemporaryFolder s_folder{std::filesystem::temp_directory_path()};
};

TEST_F(WindowTest, AddsADataSourceThatWasTested) {
  // A failed attempt to show the window must not prevent later ones.
  const std::string display = std::getenv("DISPLAY");
  unsetenv("DISPLAY");
  EXPECT_THAT(Add(), HasSubstr("there is no display"));
  setenv("DISPLAY", display.c_str(), 1);

  GMainLoop* const loop = g_main_loop_new(nullptr, false);
  // While this loop runs, the other thread owns GLib's default context, so the window can't be
  // shown from here. The wait for the loop to start also matters for g_main_loop_quit: a quit
  // before the start would be lost, and join would never return.
  std::thread other([&] { g_main_loop_run(loop); });
  while (!g_main_loop_is_running(loop)) std::this_thread::yield();
  EXPECT_THAT(Add(), HasSubstr("another thread"));
  g_main_loop_quit(loop);
  other.join();
  g_main_loop_unref(loop);

  std::string result;
  // OK is pressed twice: after the connection test, and again once the schema has been chosen from
  // the menu.
  const SimulatedUser user({Type(Widget(kName), "Sales"), Type(Widget(kHost), "embedded"),
                            Press(Widget(kTest)), Read(Widget(kTestResult), result), Press(Widget(kOk)),
                            Press(Widget(kSchema) + "List"), Choose("sample"), Press(Widget(kOk))});
  EXPECT_EQ(Add(), "done");
  EXPECT_EQ(user.CountRemainingActions(), 0U);
  EXPECT_THAT(result, HasSubstr("Successfully connected"));
  EXPECT_THAT(s_folder.Read("user.ini"),
              AllOf(HasSubstr("[Sales]\nDriver=Halvo\n"), HasSubstr("\nHost=embedded\n"),
                    HasSubstr("\nSchema=sample\n")));
}

TEST_F(WindowTest, SavesNothingWhenAWindowIsClosed) {
  const std::string before = "[Old]\nDriver=Halvo\nHost=h\n";
  s_folder.Write("user.ini", before);
  // The first window to close is the question whether to replace the data source.
  const SimulatedUser user({Type(Widget(kName), "Old"), Press(Widget(kOk)), Close(GTK_TYPE_MESSAGE_DIALOG),
                            Type(Widget(kName), "New"), Close(GTK_TYPE_WINDOW)});
  // Closing the window isn't an error, so "done" doesn't tell whether anything was saved. The
  // comparison of the file does.
  EXPECT_EQ(Add(), "done");
  EXPECT_EQ(user.CountRemainingActions(), 0U);
  EXPECT_EQ(s_folder.Read("user.ini"), before);
}

TEST_F(WindowTest, ShowsAndKeepsLongValues) {
  const std::string description(300, 'd');
  s_folder.Write("user.ini", "[Long]\nDriver=Halvo\nHost=h\nAuthenticationType=Plain\nUID=u\nDescription=" +
                                 description + "\nAdvancedProperties=QueryTimeout=7; HandshakeTimeout=5\n");
  std::string shownDescription, properties;
  // Starts as true so that the test fails if the action that reads it is never run.
  bool isPasswordVisible = true;
  const SimulatedUser user(
      {Read(Widget(kDescription), shownDescription), Read(Widget(kAdvancedProperties), properties),
       [&] {
         GtkWidget* const password = FindControl(Widget(kPassword));
         isPasswordVisible = gtk_entry_get_visibility(GTK_ENTRY(password));
         return true;
       },
       TypeLines(Widget(kAdvancedProperties), "QueryTimeout=8\n\nHandshakeTimeout=6;\na=b"),
       Press(Widget(kOk))});
  // The literal's own terminator follows the explicit one, and this double null ends the attribute
  // list.
  EXPECT_EQ(Configure(ODBC_CONFIG_DSN, "DSN=Long\0"), "done");
  EXPECT_EQ(user.CountRemainingActions(), 0U);
  EXPECT_EQ(shownDescription, description);
  // Each property is shown on its own line, and the space after the semicolon is gone.
  EXPECT_EQ(properties, "QueryTimeout=7;\nHandshakeTimeout=5\n");
  EXPECT_FALSE(isPasswordVisible);
  // Line breaks become semicolons. The empty line disappears, and the semicolon already typed
  // after HandshakeTimeout=6 isn't doubled.
  EXPECT_THAT(s_folder.Read("user.ini"),
              AllOf(HasSubstr("\nDescription=" + description + "\n"),
                    HasSubstr("\nAdvancedProperties=QueryTimeout=8;HandshakeTimeout=6;a=b\n")));
}

}  // namespace
}  // namespace Kovra
