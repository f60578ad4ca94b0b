#pragma once

#include <sqltypes.h>

#include <array>
#include <compare>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <span>
#include <string>
#include <string_view>

#include "Support/TypedDataWrapper/LargeInteger.h"

namespace Kovra::Support {

// The value of a NUMERIC or DECIMAL: digits, a sign and a scale, so that the value is
// digits x 10^-scale. 1.50 and 1.5 are equal, but each keeps its own scale. A plain value of 64 bytes that
// allocates nothing; only texts and errors do.
//
// A value that could not be read is invalid: it looks like zero, and IsValid() tells it apart.
class TDWExactNumericType {
 public:
  constexpr TDWExactNumericType() = default;
  constexpr TDWExactNumericType(std::integral auto value, std::int16_t scale = 0)
      : m_magnitude(value < 0 ? 0 - static_cast<std::uint64_t>(value) : static_cast<std::uint64_t>(value)),
        m_scale(scale),
        m_isNegative(value < 0) {}
  constexpr TDWExactNumericType(const LargeInteger& magnitude, std::int16_t scale, bool isNegative)
      : m_magnitude(magnitude), m_scale(scale), m_isNegative(isNegative) {}

  // The shortest decimal number that stands for the floating-point value: 0.29, not 0.28999999999999998.
  // NaN and the infinities give an invalid value.
  explicit TDWExactNumericType(float value);
  explicit TDWExactNumericType(double value);
  explicit TDWExactNumericType(const SQL_NUMERIC_STRUCT& value);

  // Reads a sign, digits with a point, and an exponent; no blanks. Throws a SupportException for anything
  // else, for more than 134 significant digits and for a scale beyond 16 bits.
  explicit TDWExactNumericType(std::string_view text) { Set(text, true); }
  // The same; without throwOnError such a text makes the value invalid. Returns IsValid().
  bool Set(std::string_view text, bool throwOnError);

  constexpr bool IsValid() const { return m_isValid; }
  constexpr bool IsZero() const { return m_magnitude.IsZero(); }
  constexpr bool IsNonNegative() const { return !m_isNegative || IsZero(); }
  bool HasFraction() const;

  constexpr const LargeInteger& GetMagnitude() const { return m_magnitude; }
  constexpr std::int16_t GetScale() const { return m_scale; }
  // The digits that the value takes when it is written out, those after the point included.
  std::int32_t GetPrecision() const;

  // The value as any number type: the fraction is cut off for integers, and the nearest value taken for
  // floating point. `overflow` tells that it doesn't fit, or that a float or double would be 0 for a value
  // that isn't; the result is then 0.
  template <std::integral T>
  T Get(bool& overflow) const {
    constexpr std::uint64_t kMax = std::numeric_limits<T>::max();
    const std::uint64_t whole = GetWhole(!m_isNegative             ? kMax
                                         : std::signed_integral<T> ? kMax + 1
                                                                   : 0,
                                         overflow);
    return static_cast<T>(m_isNegative ? 0 - whole : whole);
  }
  template <std::floating_point T>
  T Get(bool& overflow) const;

  // The first `digits` (0 to 9) digits after the point as an integer: 0.05 with three digits is 50.
  std::uint32_t GetFraction(std::int32_t digits, bool& fractionalTruncation) const;

  // The value with its scale. The structure has room for 38 digits, which Adjust can see to.
  SQL_NUMERIC_STRUCT GetNumericStruct(std::int16_t precision) const;

  // The form that SQL_C_BINARY buffers exchange.
  static constexpr std::size_t kBinarySize = 68;
  std::array<std::byte, kBinarySize> ToBinary() const;
  // Invalid when the bytes are no such value.
  static TDWExactNumericType FromBinary(std::span<const std::byte, kBinarySize> bytes);

  // Plain notation that shows the whole scale: 1.50, 0.05, 12000. Without leadingZero .05.
  std::string ToString(bool leadingZero = true) const;

  // Cuts the value to `scale` digits after the point. Overflow: digits before the point would be lost, or the
  // digits don't fit; the value is then unchanged.
  [[nodiscard]] Rescaled TrySetScale(std::int16_t scale);
  // The same, but throws a SupportException for an overflow. Returns whether anything was cut off.
  bool SetScale(std::int16_t scale);
  // SetScale, and throws when the value then has more than `precision` digits.
  bool Adjust(std::int32_t precision, std::int16_t scale);

  // Rounds to `scale` digits after the point, halves away from zero.
  void Round(std::int16_t scale);

  // These throw a SupportException when the result has more digits than fit.
  friend TDWExactNumericType operator+(const TDWExactNumericType& a, const TDWExactNumericType& b);
  friend TDWExactNumericType operator-(const TDWExactNumericType& a, const TDWExactNumericType& b) {
    return a + TDWExactNumericType(b.m_magnitude, b.m_scale, !b.m_isNegative);
  }
  friend TDWExactNumericType operator*(const TDWExactNumericType& a, const TDWExactNumericType& b);

  // By value: the scale doesn't matter, nor the sign of zero.
  friend std::weak_ordering operator<=>(const TDWExactNumericType& a, const TDWExactNumericType& b);
  friend bool operator==(const TDWExactNumericType& a, const TDWExactNumericType& b) {
    return (a <=> b) == 0;
  }
  std::uint64_t GetHashCode(std::uint32_t seed) const;  // the same for equal values

 private:
  // What stands before the point, if that is not above the limit.
  std::uint64_t GetWhole(std::uint64_t limit, bool& overflow) const;

  LargeInteger m_magnitude;
  std::int16_t m_scale = 0;
  bool m_isNegative = false;
  bool m_isValid = true;
};

}  // namespace Kovra::Support
