#pragma once

#include <memory>
#include <vector>

#include "DrillClient/Server/ServerMeta.h"
#include "DrillClient/Server/Transport.h"

namespace Drill {

/// A connection on which the login has succeeded, with the capabilities that the server reported.
struct ServerConnection {
  std::unique_ptr<Transport> transport;
  Endpoint endpoint;
  ServerInfo info;
  Conversions conversions;
};

/// Connects to the server, or to any working server of the cluster, and logs in. Throws a ConnectionFailure.
ServerConnection Connect(const Address& address, const ServerOptions& options, Deadline deadline);

}  // namespace Drill
