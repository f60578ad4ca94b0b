#pragma once

#include <array>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

namespace Kovra::Support {

// 10^0 to 10^19, all that fit 64 bits.
inline constexpr auto kPowersOfTen = [] {
  std::array<std::uint64_t, 20> powers{1};
  for (std::size_t i = 1; i < powers.size(); ++i) powers[i] = powers[i - 1] * 10;
  return powers;
}();

// What became of a number that was brought to another power of ten.
enum class Rescaled : std::uint8_t {
  Exact,
  Truncated,  // digits other than 0 were dropped
  Overflow,   // the result doesn't fit
};

// An unsigned integer below 2^448, which every number of up to 134 decimal digits is: the digits of an exact
// numeric. A plain value without heap memory; most hold one word, and the operations are quick for those.
class LargeInteger {
 public:
  static constexpr std::size_t kWords = 7;
  static constexpr std::size_t kBytes = kWords * 8;
  static constexpr std::int32_t kMaxDigits = 134;  // every number of so many digits fits

  constexpr LargeInteger() = default;
  constexpr LargeInteger(std::uint64_t value) : m_words{value} {}
  // At most kBytes bytes, the least significant first.
  static LargeInteger FromBytes(std::span<const std::uint8_t> bytes);

  constexpr bool FitsInWord() const {
    return (m_words[1] | m_words[2] | m_words[3] | m_words[4] | m_words[5] | m_words[6]) == 0;
  }
  constexpr bool IsZero() const { return m_words[0] == 0 && FitsInWord(); }
  // The least significant word first.
  constexpr const std::array<std::uint64_t, kWords>& GetWords() const { return m_words; }
  std::int32_t GetNumberOfDigits() const;  // 1 for zero

  // Writes decimal digits behind those that are there: 12 and "05" make 1205. The caller has checked that
  // there are only digits, and not more than kMaxDigits in all.
  void AppendDigits(std::string_view digits);
  // Writes the digits, without a terminator, and returns their end. There must be room for 135 characters.
  char* ToString(char* out) const;

  // Each gives false when the result doesn't fit; the value is then without meaning.
  [[nodiscard]] bool Add(const LargeInteger& other);
  [[nodiscard]] bool Multiply(const LargeInteger& factor);
  [[nodiscard]] bool MultiplyAdd(std::uint64_t factor, std::uint64_t addend);

  void Subtract(const LargeInteger& other);     // `other` is not the larger one
  std::uint64_t Divide(std::uint64_t divisor);  // returns the remainder

  // Multiplies by 10^n; a negative n drops digits. After an overflow the value is without meaning.
  Rescaled ScaleByPowerOfTen(std::int32_t n);
  // The same, but the digits dropped round the rest, half up.
  Rescaled ScaleByPowerOfTenRounded(std::int32_t n);

  friend constexpr bool operator==(const LargeInteger&, const LargeInteger&) = default;
  friend std::strong_ordering operator<=>(const LargeInteger& a, const LargeInteger& b);

 private:
  std::array<std::uint64_t, kWords> m_words{};
};

}  // namespace Kovra::Support
