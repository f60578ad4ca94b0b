#pragma once

#include "DSI/Client/DSIConnection.h"
#include "Halvo/API/HalvoClient.h"

namespace Kovra::Halvo {

// Sets the connection properties that SQLGetInfo returns. The values come from the server if it describes
// itself, and otherwise from defaults for Drill.
void SetServerProperties(DSI::DSIConnection& connection, const HVConnectionSettings& settings,
                         const HalvoClient& client);

}  // namespace Kovra::Halvo
