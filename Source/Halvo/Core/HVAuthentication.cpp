/*
 * Maps the names of the authentication types to enum values and back through one table, and
 * chooses the folders from which the SASL plug-ins are loaded. Parsing, naming and listing share
 * the table, so they agree on which types are enabled and what they are called. The plug-in
 * choice, in contrast, is state of the process: the first call makes it under a lock, and later
 * calls get the same path or an error.
 */
#include "Halvo/Core/HVAuthentication.h"

#include <dlfcn.h>

#include <algorithm>
#include <mutex>

#include "DriverSupport/Product/DSProductHelper.h"
#include "Halvo/Core/HVException.h"
#include "Halvo/Core/HVUtils.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/Tools/NeverDestroyed.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Halvo {
namespace {

struct Method {
  const char* name;
  AuthenticationType type;
  bool (*isSupported)() = [] { return true; };
};

// The first row of a type holds the name that is reported, so a legacy name must come after it.
// GetAuthenticationTypeName doesn't check whether its search found a row, so a type without one
// must not reach it.
constexpr Method kMethods[] = {
    {"No Authentication", AuthenticationType::None},
    {"Username", AuthenticationType::Username},
    {"Kerberos", AuthenticationType::Kerberos, HVUtils::IsKerberosAuthSupported},
    {"Plain", AuthenticationType::Plain},
    {"Basic Authentication", AuthenticationType::Plain},  // legacy name
    {"QorvSASL", AuthenticationType::QorvSasl, HVUtils::IsQorvSaslAuthSupported},
};

}  // namespace

AuthenticationType ParseAuthenticationType(const Support::kovra_wstring& name) {
  const Method* method =
      std::ranges::find_if(kMethods, [&](const Method& row) { return name.IsEqual(row.name, false); });
  if (method != std::end(kMethods) && method->isSupported()) return method->type;
  // Users of the Qorv-branded driver expect QorvSASL, so they get a more specific message.
  const bool isExpected =
      method != std::end(kMethods) && method->type == AuthenticationType::QorvSasl &&
      Support::kovra_wstring(DriverSupport::DSProductHelper::GetVendorName()).IsEqual(u"Qorv", false);
  if (isExpected) KOVRA_THROW(HVException(HVErrors::kQorvSaslNotSupported));
  std::string names;
  for (const std::string& supported : GetAuthenticationTypeNames())
    names += (names.empty() ? "" : ", ") + supported;
  KOVRA_THROW(HVException(HVErrors::kUnknownAuthenticationType, {name, names}));
}

const char* GetAuthenticationTypeName(AuthenticationType type) {
  return std::ranges::find(kMethods, type, &Method::type)->name;
}

std::vector<std::string> GetAuthenticationTypeNames() {
  std::vector<std::string> names;
  for (const Method& method : kMethods) {
    // This compares pointers, not text. Both come from kMethods, so they are equal only for the
    // first row of a type, which leaves out "Basic Authentication".
    if (method.isSupported() && method.name == GetAuthenticationTypeName(method.type))
      names.push_back(method.name);
  }
  return names;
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
    // The GSSAPI plug-in needs this library. Like the plug-ins, it is never unloaded.
    choice->usesGssapi = !useOnlySspi && dlopen("libgssapi_krb5.so.2", RTLD_LAZY | RTLD_LOCAL);
    const std::string folder = Support::Platform::GetModuleFolder();
    // Nothing adds a slash, so the folder has to end with one: "/opt/m/" gives
    // "/opt/m/saslGSSAPI:/opt/m/sasl2".
    choice->path = folder + (choice->usesGssapi ? "saslGSSAPI" : "saslSSPI") + ':' + folder + "sasl2";
    if (HVUtils::IsQorvSaslAuthSupported()) choice->path += ':' + folder + "saslQORVSASL";
  } else if (useOnlySspi && choice->usesGssapi) {
    // The reverse is no conflict: once SSPI is chosen, a call without `useOnlySspi` gets the SSPI
    // path.
    KOVRA_THROW(HVException(HVErrors::kKerberosPluginConflict, {u"GSSAPI"}));
  }
  return choice->path;
}

}  // namespace Kovra::Halvo
