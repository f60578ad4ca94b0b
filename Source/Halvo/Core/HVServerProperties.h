#pragma once

#include "DSI/Client/DSIConnection.h"
#include "Halvo/API/HalvoClient.h"

namespace Kovra::Halvo {

// Sets everything that SQLGetInfo answers, as the server describes itself, else as Drill servers are.
void SetServerProperties(DSI::DSIConnection& connection, const HVConnectionSettings& settings,
                         const HalvoClient& client);

}  // namespace Kovra::Halvo
