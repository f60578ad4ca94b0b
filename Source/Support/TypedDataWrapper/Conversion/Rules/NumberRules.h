#pragma once

#include <cmath>
#include <concepts>
#include <cstdint>
#include <limits>
#include <utility>

#include "Support/TypedDataWrapper/Conversion/Rules/Report.h"
#include "Support/TypedDataWrapper/TDWExactNumericType.h"

// How numbers of any kind become numbers of another kind. What doesn't fit is refused and what lies behind
// the point is cut off, never rounded.
namespace Kovra::Support {

// The value of a BIT: 0 or 1.
struct Bit {
  std::uint8_t value = 0;
};

template <std::integral T, std::integral S>
constexpr Report ConvertNumber(S value, T& out) {
  if (std::cmp_greater(value, std::numeric_limits<T>::max())) return MAKE_NUMERIC_OUT_OF_RANGE(0);
  if (std::cmp_less(value, std::numeric_limits<T>::min())) return MAKE_NUMERIC_OUT_OF_RANGE(1);
  out = static_cast<T>(value);
  return {};
}

// The whole value must lie in the range: 127.5 is too large for a signed byte.
template <std::integral T>
Report ConvertNumber(double value, T& out) {
  constexpr int kDigits = std::numeric_limits<T>::digits;
  constexpr double kEnd = 2.0 * static_cast<double>(std::uint64_t{1} << (kDigits - 1));
  if (std::isnan(value)) return MAKE_NUMERIC_OUT_OF_RANGE(2);
  // The largest 64-bit integers have no double of their own: the next one is the end of the range.
  if (kDigits > 53 ? value >= kEnd : value > kEnd - 1) return MAKE_NUMERIC_OUT_OF_RANGE(0);
  if (value < static_cast<double>(std::numeric_limits<T>::min())) return MAKE_NUMERIC_OUT_OF_RANGE(1);
  out = static_cast<T>(value);
  return std::trunc(value) == value ? Report() : FractionalTruncation(value < 0);
}

// 64-bit integers reach a float by way of a double, others directly.
template <std::floating_point T, std::integral S>
constexpr Report ConvertNumber(S value, T& out) {
  if constexpr (sizeof(S) == 8)
    out = static_cast<T>(static_cast<double>(value));
  else
    out = static_cast<T>(value);
  return {};
}

// Every float fits a float, including the infinities, which the next rule would report.
constexpr Report ConvertNumber(float value, float& out) {
  out = value;
  return {};
}

// A value beyond the range of a float becomes an infinity and is reported.
template <std::floating_point T>
Report ConvertNumber(double value, T& out) {
  out = static_cast<T>(value);
  if (sizeof(T) == sizeof(double) || !(std::fabs(value) > std::numeric_limits<T>::max())) return {};
  Report report = NumericOutOfRange(value < 0);
  report.stored = true;
  return report;
}

template <class T>
requires std::integral<T> || std::floating_point<T> Report ConvertNumber(const TDWExactNumericType& value,
                                                                         T& out) {
  if (!value.IsValid()) return MAKE_NUMERIC_OUT_OF_RANGE(2);
  bool overflow = false;
  const T converted = value.Get<T>(overflow);
  if (overflow) return NumericOutOfRange(!value.IsNonNegative());
  out = converted;
  return std::integral<T> && value.HasFraction() ? FractionalTruncation(!value.IsNonNegative()) : Report();
}

template <class S>
Report ConvertNumber(const S& value, Bit& out) {
  std::uint8_t whole = 0;
  const Report report = ConvertNumber(value, whole);
  if (report == FractionalTruncation(true)) return MAKE_NUMERIC_OUT_OF_RANGE(1);
  if (report.stored && whole > 1) return MAKE_NUMERIC_OUT_OF_RANGE(0);
  out.value = whole;
  return report;
}

// What fits a NUMERIC(precision, scale). Which digits count depends on where the number comes from.
struct NumericFormat {
  std::int16_t precision = 38;
  std::int16_t scale = 0;
  std::int16_t mostPrecision = 38;      // of the number once it has the scale
  std::int16_t mostWholeDigits = 38;    // of the leading field of an interval
  std::int16_t mostUntestedDigits = 0;  // a text of so few digits fits, whatever becomes of them
  bool isRescaled = true;               // or whole numbers stay whole, whatever the scale
};

// Cuts the number to the scale.
Report FitNumeric(TDWExactNumericType& value, const NumericFormat& format);

// A floating-point value counts as the shortest number that stands for it: 0.29, not 0.28999999999999998.
template <class S>
Report ConvertNumber(const S& value, const NumericFormat& format, TDWExactNumericType& out) {
  if constexpr (std::floating_point<S>) {
    if (std::isinf(value)) return NumericOutOfRange(value < 0);
  }
  out = TDWExactNumericType(value);
  return FitNumeric(out, format);
}

}  // namespace Kovra::Support
