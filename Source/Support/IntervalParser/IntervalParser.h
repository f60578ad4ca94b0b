#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "Support/TypedDataWrapper/TDWInterval.h"

namespace Kovra::Support {

struct IntervalLiteral {
  IntervalField first{};
  IntervalField last{};     // the same for an interval of one field
  std::string_view value;   // what stands between the quotes, a part of the parsed text
  bool isNegative = false;  // "-" stood before the quotes; a sign inside them belongs to the value
  std::optional<std::uint32_t> leadingPrecision;
  std::optional<std::uint32_t> fractionalPrecision;

  bool operator==(const IntervalLiteral&) const = default;
};

// Recognises an SQL interval literal such as INTERVAL '1 02:03:04.5' DAY TO SECOND(6), also in braces. It
// doesn't look into the quotes, and precisions are as written: their range is for the caller to check. What
// follows a complete literal is ignored.
std::optional<IntervalLiteral> ParseIntervalLiteral(std::string_view text);

}  // namespace Kovra::Support
