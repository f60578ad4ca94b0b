#pragma once

#include <string>

#include "DrillClient/DrillClient.h"
#include "Halvo/Core/HVConnectionSettings.h"
#include "Support/ILogger.h"

// How the settings of a connection reach the Drill client library, and how its refusals reach the user.
namespace Kovra::Halvo {

// Where to connect to, in the form that the library wants.
std::string GetDrillAddress(const HVConnectionSettings& settings);
Drill::DrillUserProperties GetDrillUserProperties(const HVConnectionSettings& settings);

// Connects, or throws the error that tells why not.
void ConnectToDrill(Drill::DrillClient& client, const HVConnectionSettings& settings, Support::ILogger& log);

}  // namespace Kovra::Halvo
