#pragma once

#include <bit>
#include <cstdint>

#include "Support/TypedDataWrapper/Conversion/SqlTypeSets.h"

// Which SQL types the values of a SQL type can become.
namespace Kovra::Support {

// A set, as in SqlTypeSets.h.
constexpr std::uint64_t GetSqlTargetsOf(TDWType sqlType) {
  using namespace SqlTypeSets;
  constexpr struct {
    std::uint64_t sources, targets;  // besides text and bytes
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

// Numbers and intervals of several fields never become each other, though there is a converter that says so.
constexpr std::uint64_t GetRefusedTargetsOf(TDWType sqlType) {
  using namespace SqlTypeSets;
  if ((kNumbers & MakeSet(sqlType)) != 0) return kIntervals & ~kSingleFields;
  return (kIntervals & ~kSingleFields & MakeSet(sqlType)) != 0 ? kExact : 0;
}

static_assert([] {
  int pairs = 0, refusedPairs = 0;
  for (int type = TDW_SQL_CHAR; type <= TDW_SQL_GUID; ++type) {
    pairs += std::popcount(GetSqlTargetsOf(static_cast<TDWType>(type)));
    refusedPairs += std::popcount(GetRefusedTargetsOf(static_cast<TDWType>(type)));
  }
  return pairs == 1168 && refusedPairs == 168;
}());

}  // namespace Kovra::Support
