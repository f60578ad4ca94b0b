#include "Halvo/Setup/HalvoExplorer.h"

#include <optional>

#include "DSI/Client/ConnectionString.h"
#include "DriverSupport/Product/DSProductHelper.h"
#include "Support/PlatformAbstraction/ChildProcess.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/Tools/NeverDestroyed.h"

namespace Kovra::Halvo::HalvoExplorer {

using Support::kovra_wstring;

kovra_wstring BuildConnectionString(const DSNConfiguration& configuration) {
  DSI::DSIConnSettingRequestMap given;
  configuration.UpdateConnectionSettings(given);
  const HVConnectionSettings settings = configuration.Preview();

  kovra_wstring result = u"";
  const auto add = [&](const char16_t* key, const kovra_wstring& value) {
    result += kovra_wstring(key) + u"=" + value + u";";
  };
  const auto addStrings = [&](std::initializer_list<const char16_t*> keys) {
    for (const char16_t* key : keys) {
      const auto value = given.find(key);
      add(key, value == given.end() ? u"" : DSI::QuoteConnectionStringValue(value->second.GetWStringValue()));
    }
  };
  const auto addFlag = [&](const char16_t* key, bool isOn) { add(key, isOn ? u"1" : u"0"); };

  add(u"DRIVER", DSI::QuoteConnectionStringValue(DriverSupport::DSProductHelper::GetDriverName()));
  kovra_wstring properties = Support::Utf8ToWString(settings.advancedProperties);
  add(u"AdvancedProperties", u"{" + properties.Replace(u"}", u"}}") + u"}");
  addStrings({u"Catalog", u"Schema", u"AuthenticationType", u"ConnectionType"});
  addFlag(u"krbSpnConfigurationsRequired", settings.isSpnRequired);
  if (settings.connectionType == ConnectionType::Direct) {
    addStrings({u"Host", u"Port"});
  } else {
    addStrings({u"ZKQuorum", u"ZKClusterID"});
  }
  switch (settings.authenticationType) {
    case AuthenticationType::None:
      break;
    case AuthenticationType::Username:
      addStrings({u"UID", u"DelegationUID"});
      break;
    case AuthenticationType::Plain:
      addStrings({u"UID", u"PWD", u"DelegationUID"});
      break;
    case AuthenticationType::Kerberos:
      addStrings({u"DelegationUID", u"KrbServiceHost", u"KrbServiceName"});
      addFlag(u"UseOnlySSPI", settings.useOnlySspi);
      break;
    case AuthenticationType::QorvSasl:
      addStrings({u"DelegationUID"});
      break;
  }
  addFlag(u"SSL", settings.isTlsEnabled);
  addFlag(u"DisableHostVerification", settings.disableHostVerification);
  addFlag(u"DisableCertificateVerification", settings.disableCertificateVerification);
  addFlag(u"UseSystemTrustStore", settings.useSystemTrustStore);
  addStrings({u"TLSProtocol", u"TrustedCerts", u"Min_TLS"});
  addFlag(u"UseExactTLSProtocolVersion", settings.useExactTlsProtocolVersion);
  return result;
}

void Show(SetupWindow::IDesktop& desktop, const DSNConfiguration& configuration) {
  static Support::NeverDestroyed<std::optional<Support::ChildProcess>> tool;
  if (*tool && (*tool)->IsRunning()) return desktop.BringForward((*tool)->GetId());
  *tool = Support::ChildProcess::Start(Support::Platform::GetModuleFolder() + "HalvoExplorer",
                                       BuildConnectionString(configuration).GetAsUtf8());
}

}  // namespace Kovra::Halvo::HalvoExplorer
