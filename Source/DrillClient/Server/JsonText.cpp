/*
 * Turns single values into JSON text that looks like the output of Java code on the server. The
 * public functions write the quotes where a value needs them, and leave the content to helpers for
 * characters, floating-point numbers, dates and times. Everything is appended to the caller's
 * string and nothing is kept between calls, so a document can be built piece by piece in one
 * buffer. Strings are copied in plain runs, with a detour for each character that needs an escape
 * or a UTF-8 check.
 */
#include "DrillClient/Server/JsonText.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <limits>

namespace Drill {
namespace {

// The result of snprintf is used as the length without a check, so a format must yield fewer than
// 64 characters for every possible argument.
template <class... Arguments>
void AppendFormatted(std::string& json, const char* format, Arguments... arguments) {
  char text[64];
  json.append(text, std::snprintf(text, sizeof(text), format, arguments...));
}

// ---- Strings ----

constexpr std::uint32_t kInvalid = 0xFFFD;

struct Character {
  std::uint32_t code;
  std::size_t size;
};

// Decodes the first character of a string, which isn't ASCII. An invalid sequence counts as one U+FFFD up to
// the byte that makes it invalid, as in Java.
Character ReadCharacter(std::string_view utf8) {
  // Reads past the end give 0, which is no continuation byte. A sequence that the end of the
  // string cuts off is therefore rejected by the range check below.
  const auto byteAt = [&](std::size_t i) {
    return i < utf8.size() ? static_cast<unsigned char>(utf8[i]) : std::uint32_t(0);
  };
  const std::uint32_t first = byteAt(0);
  // 0x80 to 0xBF can't start a character, 0xC0 and 0xC1 would only start overlong forms, and bytes
  // above 0xF4 would exceed U+10FFFF.
  if (first < 0xC2 || first > 0xF4) return {kInvalid, 1};
  const std::size_t size = first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4;
  // The mask keeps the payload of the first byte: 0x1F for two bytes, 0x0F for three and 0x07 for
  // four.
  std::uint32_t code = first & (0x7F >> size);
  for (std::size_t i = 1; i < size; ++i) {
    const std::uint32_t next = byteAt(i);
    // Some first bytes limit the second one, because a shorter sequence exists or no character does.
    const std::uint32_t lowest = i > 1 ? 0x80 : first == 0xE0 ? 0xA0 : first == 0xF0 ? 0x90 : 0x80;
    const std::uint32_t highest = i == 1 && first == 0xF4 ? 0x8F : 0xBF;
    // The offending byte isn't consumed, since it may start a character itself: E2 82 41 gives one
    // U+FFFD and then "A".
    if (next < lowest || next > highest) return {kInvalid, i};
    code = code << 6 | (next & 0x3F);
  }
  // The ranges above let ED A0 80 through, which decodes to the surrogate D800. All three bytes
  // become one U+FFFD.
  const bool isSurrogate = (code & 0xFFFFF800) == 0xD800;
  return {isSurrogate ? kInvalid : code, size};
}

// Appends one character that Drill escapes or that isn't ASCII, and returns its size in the string.
std::size_t AppendSpecialCharacter(std::string& json, std::string_view utf8) {
  if (const auto byte = static_cast<unsigned char>(utf8[0]); byte < 0x80) {
    // The two strings run in parallel: the character at a position in the first is escaped with
    // the letter at the same position in the second.
    static constexpr std::string_view kEscaped = "\"\\\b\f\n\r\t", kEscapes = "\"\\bfnrt";
    if (const std::size_t i = kEscaped.find(utf8[0]); i != kEscaped.npos) {
      json += {'\\', kEscapes[i]};
    } else {
      AppendFormatted(json, "\\u%04X", byte);
    }
    return 1;
  }
  const Character character = ReadCharacter(utf8);
  // Characters beyond U+FFFF become a surrogate pair. For U+1F600, the rest is 0xF600, whose upper
  // bits give D83D and whose lower ten bits give DE00.
  if (character.code > 0xFFFF) {
    const std::uint32_t rest = character.code - 0x10000;
    AppendFormatted(json, "\\u%04X\\u%04X", 0xD800 | rest >> 10, 0xDC00 | (rest & 0x3FF));
  } else {
    json += character.code == kInvalid ? "\uFFFD" : utf8.substr(0, character.size);
  }
  return character.size;
}

// ---- Numbers ----

// Appends a whole number below 2^63. Java doesn't write the shortest digits that identify it, but drops only
// those whose unit is at most a quarter of the distance to the next number.
template <class T>
void AppendWholeNumber(std::string& json, T value) {
  // This is the binary logarithm of a quarter of the distance to the next number. For the float
  // 2^30 it is 30 - 24 - 1 = 5, so the unit may be at most 32 and becomes 10. The digits
  // 1073741824 are then rounded to 1073741820 and written as 1.07374182E9.
  const int insignificantBits = std::ilogb(value) - std::numeric_limits<T>::digits - 1;
  std::uint64_t unit = 1;
  while (insignificantBits > 0 && unit * 10 <= std::uint64_t(1) << insignificantBits) unit *= 10;
  std::string digits = std::to_string((static_cast<std::uint64_t>(std::abs(value)) + unit / 2) / unit * unit);
  // The exponent must be taken before the zeros are trimmed. At least two digits stay, so that
  // 10^7 becomes "1.0E7".
  const std::size_t exponent = digits.size() - 1;
  digits.resize(std::max<std::size_t>(digits.find_last_not_of('0') + 1, 2), '0');
  if (value < 0) json += '-';
  (json += digits[0]) += '.';
  json.append(digits, 1) += 'E' + std::to_string(exponent);
}

// Appends a number in Java's format, which has an exponent from 10^7 on and below 10^-3.
template <class T>
void AppendFloatingPoint(std::string& json, T value) {
  if (!std::isfinite(value)) {
    json += std::isnan(value) ? "NaN" : value < 0 ? "-Infinity" : "Infinity";
    return;
  }
  const T size = std::abs(value);
  // Zero needs its own test, because it lies below 10^-3 but has no exponent.
  const bool isPlain = size == 0 || (size >= T(1e-3) && size < T(1e7));
  // Whole numbers from 2^63 on would not fit the integer arithmetic, so they get the shortest
  // digits, as fractions do.
  if (!isPlain && size < T(0x1p63) && size == std::trunc(size)) return AppendWholeNumber(json, value);
  char text[64];
  const auto format = isPlain ? std::chars_format::fixed : std::chars_format::scientific;
  const std::string_view number(text, std::to_chars(text, std::end(text), value, format).ptr - text);
  const std::string_view digits = number.substr(0, number.find('e'));
  json += digits;
  if (digits.find('.') == digits.npos) json += ".0";
  if (isPlain) return;
  std::string_view exponent = number.substr(digits.size() + 1);  // such as "+07" and "-324"
  json += exponent[0] == '-' ? "E-" : "E";
  // std::to_chars pads an exponent to two digits, while Java doesn't: "1e-05" becomes "1.0E-5".
  exponent.remove_prefix(exponent[1] == '0' ? 2 : 1);
  json += exponent;
}

// ---- Dates and times ----

void AppendDate(std::string& json, std::int64_t epochMilliseconds) {
  using namespace std::chrono;
  // The calendar repeats every 400 years. Only the days within such a period fit into a year_month_day.
  static constexpr std::int64_t kPeriod = 146'097;
  const std::int64_t epochDays = floor<days>(milliseconds(epochMilliseconds)).count();
  // The division rounds down, so that the remaining days are never negative. Day -1 gives period
  // -1 and day 146,096, which is 2369-12-31, and taking off 400 years yields 1969-12-31.
  const std::int64_t periods = (epochDays >= 0 ? epochDays : epochDays - kPeriod + 1) / kPeriod;
  const year_month_day date(sys_days(days(epochDays - periods * kPeriod)));
  const std::int64_t year = int(date.year()) + 400 * periods;
  AppendFormatted(json, "%s%04lld-%02u-%02u",
                  year < 0      ? "-"
                  : year > 9999 ? "+"
                                : "",
                  static_cast<long long>(std::abs(year)), unsigned(date.month()), unsigned(date.day()));
}

// The hours aren't wrapped at 24, so the argument must already lie within one day. For example,
// 3,661,001 gives 01:01:01.001.
void AppendTime(std::string& json, std::int64_t millisecondsOfDay) {
  const auto time = static_cast<int>(millisecondsOfDay);
  AppendFormatted(json, "%02d:%02d:%02d.%03d", time / 3'600'000, time / 60'000 % 60, time / 1000 % 60,
                  time % 1000);
}

}  // namespace

// The test for special characters must match what AppendSpecialCharacter handles. That function
// consumes at least one byte, so the loop always advances.
void AppendJsonString(std::string& json, std::string_view utf8) {
  const auto isSpecial = [](char c) {
    const auto byte = static_cast<unsigned char>(c);
    return byte < 0x20 || byte >= 0x80 || c == '"' || c == '\\';
  };
  json += '"';
  while (!utf8.empty()) {
    const auto plainSize = static_cast<std::size_t>(std::ranges::find_if(utf8, isSpecial) - utf8.begin());
    json += utf8.substr(0, plainSize);
    utf8.remove_prefix(plainSize);
    if (!utf8.empty()) utf8.remove_prefix(AppendSpecialCharacter(json, utf8));
  }
  json += '"';
}

void AppendJsonNumber(std::string& json, double value) { AppendFloatingPoint(json, value); }
void AppendJsonNumber(std::string& json, float value) { AppendFloatingPoint(json, value); }

void AppendJsonDecimal(std::string& json, std::string_view decimal) {
  const std::string_view digits = decimal.substr(decimal.starts_with('-'));
  // A zero has no significant digit, so its last digit is taken instead: "0.00000000" becomes
  // "0E-8".
  const std::size_t firstDigit = std::min(digits.find_first_not_of("0."), digits.size() - 1);
  // The zero before the point counts too, which makes this the negated exponent. In "0.00000012"
  // the first digit is at index 8, so the result is 1.2E-7, while "0.000001" has six zeros and
  // stays as it is.
  const std::size_t zeros = digits.starts_with("0.") ? firstDigit - 1 : 0;  // up to the first digit
  static constexpr std::size_t kMaxZeros = 6;
  if (zeros <= kMaxZeros) {
    json += decimal;
    return;
  }
  if (digits.size() != decimal.size()) json += '-';
  json += digits[firstDigit];
  if (firstDigit + 1 < digits.size()) (json += '.') += digits.substr(firstDigit + 1);
  json += "E-" + std::to_string(zeros);
}

// Writes Base64. Missing bytes of the last group count as zero bits, and characters that would
// hold nothing else become "=": the single byte 0x41 gives "QQ==".
void AppendJsonBinary(std::string& json, std::string_view bytes) {
  static constexpr char kDigits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  json += '"';
  for (std::size_t i = 0; i < bytes.size(); i += 3) {
    std::uint32_t group = 0;
    for (std::size_t j = i; j < i + 3; ++j)
      group = group << 8 | (j < bytes.size() ? static_cast<unsigned char>(bytes[j]) : 0);
    for (std::size_t j = 0; j < 4; ++j)
      json += i + j > bytes.size() ? '=' : kDigits[group >> (18 - 6 * j) & 0x3F];
  }
  json += '"';
}

void AppendJsonDate(std::string& json, std::int64_t epochMilliseconds) {
  json += '"';
  AppendDate(json, epochMilliseconds);
  json += '"';
}

void AppendJsonTime(std::string& json, std::int64_t millisecondsOfDay) {
  json += '"';
  AppendTime(json, millisecondsOfDay);
  json += '"';
}

void AppendJsonTimestamp(std::string& json, std::int64_t epochMilliseconds) {
  static constexpr std::int64_t kDay = 86'400'000;
  json += '"';
  AppendDate(json, epochMilliseconds);
  json += ' ';
  // The remainder is moved into the range of a day, to agree with the date, which is rounded down.
  // One millisecond before the epoch is 23:59:59.999 on 1969-12-31.
  AppendTime(json, (epochMilliseconds % kDay + kDay) % kDay);
  json += '"';
}

// Parts that are zero are left out, but an interval of nothing but zeros still needs one and
// becomes "PT0S". No part is carried over into another, so 90 seconds stay "T90S".
void AppendJsonInterval(std::string& json, std::int64_t months, std::int64_t days,
                        std::int64_t milliseconds) {
  json += "\"P";
  if (months != 0) json += std::to_string(months) + 'M';
  if (days != 0) json += std::to_string(days) + 'D';
  if (milliseconds != 0 || (months == 0 && days == 0)) {
    // The sign is written separately, because it would be lost in the whole seconds: -500 ms
    // becomes "T-0.500S".
    const std::int64_t size = std::abs(milliseconds);
    (json += milliseconds < 0 ? "T-" : "T") += std::to_string(size / 1000);
    if (size % 1000 != 0) AppendFormatted(json, ".%03d", static_cast<int>(size % 1000));
    json += 'S';
  }
  json += '"';
}

}  // namespace Drill
