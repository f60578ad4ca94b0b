#pragma once

#include <algorithm>
#include <map>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include "SetupWindow/SetupWindow.h"

namespace Kovra::SetupWindow {

// The names of the controls in the scripts and in the recorded output of a ScriptedDesktop.
inline const std::map<std::string, int> kControlNames = {
    {"AdvancedProperties", kAdvancedProperties},
    {"AuthenticationType", kAuthenticationType},
    {"Cancel", kCancel},
    {"Catalog", kCatalog},
    {"ClusterId", kClusterId},
    {"ClusterIdLabel", kClusterIdLabel},
    {"DelegationUser", kDelegationUser},
    {"Description", kDescription},
    {"DisableAsync", kDisableAsync},
    {"Direct", kDirect},
    {"EnableSsl", kEnableSsl},
    {"Explorer", kExplorer},
    {"Host", kHost},
    {"KrbServiceHost", kKrbServiceHost},
    {"KrbServiceName", kKrbServiceName},
    {"LogLevel", kLogLevel},
    {"LogPath", kLogPath},
    {"LoggingOptions", kLoggingOptions},
    {"MinimumTlsVersion", kMinimumTlsVersion},
    {"Name", kName},
    {"Ok", kOk},
    {"Password", kPassword},
    {"Port", kPort},
    {"Quorum", kQuorum},
    {"Schema", kSchema},
    {"SpnRequired", kSpnRequired},
    {"SslOk", kSslOk},
    {"SslOptions", kSslOptions},
    {"Test", kTest},
    {"TestResult", kTestResult},
    {"Title", kTitle},
    {"TrustedCertificate", kTrustedCertificate},
    {"UseOnlySspi", kUseOnlySspi},
    {"User", kUser},
    {"Version", kVersion},
    {"ZooKeeper", kZooKeeper},
};

// An IDesktop without a display, on which a script simulates the user. Each line is one step, and controls
// are named as in kControlNames:
//   Name=Sales   types into a field, or selects an entry of a list
//   !Test        clicks a control; if that opens a window, the following steps apply to it
//   vCatalog     opens a drop-down list
//   ?User        records the state of the control
//   yes, no      answers the pending question
//   file=/a      answers the pending file chooser
// A window that is still open when the script ends counts as canceled. The record has one line for each "?"
// step, error box and question.
class ScriptedDesktop : public IDesktop {
 public:
  explicit ScriptedDesktop(const std::string& script) : m_script(script) {}
  const std::string& GetRecord() const { return m_record; }

  bool Run(WindowType type, IWindowHandler& handler) override;
  void ShowError(const std::string& title, const std::string& text) override {
    Record("ERROR " + title + ": " + text);
  }
  bool Ask(const std::string&, const std::string& question) override {
    Record("QUESTION " + question);
    return TakeStep() == "yes";
  }
  std::optional<std::string> PickFile() override {
    const std::string step = TakeStep();
    return step.starts_with("file=") ? std::optional(step.substr(5)) : std::nullopt;
  }
  void BringForward(int) override { Record("FORWARD"); }
  void Await(const std::function<void()>& work) override { std::thread(work).join(); }

 private:
  class Window;

  std::string TakeStep() {
    std::string step;
    while (step.empty() && std::getline(m_script, step)) {
    }
    return step;
  }
  void Record(std::string line) {
    std::ranges::replace(line, '\n', ' ');
    m_record += line + "\n";
  }

  std::istringstream m_script;
  std::string m_record;
};

class ScriptedDesktop::Window : public IWindow {
 public:
  explicit Window(WindowType type) {
    for (const Control& control : GetControls(type)) m_controls[control.id] = {control.kind, control.caption};
  }

  std::string GetText(int control) const override {
    const auto found = m_controls.find(control);
    return found == m_controls.end() ? "" : found->second.text;
  }
  void SetText(int control, const std::string& text) override {
    ControlState& state = m_controls[control];
    const bool isAllowed = state.kind != Kind::Choice || std::ranges::count(state.entries, text) > 0;
    state.text = isAllowed ? text : "";
  }
  bool IsChecked(int control) const override {
    const auto found = m_controls.find(control);
    return found != m_controls.end() && found->second.isChecked;
  }
  void SetChecked(int control, bool isChecked) override {
    const bool isRadio = m_controls[control].kind == Kind::Radio;
    for (auto& [id, state] : m_controls) {
      if (isRadio && isChecked && state.kind == Kind::Radio) state.isChecked = false;
    }
    m_controls[control].isChecked = isChecked;
  }
  void SetList(int control, const std::vector<std::string>& entries) override {
    m_controls[control].entries = entries;
    if (m_controls[control].kind == Kind::Choice) m_controls[control].text.clear();
  }
  void SetEnabled(int control, bool isEnabled) override { m_controls[control].isEnabled = isEnabled; }
  void SetVisible(int control, bool isVisible) override { m_controls[control].isVisible = isVisible; }
  void Close(bool isConfirmed) override {
    m_isOpen = false;
    m_isConfirmed = isConfirmed;
  }

  bool IsOpen() const { return m_isOpen; }
  bool IsConfirmed() const { return m_isConfirmed; }
  // Returns whether the control exists and is enabled and visible.
  bool IsUsable(int control) const {
    const auto found = m_controls.find(control);
    return found != m_controls.end() && found->second.isEnabled && found->second.isVisible;
  }
  Kind GetKind(int control) const { return m_controls.at(control).kind; }

  // Formats the state of a control for the record: " off" or " hidden", then " x" or " -" for a check box or
  // radio button, or the text and the "|"-separated list entries for a field.
  std::string Describe(int control) const {
    const ControlState& state = m_controls.at(control);
    std::string text = state.isVisible ? state.isEnabled ? "" : " off" : " hidden";
    if (state.kind == Kind::Check || state.kind == Kind::Radio) return text + (state.isChecked ? " x" : " -");
    if (state.kind == Kind::Button || state.kind == Kind::OkButton) return text;
    text += " " + state.text;
    for (const std::string& entry : state.entries) text += "|" + entry;
    return text;
  }

 private:
  struct ControlState {
    Kind kind = Kind::Label;
    std::string text;
    std::vector<std::string> entries = {};
    bool isChecked = false, isEnabled = true, isVisible = true;
  };
  std::map<int, ControlState> m_controls;
  bool m_isOpen = true, m_isConfirmed = false;
};

inline bool ScriptedDesktop::Run(WindowType type, IWindowHandler& handler) {
  Window window(type);
  handler.Initialize(window);
  while (window.IsOpen()) {
    const std::string step = TakeStep();
    if (step.empty()) break;
    const bool isText = step[0] >= 'A' && step[0] <= 'Z';
    const std::string name = isText ? step.substr(0, step.find('=')) : step.substr(1);
    const int control = kControlNames.at(name);
    if (step[0] == '?') {
      Record(name + window.Describe(control));
    } else if (!window.IsUsable(control)) {
      Record("CAN'T " + step);
    } else if (isText) {
      window.SetText(control, step.substr(step.find('=') + 1));
      handler.Change(window, control);
    } else if (step[0] == 'v') {
      handler.OpenList(window, control);
    } else {
      const Kind kind = window.GetKind(control);
      if (kind == Kind::Check || kind == Kind::Radio)
        window.SetChecked(control, kind == Kind::Radio || !window.IsChecked(control));
      handler.Click(window, control);
    }
  }
  return window.IsConfirmed();
}

}  // namespace Kovra::SetupWindow
