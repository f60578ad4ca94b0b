#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "Support/TypedDataWrapper/TDWInterval.h"

namespace Kovra::Support {

// The components of a SQL interval literal.
struct IntervalLiteral {
  IntervalField first{};
  IntervalField last{};     // equals `first` for a single-field interval
  std::string_view value;   // the characters between the quotes; points into the parsed string
  bool isNegative = false;  // "-" precedes the quotes; a sign inside them is part of `value`
  std::optional<std::uint32_t> leadingPrecision;
  std::optional<std::uint32_t> fractionalPrecision;

  bool operator==(const IntervalLiteral&) const = default;
};

// Parses a SQL interval literal such as INTERVAL '1 02:03:04.5' DAY TO SECOND(6), optionally in braces.
// Returns nullopt if `text` doesn't start with one; anything after the literal is ignored. The caller must
// validate the quoted value and the precisions.
std::optional<IntervalLiteral> ParseIntervalLiteral(std::string_view text);

}  // namespace Kovra::Support
