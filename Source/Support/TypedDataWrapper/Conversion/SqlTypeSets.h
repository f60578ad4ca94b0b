/*
 * Provides the SQL type masks from which the SQL-to-SQL matrix is built. Ranges rely on the order
 * of the TDWType enumerators, so reordering them changes the sets.
 */
#pragma once

#include <cstdint>

#include "Support/TypedDataWrapper/TDWType.h"

// Sets of SQL types for the conversion matrices. A set is a bit mask in which bit 0 stands for TDW_SQL_CHAR.
namespace Kovra::Support::SqlTypeSets {

template <class... Types>
constexpr std::uint64_t MakeSet(Types... types) {
  // Each type must be 0 to 63 places after TDW_SQL_CHAR, because other shift counts are undefined.
  return ((std::uint64_t{1} << (types - TDW_SQL_CHAR)) | ...);
}
constexpr std::uint64_t MakeRange(TDWType first, TDWType last) {
  // Subtracting the lowest bit from the bit above the highest one sets everything between, ends
  // included: offsets 2 to 4 give 32 - 4 = 28, which is bits 2, 3 and 4.
  return (MakeSet(last) << 1) - MakeSet(first);
}

inline constexpr std::uint64_t kAll = MakeRange(TDW_SQL_CHAR, TDW_SQL_GUID);
inline constexpr std::uint64_t kText = MakeRange(TDW_SQL_CHAR, TDW_SQL_WLONGVARCHAR);
inline constexpr std::uint64_t kBytes = MakeRange(TDW_SQL_BINARY, TDW_SQL_LONGVARBINARY);
inline constexpr std::uint64_t kExact = MakeRange(TDW_SQL_NUMERIC, TDW_SQL_UBIGINT);
inline constexpr std::uint64_t kNumbers =
    kExact | MakeSet(TDW_SQL_BIT, TDW_SQL_REAL, TDW_SQL_FLOAT, TDW_SQL_DOUBLE);
inline constexpr std::uint64_t kIntervals = MakeRange(TDW_SQL_INTERVAL_DAY, TDW_SQL_INTERVAL_YEAR_TO_MONTH);
inline constexpr std::uint64_t kYearMonth =
    MakeSet(TDW_SQL_INTERVAL_YEAR, TDW_SQL_INTERVAL_MONTH, TDW_SQL_INTERVAL_YEAR_TO_MONTH);
inline constexpr std::uint64_t kDayTime = kIntervals & ~kYearMonth;
inline constexpr std::uint64_t kSingleFields =
    MakeSet(TDW_SQL_INTERVAL_YEAR, TDW_SQL_INTERVAL_MONTH, TDW_SQL_INTERVAL_DAY, TDW_SQL_INTERVAL_HOUR,
            TDW_SQL_INTERVAL_MINUTE, TDW_SQL_INTERVAL_SECOND);

}  // namespace Kovra::Support::SqlTypeSets
