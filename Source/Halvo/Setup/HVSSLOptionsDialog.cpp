/*
 * Lets the user edit the TLS settings of a DSNConfiguration. Initialize shows the settings that
 * Preview returns, clicks recompute which controls are enabled, and OK checks the certificate
 * field before it writes to the configuration. The exact and the minimum version exclude each
 * other: a pair of radio buttons decides which field is enabled and which setting OK stores.
 */
#include "Halvo/Setup/HVSSLOptionsDialog.h"

#include "DriverSupport/Product/DSProductHelper.h"
#include "Halvo/Setup/HVDialogUtils.h"
#include "Support/PlatformAbstraction/Platform.h"

namespace Kovra::Halvo::HVSSLOptionsDialog {
namespace {

using namespace SetupWindow;
using DriverSupport::TlsVersion;
using DriverSupport::DSSslUtils::ParseTlsVersion;
using HVDialogUtils::GetItemText;

struct Flag {
  int control;
  const char16_t* key;
  bool HVConnectionSettings::*member;
};
// Initialize reads a flag through its member and DoOkAction writes it through its key. Both must
// refer to the same setting, or the window would show one setting and save another.
constexpr Flag kFlags[] = {
    {kEnableSsl, u"SSL", &HVConnectionSettings::isTlsEnabled},
    {kDisableHostVerification, u"DisableHostVerification", &HVConnectionSettings::disableHostVerification},
    {kDisableCertificateVerification, u"DisableCertificateVerification",
     &HVConnectionSettings::disableCertificateVerification},
    {kUseSystemTrustStore, u"UseSystemTrustStore", &HVConnectionSettings::useSystemTrustStore},
};
constexpr const char* kVersions[] = {"1.0", "1.1", "1.2", "1.3"};

class Dialog : public IWindowHandler {
 public:
  Dialog(IDesktop& desktop, DSNConfiguration& configuration)
      : m_desktop(desktop), m_configuration(configuration) {}

  void Initialize(IWindow& window) override {
    LogEntrance("Initialize");
    const HVConnectionSettings shown = m_configuration.Preview();
    // The member access binds tighter than the pointer-to-member operator, so this reads the
    // member of `shown` that flag.member points to.
    for (const Flag& flag : kFlags) window.SetChecked(flag.control, shown.*flag.member);
    window.SetText(kExactTlsVersion, shown.tlsProtocol);
    window.SetList(kMinimumTlsVersion, {std::begin(kVersions), std::end(kVersions)});
    window.SetText(kMinimumTlsVersion, GetMinimumTlsEntry(shown.minTls));
    window.SetChecked(shown.useExactTlsProtocolVersion ? kExactTls : kMinimumTls, true);
    window.SetText(kTrustedCertificate, shown.trustedCerts);
    UpdateEnabledControls(window);
  }

  void Click(IWindow& window, int control) override {
    if (control == kBrowse) {
      // An empty result means that there is no file to take over, and the field keeps its text.
      if (const std::optional<std::string> file = m_desktop.PickFile())
        window.SetText(kTrustedCertificate, *file);
    } else if (control == kCancel) {
      DoCancelAction(window);
    } else if (control == kSslOk) {
      DoOkAction(window);
    } else {
      // The remaining controls are check boxes and radio buttons, whose state decides which other
      // controls are enabled.
      UpdateEnabledControls(window);
    }
  }
  // Typed text needs no reaction, because UpdateEnabledControls looks only at controls that report
  // through Click.
  void Change(IWindow&, int) override {}
  void OpenList(IWindow&, int) override {}

 private:
  // Returns the list entry to select for the minimum TLS version. If the version is Unrestricted but the
  // product definition doesn't allow that, the product's default minimum is shown instead.
  static std::string GetMinimumTlsEntry(TlsVersion version) {
    using DriverSupport::DSProductHelper::GetProductSetting;
    // If "min-tls" can't be parsed either, TLS 1.2 is shown. OK stores the entry shown while the
    // minimum version is selected, so confirming the window replaces an Unrestricted setting that
    // isn't allowed.
    if (version == TlsVersion::Unrestricted && GetProductSetting("allow-ssl2-and-ssl3") != "1")
      version = ParseTlsVersion(GetProductSetting("min-tls")).value_or(TlsVersion::Tls12);
    return DriverSupport::DSSslUtils::TlsVersionToString(version);
  }

  static void UpdateEnabledControls(IWindow& window) {
    const bool isOn = window.IsChecked(kEnableSsl), isExact = window.IsChecked(kExactTls);
    for (const int control : {kDisableHostVerification, kDisableCertificateVerification, kUseSystemTrustStore,
                              kExactTls, kMinimumTls})
      window.SetEnabled(control, isOn);
    // The certificate field matters only if TLS is on and the system trust store isn't used. With
    // TLS off, all the controls set here are disabled.
    window.SetEnabled(kTrustedCertificate, isOn && !window.IsChecked(kUseSystemTrustStore));
    window.SetEnabled(kExactTlsVersion, isOn && isExact);
    window.SetEnabled(kMinimumTlsVersion, isOn && !isExact);
  }

  void LogEntrance(const char* function) const {
    m_configuration.GetLog().LogFunctionEntrance("Kovra::Halvo", "HVSSLOptionsDialog", function);
  }

  void DoCancelAction(IWindow& window) const {
    LogEntrance("DoCancelAction");
    window.Close(false);
  }

  void DoOkAction(IWindow& window) {
    LogEntrance("DoOkAction");
    // This check runs before the first write, so a rejected value leaves the configuration
    // unchanged. It also runs while the certificate field is disabled.
    const std::string problem = DSNConfiguration::ValidateValue(
        u"TrustedCerts", Support::Utf8ToWString(GetItemText(window, kTrustedCertificate)));
    if (!problem.empty())
      return HVDialogUtils::ShowErrorMessage(m_desktop, "The field \"Trusted Certificate\" " + problem);
    for (const Flag& flag : kFlags) m_configuration.SetFlag(flag.key, window.IsChecked(flag.control));
    // With the system trust store selected, the stored certificate setting is left alone, so it is
    // still there if the user later turns that option off.
    if (!window.IsChecked(kUseSystemTrustStore))
      m_configuration.Set(u"TrustedCerts", GetItemText(window, kTrustedCertificate));
    const bool isExact = window.IsChecked(kExactTls);
    m_configuration.SetFlag(u"UseExactTLSProtocolVersion", isExact);
    const std::string version = GetItemText(window, isExact ? kExactTlsVersion : kMinimumTlsVersion);
    // Only the setting of the selected kind of version is written, and the other one keeps its
    // value. An empty minimum isn't written, so the stored Min_TLS stays in effect.
    if (isExact) m_configuration.Set(u"TLSProtocol", version);
    if (!isExact && !version.empty()) m_configuration.Set(u"Min_TLS", version);
    window.Close(true);
  }

  IDesktop& m_desktop;
  DSNConfiguration& m_configuration;
};

}  // namespace

bool Show(IDesktop& desktop, DSNConfiguration& configuration) {
  configuration.GetLog().LogFunctionEntrance("Kovra::Halvo", "HVSSLOptionsDialog", "Show");
  Dialog dialog(desktop, configuration);
  return desktop.Run(WindowType::Ssl, dialog);
}

}  // namespace Kovra::Halvo::HVSSLOptionsDialog
