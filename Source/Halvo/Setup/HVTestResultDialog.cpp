#include "Halvo/Setup/HVTestResultDialog.h"

#include "Halvo/Setup/HVDialogUtils.h"
#include "Halvo/Setup/HVSetupConnection.h"

namespace Kovra::Halvo::HVTestResultDialog {
namespace {

using namespace SetupWindow;
using DriverSupport::StringId;
using HVDialogUtils::GetText;

constexpr char kNamespace[] = "Kovra::Halvo", kClass[] = "HVTestResultDialog";

class Dialog : public IWindowHandler {
 public:
  Dialog(std::string result, Support::ILogger& log) : m_result(std::move(result)), m_log(log) {}

  void Initialize(IWindow& window) override { window.SetText(kTestResult, m_result); }
  void Click(IWindow& window, int control) override {
    m_log.LogFunctionEntrance(kNamespace, kClass, control == kOk ? "DoOkAction" : "DoCancelAction");
    window.Close(control == kOk);
  }
  void Change(IWindow&, int) override {}
  void OpenList(IWindow&, int) override {}

 private:
  const std::string m_result;
  Support::ILogger& m_log;
};

// Makes the test connection, and returns the success or failure message for the window.
std::string Initialize(IDesktop& desktop, const DSNConfiguration& configuration) {
  Support::ILogger& log = configuration.GetLog();
  log.LogFunctionEntrance(kNamespace, kClass, "Initialize");
  try {
    DSI::DSIConnSettingRequestMap settings;
    configuration.UpdateConnectionSettings(settings);
    log.Log(Support::LogLevel::Info, kNamespace, kClass, "Initialize",
            "Test connecting with connection string.");
    HVDialogUtils::Await(desktop, [&] { HVSetupConnection connection(settings); });
    log.Log(Support::LogLevel::Info, kNamespace, kClass, "Initialize", "Test connected successfully.");
    return GetText(StringId::TestSucceeded);
  } catch (...) {
    return GetText(StringId::TestFailed) + HVDialogUtils::DescribeCurrentError(log, kClass);
  }
}

}  // namespace

void Show(IDesktop& desktop, const DSNConfiguration& configuration) {
  configuration.GetLog().LogFunctionEntrance(kNamespace, kClass, "Show");
  Dialog dialog(Initialize(desktop, configuration), configuration.GetLog());
  desktop.Run(WindowType::TestResult, dialog);
}

}  // namespace Kovra::Halvo::HVTestResultDialog
