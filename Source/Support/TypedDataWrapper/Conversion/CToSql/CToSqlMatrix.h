#pragma once

#include <bit>
#include <cstdint>

#include "Support/TypedDataWrapper/Conversion/SqlTypeSets.h"

// Defines the supported conversions from C types to SQL types.
namespace Kovra::Support {

// Returns the set of SQL types (see SqlTypeSets.h) that a C type can be converted to.
constexpr std::uint64_t GetSqlTypesOf(TDWType cType) {
  using namespace SqlTypeSets;
  switch (cType) {
    case TDW_C_CHAR:
    case TDW_C_WCHAR:
    case TDW_C_BINARY:
      return kAll;
    case TDW_C_BIT:
    case TDW_C_NUMERIC:
    case TDW_C_STINYINT:
    case TDW_C_UTINYINT:
    case TDW_C_SBIGINT:
    case TDW_C_UBIGINT:
    case TDW_C_SSHORT:
    case TDW_C_USHORT:
    case TDW_C_SLONG:
    case TDW_C_ULONG:
    case TDW_C_FLOAT:
    case TDW_C_DOUBLE:
      return kText | kNumbers | kSingleFields;
    case TDW_C_TYPE_DATE:
      return kText | MakeSet(TDW_SQL_TYPE_DATE, TDW_SQL_TYPE_TIMESTAMP);
    case TDW_C_TYPE_TIME:
      return kText | MakeSet(TDW_SQL_TYPE_TIME, TDW_SQL_TYPE_TIMESTAMP);
    case TDW_C_TYPE_TIMESTAMP:
      return kText | MakeSet(TDW_SQL_TYPE_DATE, TDW_SQL_TYPE_TIME, TDW_SQL_TYPE_TIMESTAMP);
    case TDW_C_INTERVAL_YEAR:
    case TDW_C_INTERVAL_MONTH:
      return kText | kExact | kYearMonth;
    case TDW_C_INTERVAL_YEAR_TO_MONTH:
      return kText | kYearMonth;
    case TDW_C_INTERVAL_DAY:
    case TDW_C_INTERVAL_HOUR:
    case TDW_C_INTERVAL_MINUTE:
    case TDW_C_INTERVAL_SECOND:
      return kText | kExact | kDayTime;
    case TDW_C_INTERVAL_DAY_TO_HOUR:
    case TDW_C_INTERVAL_DAY_TO_MINUTE:
    case TDW_C_INTERVAL_DAY_TO_SECOND:
    case TDW_C_INTERVAL_HOUR_TO_MINUTE:
    case TDW_C_INTERVAL_HOUR_TO_SECOND:
    case TDW_C_INTERVAL_MINUTE_TO_SECOND:
      return kText | kDayTime;
    case TDW_C_GUID:
      return kText | MakeSet(TDW_SQL_GUID);
    default:
      return 0;
  }
}

// The total number of pairs guards against accidental changes to the matrix.
static_assert([] {
  int pairs = 0;
  for (int type = TDW_C_CHAR; type <= TDW_C_GUID; ++type)
    pairs += std::popcount(GetSqlTypesOf(static_cast<TDWType>(type)));
  return pairs == 711;
}());

}  // namespace Kovra::Support
