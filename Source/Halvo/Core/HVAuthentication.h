#pragma once

#include <string>
#include <vector>

#include "Halvo/Core/HVConnectionSettings.h"

// How a connection proves who it is.
namespace Kovra::Halvo {

// Throws if there is no such type, or if this driver doesn't have it.
AuthenticationType ParseAuthenticationType(const Support::kovra_wstring& name);
const char* GetAuthenticationTypeName(AuthenticationType type);
std::vector<std::string> GetAuthenticationTypeNames();  // of those that this driver has

// The folders in which the Drill client looks for its plug-ins. The first connection decides for the whole
// process which kind of Kerberos they offer. Throws 28000 if that isn't the kind that is wanted now.
std::string GetSaslPluginPath(bool useOnlySspi);

}  // namespace Kovra::Halvo
