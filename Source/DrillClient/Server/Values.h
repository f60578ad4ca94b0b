#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace Drill {

// These functions convert values from the server's encodings to the strings that kMinorTypes specifies.

/// The maximum number of digits in the driver's exact numbers. Drill's SQL allows only 38, but Parquet files
/// may have more.
inline constexpr std::size_t kMaxDecimalDigits = 134;

/// Formats a signed big-endian integer with a scale: -1250 with a scale of 2 gives "-12.50". Returns nullopt
/// if the result has more than kMaxDecimalDigits digits.
std::optional<std::string> DecimalToString(std::string_view bytes, std::int32_t scale);
/// Converts UTF-16 to UTF-8. The input is big-endian unless it starts with a little-endian byte order mark.
/// An unpaired surrogate becomes U+FFFD, and so does a single byte at the end.
std::string Utf16ToUtf8(std::string_view bytes);

/// Formats an interval as years and months: "1-2".
std::string YearIntervalToString(std::int64_t months);
/// Formats an interval as days and time: "3 10:20:30.500".
std::string DayIntervalToString(std::int64_t days, std::int64_t milliseconds);
/// Formats an interval as years, months, days and time: "1-2-3 10:20:30.500".
std::string IntervalToString(std::int64_t months, std::int64_t days, std::int64_t milliseconds);

}  // namespace Drill
