#pragma once

#include <functional>
#include <set>

#include "Halvo/Setup/DSNConfiguration.h"
#include "SetupWindow/SetupWindow.h"

namespace Kovra::Halvo {

// The main setup window, in which the user edits a data source or completes the settings of a connection. The
// other windows open from it. An instance exists only during Show, on the calling thread.
class HVMainDialog : private SetupWindow::IWindowHandler {
 public:
  using Save = std::function<void(const DSNConfiguration&)>;

  // Shows the window and returns true if the user pressed OK. `save` is called first; if it throws, the
  // window shows the reason and stays open. After Cancel, the caller must discard `configuration`, because
  // the logging and SSL windows may have changed it.
  static bool Show(SetupWindow::IDesktop& desktop, DSNConfiguration& configuration, const Save& save = {});

 private:
  using IWindow = SetupWindow::IWindow;

  HVMainDialog(SetupWindow::IDesktop& desktop, DSNConfiguration& configuration, const Save& save)
      : m_desktop(desktop), m_configuration(configuration), m_save(save) {}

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
  // Returns the value that a text field gives its setting.
  std::string GetValue(const IWindow& window, int control) const;
  // Returns the message for the first invalid field, or an empty string if all are valid.
  std::string ValidateFields(const IWindow& window) const;
  // Returns a copy of the configuration with the values of the fields applied, except for the data source
  // name.
  DSNConfiguration ReadFields(const IWindow& window) const;
  void DoOkAction(IWindow& window);
  // Is called when a list opens. It fills the catalogs or schemas from the server, unless they are up to
  // date.
  void InitializeComboboxes(IWindow& window, int control);
  void ForgetServerLists() {
    for (const int list : {SetupWindow::kCatalog, SetupWindow::kSchema}) m_loadedLists.erase(list);
  }

  void Log(Support::LogLevel level, const char* function, const char* message) const;
  void LogEntrance(const char* function) const;

  SetupWindow::IDesktop& m_desktop;
  DSNConfiguration& m_configuration;
  const Save& m_save;
  // The controls whose lists are up to date. A change of the server's address removes the catalogs and
  // schemas.
  std::set<int> m_loadedLists;
};

}  // namespace Kovra::Halvo
