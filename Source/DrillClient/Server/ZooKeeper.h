#pragma once

#include <string>
#include <vector>

#include "DrillClient/Server/Transport.h"

namespace Drill {

/// The servers of a cluster that are online, as ZooKeeper knows them: in random order, at least one.
/// The path names the cluster, "/drill/drillbits1". Throws a ConnectionFailure.
std::vector<Endpoint> FindServers(std::vector<Endpoint> quorum, const std::string& path, Deadline deadline);

}  // namespace Drill
