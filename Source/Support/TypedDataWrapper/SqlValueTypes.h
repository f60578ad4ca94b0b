#pragma once

#include <cstddef>
#include <cstdint>
#include <tuple>

#include "Support/TypedDataWrapper/TDWDateTime.h"
#include "Support/TypedDataWrapper/TDWExactNumericType.h"
#include "Support/TypedDataWrapper/TDWGuid.h"
#include "Support/TypedDataWrapper/TDWInterval.h"
#include "Support/TypedDataWrapper/TDWType.h"

namespace Kovra::Support {

// A view of character data, in the encoding that its metadata specifies.
struct Text {
  const void* data;
  std::size_t size;  // in bytes
};
// A view of binary data.
struct Bytes {
  const void* data;
  std::size_t size;
};

// The C++ type that represents each SQL type, in the order of TDWType.
using SqlValueTypes = std::tuple<Text, Text, Text,     // CHAR, VARCHAR, LONGVARCHAR
                                 Text, Text, Text,     // WCHAR, WVARCHAR, WLONGVARCHAR
                                 std::uint8_t,         // BIT
                                 Bytes, Bytes, Bytes,  // BINARY, VARBINARY, LONGVARBINARY
                                 TDWExactNumericType, TDWExactNumericType,                // NUMERIC, DECIMAL
                                 std::int8_t, std::uint8_t, std::int16_t, std::uint16_t,  // TINYINT, SMALLINT
                                 std::int32_t, std::uint32_t, std::int64_t, std::uint64_t,  // INTEGER, BIGINT
                                 float, double, double,                       // REAL, FLOAT, DOUBLE
                                 TDWDate, TDWTime, TDWTimestamp,              // DATE, TIME, TIMESTAMP
                                 TDWSingleFieldInterval, TDWDayHourInterval,  // DAY, DAY TO HOUR
                                 TDWDayMinuteInterval, TDWDaySecondInterval,  // DAY TO MINUTE, DAY TO SECOND
                                 TDWSingleFieldInterval, TDWHourMinuteInterval,    // HOUR, HOUR TO MINUTE
                                 TDWHourSecondInterval,                            // HOUR TO SECOND
                                 TDWSingleFieldInterval, TDWMinuteSecondInterval,  // MINUTE, MINUTE TO SECOND
                                 TDWSingleFieldInterval, TDWSecondInterval,        // MONTH, SECOND
                                 TDWSingleFieldInterval, TDWYearMonthInterval,     // YEAR, YEAR TO MONTH
                                 TDWGuid>;
static_assert(std::tuple_size_v<SqlValueTypes> == TDW_SQL_GUID - TDW_SQL_CHAR + 1);

template <TDWType kType>
using SqlValueType = std::tuple_element_t<kType - TDW_SQL_CHAR, SqlValueTypes>;

}  // namespace Kovra::Support
