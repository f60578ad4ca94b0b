/*
 * Implements fixed-size unsigned arithmetic on an array of 64-bit words, least significant first.
 * Carries, borrows and remainders pass from word to word through 128-bit intermediates. Decimal
 * parsing, formatting and scaling are built on MultiplyAdd and Divide, and work in chunks of up to
 * 19 digits.
 */
#include "Support/TypedDataWrapper/LargeInteger.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>

namespace Kovra::Support {

namespace {

static_assert(std::endian::native == std::endian::little,
              "Magnitudes are copied to and from little-endian bytes");

__extension__ typedef unsigned __int128 DoubleWord;

// The number of decimal digits that always fit in one word. Longer numbers are parsed and formatted in chunks
// of this size.
constexpr std::int32_t kWordDigits = 19;

std::int32_t CountDigits(std::uint64_t word) {
  word |= 1;  // makes 0 count as one digit, and changes no other result
  // 1233 / 4096 approximates log10(2), so the estimate is either exact or one too small.
  const std::int32_t estimate = std::bit_width(word) * 1233 >> 12;
  // For 999 and 1000 the bit width is 10 and the estimate 3; only 1000 reaches 10^3, so the
  // results are 3 and 4. A 64-bit width gives 19, the last index of the table.
  return estimate + (word >= kPowersOfTen[estimate]);
}

}  // namespace

LargeInteger LargeInteger::FromBytes(std::span<const std::uint8_t> bytes) {
  LargeInteger value;
  // Bytes that aren't supplied stay zero, and input beyond kBytes is ignored.
  std::memcpy(value.m_words.data(), bytes.data(), std::min(bytes.size(), kBytes));
  return value;
}

std::int32_t LargeInteger::GetNumberOfDigits() const {
  if (FitsInWord()) return CountDigits(m_words[0]);
  LargeInteger rest = *this;
  rest.Divide(kPowersOfTen[kWordDigits]);
  // A value that needs more than one word exceeds 10^19, so the quotient is never zero and adds no
  // false digit. For 10^20 the quotient is 10, which gives 19 + 2 = 21.
  return kWordDigits + rest.GetNumberOfDigits();
}

void LargeInteger::AppendDigits(std::string_view digits) {
  while (!digits.empty()) {
    const std::string_view chunk = digits.substr(0, kWordDigits);
    std::uint64_t word = 0;
    for (char digit : chunk) word = word * 10 + static_cast<std::uint64_t>(digit - '0');
    (void)MultiplyAdd(kPowersOfTen[chunk.size()], word);
    digits.remove_prefix(chunk.size());
  }
}

char* LargeInteger::ToString(char* out) const {
  if (FitsInWord()) return std::to_chars(out, out + kWordDigits + 1, m_words[0]).ptr;
  LargeInteger rest = *this;
  const std::uint64_t chunk = rest.Divide(kPowersOfTen[kWordDigits]);
  out = rest.ToString(out);
  char* const end = out + kWordDigits;
  char* const first = end - CountDigits(chunk);
  // The lower chunk must fill exactly 19 places, or its leading zeros would be lost. For 10^20 +
  // 7, `rest` writes "10" and the chunk 7 becomes 18 zeros and a "7".
  std::fill(out, first, '0');
  return std::to_chars(first, end, chunk).ptr;
}

bool LargeInteger::Add(const LargeInteger& other) {
  bool carry = false;
  for (std::size_t i = 0; i < kWords; ++i) {
    const DoubleWord sum = DoubleWord{m_words[i]} + other.m_words[i] + carry;
    m_words[i] = static_cast<std::uint64_t>(sum);
    carry = sum >> 64;
  }
  return !carry;
}

void LargeInteger::Subtract(const LargeInteger& other) {
  bool borrow = false;
  for (std::size_t i = 0; i < kWords; ++i) {
    const DoubleWord difference = DoubleWord{m_words[i]} - other.m_words[i] - borrow;
    m_words[i] = static_cast<std::uint64_t>(difference);
    // A negative difference wraps around, which sets the upper half to ones and so yields a
    // borrow.
    borrow = difference >> 64;
  }
}

// Uses long multiplication, starting with the most significant word of the factor.
bool LargeInteger::Multiply(const LargeInteger& factor) {
  LargeInteger product;
  bool fits = true;
  for (std::size_t i = kWords; i-- > 0;) {
    // The shift below discards the top word, so a nonzero one means overflow and must be checked
    // first.
    fits = fits && product.m_words.back() == 0;
    std::copy_backward(product.m_words.begin(), product.m_words.end() - 1, product.m_words.end());
    product.m_words[0] = 0;
    // The multiplication works on a copy, and *this changes only after the loop, so `factor` may
    // be this same object.
    LargeInteger row = *this;
    fits = row.MultiplyAdd(factor.m_words[i], 0) && product.Add(row) && fits;
  }
  *this = product;
  return fits;
}

bool LargeInteger::MultiplyAdd(std::uint64_t factor, std::uint64_t carry) {
  for (std::uint64_t& word : m_words) {
    if ((word | carry) == 0) continue;
    // This can't overflow: even with the largest operands, (2^64 - 1)^2 + (2^64 - 1) is less than
    // 2^128.
    const DoubleWord product = DoubleWord{word} * factor + carry;
    word = static_cast<std::uint64_t>(product);
    carry = product >> 64;
  }
  return carry == 0;
}

std::uint64_t LargeInteger::Divide(std::uint64_t divisor) {
  std::uint64_t remainder = 0;
  for (std::size_t i = kWords; i-- > 0;) {
    std::uint64_t& word = m_words[i];
    if ((remainder | word) == 0) continue;
    // The remainder is always less than the divisor, so the quotient fits in one word. The divisor
    // must not be zero.
    const auto quotient = static_cast<std::uint64_t>((DoubleWord{remainder} << 64 | word) / divisor);
    remainder = word - quotient * divisor;
    word = quotient;
  }
  return remainder;
}

Rescaled LargeInteger::ScaleByPowerOfTen(std::int32_t n) {
  if (IsZero()) return Rescaled::Exact;
  while (n > 0) {
    const std::int32_t step = std::min(n, kWordDigits);
    if (!MultiplyAdd(kPowersOfTen[step], 0)) return Rescaled::Overflow;
    n -= step;
  }
  bool isExact = true;
  // Once the value is zero, further divisions change nothing, so the loop can stop early.
  while (n < 0 && !IsZero()) {
    const std::int32_t step = std::min(-n, kWordDigits);
    isExact &= Divide(kPowersOfTen[step]) == 0;
    n += step;
  }
  return isExact ? Rescaled::Exact : Rescaled::Truncated;
}

Rescaled LargeInteger::ScaleByPowerOfTenRounded(std::int32_t n) {
  if (n >= 0) return ScaleByPowerOfTen(n);
  // Keeps one digit more than wanted, because that digit alone decides the rounding. For 1250 and
  // n = -2 this leaves 125; dividing by 10 gives 12 and the digit 5, so the result is 13.
  const Rescaled result = ScaleByPowerOfTen(n + 1);
  const std::uint64_t digit = Divide(10);
  if (digit >= 5) (void)Add(1);
  return digit == 0 ? result : Rescaled::Truncated;
}

std::strong_ordering operator<=>(const LargeInteger& a, const LargeInteger& b) {
  // Reverse iterators compare the most significant words first.
  return std::lexicographical_compare_three_way(a.m_words.rbegin(), a.m_words.rend(), b.m_words.rbegin(),
                                                b.m_words.rend());
}

}  // namespace Kovra::Support
