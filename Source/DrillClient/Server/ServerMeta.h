#pragma once

#include <set>
#include <string_view>
#include <utility>

#include "DrillClient/DrillClient.h"

namespace Drill {

using Conversions = std::set<std::pair<MinorType, MinorType>>;

/// Reads what a server says it can do, and which types it converts. What it doesn't say is as most servers
/// have it.
Conversions ReadServerMeta(std::string_view answer, ServerInfo& info);

}  // namespace Drill
