#include "DrillClient/Server/Values.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <span>

#include "DrillClient/DrillClient.h"

namespace Drill {
namespace {

constexpr std::int64_t kMillisecondsPerDay = 86'400'000;

__extension__ typedef unsigned __int128 WideInteger;

// Returns the absolute value of a two's complement integer as decimal digits. Returns nullopt if the number
// has far more than kMaxDecimalDigits digits; the caller checks the exact limit.
std::optional<std::string> ToDigits(std::string_view bytes, bool isNegative) {
  // The number is built in groups of 16 digits, the lowest first. A group times 256 fits into 64 bits.
  static constexpr std::size_t kGroupDigits = 16;
  static constexpr std::uint64_t kGroupLimit = 10'000'000'000'000'000;
  std::array<std::uint64_t, kMaxDecimalDigits / kGroupDigits + 1> groups{};
  std::size_t count = 0;
  // Negating inverts all bits and adds one.
  const auto byteAt = [&](std::size_t i) {
    return static_cast<unsigned char>(isNegative ? ~bytes[i] : bytes[i]);
  };
  // A DECIMAL of up to 38 digits fits into this integer, which is much faster than the loop below.
  WideInteger start = 0;
  for (std::size_t i = 0; i < std::min(bytes.size(), sizeof(start)); ++i) start = start << 8 | byteAt(i);
  start += isNegative && bytes.size() <= sizeof(start);
  do {
    groups[count++] = static_cast<std::uint64_t>(start % kGroupLimit);
    start /= kGroupLimit;
  } while (start != 0);
  for (std::size_t i = sizeof(start); i < bytes.size(); ++i) {
    std::uint64_t carry = byteAt(i);
    carry += isNegative && i + 1 == bytes.size();
    for (std::uint64_t& group : std::span(groups).first(count)) {
      carry += group << 8;
      group = carry % kGroupLimit;
      carry /= kGroupLimit;
    }
    if (carry == 0) continue;
    if (count == groups.size()) return std::nullopt;
    groups[count++] = carry;
  }
  std::string digits = std::to_string(groups[--count]);
  while (count > 0) {
    const std::string group = std::to_string(groups[--count]);
    digits.append(kGroupDigits - group.size(), '0').append(group);
  }
  return digits;
}

// Formats a duration that isn't negative: "3 10:20:30.500".
std::string DaysToString(std::int64_t milliseconds) {
  char text[64];
  const std::int64_t seconds = milliseconds % kMillisecondsPerDay / 1000;
  const int size = std::snprintf(text, sizeof(text), "%lld %02d:%02d:%02d.%03d",
                                 static_cast<long long>(milliseconds / kMillisecondsPerDay),
                                 static_cast<int>(seconds / 3600), static_cast<int>(seconds / 60 % 60),
                                 static_cast<int>(seconds % 60), static_cast<int>(milliseconds % 1000));
  return {text, static_cast<std::size_t>(size)};
}

void AppendUtf8(std::string& text, std::uint32_t character) {
  const auto append = [&](std::uint32_t first, int shift) {
    text += static_cast<char>(first | character >> shift);
    while ((shift -= 6) >= 0) text += static_cast<char>(0x80 | (character >> shift & 0x3F));
  };
  if (character < 0x80) {
    append(0, 0);
  } else if (character < 0x800) {
    append(0xC0, 6);
  } else if (character < 0x10000) {
    append(0xE0, 12);
  } else {
    append(0xF0, 18);
  }
}

}  // namespace

std::optional<std::string> DecimalToString(std::string_view bytes, std::int32_t scale) {
  const bool isNegative = !bytes.empty() && (bytes[0] & 0x80) != 0;
  std::optional<std::string> text = ToDigits(bytes, isNegative);
  const auto fraction = static_cast<std::size_t>(std::max(scale, 0));
  const auto zeros = static_cast<std::size_t>(-std::min<std::int64_t>(scale, 0));
  if (!text || std::max(text->size() + zeros, fraction) > kMaxDecimalDigits) return std::nullopt;
  if (zeros != 0 && text != "0") text->append(zeros, '0');
  if (text->size() <= fraction) text->insert(0, fraction + 1 - text->size(), '0');
  if (fraction != 0) text->insert(text->size() - fraction, 1, '.');
  if (isNegative) text->insert(0, 1, '-');
  return text;
}

std::string Utf16ToUtf8(std::string_view bytes) {
  static constexpr std::uint32_t kReplacement = 0xFFFD;
  const bool isLittleEndian = bytes.starts_with("\xFF\xFE");
  if (isLittleEndian || bytes.starts_with("\xFE\xFF")) bytes.remove_prefix(2);
  const auto unitAt = [&](std::size_t i) -> std::uint32_t {
    if (i + 1 >= bytes.size()) return 0xD800;  // The end of the string counts as an unpaired surrogate.
    const auto first = static_cast<unsigned char>(bytes[i]),
               second = static_cast<unsigned char>(bytes[i + 1]);
    return isLittleEndian ? second << 8 | first : first << 8 | second;
  };
  std::string text;
  for (std::size_t i = 0; i < bytes.size(); i += 2) {
    const std::uint32_t unit = unitAt(i), next = unitAt(i + 2);
    if ((unit & 0xF800) != 0xD800) {
      AppendUtf8(text, unit);
    } else if (unit < 0xDC00 && (next & 0xFC00) == 0xDC00) {
      AppendUtf8(text, 0x10000 + ((unit & 0x3FF) << 10) + (next & 0x3FF));
      i += 2;
    } else {
      AppendUtf8(text, kReplacement);
    }
  }
  return text;
}

std::string YearIntervalToString(std::int64_t months) {
  const std::int64_t size = std::abs(months);
  return (months < 0 ? "-" : "") + std::to_string(size / 12) + "-" + std::to_string(size % 12);
}

std::string DayIntervalToString(std::int64_t days, std::int64_t milliseconds) {
  const std::int64_t all = days * kMillisecondsPerDay + milliseconds;
  return (all < 0 ? "-" : "") + DaysToString(std::abs(all));
}

std::string IntervalToString(std::int64_t months, std::int64_t days, std::int64_t milliseconds) {
  std::int64_t rest = days * kMillisecondsPerDay + milliseconds;
  // The string has only one sign, so the months are converted to days if the signs differ.
  if ((months < 0 && rest > 0) || (months > 0 && rest < 0)) {
    rest += MonthsToDays(months) * kMillisecondsPerDay;
    months = 0;
  }
  const bool isNegative = months < 0 || rest < 0;
  return (isNegative ? "-" : "") + YearIntervalToString(std::abs(months)) + "-" +
         DaysToString(std::abs(rest));
}

}  // namespace Drill
