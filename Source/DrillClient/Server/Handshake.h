#pragma once

#include <memory>
#include <vector>

#include "DrillClient/Server/ServerMeta.h"
#include "DrillClient/Server/Transport.h"

namespace Drill {

/// What a server says when it lets somebody in.
struct Welcome {
  std::unique_ptr<Transport> transport;
  Endpoint endpoint;
  ServerInfo info;
  Conversions conversions;
};

/// Connects to a server and logs in. Throws a ConnectionFailure.
Welcome ShakeHands(const Address& address, const ServerOptions& options, Deadline deadline);

}  // namespace Drill
