#pragma once

#include <cstdint>

namespace Kovra::Support {

// Identifies a C type of an application's buffer (TDW_C_*, named after SQL_C_*) or a SQL type of a column or
// parameter (TDW_SQL_*). TDW stands for "typed data wrapper". Unlike ODBC's SQL type codes, these distinguish
// signed from unsigned integers. TypeTables.h lists the properties of each type.
enum TDWType : std::int32_t {
  TDW_C_CHAR = 0,
  TDW_C_BIT = 1,
  TDW_C_WCHAR = 2,
  TDW_C_BINARY = 3,
  TDW_C_NUMERIC = 4,
  TDW_C_STINYINT = 5,
  TDW_C_UTINYINT = 6,
  TDW_C_TINYINT = 7,  // TINYINT, SHORT and LONG are aliases of the signed types
  TDW_C_SBIGINT = 8,
  TDW_C_UBIGINT = 9,
  TDW_C_SSHORT = 10,
  TDW_C_USHORT = 11,
  TDW_C_SHORT = 12,
  TDW_C_SLONG = 13,
  TDW_C_ULONG = 14,
  TDW_C_LONG = 15,
  TDW_C_FLOAT = 16,
  TDW_C_DOUBLE = 17,
  TDW_C_TYPE_DATE = 18,
  TDW_C_TYPE_TIME = 19,
  TDW_C_TYPE_TIMESTAMP = 20,
  TDW_C_INTERVAL_DAY = 21,
  TDW_C_INTERVAL_DAY_TO_HOUR = 22,
  TDW_C_INTERVAL_DAY_TO_MINUTE = 23,
  TDW_C_INTERVAL_DAY_TO_SECOND = 24,
  TDW_C_INTERVAL_HOUR = 25,
  TDW_C_INTERVAL_HOUR_TO_MINUTE = 26,
  TDW_C_INTERVAL_HOUR_TO_SECOND = 27,
  TDW_C_INTERVAL_MINUTE = 28,
  TDW_C_INTERVAL_MINUTE_TO_SECOND = 29,
  TDW_C_INTERVAL_MONTH = 30,
  TDW_C_INTERVAL_SECOND = 31,
  TDW_C_INTERVAL_YEAR = 32,
  TDW_C_INTERVAL_YEAR_TO_MONTH = 33,
  TDW_C_GUID = 34,
  TDW_C_DEFAULT = 35,  // the default C type of the column's or parameter's SQL type
  TDW_C_XML = 36,
  TDW_C_CUSTOM = 37,  // a data source's own type

  TDW_SQL_CHAR = 39,
  TDW_SQL_VARCHAR = 40,
  TDW_SQL_LONGVARCHAR = 41,
  TDW_SQL_WCHAR = 42,
  TDW_SQL_WVARCHAR = 43,
  TDW_SQL_WLONGVARCHAR = 44,
  TDW_SQL_BIT = 45,
  TDW_SQL_BINARY = 46,
  TDW_SQL_VARBINARY = 47,
  TDW_SQL_LONGVARBINARY = 48,
  TDW_SQL_NUMERIC = 49,
  TDW_SQL_DECIMAL = 50,
  TDW_SQL_STINYINT = 51,
  TDW_SQL_UTINYINT = 52,
  TDW_SQL_SSMALLINT = 53,
  TDW_SQL_USMALLINT = 54,
  TDW_SQL_SINTEGER = 55,
  TDW_SQL_UINTEGER = 56,
  TDW_SQL_SBIGINT = 57,
  TDW_SQL_UBIGINT = 58,
  TDW_SQL_REAL = 59,
  TDW_SQL_FLOAT = 60,
  TDW_SQL_DOUBLE = 61,
  TDW_SQL_TYPE_DATE = 62,
  TDW_SQL_TYPE_TIME = 63,
  TDW_SQL_TYPE_TIMESTAMP = 64,
  TDW_SQL_INTERVAL_DAY = 65,
  TDW_SQL_INTERVAL_DAY_TO_HOUR = 66,
  TDW_SQL_INTERVAL_DAY_TO_MINUTE = 67,
  TDW_SQL_INTERVAL_DAY_TO_SECOND = 68,
  TDW_SQL_INTERVAL_HOUR = 69,
  TDW_SQL_INTERVAL_HOUR_TO_MINUTE = 70,
  TDW_SQL_INTERVAL_HOUR_TO_SECOND = 71,
  TDW_SQL_INTERVAL_MINUTE = 72,
  TDW_SQL_INTERVAL_MINUTE_TO_SECOND = 73,
  TDW_SQL_INTERVAL_MONTH = 74,
  TDW_SQL_INTERVAL_SECOND = 75,
  TDW_SQL_INTERVAL_YEAR = 76,
  TDW_SQL_INTERVAL_YEAR_TO_MONTH = 77,
  TDW_SQL_GUID = 78,
  TDW_SQL_NOTYPE = 79,
  TDW_SQL_CUSTOM = 80,  // a data source's own type
};

// Flags for the categories that a type belongs to.
namespace TypeClass {
enum Flag : std::uint16_t {
  None = 0,
  Character = 1 << 0,  // narrow character
  Wide = 1 << 1,       // wide character
  Binary = 1 << 2,
  LongData = 1 << 3,  // combined with Character, Wide or Binary
  Integer = 1 << 4,
  Exact = 1 << 5,        // NUMERIC and DECIMAL
  Approximate = 1 << 6,  // floating point
  DateTime = 1 << 7,
  Time = 1 << 8,  // combined with DateTime for TIME and TIMESTAMP, which have fractional seconds
  Interval = 1 << 9,
};
}  // namespace TypeClass

}  // namespace Kovra::Support
