#pragma once

#include <cstdint>
#include <string_view>

namespace Kovra::Support {

// The values of DATE, TIME and TIMESTAMP. TDWDate and TDWTimestamp have the layout of ODBC's own structures.
// Any fields can be stored; IsValid says whether they make a date or a time.

struct TDWDate {
  std::int16_t year = 1900;  // there is no year 0: -1 stands before 1
  std::uint16_t month = 1;
  std::uint16_t day = 1;

  static TDWDate GetToday();  // of the host's time zone

  // Years from -9999 to 9999.
  static bool IsValid(std::int32_t year, std::uint32_t month, std::uint32_t day);
  bool IsValid() const { return IsValid(year, month, day); }
  std::uint64_t GetHashCode(std::uint32_t seed) const;
  bool operator==(const TDWDate&) const = default;
};

struct TDWTime {
  std::uint16_t hour = 0;
  std::uint16_t minute = 0;
  std::uint16_t second = 0;
  std::uint32_t fraction = 0;  // nanoseconds

  // Two leap seconds are allowed.
  static constexpr bool IsValid(std::uint32_t hour, std::uint32_t minute, std::uint32_t second,
                                std::uint32_t fraction) {
    return hour <= 23 && minute <= 59 && second <= 61 && fraction <= 999'999'999;
  }
  constexpr bool IsValid() const { return IsValid(hour, minute, second, fraction); }
  bool operator==(const TDWTime&) const = default;
};

struct TDWTimestamp {
  std::int16_t year = 1900;
  std::uint16_t month = 1;
  std::uint16_t day = 1;
  std::uint16_t hour = 0;
  std::uint16_t minute = 0;
  std::uint16_t second = 0;
  std::uint32_t fraction = 0;  // nanoseconds

  // Reads YYYY-MM-DD, HH:MM:SS or both with a blank between them; "-" may stand before the year and up to
  // nine digits after the seconds. A time alone is one of today. Ranges are IsValid's business: 25:00:00 is
  // read. Text of another form throws a SupportException, or gives false and a value that is not valid.
  bool Set(std::string_view text, bool throwOnError);

  bool IsValid() const {
    return TDWDate::IsValid(year, month, day) && TDWTime::IsValid(hour, minute, second, fraction);
  }
  std::uint64_t GetHashCode(std::uint32_t seed) const;
  bool operator==(const TDWTimestamp&) const = default;
};

}  // namespace Kovra::Support
