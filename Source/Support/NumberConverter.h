#pragma once

#include <concepts>
#include <string>
#include <string_view>
#include <type_traits>

#include "Support/kovra_wstring.h"

// Numbers to decimal text and back, the same in every locale. T is any integer type.
//
// "Strict" asks for text that is a number and nothing else; otherwise the number ends where the text stops
// being one, and is 0 when there is none. What can't be converted throws a NumberConversionException.
namespace Kovra::Support::NumberConverter {

// An optional sign and digits; blanks are not skipped.
template <std::integral T>
T ConvertStringToInteger(std::string_view text, bool strict);
template <std::integral T>
T ConvertWStringToInteger(const kovra_wstring& text, bool strict) {
  return ConvertStringToInteger<T>(text.GetAsUtf8(), strict);
}

// Correctly rounded. Leading blanks are skipped; "INF" (or more of "INFINITY"), "-INF" and "NaN" are numbers
// too, in capitals only as here. What is too large is infinite, what is too small is zero.
double ConvertStringToFloatingPoint(std::string_view text, bool strict);

template <std::integral T>
kovra_wstring ConvertIntegerToWString(T number) {
  return std::to_string(number);
}

// Without the sign; 0 has one digit.
template <std::integral T>
constexpr int GetNumberOfDigits(T number) {
  auto rest = static_cast<std::make_unsigned_t<T>>(number);
  if (number < 0) rest = static_cast<std::make_unsigned_t<T>>(0 - rest);
  int digits = 1;
  while (rest /= 10) ++digits;
  return digits;
}

// The room that the text of every double needs, with its terminator.
inline constexpr std::size_t kDoubleTextSize = 25;
// Writes the number with up to 15 significant digits (7 for a REAL, 15 for a DOUBLE) and a terminator, and
// returns the length: 1234.568, 0.00000014, 3e+010.
std::size_t ConvertDoubleToString(double number, char* buffer, int significantDigits);

}  // namespace Kovra::Support::NumberConverter
