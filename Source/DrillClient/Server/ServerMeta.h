#pragma once

#include <set>
#include <utility>

#include "DrillClient/Server/Messages.h"

namespace Drill {

using Conversions = std::set<std::pair<MinorType, MinorType>>;

/// Reads what a server says it can do, and which types it converts. If the message has no such answer, it is
/// what most servers do.
Conversions ReadServerMeta(const Message& answer, ServerInfo& info);

}  // namespace Drill
