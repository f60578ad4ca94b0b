#pragma once

#include <gtk/gtk.h>

#include <deque>
#include <exception>
#include <string>
#include <vector>

#include "SetupWindow/SetupWindow.h"

namespace Kovra::SetupWindow {

// A window made of a list of controls.
class Form : public IWindow {
 public:
  Form(std::span<const Control> controls, IWindowHandler& handler, GtkWindow* parent);
  ~Form() override;
  Form(const Form&) = delete;
  Form& operator=(const Form&) = delete;

  GtkWindow* GetWindow() const { return m_window; }
  bool Run();  // as IDesktop has it

  std::string GetText(int control) const override;
  void SetText(int control, const std::string& text) override;
  bool IsChecked(int control) const override;
  void SetChecked(int control, bool isChecked) override;
  void SetList(int control, const std::vector<std::string>& entries) override;
  void SetEnabled(int control, bool isEnabled) override;
  void SetVisible(int control, bool isVisible) override;
  void Close(bool isConfirmed) override;

 private:
  struct Field {
    Form* form;
    const Control* control;
    GtkWidget* widget = nullptr;
    GtkWidget* frame = nullptr;  // what is shown and enabled: the widget or what stands around it
    std::vector<std::string> suggestions = {};
  };

  const Field* Find(int control) const;
  Field& Make(const Control& control);
  void Connect(Field& field);
  void OpenList(const Field& field);

  // Tells the handler what the user did. No exception may pass GTK's own frames: it waits until Run leaves.
  void Tell(void (IWindowHandler::*event)(IWindow&, int), const Field& field) noexcept;
  // Changes a control without telling the handler.
  template <class Change>
  void SetQuietly(Change&& change);

  IWindowHandler& m_handler;
  GtkWindow* const m_window;
  GMainLoop* const m_loop;
  std::deque<Field> m_fields;
  GtkWidget* m_firstRadio = nullptr;
  GtkWidget* m_cancelButton = nullptr;  // or the only one
  bool m_isQuiet = false;
  bool m_isConfirmed = false;
  std::exception_ptr m_failure;
};

}  // namespace Kovra::SetupWindow
