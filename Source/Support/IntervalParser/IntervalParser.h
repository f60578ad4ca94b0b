#pragma once

#include <cstdint>
#include <string_view>

namespace Kovra::Support {

enum class IntervalLiteralKind : std::int32_t {
  Invalid = -1,  // a pair of fields that makes no interval, such as MONTH TO DAY
  Month = 0,
  Year = 1,
  YearToMonth = 2,
  Day = 3,
  Hour = 4,
  Minute = 5,
  Second = 6,
  DayToHour = 7,
  DayToMinute = 8,
  DayToSecond = 9,
  HourToMinute = 10,
  HourToSecond = 11,
  MinuteToSecond = 12,
};

struct IntervalParseResult {
  IntervalLiteralKind kind = IntervalLiteralKind::Invalid;
  std::string_view value;   // what stands between the quotes, a part of the parsed text
  bool isNegative = false;  // "-" stood before the quotes; a sign inside them belongs to the value
  std::uint32_t leadingPrecision = 2;
  std::int16_t fractionalPrecision = 0;
  bool isLeadingPrecisionGiven = false;
  bool isFractionalPrecisionGiven = false;

  bool operator==(const IntervalParseResult&) const = default;
};

// Recognises an SQL interval literal such as INTERVAL '1 02:03:04.5' DAY TO SECOND(6), also in braces. It
// doesn't look into the quotes, and precisions are as written: their range is for the caller to check. What
// follows a complete literal is ignored. Gives false, and a result without content, for any other text.
class IntervalParser {
 public:
  static bool Parse(std::string_view text, IntervalParseResult& result);
};

}  // namespace Kovra::Support
