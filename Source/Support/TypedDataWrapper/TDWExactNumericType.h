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

// A NUMERIC or DECIMAL value: a sign, a magnitude and a scale, which represent magnitude x 10^-scale. The
// values 1.50 and 1.5 compare equal, but each keeps its own scale. It is a 64-byte value type; only ToString,
// GetHashCode and exceptions allocate.
//
// A value that could not be parsed is invalid: it equals zero, and IsValid returns false.
class TDWExactNumericType {
 public:
  constexpr TDWExactNumericType() = default;
  constexpr TDWExactNumericType(std::integral auto value, std::int16_t scale = 0)
      : m_magnitude(value < 0 ? 0 - static_cast<std::uint64_t>(value) : static_cast<std::uint64_t>(value)),
        m_scale(scale),
        m_isNegative(value < 0) {}
  constexpr TDWExactNumericType(const LargeInteger& magnitude, std::int16_t scale, bool isNegative)
      : m_magnitude(magnitude), m_scale(scale), m_isNegative(isNegative) {}

  // These constructors use the shortest decimal number that converts back to `value`: 0.29, not
  // 0.28999999999999998. NaN and the infinities give an invalid value.
  explicit TDWExactNumericType(float value);
  explicit TDWExactNumericType(double value);
  explicit TDWExactNumericType(const SQL_NUMERIC_STRUCT& value);

  // Parses digits with an optional sign, decimal point and exponent; spaces are not allowed. Throws
  // SupportException if the string is malformed, has more than 134 significant digits or needs a scale that
  // doesn't fit in 16 bits.
  explicit TDWExactNumericType(std::string_view text) { Set(text, true); }
  // Parses a string as the constructor does and returns IsValid(). On failure the value becomes invalid, and
  // Set throws only if `throwOnError` is true.
  bool Set(std::string_view text, bool throwOnError);

  constexpr bool IsValid() const { return m_isValid; }
  constexpr bool IsZero() const { return m_magnitude.IsZero(); }
  constexpr bool IsNonNegative() const { return !m_isNegative || IsZero(); }
  bool HasFraction() const;

  constexpr const LargeInteger& GetMagnitude() const { return m_magnitude; }
  constexpr std::int16_t GetScale() const { return m_scale; }
  // Returns the number of digits in plain notation, including those after the decimal point.
  std::int32_t GetPrecision() const;

  // Converts the value to an integer type by truncation, or to the nearest floating-point value. Sets
  // `overflow` and returns 0 if the value is out of range, or if a nonzero value underflows a floating-point
  // type.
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

  // Returns the first `digits` (0 to 9) fractional digits as an integer: 0.05 with three digits gives 50.
  // Sets `fractionalTruncation` if nonzero digits follow them.
  std::uint32_t GetFraction(std::int32_t digits, bool& fractionalTruncation) const;

  // Returns the value as a SQL_NUMERIC_STRUCT. The caller must ensure that it has at most 38 digits, for
  // example with Adjust.
  SQL_NUMERIC_STRUCT GetNumericStruct(std::int16_t precision) const;

  // ToBinary and FromBinary convert to and from the representation that SQL_C_BINARY buffers use.
  static constexpr std::size_t kBinarySize = 68;
  std::array<std::byte, kBinarySize> ToBinary() const;
  // Returns an invalid value if the bytes are not a representation that ToBinary produces.
  static TDWExactNumericType FromBinary(std::span<const std::byte, kBinarySize> bytes);

  // Returns the value in plain notation with all digits of its scale: "1.50", "0.05", "12000". If
  // `leadingZero` is false, 0.05 gives ".05".
  std::string ToString(bool leadingZero = true) const;

  // Truncates or pads the value to `scale` fractional digits. Returns Overflow, and changes nothing, if
  // digits before the decimal point would be lost or the result is too large.
  [[nodiscard]] Rescaled TrySetScale(std::int16_t scale);
  // Like TrySetScale, but throws SupportException on overflow. Returns true if nonzero digits were dropped.
  bool SetScale(std::int16_t scale);
  // Like SetScale, but also throws if the result has more than `precision` digits.
  bool Adjust(std::int32_t precision, std::int16_t scale);

  // Rounds to `scale` fractional digits, half away from zero. Throws SupportException on overflow.
  void Round(std::int16_t scale);

  // The arithmetic operators throw SupportException on overflow.
  friend TDWExactNumericType operator+(const TDWExactNumericType& a, const TDWExactNumericType& b);
  friend TDWExactNumericType operator-(const TDWExactNumericType& a, const TDWExactNumericType& b) {
    return a + TDWExactNumericType(b.m_magnitude, b.m_scale, !b.m_isNegative);
  }
  friend TDWExactNumericType operator*(const TDWExactNumericType& a, const TDWExactNumericType& b);

  // Compares numerically: the scale and the sign of zero are ignored.
  friend std::weak_ordering operator<=>(const TDWExactNumericType& a, const TDWExactNumericType& b);
  friend bool operator==(const TDWExactNumericType& a, const TDWExactNumericType& b) {
    return (a <=> b) == 0;
  }
  std::uint64_t GetHashCode(std::uint32_t seed) const;  // equal values have equal hash codes

 private:
  // Returns the magnitude of the integer part. Sets `overflow` and returns 0 if it exceeds `limit`.
  std::uint64_t GetWhole(std::uint64_t limit, bool& overflow) const;

  LargeInteger m_magnitude;
  std::int16_t m_scale = 0;
  bool m_isNegative = false;
  bool m_isValid = true;
};

}  // namespace Kovra::Support
