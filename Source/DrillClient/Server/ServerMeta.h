#pragma once

#include <set>
#include <utility>

#include "DrillClient/Server/Messages.h"

namespace Drill {

/// The pairs of source and target type between which a server can convert.
using Conversions = std::set<std::pair<MinorType, MinorType>>;

/// Stores the capabilities from a GetServerMeta response in `info`, and returns the supported conversions. If
/// the message holds no capabilities, as with old servers, defaults are used.
Conversions ReadServerMeta(const Message& response, ServerInfo& info);

}  // namespace Drill
