/*
 * Works out at compile time which C types a SQL type can be fetched as. Each answer is a 64-bit
 * mask whose bit positions are the raw TDWType values of the C types, so one type is tested with a
 * single AND. Named groups of C types are joined into larger sets, and a switch over the SQL type
 * picks and combines them. A check on the total number of pairs runs wherever the header is
 * compiled.
 */
#pragma once

#include <bit>
#include <cstdint>

#include "Support/TypedDataWrapper/TDWType.h"

// Defines the supported conversions from SQL types to C types.
namespace Kovra::Support {

namespace SqlToCMatrix {

template <class... Types>
constexpr std::uint64_t MakeSet(Types... types) {
  // The shift count is the enum value itself, so it must be from 0 to 63: values 1 and 3 give 2 |
  // 8 = 10. SqlTypeSets::MakeSet counts from TDW_SQL_CHAR instead, so masks from the two functions
  // can't be mixed.
  return ((std::uint64_t{1} << types) | ...);
}

inline constexpr std::uint64_t kBytes =
    MakeSet(TDW_C_CHAR, TDW_C_WCHAR, TDW_C_BINARY);  // supported for every SQL type
inline constexpr std::uint64_t kExact =
    MakeSet(TDW_C_NUMERIC, TDW_C_STINYINT, TDW_C_UTINYINT, TDW_C_SSHORT, TDW_C_USHORT, TDW_C_SLONG,
            TDW_C_ULONG, TDW_C_SBIGINT, TDW_C_UBIGINT);
inline constexpr std::uint64_t kYearMonth =
    MakeSet(TDW_C_INTERVAL_YEAR, TDW_C_INTERVAL_MONTH, TDW_C_INTERVAL_YEAR_TO_MONTH);
inline constexpr std::uint64_t kDayTime =
    MakeSet(TDW_C_INTERVAL_DAY, TDW_C_INTERVAL_DAY_TO_HOUR, TDW_C_INTERVAL_DAY_TO_MINUTE,
            TDW_C_INTERVAL_DAY_TO_SECOND, TDW_C_INTERVAL_HOUR, TDW_C_INTERVAL_HOUR_TO_MINUTE,
            TDW_C_INTERVAL_HOUR_TO_SECOND, TDW_C_INTERVAL_MINUTE, TDW_C_INTERVAL_MINUTE_TO_SECOND,
            TDW_C_INTERVAL_SECOND);
inline constexpr std::uint64_t kNumbers =
    kBytes | kExact | kYearMonth | kDayTime | MakeSet(TDW_C_BIT, TDW_C_FLOAT, TDW_C_DOUBLE);

}  // namespace SqlToCMatrix

// Returns the set of C types that a SQL type can be fetched as, with one bit for each TDWType.
constexpr std::uint64_t GetCTypesOf(TDWType sqlType) {
  using namespace SqlToCMatrix;
  switch (sqlType) {
    case TDW_SQL_CHAR:
    case TDW_SQL_VARCHAR:
    case TDW_SQL_LONGVARCHAR:
    case TDW_SQL_WCHAR:
    case TDW_SQL_WVARCHAR:
    case TDW_SQL_WLONGVARCHAR:
      return kNumbers | MakeSet(TDW_C_TYPE_DATE, TDW_C_TYPE_TIME, TDW_C_TYPE_TIMESTAMP, TDW_C_GUID);
    case TDW_SQL_BINARY:
    case TDW_SQL_VARBINARY:
    case TDW_SQL_LONGVARBINARY:
      return kBytes;
    case TDW_SQL_BIT:
    case TDW_SQL_NUMERIC:
    case TDW_SQL_DECIMAL:
    case TDW_SQL_STINYINT:
    case TDW_SQL_UTINYINT:
    case TDW_SQL_SSMALLINT:
    case TDW_SQL_USMALLINT:
    case TDW_SQL_UINTEGER:
    case TDW_SQL_SBIGINT:
    case TDW_SQL_UBIGINT:
    case TDW_SQL_REAL:
    case TDW_SQL_FLOAT:
    case TDW_SQL_DOUBLE:
      return kNumbers;
    case TDW_SQL_SINTEGER:
      return kNumbers & ~MakeSet(TDW_C_INTERVAL_MINUTE_TO_SECOND);
    case TDW_SQL_TYPE_DATE:
      return kBytes | MakeSet(TDW_C_TYPE_DATE, TDW_C_TYPE_TIMESTAMP);
    case TDW_SQL_TYPE_TIME:
      return kBytes | MakeSet(TDW_C_TYPE_TIME, TDW_C_TYPE_TIMESTAMP);
    case TDW_SQL_TYPE_TIMESTAMP:
      return kBytes | MakeSet(TDW_C_TYPE_DATE, TDW_C_TYPE_TIME, TDW_C_TYPE_TIMESTAMP);
    case TDW_SQL_INTERVAL_YEAR:
    case TDW_SQL_INTERVAL_MONTH:
      // An interval with a single field is one number, so it also converts to the exact numeric C
      // types. Intervals with several fields don't get kExact.
      return kBytes | kExact | kYearMonth;
    case TDW_SQL_INTERVAL_YEAR_TO_MONTH:
      return kBytes | kYearMonth;
    case TDW_SQL_INTERVAL_DAY:
    case TDW_SQL_INTERVAL_HOUR:
    case TDW_SQL_INTERVAL_MINUTE:
    case TDW_SQL_INTERVAL_SECOND:
      return kBytes | kExact | kDayTime;
    case TDW_SQL_INTERVAL_DAY_TO_HOUR:
    case TDW_SQL_INTERVAL_DAY_TO_MINUTE:
    case TDW_SQL_INTERVAL_DAY_TO_SECOND:
    case TDW_SQL_INTERVAL_HOUR_TO_MINUTE:
    case TDW_SQL_INTERVAL_HOUR_TO_SECOND:
    case TDW_SQL_INTERVAL_MINUTE_TO_SECOND:
      return kBytes | kDayTime;
    case TDW_SQL_GUID:
      return kBytes | MakeSet(TDW_C_GUID);
    default:
      // An empty set means that nothing is supported. Values that aren't listed above, such as C
      // types, end here.
      return 0;
  }
}

// The total number of pairs guards against accidental changes to the matrix.
static_assert([] {
  int pairs = 0;
  for (int type = TDW_SQL_CHAR; type <= TDW_SQL_GUID; ++type)
    pairs += std::popcount(GetCTypesOf(static_cast<TDWType>(type)));
  // A GUID, for example, adds 4 pairs: three from kBytes and one of its own. An edit that adds or
  // removes pairs must update this total, but swapping one C type for another leaves it unchanged.
  return pairs == 814;
}());

}  // namespace Kovra::Support
