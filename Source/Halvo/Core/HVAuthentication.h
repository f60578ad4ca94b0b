#pragma once

#include <string>
#include <vector>

#include "Halvo/Core/HVConnectionSettings.h"

// The values of the AuthenticationType setting, and the SASL plug-ins that implement them.
namespace Kovra::Halvo {

// Looks up a type by its case-insensitive name. Throws if the name is unknown or the product definition
// disables the type.
AuthenticationType ParseAuthenticationType(const Support::kovra_wstring& name);
const char* GetAuthenticationTypeName(AuthenticationType type);
// Returns the names of the enabled types, without legacy names.
std::vector<std::string> GetAuthenticationTypeNames();

// Returns the colon-separated folders in which the client library looks for SASL plug-ins. The first call
// chooses the Kerberos plug-in for the whole process. If it chose GSSAPI, a later call with `useOnlySspi`
// throws an error with SQLSTATE 28000.
std::string GetSaslPluginPath(bool useOnlySspi);

}  // namespace Kovra::Halvo
