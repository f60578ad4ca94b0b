#pragma once

#include <concepts>
#include <string>
#include <string_view>
#include <type_traits>

#include "Support/kovra_wstring.h"

// Converts between numbers and decimal strings, independently of the locale.
//
// If `strict` is true, the whole string must be a number. Otherwise parsing stops at the first character that
// is not part of the number, and a string without a number gives 0. Failures throw NumberConversionException.
namespace Kovra::Support::NumberConverter {

// Parses an optional sign followed by digits, without skipping white space. Throws if T can't hold the value.
template <std::integral T>
T ConvertStringToInteger(std::string_view text, bool strict);
template <std::integral T>
T ConvertWStringToInteger(const kovra_wstring& text, bool strict) {
  return ConvertStringToInteger<T>(text.GetAsUtf8(), strict);
}

// Parses a floating-point number with correct rounding, and skips white space before it. Overflow gives
// infinity, and underflow gives zero. Also accepts the case-sensitive words "NaN", "INFINITY" and
// "-INFINITY". "INFINITY" may be shortened to three or more letters.
double ConvertStringToFloatingPoint(std::string_view text, bool strict);

template <std::integral T>
kovra_wstring ConvertIntegerToWString(T number) {
  return std::to_string(number);
}

// Returns the number of decimal digits, not counting the sign. Zero has one digit.
template <std::integral T>
constexpr int GetNumberOfDigits(T number) {
  auto rest = static_cast<std::make_unsigned_t<T>>(number);
  if (number < 0) rest = static_cast<std::make_unsigned_t<T>>(0 - rest);
  int digits = 1;
  while (rest /= 10) ++digits;
  return digits;
}

// The buffer size that ConvertDoubleToString needs for any double, including the terminator.
inline constexpr std::size_t kDoubleTextSize = 25;
// Writes the number and a terminator to `buffer`, and returns the length without the terminator.
// `significantDigits` is 7 for a REAL and 15, the maximum, for a DOUBLE. Examples: 1234.568, 0.00000014,
// 3e+010.
std::size_t ConvertDoubleToString(double number, char* buffer, int significantDigits);

}  // namespace Kovra::Support::NumberConverter
