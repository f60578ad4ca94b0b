/*
 * Pairs C and SQL integer type codes with their ranges in 128 bits, so that stepping past the
 * limit of a 64-bit type doesn't overflow.
 */
#pragma once

#include <sqlext.h>

#include <cstdint>
#include <cstdlib>
#include <limits>
#include <string>

// Describes the integer types with 128-bit arithmetic, as a reference for the conversion tests.
namespace Kovra::Support {

__extension__ typedef __int128 Int128;

// Takes the digits from the remainders without negating the value, so even the smallest Int128
// works: -12 leaves -2, then -1, and gives "-12".
inline std::string ToString(Int128 value) {
  const bool isNegative = value < 0;
  std::string digits;
  // The body runs before the test, so zero yields "0".
  do digits.insert(digits.begin(), static_cast<char>('0' + std::abs(static_cast<int>(value % 10))));
  while (value /= 10);
  return (isNegative ? "-" : "") + digits;
}

struct IntegerType {
  std::int16_t code;  // the C type code
  std::int16_t sqlType;
  std::size_t size;
  Int128 smallest, largest;

  bool Holds(Int128 value) const { return value >= smallest && value <= largest; }
};

template <class T>
constexpr IntegerType Describe(std::int16_t code, std::int16_t sqlType) {
  return {code, sqlType, sizeof(T), std::numeric_limits<T>::min(), std::numeric_limits<T>::max()};
}
// Signed and unsigned rows share a SQL type, so callers must pass the signedness separately.
inline constexpr IntegerType kIntegers[] = {
    Describe<std::int8_t>(SQL_C_STINYINT, SQL_TINYINT),
    Describe<std::uint8_t>(SQL_C_UTINYINT, SQL_TINYINT),
    Describe<std::int16_t>(SQL_C_SSHORT, SQL_SMALLINT),
    Describe<std::uint16_t>(SQL_C_USHORT, SQL_SMALLINT),
    Describe<std::int32_t>(SQL_C_SLONG, SQL_INTEGER),
    Describe<std::uint32_t>(SQL_C_ULONG, SQL_INTEGER),
    Describe<std::int64_t>(SQL_C_SBIGINT, SQL_BIGINT),
    Describe<std::uint64_t>(SQL_C_UBIGINT, SQL_BIGINT),
    {SQL_C_BIT, SQL_BIT, 1, 0, 1},
};

}  // namespace Kovra::Support
