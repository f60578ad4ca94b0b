#pragma once

#include <string>
#include <vector>

#include "DrillClient/Server/Transport.h"

namespace Drill {

/// Returns the online servers that ZooKeeper lists under the cluster's path, such as "/drill/drillbits1", in
/// random order. Throws a ConnectionFailure if no member of the quorum returns at least one server.
std::vector<Endpoint> FindServers(std::vector<Endpoint> quorum, const std::string& path, Deadline deadline);

}  // namespace Drill
