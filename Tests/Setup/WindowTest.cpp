#include <gmock/gmock.h>
#include <gtk/gtk.h>
#include <odbcinst.h>

#include <cstdlib>
#include <deque>
#include <functional>
#include <thread>

#include "SetupWindow/SetupWindow.h"
#include "TemporaryFolder.h"

// The real windows on a screen that nobody sees, used as a person would.
namespace Kovra {
namespace {

using namespace SetupWindow;
using testing::AllOf;
using testing::HasSubstr;

// The window or menu that takes input.
GtkWidget* GetFront() { return gtk_grab_get_current(); }

GtkWidget* Find(GtkWidget* root, const std::function<bool(GtkWidget*)>& isWanted) {
  if (!root || isWanted(root)) return root;
  if (!GTK_IS_CONTAINER(root)) return nullptr;
  GList* const children = gtk_container_get_children(GTK_CONTAINER(root));
  GtkWidget* found = nullptr;
  for (GList* child = children; child && !found; child = child->next)
    found = Find(GTK_WIDGET(child->data), isWanted);
  g_list_free(children);
  return found;
}

// The module names each widget after the id of its control.
std::string Widget(int control) { return std::to_string(control); }

// Returns the widget of that name if it is enabled.
GtkWidget* FindControl(const std::string& name) {
  return Find(GetFront(), [&](GtkWidget* widget) {
    return gtk_widget_get_name(widget) == name && gtk_widget_is_sensitive(widget);
  });
}

// What the person does, one thing after the other; false: not yet.
using Deed = std::function<bool()>;

Deed Type(const std::string& name, const char* text) {
  return [=] {
    GtkWidget* const entry = FindControl(name);
    if (entry) gtk_entry_set_text(GTK_ENTRY(entry), text);
    return entry != nullptr;
  };
}

Deed Press(const std::string& name) {
  return [=] {
    GtkWidget* const button = FindControl(name);
    if (button) gtk_button_clicked(GTK_BUTTON(button));
    return button != nullptr;
  };
}

Deed Choose(const std::string& label) {
  return [=] {
    GtkWidget* const item = Find(GetFront(), [&](GtkWidget* widget) {
      return GTK_IS_MENU_ITEM(widget) && gtk_menu_item_get_label(GTK_MENU_ITEM(widget)) == label;
    });
    if (item) gtk_menu_shell_activate_item(GTK_MENU_SHELL(gtk_widget_get_parent(item)), item, true);
    return item != nullptr;
  };
}

Deed Read(const std::string& name, std::string& text) {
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

class Person {
 public:
  explicit Person(std::deque<Deed> deeds) : m_deeds(std::move(deeds)), m_timer(g_timeout_source_new(20)) {
    g_source_set_can_recurse(m_timer, true);  // a deed may open a window and last until that is closed
    g_source_set_callback(m_timer, &Person::Act, this, nullptr);
    g_source_attach(m_timer, nullptr);
  }
  ~Person() {
    g_source_destroy(m_timer);
    g_source_unref(m_timer);
  }
  Person(const Person&) = delete;

  std::size_t CountDeeds() const { return m_deeds.size(); }

 private:
  static gboolean Act(void* data) {
    auto& deeds = static_cast<Person*>(data)->m_deeds;
    if (deeds.empty()) return true;
    Deed deed = std::move(deeds.front());
    deeds.pop_front();
    if (!deed()) deeds.push_front(std::move(deed));
    return true;
  }

  std::deque<Deed> m_deeds;
  GSource* const m_timer;
};

class WindowTest : public testing::Test {
 protected:
  WindowTest() {
    m_folder.Write("odbcinst.ini", "[Halvo]\nDriver=" DRIVER_FOLDER "/libHalvoODBC.so\nSetup=" DRIVER_FOLDER
                                   "/libHalvoODBC.so\n");
    m_folder.Write("user.ini", "");
    setenv("ODBCSYSINI", m_folder.GetPath("").c_str(), 1);
    setenv("ODBCINI", m_folder.GetPath("user.ini").c_str(), 1);
    setenv("GDK_BACKEND", "x11", 1);  // not the screen of whoever runs the tests
  }

  static std::string Add() {
    if (SQLConfigDataSource(nullptr, ODBC_ADD_DSN, "Halvo", "")) return "added";
    DWORD code = 0;
    char text[500] = "";
    SQLInstallerError(1, &code, text, sizeof text, nullptr);
    return text;
  }

  const TemporaryFolder m_folder;
};

TEST_F(WindowTest, AddsADataSourceThatWasTested) {
  // What keeps windows from being shown does no harm to those that come later.
  const std::string display = std::getenv("DISPLAY");
  unsetenv("DISPLAY");
  EXPECT_THAT(Add(), HasSubstr("there is no display"));
  setenv("DISPLAY", display.c_str(), 1);

  GMainLoop* const loop = g_main_loop_new(nullptr, false);
  std::thread other([&] { g_main_loop_run(loop); });
  while (!g_main_loop_is_running(loop)) std::this_thread::yield();
  EXPECT_THAT(Add(), HasSubstr("another thread"));
  g_main_loop_quit(loop);
  other.join();
  g_main_loop_unref(loop);

  std::string result;
  const Person person({Type(Widget(kName), "Sales"), Type(Widget(kHost), "embedded"), Press(Widget(kTest)),
                       Read(Widget(kTestResult), result), Press(Widget(kOk)), Press(Widget(kSchema) + "List"),
                       Choose("sample"), Press(Widget(kOk))});
  EXPECT_EQ(Add(), "added");
  EXPECT_EQ(person.CountDeeds(), 0U);
  EXPECT_THAT(result, HasSubstr("Successfully connected"));
  EXPECT_THAT(m_folder.Read("user.ini"),
              AllOf(HasSubstr("[Sales]\nDriver=Halvo\n"), HasSubstr("\nHost=embedded\n"),
                    HasSubstr("\nSchema=sample\n")));
}

}  // namespace
}  // namespace Kovra
