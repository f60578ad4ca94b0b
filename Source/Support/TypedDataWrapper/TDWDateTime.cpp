/*
 * Parses timestamp strings, checks that dates exist and hashes date values. Set runs the parsing
 * in a fixed order: ParseDate removes the date from the front of the text, or fills in today's,
 * and ParseTime reads what is left. Both return an error id, which Set turns into an exception or
 * a false result.
 */
#include "Support/TypedDataWrapper/TDWDateTime.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <ctime>
#include <optional>
#include <string>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/MurmurHash3.h"

namespace Kovra::Support {

namespace {

// The reason why a string could not be parsed, or nullopt on success.
using ParseError = std::optional<SupportErrorId>;

// Every field is out of range, so IsValid returns false.
constexpr TDWTimestamp kInvalid = {32767, 65535, 65535, 65535, 65535, 65535, 4294967295};

// Parses exactly `count` digits at offset `at`.
template <class T>
bool ReadDigits(std::string_view text, std::size_t at, std::size_t count, T& out) {
  // The caller must ensure that the range lies within the text. from_chars stops at the first
  // non-digit, so comparing `end` enforces the count; it also accepts a minus sign for signed
  // types, which the last test rejects.
  const char* const first = text.data() + at;
  const auto [end, error] = std::from_chars(first, first + count, out);
  return error == std::errc() && end == first + count && *first != '-';
}

// Consumes a date and the space after it from `text`, which must have at least seven characters. Uses today's
// date if `text` doesn't start with a date.
ParseError ParseDate(std::string_view& text, TDWTimestamp& out) {
  const bool isNegative = text[0] == '-';
  const std::string_view date = text.substr(isNegative);
  // The fifth character tells the formats apart: it is '-' in "2024-05-01" but a digit in
  // "10:20:30". Without a date, `text` is left untouched for ParseTime.
  if (date[4] != '-') {
    const TDWDate today = TDWDate::GetToday();
    out = {today.year, today.month, today.day};
    return {};
  }
  if (date.size() < 10 || date[7] != '-') return QK_ERR_INVALID_TIMESTAMP_FORMAT;
  if (!ReadDigits(date, 0, 4, out.year) || !ReadDigits(date, 5, 2, out.month) ||
      !ReadDigits(date, 8, 2, out.day)) {
    return QK_ERR_INVALID_TIMESTAMP_VALUE;
  }
  if (isNegative) out.year = static_cast<std::int16_t>(-out.year);
  if (date.size() > 10 && date[10] != ' ') return QK_ERR_INVALID_TIMESTAMP_FORMAT;
  // A date alone has 10 characters, and substr(11) would throw. The minimum leaves an empty rest
  // instead, which ParseTime accepts as midnight.
  text = date.substr(std::min<std::size_t>(date.size(), 11));
  return {};
}

ParseError ParseTime(std::string_view text, TDWTimestamp& out) {
  if (text.empty()) return {};
  if (text.size() < 8 || text.size() > 18 || text[2] != ':' || text[5] != ':' ||
      !ReadDigits(text, 0, 2, out.hour) || !ReadDigits(text, 3, 2, out.minute) ||
      !ReadDigits(text, 6, 2, out.second)) {
    return QK_ERR_INVALID_TIMESTAMP_FORMAT;
  }
  if (text.size() == 8) return {};
  const std::size_t digits = text.size() - 9;
  if (text[8] != '.' || (digits > 0 && !ReadDigits(text, 9, digits, out.fraction)))
    return QK_ERR_INVALID_TIMESTAMP_VALUE;
  // Scales the digits to nanoseconds: ".25" is read as 25 and multiplied by 10 seven times, giving
  // 250,000,000.
  for (std::size_t i = digits; i < 9; ++i) out.fraction *= 10;
  return {};
}

}  // namespace

TDWDate TDWDate::GetToday() {
  const std::time_t now = std::time(nullptr);
  std::tm today{};
  localtime_r(&now, &today);
  return {static_cast<std::int16_t>(today.tm_year + 1900), static_cast<std::uint16_t>(today.tm_mon + 1),
          static_cast<std::uint16_t>(today.tm_mday)};
}

bool TDWDate::IsValid(std::int32_t year, std::uint32_t month, std::uint32_t day) {
  // The upper limits must be checked before the conversion, because std::chrono::month and day
  // don't preserve values above 255. A month or day of 0 is left for ok() to reject.
  if (year == 0 || year < -9999 || year > 9999 || month > 12 || day > 31) return false;
  // std::chrono has a year 0, which corresponds to our year -1.
  return std::chrono::year_month_day(std::chrono::year(year < 0 ? year + 1 : year), std::chrono::month(month),
                                     std::chrono::day(day))
      .ok();
}

std::uint64_t TDWDate::GetHashCode(std::uint32_t seed) const {
  static_assert(sizeof(TDWDate) == 6);
  return MurmurHash3_x64_128(this, sizeof(*this), seed);
}

std::uint64_t TDWTimestamp::GetHashCode(std::uint32_t seed) const {
  // The hash covers the raw bytes, so the struct must have no padding: six 2-byte fields and one
  // 4-byte field make 16.
  static_assert(sizeof(TDWTimestamp) == 16);
  return MurmurHash3_x64_128(this, sizeof(*this), seed);
}

bool TDWTimestamp::Set(std::string_view text, bool throwOnError) {
  *this = {};
  std::string_view rest = text;
  ParseError problem = text.size() < 7 ? ParseError(QK_ERR_INVALID_TIMESTAMP_FORMAT) : ParseDate(rest, *this);
  if (!problem) problem = ParseTime(rest, *this);
  if (!problem) return true;
  *this = kInvalid;
  // The value is already kInvalid here, so a caller that catches the exception never sees
  // half-parsed fields.
  if (throwOnError) KOVRA_THROW(SupportException(*problem, {std::string(text)}));
  return false;
}

}  // namespace Kovra::Support
