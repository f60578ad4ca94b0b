/*
 * Lets the user edit the log level, log path and log namespace that a DSNConfiguration holds.
 * Initialize copies the stored values into the controls, each later change recomputes which
 * controls are enabled, and OK validates the text fields before it writes anything. The handler
 * works on the caller's configuration through a reference, so Cancel needs no undo: nothing has
 * been written by then.
 */
#include "Halvo/Setup/HVLoggingDialog.h"

#include <algorithm>

#include "DSI/Client/DSILog.h"
#include "Halvo/Setup/HVDialogUtils.h"

namespace Kovra::Halvo::HVLoggingDialog {
namespace {

using namespace SetupWindow;
using HVDialogUtils::GetItemText;

constexpr const char* kLevels[] = {"LOG_OFF",  "LOG_FATAL", "LOG_ERROR", "LOG_WARNING",
                                   "LOG_INFO", "LOG_DEBUG", "LOG_TRACE"};  // indexed by LogLevel

struct Field {
  int control;
  const char16_t* key;
  const char* label;
};
constexpr Field kFields[] = {{kLogPath, u"LogPath", "Log Path"},
                             {kLogNamespace, u"LogNamespace", "Log Namespace"}};

class Dialog : public IWindowHandler {
 public:
  Dialog(IDesktop& desktop, DSNConfiguration& configuration)
      : m_desktop(desktop), m_configuration(configuration) {}

  void Initialize(IWindow& window) override {
    LogEntrance("Initialize");
    window.SetList(kLogLevel, {std::begin(kLevels), std::end(kLevels)});
    const auto level = DSI::DSILog::ParseLogLevel(m_configuration.Get(u"LogLevel"));
    // The cast relies on the numeric values of LogLevel following the order of kLevels, from 0 for
    // LOG_OFF to 6 for LOG_TRACE.
    window.SetText(kLogLevel, kLevels[static_cast<int>(level)]);
    for (const Field& field : kFields) window.SetText(field.control, m_configuration.Get(field.key));
    UpdateLogControls(window);
  }
  void Click(IWindow& window, int control) override {
    if (control == kOk) DoOkAction(window);
    if (control == kCancel) DoCancelAction(window);
  }
  void Change(IWindow& window, int) override { UpdateLogControls(window); }
  void OpenList(IWindow&, int) override {}

 private:
  // With LOG_OFF, both text fields are disabled and OK is available. With another level, OK needs
  // a path that isn't blank, while the namespace may stay empty.
  static void UpdateLogControls(IWindow& window) {
    const bool isOn = window.GetText(kLogLevel) != kLevels[0];
    for (const Field& field : kFields) window.SetEnabled(field.control, isOn);
    window.SetEnabled(kOk, !isOn || !GetItemText(window, kLogPath).empty());
  }

  void LogEntrance(const char* function) const {
    m_configuration.GetLog().LogFunctionEntrance("Kovra::Halvo", "HVLoggingDialog", function);
  }

  void DoCancelAction(IWindow& window) const {
    LogEntrance("DoCancelAction");
    window.Close(false);
  }

  void DoOkAction(IWindow& window) {
    LogEntrance("DoOkAction");
    // Both fields are checked before the first Set, so a rejected value leaves the configuration
    // as it was and the window open.
    for (const Field& field : kFields) {
      const std::string problem = DSNConfiguration::ValidateValue(
          field.key, Support::Utf8ToWString(GetItemText(window, field.control)));
      if (!problem.empty())
        return HVDialogUtils::ShowErrorMessage(m_desktop,
                                               "The field \"" + std::string(field.label) + "\" " + problem);
    }
    // The position in kLevels is what gets stored, so LOG_WARNING is saved as "3".
    const auto level = std::ranges::find(kLevels, window.GetText(kLogLevel)) - std::begin(kLevels);
    m_configuration.Set(u"LogLevel", std::to_string(level));
    for (const Field& field : kFields) m_configuration.Set(field.key, GetItemText(window, field.control));
    window.Close(true);
  }

  IDesktop& m_desktop;
  DSNConfiguration& m_configuration;
};

}  // namespace

bool Show(IDesktop& desktop, DSNConfiguration& configuration) {
  configuration.GetLog().LogFunctionEntrance("Kovra::Halvo", "HVLoggingDialog", "Show");
  Dialog dialog(desktop, configuration);
  return desktop.Run(WindowType::Logging, dialog);
}

}  // namespace Kovra::Halvo::HVLoggingDialog
