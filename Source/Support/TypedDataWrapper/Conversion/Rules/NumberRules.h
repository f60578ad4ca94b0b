#pragma once

#include <cmath>
#include <concepts>
#include <cstdint>
#include <limits>
#include <utility>

#include "Support/TypedDataWrapper/Conversion/Rules/Report.h"
#include "Support/TypedDataWrapper/TDWExactNumericType.h"

// The rules for converting between numeric types. A value that is out of range is an error. Fractional digits
// that an exact type cannot hold are truncated, never rounded.
namespace Kovra::Support {

// The value of a BIT: 0 or 1.
struct Bit {
  std::uint8_t value = 0;
};

template <std::integral T, std::integral S>
constexpr Report ConvertNumber(S value, T& out) {
  if (std::cmp_greater(value, std::numeric_limits<T>::max())) return MAKE_NUMERIC_OUT_OF_RANGE(kTooLarge);
  if (std::cmp_less(value, std::numeric_limits<T>::min())) return MAKE_NUMERIC_OUT_OF_RANGE(kTooSmall);
  out = static_cast<T>(value);
  return {};
}

// The range check includes the fraction: 127.5 is too large for a signed byte.
template <std::integral T>
Report ConvertNumber(double value, T& out) {
  constexpr int kDigits = std::numeric_limits<T>::digits;
  constexpr double kEnd = 2.0 * static_cast<double>(std::uint64_t{1} << (kDigits - 1));
  if (std::isnan(value)) return MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection);
  // A double cannot represent the maximum of a 64-bit type, so compare with the next power of two.
  if (kDigits > 53 ? value >= kEnd : value > kEnd - 1) return MAKE_NUMERIC_OUT_OF_RANGE(kTooLarge);
  if (value < static_cast<double>(std::numeric_limits<T>::min())) return MAKE_NUMERIC_OUT_OF_RANGE(kTooSmall);
  out = static_cast<T>(value);
  return std::trunc(value) == value ? Report() : FractionalTruncation(value < 0);
}

// A 64-bit integer is converted to float through double; smaller integers are converted directly.
template <std::floating_point T, std::integral S>
constexpr Report ConvertNumber(S value, T& out) {
  if constexpr (sizeof(S) == 8)
    out = static_cast<T>(static_cast<double>(value));
  else
    out = static_cast<T>(value);
  return {};
}

// Copies a float unchanged. Without this overload, the one for double would report infinity as out of range.
constexpr Report ConvertNumber(float value, float& out) {
  out = value;
  return {};
}

// A value that exceeds the range of float is stored as an infinity and reported as out of range.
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
  if (!value.IsValid()) return MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection);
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
  if (report == FractionalTruncation(true)) return MAKE_NUMERIC_OUT_OF_RANGE(kTooSmall);
  if (report.stored && whole > 1) return MAKE_NUMERIC_OUT_OF_RANGE(kTooLarge);
  out.value = whole;
  return report;
}

// The limits of a NUMERIC(precision, scale) target. Format decides from the source type which limits apply.
struct NumericFormat {
  std::int16_t precision = 38;
  std::int16_t scale = 0;
  std::int16_t maxPrecision = 38;       // the maximum number of digits after rescaling
  std::int16_t maxWholeDigits = 38;     // the maximum number of digits in an interval's leading field
  std::int16_t maxUncheckedDigits = 0;  // a string with at most this many digits skips the precision check
  bool isRescaled = true;               // if false, the value keeps its own scale
};

// Truncates `value` to the format's scale and checks its precision.
Report FitNumeric(TDWExactNumericType& value, const NumericFormat& format);

// Converts a number to NUMERIC. A floating-point value uses its shortest decimal form: 0.29, not
// 0.28999999999999998.
template <class S>
Report ConvertNumber(const S& value, const NumericFormat& format, TDWExactNumericType& out) {
  if constexpr (std::floating_point<S>) {
    if (std::isinf(value)) return NumericOutOfRange(value < 0);
  }
  out = TDWExactNumericType(value);
  return FitNumeric(out, format);
}

}  // namespace Kovra::Support
