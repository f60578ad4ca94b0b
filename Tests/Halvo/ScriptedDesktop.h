#pragma once

#include <algorithm>
#include <map>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include "SetupWindow/SetupWindow.h"

namespace Kovra::SetupWindow {

// The names by which scripts and records refer to controls.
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

// A user who follows a script, and windows without a screen. Each line is a step; controls are named as in
// kControlNames:
//   Name=Sales   types a text, or chooses an entry of a list
//   !Test        clicks; the next steps are those of the window that this opens
//   vCatalog     opens a list
//   ?User        writes down what the control looks like
//   yes, no      answers the question that comes next
//   file=/a      picks that file when asked for one
// A window that is still open when the script ends is closed with Cancel. The record has a line for each ?,
// for each error and for each question.
class ScriptedDesktop : public IDesktop {
 public:
  explicit ScriptedDesktop(const std::string& script) : m_script(script) {}
  const std::string& GetRecord() const { return m_record; }

  bool Run(WindowType type, IWindowHandler& handler) override;
  void ShowError(const std::string& title, const std::string& text) override {
    Note("ERROR " + title + ": " + text);
  }
  bool Ask(const std::string&, const std::string& question) override {
    Note("QUESTION " + question);
    return TakeStep() == "yes";
  }
  std::optional<std::string> PickFile() override {
    const std::string step = TakeStep();
    return step.starts_with("file=") ? std::optional(step.substr(5)) : std::nullopt;
  }
  void BringForward(int) override { Note("FORWARD"); }
  void Await(const std::function<void()>& work) override { std::thread(work).join(); }

 private:
  class Window;

  std::string TakeStep() {
    std::string step;
    while (step.empty() && std::getline(m_script, step)) {
    }
    return step;
  }
  void Note(std::string line) {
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
    Look& look = m_controls[control];
    const bool isThere = look.kind != Kind::Choice || std::ranges::count(look.entries, text) > 0;
    look.text = isThere ? text : "";
  }
  bool IsChecked(int control) const override {
    const auto found = m_controls.find(control);
    return found != m_controls.end() && found->second.isChecked;
  }
  void SetChecked(int control, bool isChecked) override {
    const bool isRadio = m_controls[control].kind == Kind::Radio;
    for (auto& [id, look] : m_controls) {
      if (isRadio && isChecked && look.kind == Kind::Radio) look.isChecked = false;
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
  // Whether a user could reach it.
  bool IsUsable(int control) const {
    const auto found = m_controls.find(control);
    return found != m_controls.end() && found->second.isEnabled && found->second.isVisible;
  }
  Kind GetKind(int control) const { return m_controls.at(control).kind; }

  std::string Describe(int control) const {
    const Look& look = m_controls.at(control);
    std::string text = look.isVisible ? look.isEnabled ? "" : " off" : " hidden";
    if (look.kind == Kind::Check || look.kind == Kind::Radio) return text + (look.isChecked ? " x" : " -");
    if (look.kind == Kind::Button || look.kind == Kind::OkButton) return text;
    text += " " + look.text;
    for (const std::string& entry : look.entries) text += "|" + entry;
    return text;
  }

 private:
  struct Look {
    Kind kind = Kind::Label;
    std::string text;
    std::vector<std::string> entries = {};
    bool isChecked = false, isEnabled = true, isVisible = true;
  };
  std::map<int, Look> m_controls;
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
      Note(name + window.Describe(control));
    } else if (!window.IsUsable(control)) {
      Note("CAN'T " + step);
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
