/*
 * Turns decimal text, floating-point values and ODBC structures into a magnitude, scale and sign,
 * and computes with them. Text and floating-point input share one path: Set splits the string,
 * drops insignificant zeros and appends the remaining digits to the magnitude. Addition and
 * comparison first scale the operand with the smaller scale up to the other's, because scaling
 * down could lose digits. TrySetScale, Adjust and Round work on a copy and store it only on
 * success, so a failure leaves the value unchanged.
 */
#include "Support/TypedDataWrapper/TDWExactNumericType.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/StringUtils.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/MurmurHash3.h"

namespace Kovra::Support {

namespace {

constexpr std::int32_t kMaxScale = std::numeric_limits<std::int16_t>::max();
constexpr std::size_t kDigitBufferSize = LargeInteger::kMaxDigits + 1;

using StringUtils::IsDigit;
using StringUtils::TakeDigits;

// An empty or all-zero view gives npos, which std::min turns into the full length, so "000"
// becomes empty and "007" becomes "7".
void SkipLeadingZeros(std::string_view& digits) {
  digits.remove_prefix(std::min(digits.find_first_not_of('0'), digits.size()));
}

// Parses the rest of a number after its digits, which must be empty or an exponent such as "e-5".
bool ParseExponent(std::string_view text, std::int16_t& exponent) {
  exponent = 0;
  if (text.empty()) return true;
  if (text[0] != 'e' && text[0] != 'E') return false;
  // std::from_chars doesn't accept a plus sign, so it is skipped here, but only before a digit:
  // "e+5" is read as 5, while "e+-5" still fails.
  text.remove_prefix(text.size() > 2 && text[1] == '+' && IsDigit(text[2]) ? 2 : 1);
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), exponent);
  // Trailing characters and exponents outside 16 bits are both refused, so "1e40000" counts as
  // malformed.
  return error == std::errc() && end == text.data() + text.size();
}

// The components of a numeric string.
struct NumberText {
  bool isNegative = false;
  bool hasPoint = false;
  // These views point into the parsed string, which must outlive them.
  std::string_view whole, fraction;
  std::int16_t exponent = 0;
};

// Consumes the text from left to right, so whatever remains after the digits must be the exponent.
// "-12.50e3" gives "12", "50" and 3. Either digit group may be empty, as in ".5" and "5.", but not
// both.
bool SplitNumber(std::string_view text, NumberText& parts) {
  const bool hasSign = text.starts_with('-') || text.starts_with('+');
  parts.isNegative = text.starts_with('-');
  text.remove_prefix(hasSign);

  parts.whole = TakeDigits(text);
  parts.hasPoint = text.starts_with('.');
  if (parts.hasPoint) {
    text.remove_prefix(1);
    parts.fraction = TakeDigits(text);
  }
  return !(parts.whole.empty() && parts.fraction.empty()) && ParseExponent(text, parts.exponent);
}

std::string FormatPlain(std::string_view digits, std::int32_t scale, bool isNegative, bool leadingZero) {
  std::string text(isNegative ? "-" : "");
  const std::int32_t wholeDigits = static_cast<std::int32_t>(digits.size()) - scale;
  // A negative scale stands for trailing zeros: "12" with scale -3 gives "12000".
  if (scale <= 0) return text.append(digits).append(-scale, '0');
  // The point falls inside the digits: "1234" with scale 2 has two whole digits and gives "12.34".
  if (wholeDigits > 0) return text.append(digits, 0, wholeDigits).append(1, '.').append(digits, wholeDigits);
  // Zeros fill the gap after the point: "5" with scale 2 has -1 whole digits, so one zero is
  // inserted and the result is "0.05" or ".05".
  return text.append(leadingZero ? "0." : ".").append(-wholeDigits, '0').append(digits);
}

std::weak_ordering CompareMagnitudes(const TDWExactNumericType& a, const TDWExactNumericType& b) {
  // Swapping the operands ensures that a has the smaller scale below. Comparing 0 with the result
  // reverses the ordering to undo the swap.
  if (a.GetScale() > b.GetScale()) return 0 <=> CompareMagnitudes(b, a);
  LargeInteger magnitude = a.GetMagnitude();
  const bool fits = magnitude.ScaleByPowerOfTen(b.GetScale() - a.GetScale()) != Rescaled::Overflow;
  // For 1.5 and 1.50, 15 is scaled to 150 and the magnitudes are equal. If scaling overflows, a is
  // larger than any magnitude b can hold.
  return fits ? magnitude <=> b.GetMagnitude() : std::strong_ordering::greater;
}

// The returned view points into the caller's buffer. The text may be in scientific notation, such
// as "1e+20", which ParseExponent accepts.
template <class T>
std::string_view ToShortestText(T value, std::span<char, 32> buffer) {
  return {buffer.data(), std::to_chars(buffer.data(), buffer.data() + buffer.size(), value).ptr};
}

}  // namespace

// Formats the value as a float, without widening it: 0.1f gives 0.1, whereas its double equivalent
// would give 0.10000000149011612.
TDWExactNumericType::TDWExactNumericType(float value) {
  char buffer[32];
  Set(ToShortestText(value, buffer), false);
}

TDWExactNumericType::TDWExactNumericType(double value) {
  char buffer[32];
  Set(ToShortestText(value, buffer), false);
}

// The precision field is ignored, because applications often leave it at 0 or set it too small.
TDWExactNumericType::TDWExactNumericType(const SQL_NUMERIC_STRUCT& value)
    : m_magnitude(LargeInteger::FromBytes(value.val)), m_scale(value.scale), m_isNegative(value.sign != 1) {}

bool TDWExactNumericType::Set(std::string_view text, bool throwOnError) {
  *this = {};
  // The value stays zero and invalid until every check has passed, so each refusal leaves it in
  // that state.
  m_isValid = false;
  const auto refuse = [&](SupportErrorId error) {
    if (throwOnError) KOVRA_THROW(SupportException(error, {std::string(text), "ToString"}));
    return false;
  };

  NumberText parts;
  if (!SplitNumber(text, parts)) return refuse(QK_ERR_TDW_NUMERIC_STRING);
  auto& [isNegative, hasPoint, whole, fraction, exponent] = parts;

  // Each fractional digit raises the scale and the exponent lowers it: "12.5e3" gives 1 - 3 = -2,
  // that is 125 x 10^2. The 64-bit type keeps long fractions from overflowing before the range
  // check.
  std::int64_t scale = static_cast<std::int64_t>(fraction.size()) - exponent;
  SkipLeadingZeros(whole);
  // Zeros after the point are leading zeros only if no whole digits remain. The scale already
  // counts them, so "0.05" becomes 5 with scale 2.
  if (whole.empty()) SkipLeadingZeros(fraction);
  if (!hasPoint && !whole.empty()) {  // store 1000 as 1 x 10^3, but keep the zeros of 1000.0
    // The whole part starts with a nonzero digit here, so the search always succeeds. For "1000"
    // it gives one significant digit and the scale drops from 0 to -3.
    const std::size_t significant = whole.find_last_not_of('0') + 1;
    scale -= static_cast<std::int64_t>(whole.size() - significant);
    whole = whole.substr(0, significant);
  }
  if (whole.size() + fraction.size() > LargeInteger::kMaxDigits) return refuse(QK_ERR_TDW_NUMERIC_RANGE);
  if (std::abs(scale) > kMaxScale) return refuse(QK_ERR_TDW_NUMERIC_STRING);

  // Appending both parts to the zero magnitude joins them into one integer: "12.5" becomes 125.
  m_magnitude.AppendDigits(whole);
  m_magnitude.AppendDigits(fraction);
  m_scale = static_cast<std::int16_t>(scale);
  m_isNegative = isNegative;
  m_isValid = true;
  return true;
}

bool TDWExactNumericType::HasFraction() const {
  LargeInteger whole = m_magnitude;
  // Truncated means that nonzero digits were dropped, so 1.50 has a fraction but 1.00 doesn't.
  return m_scale > 0 && whole.ScaleByPowerOfTen(-m_scale) == Rescaled::Truncated;
}

std::int32_t TDWExactNumericType::GetPrecision() const {
  const std::int32_t digits = m_magnitude.GetNumberOfDigits();
  // Zeros that the magnitude doesn't store count too: 0.05 has precision 2, and 12 with scale -3
  // has precision 5.
  return m_scale > 0 ? std::max<std::int32_t>(digits, m_scale) : digits - m_scale;
}

std::uint64_t TDWExactNumericType::GetWhole(std::uint64_t limit, bool& overflow) const {
  LargeInteger whole = m_magnitude;
  // The limit applies after truncation, so -0.5 converts to an unsigned type as 0, while -1.5
  // overflows the limit of 0.
  overflow = whole.ScaleByPowerOfTen(-m_scale) == Rescaled::Overflow || whole > limit;
  return overflow ? 0 : whole.GetWords()[0];
}

template <std::floating_point T>
T TDWExactNumericType::Get(bool& overflow) const {
  overflow = false;
  // Fast path: if the magnitude and the power of ten are both exact in T, a single operation rounds
  // correctly.
  constexpr std::int32_t kExactPowers = std::same_as<T, float> ? 10 : 19;
  // Every integer up to this power of two is exact in T: 2^24 for float and 2^53 for double.
  constexpr std::uint64_t kExactDigits = 1ULL << std::numeric_limits<T>::digits;
  if (std::abs(m_scale) <= kExactPowers && m_magnitude.FitsInWord() &&
      m_magnitude.GetWords()[0] <= kExactDigits) {
    const T digits = static_cast<T>(m_magnitude.GetWords()[0]);
    const T power = static_cast<T>(kPowersOfTen[std::abs(m_scale)]);
    // Division by an exact power rounds once. Multiplying by its inverse would round twice,
    // because a value such as 0.01 isn't exact in binary.
    const T value = m_scale > 0 ? digits / power : digits * power;
    return m_isNegative ? -value : value;
  }

  // Builds text such as "-125e-2" for std::from_chars, which rounds correctly. The eight extra
  // characters hold the sign, the "e" and an exponent of up to six characters.
  char text[kDigitBufferSize + 8] = "-";
  char* end = m_magnitude.ToString(text + 1);
  *end++ = 'e';
  end = std::to_chars(end, std::end(text), -m_scale).ptr;
  // std::from_chars leaves this 0 in place if the result is out of range.
  T value = 0;
  overflow = std::from_chars(m_isNegative ? text : text + 1, end, value).ec != std::errc();
  return value;
}

template float TDWExactNumericType::Get<float>(bool&) const;
template double TDWExactNumericType::Get<double>(bool&) const;

std::uint32_t TDWExactNumericType::GetFraction(std::int32_t digits, bool& fractionalTruncation) const {
  fractionalTruncation = false;
  if (m_scale <= 0) return 0;
  // Nine digits are the most that always fit in 32 bits.
  digits = std::clamp(digits, 0, 9);
  LargeInteger rest = m_magnitude;
  if (m_scale <= digits) {
    // Divide returns the remainder, which is the fraction. For 12.05 and three digits, 1205 leaves
    // 5 after division by 100, and 5 x 10 gives 50.
    return static_cast<std::uint32_t>(rest.Divide(kPowersOfTen[m_scale]) * kPowersOfTen[digits - m_scale]);
  }
  // Drops the surplus digits first: 1.23456 with three digits becomes 1234, whose remainder by
  // 1000 is 234.
  fractionalTruncation = rest.ScaleByPowerOfTen(digits - m_scale) == Rescaled::Truncated;
  return static_cast<std::uint32_t>(rest.Divide(kPowersOfTen[digits]));
}

SQL_NUMERIC_STRUCT TDWExactNumericType::GetNumericStruct(std::int16_t precision) const {
  SQL_NUMERIC_STRUCT out;
  out.precision = static_cast<SQLCHAR>(precision);
  out.scale = static_cast<SQLSCHAR>(m_scale);
  out.sign = IsNonNegative();
  // Copies only the low 16 bytes. They can hold any 38-digit number, since 10^38 is less than
  // 2^128.
  std::memcpy(out.val, m_magnitude.GetWords().data(), sizeof(out.val));
  return out;
}

// The layout is: a 32-bit exponent at offset 0, the magnitude at 4, the number of 32-bit words in use at 60,
// the sign at 64, and an "invalid" flag at 65.
std::array<std::byte, TDWExactNumericType::kBinarySize> TDWExactNumericType::ToBinary() const {
  std::array<std::byte, kBinarySize> bytes{};
  const std::int32_t exponent = -m_scale;
  const std::int8_t sign = m_isNegative ? -1 : 1;
  std::memcpy(&bytes[0], &exponent, 4);
  std::memcpy(&bytes[4], m_magnitude.GetWords().data(), LargeInteger::kBytes);
  for (std::uint8_t i = 0; i < LargeInteger::kBytes; ++i) {
    // The last nonzero byte decides the count: index 5 gives 5 / 4 + 1 = 2 words. Zero leaves the
    // count at 0.
    if (bytes[4 + i] != std::byte()) bytes[60] = std::byte(i / 4 + 1);
  }
  std::memcpy(&bytes[64], &sign, 1);
  bytes[65] = std::byte(!m_isValid);
  return bytes;
}

TDWExactNumericType TDWExactNumericType::FromBinary(std::span<const std::byte, kBinarySize> bytes) {
  std::int32_t exponent;
  std::array<std::uint8_t, LargeInteger::kBytes> magnitude;
  std::memcpy(&exponent, &bytes[0], sizeof(exponent));
  std::memcpy(magnitude.data(), &bytes[4], sizeof(magnitude));
  // Narrowing can alter the exponent, and any sign byte except 0xFF reads as positive. The round
  // trip below detects both.
  TDWExactNumericType value(LargeInteger::FromBytes(magnitude),
                            static_cast<std::int16_t>(-std::int64_t{exponent}), bytes[64] == std::byte(0xFF));
  // Validate by a round trip: inconsistent input encodes to different bytes. The padding bytes are ignored.
  std::array<std::byte, kBinarySize> expected = value.ToBinary();
  for (std::size_t unused : {62, 63, 66, 67}) expected[unused] = bytes[unused];
  if (!std::ranges::equal(expected, bytes)) {
    value = {};
    value.m_isValid = false;
  }
  return value;
}

std::string TDWExactNumericType::ToString(bool leadingZero) const {
  if (IsZero()) return m_scale > 0 ? "0." + std::string(m_scale, '0') : "0";
  char digits[kDigitBufferSize];
  return FormatPlain({digits, m_magnitude.ToString(digits)}, m_scale, m_isNegative, leadingZero);
}

Rescaled TDWExactNumericType::TrySetScale(std::int16_t scale) {
  LargeInteger magnitude = m_magnitude;
  std::int32_t from = m_scale;
  Rescaled result = Rescaled::Exact;
  // Losing fractional digits is truncation, but losing whole digits is overflow, so the two are
  // dropped in separate steps. 1200.5 at scale -2 becomes 1200 (truncated), then 12 (exact); 1234
  // at scale -2 overflows.
  if (scale < 0 && from > 0) {
    result = magnitude.ScaleByPowerOfTen(-from);
    from = 0;
  }
  const Rescaled rest = magnitude.ScaleByPowerOfTen(scale - from);
  if (rest == Rescaled::Overflow || (rest == Rescaled::Truncated && scale < 0)) return Rescaled::Overflow;
  m_magnitude = magnitude;
  m_scale = scale;
  return std::max(result, rest);
}

bool TDWExactNumericType::SetScale(std::int16_t scale) {
  const Rescaled result = TrySetScale(scale);
  if (result == Rescaled::Overflow) {
    KOVRA_THROW(SupportException(QK_ERR_TDW_NUMERIC_ARITHMETIC, {ToString(), "SetScale"}));
  }
  return result == Rescaled::Truncated;
}

bool TDWExactNumericType::Adjust(std::int32_t precision, std::int16_t scale) {
  TDWExactNumericType value = *this;
  // SetScale is skipped if the precision can't even hold the fractional digits, so that case
  // reports a range error below.
  const bool truncated = precision >= scale && value.SetScale(scale);
  // With precision 5 and scale 2, 123.456 becomes 12345 and fits, but 1234.5 becomes 123450 and is
  // refused.
  if (precision < scale || value.m_magnitude.GetNumberOfDigits() > precision) {
    KOVRA_THROW(SupportException(QK_ERR_TDW_NUMERIC_RANGE, {ToString(), "Adjust"}));
  }
  *this = value;
  return truncated;
}

void TDWExactNumericType::Round(std::int16_t scale) {
  LargeInteger magnitude = m_magnitude;
  // Unlike TrySetScale, this may drop whole digits: 1250 at scale -2 becomes 13 x 10^2. The sign
  // is stored apart, so negative values also round away from zero.
  if (magnitude.ScaleByPowerOfTenRounded(scale - m_scale) == Rescaled::Overflow)
    KOVRA_THROW(SupportException(QK_ERR_TDW_NUMERIC_ARITHMETIC, {"Round"}));
  m_magnitude = magnitude;
  m_scale = scale;
}

TDWExactNumericType operator+(const TDWExactNumericType& a, const TDWExactNumericType& b) {
  // From here on a has the larger scale, which is also the scale of the sum.
  if (a.m_scale < b.m_scale) return b + a;
  TDWExactNumericType sum = a;
  LargeInteger other = b.m_magnitude;
  bool fits = other.ScaleByPowerOfTen(a.m_scale - b.m_scale) != Rescaled::Overflow;
  if (a.m_isNegative == b.m_isNegative) {
    fits = fits && sum.m_magnitude.Add(other);
  } else {
    // Subtract needs the larger magnitude on the left, and the result takes that operand's sign: 1
    // + -3 becomes -(3 - 1).
    if (sum.m_magnitude < other) {
      std::swap(sum.m_magnitude, other);
      sum.m_isNegative = b.m_isNegative;
    }
    sum.m_magnitude.Subtract(other);
  }
  if (!fits) KOVRA_THROW(SupportException(QK_ERR_TDW_NUMERIC_ARITHMETIC, {"+"}));
  return sum;
}

TDWExactNumericType operator*(const TDWExactNumericType& a, const TDWExactNumericType& b) {
  const std::int32_t scale = a.m_scale + b.m_scale;
  LargeInteger product = a.m_magnitude;
  // The scales add up: 1.5 x 0.25 is 15 x 25 = 375 with scale 3, or 0.375. Their sum is checked
  // before it is narrowed to 16 bits.
  if (!product.Multiply(b.m_magnitude) || std::abs(scale) > kMaxScale)
    KOVRA_THROW(SupportException(QK_ERR_TDW_NUMERIC_ARITHMETIC, {"*"}));
  return {product, static_cast<std::int16_t>(scale), a.m_isNegative != b.m_isNegative};
}

std::weak_ordering operator<=>(const TDWExactNumericType& a, const TDWExactNumericType& b) {
  const bool isNonNegative = a.IsNonNegative();
  if (isNonNegative != b.IsNonNegative()) return isNonNegative <=> b.IsNonNegative();
  // For two negative values the larger magnitude is the smaller number, so the operands are
  // swapped.
  return isNonNegative ? CompareMagnitudes(a, b) : CompareMagnitudes(b, a);
}

// Hashes the value's shortest plain notation, which is the same for equal values such as 1.5 and 1.50. All
// very long numbers get the same hash code.
std::uint64_t TDWExactNumericType::GetHashCode(std::uint32_t seed) const {
  // Zero is handled first, so that 0, 0.00 and negative zero share a hash code and the search
  // below always finds a nonzero digit.
  if (IsZero()) return MurmurHash3_x64_128("0", 1, seed);
  char buffer[kDigitBufferSize];
  std::string_view digits(buffer, m_magnitude.ToString(buffer));
  const std::size_t significant = digits.find_last_not_of('0') + 1;
  const std::int32_t scale = m_scale - static_cast<std::int32_t>(digits.size() - significant);
  digits = digits.substr(0, significant);
  // The length is judged after trailing zeros are removed, so equal values take the same branch
  // whatever their scales.
  const bool isLong = std::abs(scale) + 2 + static_cast<std::int32_t>(significant) > LargeInteger::kMaxDigits;
  const std::string text = isLong ? "X" : FormatPlain(digits, scale, m_isNegative, false);
  return MurmurHash3_x64_128(text.data(), text.size(), seed);
}

}  // namespace Kovra::Support
