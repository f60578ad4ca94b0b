#include "Support/NumberConverter.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/StringUtils.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support::NumberConverter {

namespace {

using StringUtils::IsDigit;

// Distinguishes overflow (true) from underflow (false), which std::from_chars reports with the same error.
// `number` must be well-formed and outside the range of double. The number overflows if its first nonzero
// digit is left of the decimal point after the exponent has been applied.
bool IsTooLarge(std::string_view number) {
  const std::size_t exponentAt = std::min(number.find_first_of("eE"), number.size());
  const std::string_view digits = number.substr(0, exponentAt);
  const auto point = static_cast<std::int64_t>(std::min(digits.find('.'), digits.size()));
  const auto first = static_cast<std::int64_t>(digits.find_first_of("123456789"));
  std::int64_t exponent = 0;
  if (exponentAt < number.size()) {
    const bool isNegative = number[exponentAt + 1] == '-';
    const std::size_t start = exponentAt + (IsDigit(number[exponentAt + 1]) ? 1 : 2);
    if (std::from_chars(number.data() + start, number.data() + number.size(), exponent).ec != std::errc())
      return !isNegative;
    if (isNegative) exponent = -exponent;
  }
  return point - first + exponent > 0;
}

}  // namespace

template <std::integral T>
T ConvertStringToInteger(std::string_view text, bool strict) {
  using Magnitude = std::make_unsigned_t<T>;
  const bool isNegative = text.starts_with('-');
  if (isNegative && std::is_unsigned_v<T>)
    KOVRA_THROW(NumberConversionOutOfRangeException(u"StrToNumConvFailedUnsigned", {std::string(text)}));

  const std::string_view digits = text.substr(isNegative || text.starts_with('+') ? 1 : 0);
  const char* end = digits.data() + digits.size();
  Magnitude magnitude = 0;
  const auto [stop, error] = std::from_chars(digits.data(), end, magnitude);
  if (strict && (stop != end || digits.empty()))
    KOVRA_THROW(NumberConversionInvalidDataException(u"StrToNumConvFailed", {std::string(stop, end)}));

  const auto limit =
      static_cast<Magnitude>(static_cast<Magnitude>(std::numeric_limits<T>::max()) + isNegative);
  if (error == std::errc::result_out_of_range || magnitude > limit)
    KOVRA_THROW(NumberConversionOutOfRangeException(
        isNegative ? u"StrToNumConvFailedUnderflow" : u"StrToNumConvFailedOverflow", {std::string(text)}));
  return static_cast<T>(isNegative ? 0 - magnitude : magnitude);
}

template std::int8_t ConvertStringToInteger(std::string_view, bool);
template std::uint8_t ConvertStringToInteger(std::string_view, bool);
template std::int16_t ConvertStringToInteger(std::string_view, bool);
template std::uint16_t ConvertStringToInteger(std::string_view, bool);
template std::int32_t ConvertStringToInteger(std::string_view, bool);
template std::uint32_t ConvertStringToInteger(std::string_view, bool);
template std::int64_t ConvertStringToInteger(std::string_view, bool);
template std::uint64_t ConvertStringToInteger(std::string_view, bool);

double ConvertStringToFloatingPoint(std::string_view text, bool strict) {
  constexpr std::string_view kInfinity = "INFINITY";
  constexpr double kInfinite = std::numeric_limits<double>::infinity();
  const bool isNegative = text.starts_with('-');
  const std::string_view name = text.substr(isNegative ? 1 : 0);
  if (name.size() >= 3 && kInfinity.starts_with(name)) return isNegative ? -kInfinite : kInfinite;
  if (text == "NaN") return std::numeric_limits<double>::quiet_NaN();

  const char* start = text.data();
  const char* end = start + text.size();
  while (start != end && *start > 0 && *start <= ' ') ++start;
  if (end - start > 1 && *start == '+' && start[1] != '-') ++start;

  double number = 0;
  std::from_chars_result result{start, std::errc::invalid_argument};
  const char* first = start != end && *start == '-' ? start + 1 : start;
  if (first != end && (IsDigit(*first) || *first == '.')) result = std::from_chars(start, end, number);
  if (strict && (result.ec == std::errc::invalid_argument || result.ptr != end))
    KOVRA_THROW(NumberConversionInvalidDataException(u"StrToNumConvFailed", {std::string(text)}));
  if (result.ec == std::errc::result_out_of_range)
    number = std::copysign(IsTooLarge({first, result.ptr}) ? kInfinite : 0.0, *start == '-' ? -1.0 : 1.0);
  return number;
}

std::size_t ConvertDoubleToString(double number, char* buffer, int significantDigits) {
  constexpr double kPowers[] = {1,    1e-1, 1e-2,  1e-3,  1e-4,  1e-5,  1e-6,  1e-7,
                                1e-8, 1e-9, 1e-10, 1e-11, 1e-12, 1e-13, 1e-14, 1e-15};
  constexpr double kLargestFixed = 2147483647;
  const int precision = std::clamp(significantDigits, 1, 15);
  const double magnitude = std::fabs(number);
  if (magnitude == 0 || std::isnan(number)) number = magnitude;  // Zero and NaN are written without a sign.

  char text[64];
  char* end = text;
  if (magnitude >= kPowers[precision] && magnitude <= kLargestFixed) {
    // Leading zeros of a fraction don't count as significant digits. The integer part is never shortened.
    int decimals = precision;
    if (magnitude >= 1) {
      decimals = std::max(0, precision - GetNumberOfDigits(static_cast<std::uint32_t>(magnitude)));
    } else {
      while (magnitude < kPowers[decimals - precision + 1]) ++decimals;
    }
    end = std::to_chars(text, std::end(text), number, std::chars_format::fixed, decimals).ptr;
    if (decimals > 0) {
      while (end[-1] == '0') --end;
      if (end[-1] == '.') --end;
    }
    const std::ptrdiff_t longest = (precision <= 7 ? 13 : 23) + (number < 0);
    if (magnitude < 1 && end - text > longest) end = text;  // Too long: use an exponent instead.
  }
  if (end == text) {
    end = std::to_chars(text, std::end(text), number, std::chars_format::general, precision).ptr;
    // Pad a two-digit exponent to three digits.
    if (end - text > 4 && end[-4] == 'e') {
      end[0] = end[-1];
      end[-1] = end[-2];
      end[-2] = '0';
      ++end;
    }
  }
  const auto length = static_cast<std::size_t>(end - text);
  std::memcpy(buffer, text, length);
  buffer[length] = 0;
  return length;
}

}  // namespace Kovra::Support::NumberConverter
