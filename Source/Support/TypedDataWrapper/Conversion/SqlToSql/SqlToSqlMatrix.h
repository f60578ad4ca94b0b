#pragma once

#include <bit>
#include <cstdint>

#include "Support/TypedDataWrapper/Conversion/SqlTypeSets.h"

// Defines the supported conversions between SQL types.
namespace Kovra::Support {

// Returns the set of SQL types (see SqlTypeSets.h) that `sqlType` can be converted to.
constexpr std::uint64_t GetSqlTargetsOf(TDWType sqlType) {
  using namespace SqlTypeSets;
  constexpr struct {
    std::uint64_t sources, targets;  // the character and binary types are always targets too
  } kRows[] = {
      {kText, kAll},
      {kBytes, 0},
      {kNumbers, kNumbers | kIntervals},
      {kYearMonth, kYearMonth | kExact},
      {kDayTime, kDayTime | kExact},
      {MakeSet(TDW_SQL_TYPE_DATE), MakeSet(TDW_SQL_TYPE_DATE, TDW_SQL_TYPE_TIMESTAMP)},
      {MakeSet(TDW_SQL_TYPE_TIME), MakeSet(TDW_SQL_TYPE_TIME, TDW_SQL_TYPE_TIMESTAMP)},
      {MakeSet(TDW_SQL_TYPE_TIMESTAMP), MakeRange(TDW_SQL_TYPE_DATE, TDW_SQL_TYPE_TIMESTAMP)},
  };
  if (sqlType == TDW_SQL_GUID) return kText | MakeSet(TDW_SQL_GUID);
  for (const auto& [sources, targets] : kRows)
    if ((sources & MakeSet(sqlType)) != 0) return kText | kBytes | targets;
  return 0;
}

constexpr bool IsSqlTargetOf(TDWType source, TDWType target) {
  return (GetSqlTargetsOf(source) & SqlTypeSets::MakeSet(target)) != 0;
}

// Returns the targets for which a converter exists but always reports an error. These are the conversions
// between numbers and multi-field intervals.
constexpr std::uint64_t GetRefusedTargetsOf(TDWType sqlType) {
  using namespace SqlTypeSets;
  if ((kNumbers & MakeSet(sqlType)) != 0) return kIntervals & ~kSingleFields;
  return (kIntervals & ~kSingleFields & MakeSet(sqlType)) != 0 ? kExact : 0;
}

// The total number of pairs guards against accidental changes to the matrix.
static_assert([] {
  int pairs = 0, refusedPairs = 0;
  for (int type = TDW_SQL_CHAR; type <= TDW_SQL_GUID; ++type) {
    pairs += std::popcount(GetSqlTargetsOf(static_cast<TDWType>(type)));
    refusedPairs += std::popcount(GetRefusedTargetsOf(static_cast<TDWType>(type)));
  }
  return pairs == 1168 && refusedPairs == 168;
}());

}  // namespace Kovra::Support
