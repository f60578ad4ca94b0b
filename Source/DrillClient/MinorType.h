#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace Drill {

/// Drill's data types, with the names and numbers that Types.proto in Drill's source code defines.
enum class MinorType : std::int32_t {
  LATE = 0,
  MAP = 1,
  TINYINT = 3,
  SMALLINT = 4,
  INT = 5,
  BIGINT = 6,
  DECIMAL9 = 7,
  DECIMAL18 = 8,
  DECIMAL28SPARSE = 9,
  DECIMAL38SPARSE = 10,
  MONEY = 11,
  DATE = 12,
  TIME = 13,
  TIMETZ = 14,
  TIMESTAMPTZ = 15,
  TIMESTAMP = 16,
  INTERVAL = 17,
  FLOAT4 = 18,
  FLOAT8 = 19,
  BIT = 20,
  FIXEDCHAR = 21,
  FIXED16CHAR = 22,
  FIXEDBINARY = 23,
  VARCHAR = 24,
  VAR16CHAR = 25,
  VARBINARY = 26,
  UINT1 = 29,
  UINT2 = 30,
  UINT4 = 31,
  UINT8 = 32,
  DECIMAL28DENSE = 33,
  DECIMAL38DENSE = 34,
  DM_UNKNOWN = 37,
  INTERVALYEAR = 38,
  INTERVALDAY = 39,
  LIST = 40,
  GENERIC_OBJECT = 41,
  UNION = 42,
  VARDECIMAL = 43,
  DICT = 44,
};

enum class TypeCategory { Other, Text, Binary, Number, DateTime, Interval, Boolean };

/// How a server encodes the values of a type in a record batch.
enum class WireEncoding {
  Unsupported,      ///< The library skips the column and returns NULLs.
  Plain,            ///< The same bytes as in a ValueVector, so the values are used in place.
  Bits,             ///< One bit per value, lowest bit first.
  Utf16,            ///< UTF-16 of variable length.
  Decimal,          ///< A signed big-endian integer of variable length.
  OldDecimal,       ///< A decimal format of servers before 1.14. The library fails the query.
  YearInterval,     ///< One int32: months.
  DayInterval,      ///< Three int32: days, milliseconds and padding.
  GeneralInterval,  ///< Four int32: months, days, milliseconds and padding.
};

/// Describes how the library handles one data type.
struct MinorTypeInfo {
  static constexpr std::uint8_t kVariable = 0;

  MinorType type;
  WireEncoding encoding = WireEncoding::Unsupported;
  std::uint8_t width = kVariable;  ///< bytes per value in a ValueVector
  std::string_view sqlName = {};   ///< empty if no SQL name maps to this type
  // Only the embedded databases use the following two members, to describe their columns.
  TypeCategory category = TypeCategory::Other;
  std::int32_t columnSize = 0;  ///< digits, characters or bytes, for a column that declares no size
};

/// One row for each type that the library supports. The comments give the format of a value in a ValueVector.
inline constexpr auto kMinorTypes = [] {
  using enum MinorType;
  using enum WireEncoding;
  using enum TypeCategory;
  constexpr auto kVariable = MinorTypeInfo::kVariable;
  return std::to_array<MinorTypeInfo>({
      // One byte that is 0 or 1.
      {BIT, Bits, 1, "BOOLEAN", Boolean, 1},
      // Little-endian numbers.
      {TINYINT, Plain, 1, "TINYINT", Number, 3},
      {SMALLINT, Plain, 2, "SMALLINT", Number, 5},
      {INT, Plain, 4, "INTEGER", Number, 10},
      {BIGINT, Plain, 8, "BIGINT", Number, 19},
      {UINT1, Plain, 1},
      {UINT2, Plain, 2},
      {UINT4, Plain, 4},
      {UINT8, Plain, 8},
      {FLOAT4, Plain, 4, "FLOAT", Number, 7},
      {FLOAT8, Plain, 8, "DOUBLE", Number, 15},
      // A string of at most 134 digits, such as "-12.50".
      {VARDECIMAL, Decimal, kVariable, "DECIMAL", Number, 38},
      {DECIMAL9, OldDecimal},
      {DECIMAL18, OldDecimal},
      {DECIMAL28SPARSE, OldDecimal},
      {DECIMAL38SPARSE, OldDecimal},
      {DECIMAL28DENSE, OldDecimal},
      {DECIMAL38DENSE, OldDecimal},
      // Milliseconds since 1970; for TIME, since midnight.
      {DATE, Plain, 8, "DATE", DateTime, 10},
      {TIME, Plain, 4, "TIME", DateTime, 12},
      {TIMESTAMP, Plain, 8, "TIMESTAMP", DateTime, 23},
      // An int64 of milliseconds since 1970 in UTC, then an int32 with the zone's offset in seconds. A TIMETZ
      // has the local date 1970-01-01. Only the embedded databases return values of these types.
      {TIMETZ, Unsupported, 12, "TIME WITH TIME ZONE", DateTime, 23},
      {TIMESTAMPTZ, Unsupported, 12, "TIMESTAMP WITH TIME ZONE", DateTime, 23},
      // Strings such as "1-2", "3 10:20:30.500" and "1-2-3 10:20:30.500", of at most 128 bytes.
      {INTERVALYEAR, YearInterval, kVariable, "INTERVAL YEAR TO MONTH", Interval, 9},
      {INTERVALDAY, DayInterval, kVariable, "INTERVAL DAY TO SECOND", Interval, 9},
      {INTERVAL, GeneralInterval, kVariable, "INTERVAL", Interval, 9},
      // UTF-8.
      {VARCHAR, Plain, kVariable, "CHARACTER VARYING", Text, 65535},
      {VAR16CHAR, Utf16, kVariable, "NATIONAL CHARACTER VARYING", Text, 65535},
      // Bytes.
      {VARBINARY, Plain, kVariable, "BINARY VARYING", Binary, 65535},
  });
}();

/// Returns the type's row of kMinorTypes, or a description of an unsupported type if it has no row.
constexpr MinorTypeInfo GetMinorTypeInfo(MinorType type) {
  const auto found = std::ranges::find(kMinorTypes, type, &MinorTypeInfo::type);
  return found == kMinorTypes.end() ? MinorTypeInfo{type} : *found;
}

/// Returns the row of kMinorTypes with this SQL name, or null. The comparison is case-sensitive.
constexpr const MinorTypeInfo* FindMinorType(std::string_view sqlName) {
  const auto found = std::ranges::find(kMinorTypes, sqlName, &MinorTypeInfo::sqlName);
  return found == kMinorTypes.end() || sqlName.empty() ? nullptr : &*found;
}

/// The widths of kMinorTypes, indexed by type number, so that the fetch path needs no search.
inline constexpr auto kValueWidths = [] {
  constexpr MinorType kLast = std::ranges::max(kMinorTypes, {}, &MinorTypeInfo::type).type;
  std::array<std::uint8_t, static_cast<std::size_t>(kLast) + 1> widths{};
  for (const MinorTypeInfo& info : kMinorTypes) widths[static_cast<std::size_t>(info.type)] = info.width;
  return widths;
}();

/// Returns the number of bytes per value in a ValueVector, or 0 for a variable-width or unknown type.
constexpr std::size_t GetValueWidth(MinorType type) {
  const auto index = static_cast<std::size_t>(type);
  return index < kValueWidths.size() ? kValueWidths[index] : 0;
}

}  // namespace Drill
