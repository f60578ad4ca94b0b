#pragma once

#include <sqlext.h>

#include <cstdint>
#include <string_view>

#include "Support/TypedDataWrapper/TDWType.h"

namespace Kovra::Support {

// The properties of one SQL type. Type names, categories and default metadata all come from these rows.
// `code` is ODBC's concise type code. The ODBC 2 date and time types have separate rows because their codes
// and names differ.

struct SqlTypeRow {
  TDWType type;
  std::int16_t code;
  std::u16string_view name;  // without the TDW_SQL_ prefix
  TDWType defaultCType;
  std::uint16_t classes;  // TypeClass flags
  // The defaults of new metadata. A size is 0 if it depends on the column.
  std::uint8_t columnSize;
  std::uint8_t displaySize;
  std::uint8_t octetLength;
  std::uint8_t precision;
  std::uint8_t length;  // for an interval, the leading precision
  std::uint8_t radix;
  std::uint8_t oleDbType;

  // Returns ODBC's name for the type, which omits the S or U prefix of an integer type.
  constexpr std::u16string_view GetTypeName() const {
    return name.substr(classes & TypeClass::Integer ? 1 : 0);
  }
  constexpr bool IsUnsigned() const {
    if (classes & TypeClass::Integer) return name.front() == u'U';
    // ODBC treats non-numeric types as unsigned.
    return (classes & (TypeClass::Exact | TypeClass::Approximate)) == 0;
  }
};

// The properties of one C type.
struct SqlCTypeRow {
  TDWType type;  // the signed type for SQL_C_TINYINT, SQL_C_SHORT and SQL_C_LONG
  std::int16_t code;
  std::u16string_view name;  // without the SQL_C_ prefix
  std::uint16_t classes;
  std::uint8_t size;  // in bytes; 0 for variable-length types
  std::uint8_t precision;
  std::uint8_t scale;
  std::uint8_t length;  // for an interval, the leading precision
  std::uint8_t radix;

  constexpr bool IsUnsigned() const { return (classes & TypeClass::Integer) && name.front() == u'U'; }
};

// These functions return the row of a standard type, or null for any other type or code.
const SqlTypeRow* FindSqlType(TDWType type);
const SqlTypeRow* FindSqlType(std::int16_t code, bool isUnsigned = false);
const SqlCTypeRow* FindCType(TDWType type);
const SqlCTypeRow* FindCType(std::int16_t code);

// Returns OLE DB's number for the type, as catalog results report it, or 0 for an unknown code.
inline std::uint8_t GetOleDbType(std::int16_t code, bool isSigned) {
  const SqlTypeRow* row = FindSqlType(code, !isSigned);
  return row ? row->oleDbType : 0;
}

// These two functions derive SQL_DESC_TYPE and SQL_DESC_DATETIME_INTERVAL_CODE from a concise type code.
constexpr std::int16_t GetVerboseType(std::int16_t code) {
  if ((code >= SQL_DATE && code <= SQL_TIMESTAMP) || (code >= SQL_TYPE_DATE && code <= SQL_TYPE_TIMESTAMP))
    return SQL_DATETIME;
  if (code >= SQL_INTERVAL_YEAR && code <= SQL_INTERVAL_MINUTE_TO_SECOND) return SQL_INTERVAL;
  return code;
}
constexpr std::int16_t GetDatetimeIntervalCode(std::int16_t code) {
  if (code >= SQL_DATE && code <= SQL_TIMESTAMP) return code - SQL_DATE + SQL_CODE_DATE;
  if (code >= SQL_TYPE_DATE && code <= SQL_TYPE_TIMESTAMP) return code - SQL_TYPE_DATE + SQL_CODE_DATE;
  if (code >= SQL_INTERVAL_YEAR && code <= SQL_INTERVAL_MINUTE_TO_SECOND)
    return code - SQL_INTERVAL_YEAR + SQL_CODE_YEAR;
  return 0;
}

}  // namespace Kovra::Support
