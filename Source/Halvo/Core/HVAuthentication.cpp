#include "Halvo/Core/HVAuthentication.h"

#include <dlfcn.h>

#include <algorithm>
#include <array>
#include <mutex>

#include "Halvo/Core/DefaultedSetting.h"
#include "Halvo/Core/HVException.h"
#include "Halvo/Core/HVUtils.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/Tools/NeverDestroyed.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Halvo {
namespace {

using DSI::DSIConnection;
using DSI::DSIConnSettingRequestMap;
using Support::kovra_wstring;
using Support::Variant;

struct Credential {
  const char16_t* key = nullptr;
  std::string HVSessionSettings::*member = nullptr;
};

struct Method {
  const char16_t* name;
  AuthenticationType type;
  std::array<Credential, 2> credentials = {};
};

constexpr DefaultedSetting kAuthenticationType = {u"AuthenticationType", HVUtils::GetDefaultAuthType};
constexpr char16_t kDelegationUid[] = u"DelegationUID";
constexpr Credential kUser = {u"UID", &HVSessionSettings::userName};
constexpr Credential kPassword = {u"PWD", &HVSessionSettings::password};
constexpr Method kMethods[] = {
    {u"No Authentication", AuthenticationType::None},
    {u"Username", AuthenticationType::Username, {kUser}},
    {u"Plain", AuthenticationType::Plain, {kUser, kPassword}},
    {u"Basic Authentication", AuthenticationType::Plain, {kUser, kPassword}},
    {u"Kerberos",
     AuthenticationType::Kerberos,
     {{{u"KrbServiceHost", &HVSessionSettings::krbServiceHost},
       {u"KrbServiceName", &HVSessionSettings::krbServiceName}}}},
    {u"QorvSASL", AuthenticationType::QorvSasl},
};

// Null for a name that is unknown or that this build has no support for.
const Method* FindMethod(const kovra_wstring& name) {
  const Method* method =
      std::ranges::find_if(kMethods, [&](const Method& row) { return name.IsEqual(row.name, false); });
  if (method == std::end(kMethods)) return nullptr;
  if (method->type == AuthenticationType::Kerberos && !HVUtils::IsKerberosAuthSupported()) return nullptr;
  if (method->type == AuthenticationType::QorvSasl && !HVUtils::IsQorvSaslAuthSupported()) return nullptr;
  return method;
}

bool IsSPNConfigRequired(const DSIConnSettingRequestMap& request) {
  const Variant* value = DSIConnection::GetOptionalSetting(u"krbSpnConfigurationsRequired", request);
  if (value && *value == Variant(u"1")) return true;
  if (value && *value == Variant(u"0")) return false;
  return HVUtils::IsKrbSpnConfigurationRequired();
}

bool AreCredentialsRequired(const Method& method, const DSIConnSettingRequestMap& request) {
  return method.type != AuthenticationType::Kerberos || IsSPNConfigRequired(request);
}

}  // namespace

void RetrieveAuthenticationSettings(const DSIConnSettingRequestMap& request, HVConnectionSettings& settings,
                                    Support::ILogger& log) {
  const kovra_wstring name = kAuthenticationType.Get(request);
  const Method* method = FindMethod(name);
  if (!method) {
    KOVRA_THROW(HVException(u"HVUnknownAuthMech", {name}));
  }
  log.Log(Support::LogLevel::Debug, "Kovra::Halvo", "HVConnection", "RetrieveAuthenticationSettings",
          "Using Authentication Type: %s", kovra_wstring(method->name).GetAsUtf8().c_str());
  settings.authenticationType = method->type;
  if (method->type == AuthenticationType::None) return;

  const bool isRequired = AreCredentialsRequired(*method, request);
  for (const Credential& credential : method->credentials) {
    if (!credential.key) break;
    const Variant* value = isRequired ? &DSIConnection::GetRequiredSetting(credential.key, request)
                                      : DSIConnection::GetOptionalSetting(credential.key, request);
    if (value) settings.*credential.member = value->GetStringValue();
  }
  if (method->type == AuthenticationType::Kerberos) {
    if (isRequired && (settings.krbServiceHost.empty() || settings.krbServiceName.empty()))
      KOVRA_THROW(HVException(u"HVConnectionError", {u"KrbServiceHost and KrbServiceName cannot be empty."}));
    if (settings.krbServiceName.empty()) settings.krbServiceName = HVUtils::GetDefaultKrbServiceName();
  }
  if (const Variant* delegate = DSIConnection::GetOptionalSetting(kDelegationUid, request))
    settings.delegationUid = delegate->GetStringValue();
}

void VerifyAuthenticationTypes(const DSIConnSettingRequestMap& request,
                               DSI::DSIConnSettingResponseMap& response) {
  const Method* method = FindMethod(kAuthenticationType.Verify(request, response));
  if (!method || method->type == AuthenticationType::None) return;
  const auto verify = AreCredentialsRequired(*method, request) ? DSIConnection::VerifyRequiredSetting
                                                               : DSIConnection::VerifyOptionalSetting;
  for (const Credential& credential : method->credentials) {
    if (credential.key) verify(credential.key, request, response, true);
  }
  if (method->type == AuthenticationType::Kerberos)
    DSIConnection::VerifyOptionalSetting(u"UseOnlySSPI", request, response, true);
  DSIConnection::VerifyOptionalSetting(kDelegationUid, request, response, true);
}

std::string GetSaslPluginPath(bool useOnlySspi) {
  struct Choice {
    std::mutex lock;
    bool usesGssapi = false;
    std::string path;  // empty until the choice is made
  };
  static Support::NeverDestroyed<Choice> choice;

  const std::lock_guard lock(choice->lock);
  if (choice->path.empty()) {
    // The plug-ins need this library. It stays loaded, as they do.
    choice->usesGssapi = !useOnlySspi && dlopen("libgssapi_krb5.so.2", RTLD_LAZY | RTLD_LOCAL);
    const std::string folder = Support::Platform::GetModuleFolder();
    choice->path = folder + (choice->usesGssapi ? "saslGSSAPI" : "saslSSPI") + ':' + folder + "sasl2";
    if (HVUtils::IsQorvSaslAuthSupported()) choice->path += ':' + folder + "saslQORVSASL";
  } else if (useOnlySspi && choice->usesGssapi) {
    KOVRA_THROW(HVException(Support::DIAG_28000, u"HVAuthKerberosPlugin", {u"GSSAPI"}));
  }
  return choice->path;
}

}  // namespace Kovra::Halvo
