#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "Support/Exceptions/ErrorException.h"

namespace Kovra::DSI {

// The outcome of one SQL statement in IStatement::ExecuteBatch.
struct BatchEntry {
  std::vector<Support::ErrorException> errors;  // empty if the statement succeeded
  std::optional<std::uint64_t> rowCount;        // nullopt if unknown
};

// One entry for each executed statement, in order.
using BatchResult = std::vector<BatchEntry>;

}  // namespace Kovra::DSI
