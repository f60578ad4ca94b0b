#include "Support/TypedDataWrapper/TypeTables.h"

#include <array>

namespace Kovra::Support {
namespace {

using namespace TypeClass;

// From DATE on, the types stand in the same order on both sides.
constexpr TDWType GetSameCType(TDWType type) { return TDWType(type - TDW_SQL_TYPE_DATE + TDW_C_TYPE_DATE); }

constexpr SqlTypeRow MakeDateTime(TDWType type, std::int16_t code, std::u16string_view name, Flag time,
                                  std::uint8_t size, std::uint8_t octetLength, std::uint8_t precision,
                                  std::uint8_t oleDbType) {
  return {.type = type,
          .code = code,
          .name = name,
          .defaultCType = GetSameCType(type),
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
          .defaultCType = GetSameCType(type),
          .classes = Interval,
          .columnSize = size,
          .displaySize = static_cast<std::uint8_t>(size + 1),  // the sign
          .octetLength = 34,
          .precision = precision,
          .length = kLeadingPrecision,
          .radix = 0,
          // A number where one whole number says it all, else text.
          .oleDbType = static_cast<std::uint8_t>(size == kLeadingPrecision ? 3 : 129)};
}

constexpr SqlCTypeRow MakeInterval(TDWType type, std::int16_t code, std::u16string_view name,
                                   std::uint8_t precision) {
  return {type, code, name, Interval, 28, precision, precision, kLeadingPrecision, 0};
}

// In the order of their ids, from TDW_SQL_CHAR on; then the names of ODBC 2.
constexpr SqlTypeRow kSqlTypes[] = {
    // type, code, name, default C type, classes,
    //   column size, display size, octet length, precision, length, radix, OLE DB type
    {TDW_SQL_CHAR, 1, u"CHAR", TDW_C_CHAR, Character, 0, 0, 0, 1, 1, 0, 129},
    {TDW_SQL_VARCHAR, 12, u"VARCHAR", TDW_C_CHAR, Character, 0, 0, 0, 1, 1, 0, 129},
    {TDW_SQL_LONGVARCHAR, -1, u"LONGVARCHAR", TDW_C_CHAR, Character | LongData, 0, 0, 0, 1, 1, 0, 129},
    {TDW_SQL_WCHAR, -8, u"WCHAR", TDW_C_WCHAR, Wide, 0, 0, 0, 0, 0, 0, 130},
    {TDW_SQL_WVARCHAR, -9, u"WVARCHAR", TDW_C_WCHAR, Wide, 0, 0, 0, 0, 0, 0, 130},
    {TDW_SQL_WLONGVARCHAR, -10, u"WLONGVARCHAR", TDW_C_WCHAR, Wide | LongData, 0, 0, 0, 0, 0, 0, 130},
    {TDW_SQL_BIT, -7, u"BIT", TDW_C_BIT, None, 1, 1, 1, 1, 1, 0, 11},
    {TDW_SQL_BINARY, -2, u"BINARY", TDW_C_BINARY, Binary, 0, 0, 0, 1, 1, 0, 128},
    {TDW_SQL_VARBINARY, -3, u"VARBINARY", TDW_C_BINARY, Binary, 0, 0, 0, 1, 1, 0, 128},
    {TDW_SQL_LONGVARBINARY, -4, u"LONGVARBINARY", TDW_C_BINARY, Binary | LongData, 0, 0, 0, 1, 1, 0, 128},
    {TDW_SQL_NUMERIC, 2, u"NUMERIC", TDW_C_CHAR, Exact, 0, 0, 40, 38, 38, 10, 131},
    {TDW_SQL_DECIMAL, 3, u"DECIMAL", TDW_C_CHAR, Exact, 0, 0, 40, 38, 38, 10, 14},
    {TDW_SQL_STINYINT, -6, u"STINYINT", TDW_C_STINYINT, Integer, 3, 4, 1, 3, 3, 10, 16},
    {TDW_SQL_UTINYINT, -6, u"UTINYINT", TDW_C_UTINYINT, Integer, 3, 3, 1, 3, 3, 10, 17},
    {TDW_SQL_SSMALLINT, 5, u"SSMALLINT", TDW_C_SSHORT, Integer, 5, 6, 2, 5, 5, 10, 2},
    {TDW_SQL_USMALLINT, 5, u"USMALLINT", TDW_C_USHORT, Integer, 5, 5, 2, 5, 5, 10, 18},
    {TDW_SQL_SINTEGER, 4, u"SINTEGER", TDW_C_SLONG, Integer, 10, 11, 4, 10, 10, 10, 3},
    {TDW_SQL_UINTEGER, 4, u"UINTEGER", TDW_C_ULONG, Integer, 10, 10, 4, 10, 10, 10, 19},
    {TDW_SQL_SBIGINT, -5, u"SBIGINT", TDW_C_SBIGINT, Integer, 19, 20, 20, 19, 19, 10, 20},
    {TDW_SQL_UBIGINT, -5, u"UBIGINT", TDW_C_UBIGINT, Integer, 20, 20, 20, 20, 19, 10, 21},
    {TDW_SQL_REAL, 7, u"REAL", TDW_C_FLOAT, Approximate, 7, 14, 4, 24, 14, 2, 4},
    {TDW_SQL_FLOAT, 6, u"FLOAT", TDW_C_DOUBLE, Approximate, 15, 24, 8, 53, 24, 2, 4},
    {TDW_SQL_DOUBLE, 8, u"DOUBLE", TDW_C_DOUBLE, Approximate, 15, 24, 8, 53, 24, 2, 5},
    MakeDateTime(TDW_SQL_TYPE_DATE, 91, u"TYPE_DATE", None, 10, 6, 0, 133),
    MakeDateTime(TDW_SQL_TYPE_TIME, 92, u"TYPE_TIME", Time, 8, 6, 0, 134),
    MakeDateTime(TDW_SQL_TYPE_TIMESTAMP, 93, u"TYPE_TIMESTAMP", Time, 26, 16, 6, 135),
    MakeInterval(TDW_SQL_INTERVAL_DAY, 103, u"INTERVAL_DAY", 2, 0),
    MakeInterval(TDW_SQL_INTERVAL_DAY_TO_HOUR, 108, u"INTERVAL_DAY_TO_HOUR", 5, 0),
    MakeInterval(TDW_SQL_INTERVAL_DAY_TO_MINUTE, 109, u"INTERVAL_DAY_TO_MINUTE", 8, 0),
    MakeInterval(TDW_SQL_INTERVAL_DAY_TO_SECOND, 110, u"INTERVAL_DAY_TO_SECOND", 18, 6),
    MakeInterval(TDW_SQL_INTERVAL_HOUR, 104, u"INTERVAL_HOUR", 2, 0),
    MakeInterval(TDW_SQL_INTERVAL_HOUR_TO_MINUTE, 111, u"INTERVAL_HOUR_TO_MINUTE", 5, 0),
    MakeInterval(TDW_SQL_INTERVAL_HOUR_TO_SECOND, 112, u"INTERVAL_HOUR_TO_SECOND", 15, 6),
    MakeInterval(TDW_SQL_INTERVAL_MINUTE, 105, u"INTERVAL_MINUTE", 2, 0),
    MakeInterval(TDW_SQL_INTERVAL_MINUTE_TO_SECOND, 113, u"INTERVAL_MINUTE_TO_SECOND", 12, 6),
    MakeInterval(TDW_SQL_INTERVAL_MONTH, 102, u"INTERVAL_MONTH", 2, 0),
    MakeInterval(TDW_SQL_INTERVAL_SECOND, 106, u"INTERVAL_SECOND", 9, 6),
    MakeInterval(TDW_SQL_INTERVAL_YEAR, 101, u"INTERVAL_YEAR", 2, 0),
    MakeInterval(TDW_SQL_INTERVAL_YEAR_TO_MONTH, 107, u"INTERVAL_YEAR_TO_MONTH", 5, 0),
    {TDW_SQL_GUID, -11, u"GUID", TDW_C_GUID, None, 36, 36, 16, 16, 36, 0, 72},
    MakeDateTime(TDW_SQL_TYPE_DATE, 9, u"DATE", None, 10, 6, 0, 133),
    MakeDateTime(TDW_SQL_TYPE_TIME, 10, u"TIME", Time, 8, 6, 0, 134),
    MakeDateTime(TDW_SQL_TYPE_TIMESTAMP, 11, u"TIMESTAMP", Time, 26, 16, 6, 135),
};

// In the order of their ids.
constexpr SqlCTypeRow kCTypes[] = {
    // type, code, name, classes, size, precision, scale, length, radix
    {TDW_C_CHAR, 1, u"CHAR", Character, 0, 1, 0, 1, 0},
    {TDW_C_BIT, -7, u"BIT", None, 1, 0, 0, 0, 0},
    {TDW_C_WCHAR, -8, u"WCHAR", Wide, 0, 0, 0, 0, 0},
    {TDW_C_BINARY, -2, u"BINARY", Binary, 0, 1, 0, 1, 0},
    {TDW_C_NUMERIC, 2, u"NUMERIC", Exact, 19, 38, 0, 38, 10},
    {TDW_C_STINYINT, -26, u"STINYINT", Integer, 1, 0, 0, 0, 0},
    {TDW_C_UTINYINT, -28, u"UTINYINT", Integer, 1, 0, 0, 0, 0},
    {TDW_C_STINYINT, -6, u"TINYINT", Integer, 1, 0, 0, 0, 0},
    {TDW_C_SBIGINT, -25, u"SBIGINT", Integer, 8, 0, 0, 0, 0},
    {TDW_C_UBIGINT, -27, u"UBIGINT", Integer, 8, 0, 0, 0, 0},
    {TDW_C_SSHORT, -15, u"SSHORT", Integer, 2, 0, 0, 0, 0},
    {TDW_C_USHORT, -17, u"USHORT", Integer, 2, 0, 0, 0, 0},
    {TDW_C_SSHORT, 5, u"SHORT", Integer, 2, 0, 0, 0, 0},
    {TDW_C_SLONG, -16, u"SLONG", Integer, 4, 0, 0, 0, 0},
    {TDW_C_ULONG, -18, u"ULONG", Integer, 4, 0, 0, 0, 0},
    {TDW_C_SLONG, 4, u"LONG", Integer, 4, 0, 0, 0, 0},
    {TDW_C_FLOAT, 7, u"FLOAT", Approximate, 4, 24, 0, 24, 2},
    {TDW_C_DOUBLE, 8, u"DOUBLE", Approximate, 8, 53, 0, 53, 2},
    {TDW_C_TYPE_DATE, 91, u"TYPE_DATE", DateTime, 6, 0, 0, 0, 0},
    {TDW_C_TYPE_TIME, 92, u"TYPE_TIME", DateTime | Time, 6, 0, 0, 0, 0},
    {TDW_C_TYPE_TIMESTAMP, 93, u"TYPE_TIMESTAMP", DateTime | Time, 16, 6, 6, 0, 0},
    MakeInterval(TDW_C_INTERVAL_DAY, 103, u"INTERVAL_DAY", 0),
    MakeInterval(TDW_C_INTERVAL_DAY_TO_HOUR, 108, u"INTERVAL_DAY_TO_HOUR", 0),
    MakeInterval(TDW_C_INTERVAL_DAY_TO_MINUTE, 109, u"INTERVAL_DAY_TO_MINUTE", 0),
    MakeInterval(TDW_C_INTERVAL_DAY_TO_SECOND, 110, u"INTERVAL_DAY_TO_SECOND", 6),
    MakeInterval(TDW_C_INTERVAL_HOUR, 104, u"INTERVAL_HOUR", 0),
    MakeInterval(TDW_C_INTERVAL_HOUR_TO_MINUTE, 111, u"INTERVAL_HOUR_TO_MINUTE", 0),
    MakeInterval(TDW_C_INTERVAL_HOUR_TO_SECOND, 112, u"INTERVAL_HOUR_TO_SECOND", 6),
    MakeInterval(TDW_C_INTERVAL_MINUTE, 105, u"INTERVAL_MINUTE", 0),
    MakeInterval(TDW_C_INTERVAL_MINUTE_TO_SECOND, 113, u"INTERVAL_MINUTE_TO_SECOND", 6),
    MakeInterval(TDW_C_INTERVAL_MONTH, 102, u"INTERVAL_MONTH", 0),
    MakeInterval(TDW_C_INTERVAL_SECOND, 106, u"INTERVAL_SECOND", 6),
    MakeInterval(TDW_C_INTERVAL_YEAR, 101, u"INTERVAL_YEAR", 0),
    MakeInterval(TDW_C_INTERVAL_YEAR_TO_MONTH, 107, u"INTERVAL_YEAR_TO_MONTH", 0),
    {TDW_C_GUID, -11, u"GUID", None, 16, 16, 0, 16, 0},
    {TDW_C_DEFAULT, 99, u"DEFAULT", None, 0, 0, 0, 0, 0},
    {TDW_C_TYPE_DATE, 9, u"DATE", DateTime, 6, 0, 0, 0, 0},
    {TDW_C_TYPE_TIME, 10, u"TIME", DateTime | Time, 6, 0, 0, 0, 0},
    {TDW_C_TYPE_TIMESTAMP, 11, u"TIMESTAMP", DateTime | Time, 16, 6, 6, 0, 0},
};

// From a code to the first row that has it, or -1.
constexpr std::int16_t kFirstCode = -28;
constexpr std::int16_t kLastCode = 113;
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

// Apart from the names of ODBC 2, every row stands at its type's id. A C type's second name leads to the
// signed type.
constexpr std::size_t kOldNames = 3;
static_assert(std::size(kSqlTypes) == TDW_SQL_GUID - TDW_SQL_CHAR + 1 + kOldNames);
static_assert(std::size(kCTypes) == TDW_C_DEFAULT + 1 + kOldNames);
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
  // The unsigned integer stands behind the signed one.
  return row && row->classes & Integer && isUnsigned ? row + 1 : row;
}

const SqlCTypeRow* FindCType(TDWType type) {
  return type >= TDW_C_CHAR && type <= TDW_C_DEFAULT ? &kCTypes[type] : nullptr;
}

const SqlCTypeRow* FindCType(std::int16_t code) { return Find(kCTypes, kCTypesByCode, code); }

}  // namespace Kovra::Support
