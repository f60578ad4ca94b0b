#pragma once

#include "Halvo/Core/HVConnectionSettings.h"
#include "Support/ILogger.h"

// How a connection proves who it is.
namespace Kovra::Halvo {

// Takes over the authentication type and what that type needs. Throws if something is missing or if this
// driver doesn't have that type.
void RetrieveAuthenticationSettings(const DSI::DSIConnSettingRequestMap& request,
                                    HVConnectionSettings& settings, Support::ILogger& log);
// Names what is missing of these.
void VerifyAuthenticationTypes(const DSI::DSIConnSettingRequestMap& request,
                               DSI::DSIConnSettingResponseMap& response);

// The folders in which the Drill client looks for its plug-ins. The first connection decides for the whole
// process which kind of Kerberos they offer. Throws 28000 if that isn't the kind that is wanted now.
std::string GetSaslPluginPath(bool useOnlySspi);

}  // namespace Kovra::Halvo
