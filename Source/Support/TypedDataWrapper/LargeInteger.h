#pragma once

#include <array>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

namespace Kovra::Support {

// The powers of ten that fit in 64 bits: 10^0 to 10^19.
inline constexpr auto kPowersOfTen = [] {
  std::array<std::uint64_t, 20> powers{1};
  for (std::size_t i = 1; i < powers.size(); ++i) powers[i] = powers[i - 1] * 10;
  return powers;
}();

// The outcome of multiplying or dividing a number by a power of ten.
enum class Rescaled : std::uint8_t {
  Exact,
  Truncated,  // nonzero digits were dropped
  Overflow,   // the result doesn't fit
};

// An unsigned 448-bit integer, which holds the digits of a TDWExactNumericType. It is a value type that never
// allocates. Most values fit in one word, and the operations are optimized for that case.
class LargeInteger {
 public:
  static constexpr std::size_t kWords = 7;
  static constexpr std::size_t kBytes = kWords * 8;
  static constexpr std::int32_t kMaxDigits = 134;  // every number with this many decimal digits fits

  constexpr LargeInteger() = default;
  constexpr LargeInteger(std::uint64_t value) : m_words{value} {}
  // Reads a little-endian integer of at most kBytes bytes.
  static LargeInteger FromBytes(std::span<const std::uint8_t> bytes);

  constexpr bool FitsInWord() const {
    return (m_words[1] | m_words[2] | m_words[3] | m_words[4] | m_words[5] | m_words[6]) == 0;
  }
  constexpr bool IsZero() const { return m_words[0] == 0 && FitsInWord(); }
  // Returns the words, least significant first.
  constexpr const std::array<std::uint64_t, kWords>& GetWords() const { return m_words; }
  std::int32_t GetNumberOfDigits() const;  // 1 for zero

  // Appends decimal digits to the number: 12 and "05" give 1205. The caller must ensure that `digits`
  // contains only digits and that the result has at most kMaxDigits digits.
  void AppendDigits(std::string_view digits);
  // Writes the decimal digits without a null terminator and returns the end of the output. `out` must have
  // space for kMaxDigits + 1 characters.
  char* ToString(char* out) const;

  // These three functions return false on overflow, which leaves the value unspecified.
  [[nodiscard]] bool Add(const LargeInteger& other);
  [[nodiscard]] bool Multiply(const LargeInteger& factor);
  [[nodiscard]] bool MultiplyAdd(std::uint64_t factor, std::uint64_t addend);

  void Subtract(const LargeInteger& other);     // `other` must not exceed this value
  std::uint64_t Divide(std::uint64_t divisor);  // returns the remainder

  // Multiplies the value by 10^n; a negative n drops digits. An overflow leaves the value unspecified.
  Rescaled ScaleByPowerOfTen(std::int32_t n);
  // Like ScaleByPowerOfTen, but rounds half up instead of truncating.
  Rescaled ScaleByPowerOfTenRounded(std::int32_t n);

  friend constexpr bool operator==(const LargeInteger&, const LargeInteger&) = default;
  friend std::strong_ordering operator<=>(const LargeInteger& a, const LargeInteger& b);

 private:
  std::array<std::uint64_t, kWords> m_words{};
};

}  // namespace Kovra::Support
