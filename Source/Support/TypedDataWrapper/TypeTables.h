#pragma once

#include <cstdint>
#include <string_view>

#include "Support/TypedDataWrapper/TDWType.h"

namespace Kovra::Support {

// One row a type: everything that holds for all columns or buffers of that type. Names, maps, predicates and
// metadata come from here. Codes are ODBC's concise type codes. The dates and times of ODBC 2 (codes 9 to 11)
// have rows of their own because their names differ.

struct SqlTypeRow {
  TDWType type;
  std::int16_t code;
  std::u16string_view name;  // without TDW_SQL_
  TDWType defaultCType;
  std::uint16_t classes;  // TypeClass flags
  // What new metadata starts with. The sizes are 0 where they depend on the column.
  std::uint8_t columnSize;
  std::uint8_t displaySize;
  std::uint8_t octetLength;
  std::uint8_t precision;
  std::uint8_t length;  // for intervals the leading precision
  std::uint8_t radix;
  std::uint8_t oleDbType;

  // ODBC's name for the type, which doesn't tell signed and unsigned integers apart.
  constexpr std::u16string_view GetTypeName() const {
    return name.substr(classes & TypeClass::Integer ? 1 : 0);
  }
  constexpr bool IsUnsigned() const {
    if (classes & TypeClass::Integer) return name.front() == u'U';
    return (classes & (TypeClass::Exact | TypeClass::Approximate)) == 0;  // as ODBC has it
  }
};

struct SqlCTypeRow {
  TDWType type;  // what metadata has: the signed type for SQL_C_TINYINT, SQL_C_SHORT and SQL_C_LONG
  std::int16_t code;
  std::u16string_view name;  // without SQL_C_
  std::uint16_t classes;
  std::uint8_t size;  // in bytes; 0 when the application's buffer decides
  std::uint8_t precision;
  std::uint8_t scale;
  std::uint8_t length;  // for intervals the leading precision
  std::uint8_t radix;

  constexpr bool IsUnsigned() const { return (classes & TypeClass::Integer) && name.front() == u'U'; }
};

// Null for a type or code without a row: 0, a product's own, and whatever isn't a type.
const SqlTypeRow* FindSqlType(TDWType type);
const SqlTypeRow* FindSqlType(std::int16_t code, bool isUnsigned = false);
const SqlCTypeRow* FindCType(TDWType type);
const SqlCTypeRow* FindCType(std::int16_t code);

// OLE DB's number for the type, which catalog results carry; 0 for an unknown code.
inline std::uint8_t GetOleDbType(std::int16_t code, bool isSigned) {
  const SqlTypeRow* row = FindSqlType(code, !isSigned);
  return row ? row->oleDbType : 0;
}

// The descriptor fields that follow from a concise type: SQL_DESC_TYPE and SQL_DESC_DATETIME_INTERVAL_CODE.
constexpr std::int16_t GetVerboseType(std::int16_t code) {
  if ((code >= 9 && code <= 11) || (code >= 91 && code <= 93)) return 9;  // SQL_DATETIME
  if (code >= 101 && code <= 113) return 10;                              // SQL_INTERVAL
  return code;
}
constexpr std::int16_t GetDatetimeIntervalCode(std::int16_t code) {
  if (code >= 9 && code <= 11) return code - 8;
  if (code >= 91 && code <= 93) return code - 90;
  if (code >= 101 && code <= 113) return code - 100;
  return 0;
}

}  // namespace Kovra::Support
