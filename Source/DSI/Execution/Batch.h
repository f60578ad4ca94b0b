#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "Support/Exceptions/ErrorException.h"

namespace Kovra::DSI {

// What became of one text of a batch.
struct BatchEntry {
  std::vector<Support::ErrorException> errors;  // none: it went well
  std::optional<std::uint64_t> rowCount;        // not set when it isn't known
};

// One entry for each text that was executed, in their order.
using BatchResult = std::vector<BatchEntry>;

}  // namespace Kovra::DSI
