#pragma once

#include <string>

#include "DrillClient/DrillClient.h"
#include "Halvo/Core/HVConnectionSettings.h"
#include "Support/ILogger.h"

// Passes the connection settings to the Drill client library, and reports its connection failures as ODBC
// errors.
namespace Kovra::Halvo {

// Returns the address for DrillClient::connect: "local=host:port" or "zk=quorum/root/id".
std::string GetDrillAddress(const HVConnectionSettings& settings);

// Returns the properties for DrillClient::connect: credentials, default schema, TLS options and the advanced
// properties that are passed through.
Drill::DrillUserProperties GetDrillUserProperties(const HVConnectionSettings& settings);

// Connects the client. Throws an ErrorException with the reason if that fails.
void ConnectToDrill(Drill::DrillClient& client, const HVConnectionSettings& settings, Support::ILogger& log);

}  // namespace Kovra::Halvo
