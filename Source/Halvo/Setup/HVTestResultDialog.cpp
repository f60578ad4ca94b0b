#include "Halvo/Setup/HVTestResultDialog.h"

#include "Halvo/Setup/HVDialogUtils.h"
#include "Halvo/Setup/HVSetupConnection.h"

namespace Kovra::Halvo::HVTestResultDialog {
namespace {

using namespace SetupWindow;
using HVDialogUtils::GetText;

class Dialog : public IWindowHandler {
 public:
  explicit Dialog(std::string result) : m_result(std::move(result)) {}

  void Initialize(IWindow& window) override { window.SetText(kTestResult, m_result); }
  void Click(IWindow& window, int) override { window.Close(true); }
  void Change(IWindow&, int) override {}
  void OpenList(IWindow&, int) override {}

 private:
  const std::string m_result;
};

std::string Test(IDesktop& desktop, const DSNConfiguration& configuration) {
  try {
    DSI::DSIConnSettingRequestMap settings;
    configuration.UpdateConnectionSettings(settings);
    HVDialogUtils::Await(desktop, [&] { HVSetupConnection connection(settings); });
    return GetText(131);
  } catch (...) {
    return GetText(130) + HVDialogUtils::DescribeCurrentError(configuration.GetLog(), "HVTestResultDialog");
  }
}

}  // namespace

void Show(IDesktop& desktop, const DSNConfiguration& configuration) {
  configuration.GetLog().LogFunctionEntrance("Kovra::Halvo", "HVTestResultDialog", "Show");
  Dialog dialog(Test(desktop, configuration));
  desktop.Run(WindowType::TestResult, dialog);
}

}  // namespace Kovra::Halvo::HVTestResultDialog
