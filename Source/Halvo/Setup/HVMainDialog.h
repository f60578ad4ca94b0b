#pragma once

#include "Halvo/Setup/DSNConfiguration.h"
#include "SetupWindow/SetupWindow.h"

namespace Kovra::Halvo {

// The window in which a data source is set up, or a connection completed. Others open from it.
class HVMainDialog : private SetupWindow::IWindowHandler {
 public:
  // True when the user pressed OK. Only then the configuration has what he chose.
  static bool Show(SetupWindow::IDesktop& desktop, DSNConfiguration& configuration);

 private:
  using IWindow = SetupWindow::IWindow;

  HVMainDialog(SetupWindow::IDesktop& desktop, DSNConfiguration& configuration)
      : m_desktop(desktop), m_configuration(configuration) {}

  void Initialize(IWindow& window) override;
  void Click(IWindow& window, int control) override;
  void Change(IWindow& window, int control) override;
  void OpenList(IWindow& window, int control) override { InitializeComboboxes(window, control); }

  void InitializeDialogText(IWindow& window) const;
  void InitializeAuthenticationCombobox(IWindow& window) const;
  void UpdateConnectionTypeControls(IWindow& window) const;
  void CheckEnableAuthenticationControls(IWindow& window) const;
  static AuthenticationType EnableAuthenticationControls(IWindow& window);  // returns the selected type
  void CheckEnableButtons(IWindow& window) const;
  bool IsPrompt() const { return m_configuration.GetMode() == DSNConfiguration::Mode::ConnectionPrompt; }

  // Does the work unless the fields have a fault. Shows that, or what goes wrong.
  template <class Body>
  void UseFields(const IWindow& window, Body&& body);
  std::string FindFault(const IWindow& window) const;
  // The configuration as it would be after OK; the name only if there is one.
  DSNConfiguration ReadFields(const IWindow& window) const;
  void DoOkAction(IWindow& window);
  // Fills the list of catalogs or schemas from the server, unless it is filled already.
  void InitializeComboboxes(IWindow& window, int control);

  void Log(Support::LogLevel level, const char* function, const char* message) const;
  void LogEntrance(const char* function) const;

  SetupWindow::IDesktop& m_desktop;
  DSNConfiguration& m_configuration;
  bool m_hasCatalogs = false, m_hasSchemas = false;  // of the server that the fields name
};

}  // namespace Kovra::Halvo
