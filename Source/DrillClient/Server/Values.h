#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace Drill {

// Converts the server's encoding of some types to the strings that DrillClient.h specifies for them.

/// The most digits that the driver's exact numbers hold. Drill's SQL stops at 38, but Parquet files don't.
inline constexpr std::size_t kMaxDecimalDigits = 134;

/// Formats a signed big-endian integer, as "-12.50" for a scale of 2. Returns nullopt if the number has more
/// than kMaxDecimalDigits digits.
std::optional<std::string> DecimalToText(std::string_view bytes, std::int32_t scale);
/// Converts UTF-16 to UTF-8. It is big-endian unless a byte order mark says otherwise. An unpaired surrogate
/// becomes U+FFFD.
std::string Utf16ToText(std::string_view bytes);

std::string YearIntervalToText(std::int64_t months);                          ///< "1-2"
std::string DayIntervalToText(std::int64_t days, std::int64_t milliseconds);  ///< "3 10:20:30.500"
/// "1-2-3 10:20:30.500"
std::string IntervalToText(std::int64_t months, std::int64_t days, std::int64_t milliseconds);

}  // namespace Drill
