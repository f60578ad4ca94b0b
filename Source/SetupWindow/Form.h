#pragma once

#include <gtk/gtk.h>

#include <deque>
#include <exception>
#include <string>
#include <vector>

#include "SetupWindow/SetupWindow.h"

namespace Kovra::SetupWindow {

// The GTK implementation of IWindow: a modal window built from a table of controls. The table and the handler
// must outlive it. It is used only on the thread that runs GLib's main loop.
class Form : public IWindow {
 public:
  Form(std::span<const Control> controls, IWindowHandler& handler, GtkWindow* parent);
  ~Form() override;
  Form(const Form&) = delete;
  Form& operator=(const Form&) = delete;

  GtkWindow* GetWindow() const { return m_window; }
  // Shows the window, as described for IDesktop::Run.
  bool Run();

  std::string GetText(int control) const override;
  void SetText(int control, const std::string& text) override;
  bool IsChecked(int control) const override;
  void SetChecked(int control, bool isChecked) override;
  void SetList(int control, const std::vector<std::string>& entries) override;
  void SetEnabled(int control, bool isEnabled) override;
  void SetVisible(int control, bool isVisible) override;
  void Close(bool isConfirmed) override;

 private:
  // A control and its widgets. Signal handlers keep pointers to it, so m_fields is a deque.
  struct Field {
    Form* form;
    const Control* control;
    GtkWidget* widget = nullptr;
    // The outermost widget, on which SetVisible and SetEnabled act: `widget` or its container.
    GtkWidget* frame = nullptr;
    std::vector<std::string> suggestions = {};
  };

  const Field* Find(int control) const;
  Field& CreateField(const Control& control);
  void ConnectSignals(Field& field);
  void OpenList(const Field& field);

  // Notifies the handler of a user action. Exceptions must not unwind through GTK's C frames, so an exception
  // closes the window and is rethrown by Run.
  void Notify(void (IWindowHandler::*event)(IWindow&, int), const Field& field) noexcept;
  // Changes a control without notifying the handler.
  template <class Change>
  void WithoutNotifications(Change&& change);

  IWindowHandler& m_handler;
  GtkWindow* const m_window;
  GMainLoop* const m_loop;
  std::deque<Field> m_fields;
  GtkWidget* m_firstRadio = nullptr;
  GtkWidget* m_cancelButton = nullptr;  // the OK button if the window has no Cancel button
  bool m_suppressesNotifications = false;
  bool m_isConfirmed = false;
  std::exception_ptr m_failure;
};

}  // namespace Kovra::SetupWindow
