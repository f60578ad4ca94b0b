#pragma once

#include "Halvo/Setup/DSNConfiguration.h"
#include "SetupWindow/SetupWindow.h"

namespace Kovra::Halvo {

// The main setup window, in which the user edits a data source or completes the settings of a connection. The
// other windows open from it. An instance exists only during Show, on the calling thread.
class HVMainDialog : private SetupWindow::IWindowHandler {
 public:
  // Shows the window and returns true if the user pressed OK. After Cancel, the caller must discard
  // `configuration`, because the logging and SSL windows may have changed it.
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
  // Enables the fields that the selected authentication type needs, and returns that type.
  static AuthenticationType EnableAuthenticationControls(IWindow& window);
  void CheckEnableButtons(IWindow& window) const;
  bool IsPrompt() const { return m_configuration.GetMode() == DSNConfiguration::Mode::ConnectionPrompt; }

  // Validates the fields and calls `body` with the resulting configuration. Shows a message box if validation
  // fails or `body` throws.
  template <class Body>
  void WithValidFields(const IWindow& window, Body&& body);
  // Returns the message for the first invalid field, or an empty string if all are valid.
  std::string ValidateFields(const IWindow& window) const;
  // Returns a copy of the configuration with the values of the fields applied, except for the data source
  // name.
  DSNConfiguration ReadFields(const IWindow& window) const;
  void DoOkAction(IWindow& window);
  // Fills the list of catalogs or schemas from the server, unless it is already filled.
  void InitializeComboboxes(IWindow& window, int control);

  void Log(Support::LogLevel level, const char* function, const char* message) const;
  void LogEntrance(const char* function) const;

  SetupWindow::IDesktop& m_desktop;
  DSNConfiguration& m_configuration;
  // Whether the lists have been loaded from the server that the fields currently specify.
  bool m_hasCatalogs = false, m_hasSchemas = false;
};

}  // namespace Kovra::Halvo
