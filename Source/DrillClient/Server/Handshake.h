#pragma once

#include <memory>
#include <vector>

#include "DrillClient/Server/Transport.h"

namespace Drill {

/// What a server says when it lets somebody in.
struct Welcome {
  std::unique_ptr<Transport> transport;
  Endpoint endpoint;
  std::string serverName;
  std::uint32_t majorVersion = 0, minorVersion = 0, patchVersion = 0;  ///< 0 before 1.10
  std::optional<Message> meta;  ///< what it can do; old servers don't say
};

/// Connects to a server and logs in. Throws a ConnectionFailure.
Welcome ShakeHands(const Address& address, const ServerOptions& options, Deadline deadline);

}  // namespace Drill
