#include "Support/TypedDataWrapper/TypeTables.h"

#include <array>

namespace Kovra::Support {
namespace {

using namespace TypeClass;

// Returns the C type with the same name as a datetime or interval SQL type. TDWType lists both groups in the
// same order.
constexpr TDWType GetMatchingCType(TDWType type) {
  return TDWType(type - TDW_SQL_TYPE_DATE + TDW_C_TYPE_DATE);
}

constexpr SqlTypeRow MakeDateTime(TDWType type, std::int16_t code, std::u16string_view name, Flag time,
                                  std::uint8_t size, std::uint8_t octetLength, std::uint8_t precision,
                                  std::uint8_t oleDbType) {
  return {.type = type,
          .code = code,
          .name = name,
          .defaultCType = GetMatchingCType(type),
          .classes = static_cast<std::uint16_t>(DateTime | time),
          .columnSize = size,
          .displaySize = size,
          .octetLength = octetLength,
          .precision = precision,
          .length = size,
          .radix = 0,
          .oleDbType = oleDbType};
}

constexpr std::uint8_t kLeadingPrecision = 2;

constexpr SqlTypeRow MakeInterval(TDWType type, std::int16_t code, std::u16string_view name,
                                  std::uint8_t size, std::uint8_t precision) {
  return {.type = type,
          .code = code,
          .name = name,
          .defaultCType = GetMatchingCType(type),
          .classes = Interval,
          .columnSize = size,
          .displaySize = static_cast<std::uint8_t>(size + 1),  // plus the sign
          .octetLength = 34,
          .precision = precision,
          .length = kLeadingPrecision,
          .radix = 0,
          // A single field without a fraction maps to DBTYPE_I4, and all other intervals to DBTYPE_STR.
          .oleDbType = static_cast<std::uint8_t>(size == kLeadingPrecision ? 3 : 129)};
}

constexpr SqlCTypeRow MakeInterval(TDWType type, std::int16_t code, std::u16string_view name,
                                   std::uint8_t precision) {
  return {type, code, name, Interval, 28, precision, precision, kLeadingPrecision, 0};
}

// The SQL types in the order of TDWType, followed by the ODBC 2 date and time types.
constexpr SqlTypeRow kSqlTypes[] = {
    // type, code, name, default C type, classes,
    //   column size, display size, octet length, precision, length, radix, OLE DB type
    {TDW_SQL_CHAR, SQL_CHAR, u"CHAR", TDW_C_CHAR, Character, 0, 0, 0, 1, 1, 0, 129},
    {TDW_SQL_VARCHAR, SQL_VARCHAR, u"VARCHAR", TDW_C_CHAR, Character, 0, 0, 0, 1, 1, 0, 129},
    {TDW_SQL_LONGVARCHAR, SQL_LONGVARCHAR, u"LONGVARCHAR", TDW_C_CHAR, Character | LongData, 0, 0, 0, 1, 1, 0,
     129},
    {TDW_SQL_WCHAR, SQL_WCHAR, u"WCHAR", TDW_C_WCHAR, Wide, 0, 0, 0, 0, 0, 0, 130},
    {TDW_SQL_WVARCHAR, SQL_WVARCHAR, u"WVARCHAR", TDW_C_WCHAR, Wide, 0, 0, 0, 0, 0, 0, 130},
    {TDW_SQL_WLONGVARCHAR, SQL_WLONGVARCHAR, u"WLONGVARCHAR", TDW_C_WCHAR, Wide | LongData, 0, 0, 0, 0, 0, 0,
     130},
    {TDW_SQL_BIT, SQL_BIT, u"BIT", TDW_C_BIT, None, 1, 1, 1, 1, 1, 0, 11},
    {TDW_SQL_BINARY, SQL_BINARY, u"BINARY", TDW_C_BINARY, Binary, 0, 0, 0, 1, 1, 0, 128},
    {TDW_SQL_VARBINARY, SQL_VARBINARY, u"VARBINARY", TDW_C_BINARY, Binary, 0, 0, 0, 1, 1, 0, 128},
    {TDW_SQL_LONGVARBINARY, SQL_LONGVARBINARY, u"LONGVARBINARY", TDW_C_BINARY, Binary | LongData, 0, 0, 0, 1,
     1, 0, 128},
    {TDW_SQL_NUMERIC, SQL_NUMERIC, u"NUMERIC", TDW_C_CHAR, Exact, 0, 0, 40, 38, 38, 10, 131},
    {TDW_SQL_DECIMAL, SQL_DECIMAL, u"DECIMAL", TDW_C_CHAR, Exact, 0, 0, 40, 38, 38, 10, 14},
    {TDW_SQL_STINYINT, SQL_TINYINT, u"STINYINT", TDW_C_STINYINT, Integer, 3, 4, 1, 3, 3, 10, 16},
    {TDW_SQL_UTINYINT, SQL_TINYINT, u"UTINYINT", TDW_C_UTINYINT, Integer, 3, 3, 1, 3, 3, 10, 17},
    {TDW_SQL_SSMALLINT, SQL_SMALLINT, u"SSMALLINT", TDW_C_SSHORT, Integer, 5, 6, 2, 5, 5, 10, 2},
    {TDW_SQL_USMALLINT, SQL_SMALLINT, u"USMALLINT", TDW_C_USHORT, Integer, 5, 5, 2, 5, 5, 10, 18},
    {TDW_SQL_SINTEGER, SQL_INTEGER, u"SINTEGER", TDW_C_SLONG, Integer, 10, 11, 4, 10, 10, 10, 3},
    {TDW_SQL_UINTEGER, SQL_INTEGER, u"UINTEGER", TDW_C_ULONG, Integer, 10, 10, 4, 10, 10, 10, 19},
    {TDW_SQL_SBIGINT, SQL_BIGINT, u"SBIGINT", TDW_C_SBIGINT, Integer, 19, 20, 20, 19, 19, 10, 20},
    {TDW_SQL_UBIGINT, SQL_BIGINT, u"UBIGINT", TDW_C_UBIGINT, Integer, 20, 20, 20, 20, 19, 10, 21},
    {TDW_SQL_REAL, SQL_REAL, u"REAL", TDW_C_FLOAT, Approximate, 7, 14, 4, 24, 14, 2, 4},
    {TDW_SQL_FLOAT, SQL_FLOAT, u"FLOAT", TDW_C_DOUBLE, Approximate, 15, 24, 8, 53, 24, 2, 4},
    {TDW_SQL_DOUBLE, SQL_DOUBLE, u"DOUBLE", TDW_C_DOUBLE, Approximate, 15, 24, 8, 53, 24, 2, 5},
    MakeDateTime(TDW_SQL_TYPE_DATE, SQL_TYPE_DATE, u"TYPE_DATE", None, 10, 6, 0, 133),
    MakeDateTime(TDW_SQL_TYPE_TIME, SQL_TYPE_TIME, u"TYPE_TIME", Time, 8, 6, 0, 134),
    MakeDateTime(TDW_SQL_TYPE_TIMESTAMP, SQL_TYPE_TIMESTAMP, u"TYPE_TIMESTAMP", Time, 26, 16, 6, 135),
    MakeInterval(TDW_SQL_INTERVAL_DAY, SQL_INTERVAL_DAY, u"INTERVAL_DAY", 2, 0),
    MakeInterval(TDW_SQL_INTERVAL_DAY_TO_HOUR, SQL_INTERVAL_DAY_TO_HOUR, u"INTERVAL_DAY_TO_HOUR", 5, 0),
    MakeInterval(TDW_SQL_INTERVAL_DAY_TO_MINUTE, SQL_INTERVAL_DAY_TO_MINUTE, u"INTERVAL_DAY_TO_MINUTE", 8, 0),
    MakeInterval(TDW_SQL_INTERVAL_DAY_TO_SECOND, SQL_INTERVAL_DAY_TO_SECOND, u"INTERVAL_DAY_TO_SECOND", 18,
                 6),
    MakeInterval(TDW_SQL_INTERVAL_HOUR, SQL_INTERVAL_HOUR, u"INTERVAL_HOUR", 2, 0),
    MakeInterval(TDW_SQL_INTERVAL_HOUR_TO_MINUTE, SQL_INTERVAL_HOUR_TO_MINUTE, u"INTERVAL_HOUR_TO_MINUTE", 5,
                 0),
    MakeInterval(TDW_SQL_INTERVAL_HOUR_TO_SECOND, SQL_INTERVAL_HOUR_TO_SECOND, u"INTERVAL_HOUR_TO_SECOND", 15,
                 6),
    MakeInterval(TDW_SQL_INTERVAL_MINUTE, SQL_INTERVAL_MINUTE, u"INTERVAL_MINUTE", 2, 0),
    MakeInterval(TDW_SQL_INTERVAL_MINUTE_TO_SECOND, SQL_INTERVAL_MINUTE_TO_SECOND,
                 u"INTERVAL_MINUTE_TO_SECOND", 12, 6),
    MakeInterval(TDW_SQL_INTERVAL_MONTH, SQL_INTERVAL_MONTH, u"INTERVAL_MONTH", 2, 0),
    MakeInterval(TDW_SQL_INTERVAL_SECOND, SQL_INTERVAL_SECOND, u"INTERVAL_SECOND", 9, 6),
    MakeInterval(TDW_SQL_INTERVAL_YEAR, SQL_INTERVAL_YEAR, u"INTERVAL_YEAR", 2, 0),
    MakeInterval(TDW_SQL_INTERVAL_YEAR_TO_MONTH, SQL_INTERVAL_YEAR_TO_MONTH, u"INTERVAL_YEAR_TO_MONTH", 5, 0),
    {TDW_SQL_GUID, SQL_GUID, u"GUID", TDW_C_GUID, None, 36, 36, 16, 16, 36, 0, 72},
    MakeDateTime(TDW_SQL_TYPE_DATE, SQL_DATE, u"DATE", None, 10, 6, 0, 133),
    MakeDateTime(TDW_SQL_TYPE_TIME, SQL_TIME, u"TIME", Time, 8, 6, 0, 134),
    MakeDateTime(TDW_SQL_TYPE_TIMESTAMP, SQL_TIMESTAMP, u"TIMESTAMP", Time, 26, 16, 6, 135),
};

// The C types in the order of TDWType, followed by the ODBC 2 date and time types.
constexpr SqlCTypeRow kCTypes[] = {
    // type, code, name, classes, size, precision, scale, length, radix
    {TDW_C_CHAR, SQL_C_CHAR, u"CHAR", Character, 0, 1, 0, 1, 0},
    {TDW_C_BIT, SQL_C_BIT, u"BIT", None, 1, 0, 0, 0, 0},
    {TDW_C_WCHAR, SQL_C_WCHAR, u"WCHAR", Wide, 0, 0, 0, 0, 0},
    {TDW_C_BINARY, SQL_C_BINARY, u"BINARY", Binary, 0, 1, 0, 1, 0},
    {TDW_C_NUMERIC, SQL_C_NUMERIC, u"NUMERIC", Exact, 19, 38, 0, 38, 10},
    {TDW_C_STINYINT, SQL_C_STINYINT, u"STINYINT", Integer, 1, 0, 0, 0, 0},
    {TDW_C_UTINYINT, SQL_C_UTINYINT, u"UTINYINT", Integer, 1, 0, 0, 0, 0},
    {TDW_C_STINYINT, SQL_C_TINYINT, u"TINYINT", Integer, 1, 0, 0, 0, 0},
    {TDW_C_SBIGINT, SQL_C_SBIGINT, u"SBIGINT", Integer, 8, 0, 0, 0, 0},
    {TDW_C_UBIGINT, SQL_C_UBIGINT, u"UBIGINT", Integer, 8, 0, 0, 0, 0},
    {TDW_C_SSHORT, SQL_C_SSHORT, u"SSHORT", Integer, 2, 0, 0, 0, 0},
    {TDW_C_USHORT, SQL_C_USHORT, u"USHORT", Integer, 2, 0, 0, 0, 0},
    {TDW_C_SSHORT, SQL_C_SHORT, u"SHORT", Integer, 2, 0, 0, 0, 0},
    {TDW_C_SLONG, SQL_C_SLONG, u"SLONG", Integer, 4, 0, 0, 0, 0},
    {TDW_C_ULONG, SQL_C_ULONG, u"ULONG", Integer, 4, 0, 0, 0, 0},
    {TDW_C_SLONG, SQL_C_LONG, u"LONG", Integer, 4, 0, 0, 0, 0},
    {TDW_C_FLOAT, SQL_C_FLOAT, u"FLOAT", Approximate, 4, 24, 0, 24, 2},
    {TDW_C_DOUBLE, SQL_C_DOUBLE, u"DOUBLE", Approximate, 8, 53, 0, 53, 2},
    {TDW_C_TYPE_DATE, SQL_C_TYPE_DATE, u"TYPE_DATE", DateTime, 6, 0, 0, 0, 0},
    {TDW_C_TYPE_TIME, SQL_C_TYPE_TIME, u"TYPE_TIME", DateTime | Time, 6, 0, 0, 0, 0},
    {TDW_C_TYPE_TIMESTAMP, SQL_C_TYPE_TIMESTAMP, u"TYPE_TIMESTAMP", DateTime | Time, 16, 6, 6, 0, 0},
    MakeInterval(TDW_C_INTERVAL_DAY, SQL_C_INTERVAL_DAY, u"INTERVAL_DAY", 0),
    MakeInterval(TDW_C_INTERVAL_DAY_TO_HOUR, SQL_C_INTERVAL_DAY_TO_HOUR, u"INTERVAL_DAY_TO_HOUR", 0),
    MakeInterval(TDW_C_INTERVAL_DAY_TO_MINUTE, SQL_C_INTERVAL_DAY_TO_MINUTE, u"INTERVAL_DAY_TO_MINUTE", 0),
    MakeInterval(TDW_C_INTERVAL_DAY_TO_SECOND, SQL_C_INTERVAL_DAY_TO_SECOND, u"INTERVAL_DAY_TO_SECOND", 6),
    MakeInterval(TDW_C_INTERVAL_HOUR, SQL_C_INTERVAL_HOUR, u"INTERVAL_HOUR", 0),
    MakeInterval(TDW_C_INTERVAL_HOUR_TO_MINUTE, SQL_C_INTERVAL_HOUR_TO_MINUTE, u"INTERVAL_HOUR_TO_MINUTE", 0),
    MakeInterval(TDW_C_INTERVAL_HOUR_TO_SECOND, SQL_C_INTERVAL_HOUR_TO_SECOND, u"INTERVAL_HOUR_TO_SECOND", 6),
    MakeInterval(TDW_C_INTERVAL_MINUTE, SQL_C_INTERVAL_MINUTE, u"INTERVAL_MINUTE", 0),
    MakeInterval(TDW_C_INTERVAL_MINUTE_TO_SECOND, SQL_C_INTERVAL_MINUTE_TO_SECOND,
                 u"INTERVAL_MINUTE_TO_SECOND", 6),
    MakeInterval(TDW_C_INTERVAL_MONTH, SQL_C_INTERVAL_MONTH, u"INTERVAL_MONTH", 0),
    MakeInterval(TDW_C_INTERVAL_SECOND, SQL_C_INTERVAL_SECOND, u"INTERVAL_SECOND", 6),
    MakeInterval(TDW_C_INTERVAL_YEAR, SQL_C_INTERVAL_YEAR, u"INTERVAL_YEAR", 0),
    MakeInterval(TDW_C_INTERVAL_YEAR_TO_MONTH, SQL_C_INTERVAL_YEAR_TO_MONTH, u"INTERVAL_YEAR_TO_MONTH", 0),
    {TDW_C_GUID, SQL_C_GUID, u"GUID", None, 16, 16, 0, 16, 0},
    {TDW_C_DEFAULT, SQL_C_DEFAULT, u"DEFAULT", None, 0, 0, 0, 0, 0},
    {TDW_C_TYPE_DATE, SQL_C_DATE, u"DATE", DateTime, 6, 0, 0, 0, 0},
    {TDW_C_TYPE_TIME, SQL_C_TIME, u"TIME", DateTime | Time, 6, 0, 0, 0, 0},
    {TDW_C_TYPE_TIMESTAMP, SQL_C_TIMESTAMP, u"TIMESTAMP", DateTime | Time, 16, 6, 6, 0, 0},
};

// A CodeIndex maps an ODBC type code to the index of the first row with that code, or to -1.
constexpr std::int16_t kFirstCode = SQL_C_UTINYINT;
constexpr std::int16_t kLastCode = SQL_INTERVAL_MINUTE_TO_SECOND;
using CodeIndex = std::array<std::int8_t, kLastCode - kFirstCode + 1>;

template <class Row, std::size_t N>
constexpr CodeIndex IndexByCode(const Row (&rows)[N]) {
  CodeIndex index;
  index.fill(-1);
  for (std::size_t i = N; i-- > 0;) index[rows[i].code - kFirstCode] = static_cast<std::int8_t>(i);
  return index;
}

constexpr CodeIndex kSqlTypesByCode = IndexByCode(kSqlTypes);
constexpr CodeIndex kCTypesByCode = IndexByCode(kCTypes);

template <class Row, std::size_t N>
constexpr const Row* Find(const Row (&rows)[N], const CodeIndex& index, std::int16_t code) {
  if (code < kFirstCode || code > kLastCode || index[code - kFirstCode] < 0) return nullptr;
  return &rows[index[code - kFirstCode]];
}

// Check that the tables can be indexed by TDWType, except for the ODBC 2 rows at their ends. The row of an
// alias such as SQL_C_LONG must refer to the signed type.
constexpr std::size_t kOdbc2Types = 3;
static_assert(std::size(kSqlTypes) == TDW_SQL_GUID - TDW_SQL_CHAR + 1 + kOdbc2Types);
static_assert(std::size(kCTypes) == TDW_C_DEFAULT + 1 + kOdbc2Types);
static_assert([] {
  for (int i = 0; i <= TDW_SQL_GUID - TDW_SQL_CHAR; ++i) {
    const SqlTypeRow& row = kSqlTypes[i];
    if (row.type != TDW_SQL_CHAR + i) return false;
    if (row.type >= TDW_SQL_TYPE_DATE && kCTypes[row.defaultCType].name != row.name) return false;
  }
  for (int i = 0; i <= TDW_C_DEFAULT; ++i) {
    const SqlCTypeRow& row = kCTypes[i];
    if (row.type != i && kCTypes[row.type].name.substr(1) != row.name) return false;
  }
  return true;
}());

}  // namespace

const SqlTypeRow* FindSqlType(TDWType type) {
  return type >= TDW_SQL_CHAR && type <= TDW_SQL_GUID ? &kSqlTypes[type - TDW_SQL_CHAR] : nullptr;
}

const SqlTypeRow* FindSqlType(std::int16_t code, bool isUnsigned) {
  const SqlTypeRow* row = Find(kSqlTypes, kSqlTypesByCode, code);
  // The row of an unsigned integer type follows the row of the signed type.
  return row && row->classes & Integer && isUnsigned ? row + 1 : row;
}

const SqlCTypeRow* FindCType(TDWType type) {
  return type >= TDW_C_CHAR && type <= TDW_C_DEFAULT ? &kCTypes[type] : nullptr;
}

const SqlCTypeRow* FindCType(std::int16_t code) { return Find(kCTypes, kCTypesByCode, code); }

}  // namespace Kovra::Support
