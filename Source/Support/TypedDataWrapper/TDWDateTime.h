#pragma once

#include <cstdint>
#include <string_view>

namespace Kovra::Support {

// TDWDate, TDWTime and TDWTimestamp are the values of DATE, TIME and TIMESTAMP. TDWDate and TDWTimestamp have
// the same layout as ODBC's structures. The fields accept any value; IsValid checks their ranges.

struct TDWDate {
  std::int16_t year = 1900;  // there is no year 0: year -1 precedes year 1
  std::uint16_t month = 1;
  std::uint16_t day = 1;

  static TDWDate GetToday();  // in the local time zone

  // Returns true if the date exists and its year is between -9999 and 9999.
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

  // Returns true if all fields are in range. Up to two leap seconds are allowed.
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

  // Parses "YYYY-MM-DD", "HH:MM:SS" or both, separated by a space. The year may be negative, and the seconds
  // may have up to nine fractional digits. A time without a date gets today's date. Ranges are not checked,
  // so "25:00:00" is accepted; call IsValid afterwards.
  //
  // A malformed string makes the value invalid, and Set throws SupportException or returns false.
  bool Set(std::string_view text, bool throwOnError);

  bool IsValid() const {
    return TDWDate::IsValid(year, month, day) && TDWTime::IsValid(hour, minute, second, fraction);
  }
  std::uint64_t GetHashCode(std::uint32_t seed) const;
  bool operator==(const TDWTimestamp&) const = default;
};

}  // namespace Kovra::Support
