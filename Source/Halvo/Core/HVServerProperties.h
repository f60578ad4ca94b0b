#pragma once

#include "DSI/IConnection.h"
#include "Halvo/API/HalvoClient.h"

namespace Kovra::Halvo {

// Sets everything that SQLGetInfo answers, as the server describes itself, else as Drill servers are.
void SetServerProperties(DSI::IConnection& connection, const HVConnectionSettings& settings,
                         const HalvoClient& client);

}  // namespace Kovra::Halvo
