#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace Drill {

// How the server writes some values, and DrillClient.h wants them as text.

/// A signed big-endian integer, "-12.50" with a scale of 2. Throws a DamagedMessage.
std::string DecimalToText(std::string_view bytes, std::int32_t scale);
/// UTF-16, little-endian; halves of characters become U+FFFD.
std::string Utf16ToText(std::string_view bytes);

std::string YearIntervalToText(std::int64_t months);                          ///< "1-2"
std::string DayIntervalToText(std::int64_t days, std::int64_t milliseconds);  ///< "3 10:20:30.500"
/// "1-2-3 10:20:30.500"
std::string IntervalToText(std::int64_t months, std::int64_t days, std::int64_t milliseconds);

}  // namespace Drill
