/*
 * Maps each Drill minor type to its ODBC type, its SQL name, the function that reads its values
 * and the facts that the ODBC catalog and information calls report. The facts sit in one constant
 * table, and the functions at the end are linear scans over it that stop at the first match, so
 * the row order is part of their result. A lookup by minor type falls back to a separate row
 * outside the table, while a lookup by name reports a miss. The table and the fallback row have
 * static lifetime and are never modified, so the returned spans, references and pointers stay
 * valid and need no lock.
 */
#include "Halvo/DataEngine/DrillTypes.h"

#include <sql.h>
#include <sqlext.h>

#include <algorithm>

namespace Kovra::Halvo {
namespace {

using namespace DSI;
using Drill::MinorType;
using TypeInfo = DrillType::TypeInfo;
using Conversions = DrillType::Conversions;
using Trait = DrillType::Trait;

// The largest value that the 32-bit columnSize field can hold. The character, binary and dynamic
// rows use it, and since it isn't 0, they still count as listed.
constexpr std::int32_t kUnlimited = INT32_MAX;
// Leaves columnSize at 0, which marks a type as not listed. Rows are initialized by position, so
// this fills the slot when a later field, such as the conversions, has to be set. Rows that end
// earlier get the same value from the member's default.
constexpr TypeInfo kNotListed{};
// Fills the conversions slot in rows that set a trait after it. With no target bit and a default
// source property, such a row adds nothing to the conversion information.
constexpr Conversions kNoConversions{};
// The numeric rows and BIT use this as falseTargets: Drill reports these conversions, but they
// don't work. BIT adds kToNumbers to it. The two binary rows leave falseTargets at 0 and have
// kToNumbers as unreportedTargets instead.
constexpr std::uint32_t kToBinary = SQL_CVT_BINARY | SQL_CVT_VARBINARY;
// DATE and TIMESTAMP have both bits as falseTargets. The two interval rows with conversions name
// only the other kind's bit, so that the conversion of an interval to its own kind isn't marked as
// false.
constexpr std::uint32_t kToIntervals = SQL_CVT_INTERVAL_YEAR_MONTH | SQL_CVT_INTERVAL_DAY_TIME;

// The order matters: SQLGetTypeInfo lists the types in this order, and a lookup by SQL name or by ODBC type
// takes the first match. An application uses the first name for a type, so it must be one that Drill accepts
// in a CAST. There is none for SMALLINT and TINYINT, and Drill can't cast the values of these types either.
// clang-format off
constexpr DrillType kTypes[] = {
    {MinorType::VARCHAR, "VARCHAR", "CHARACTER VARYING", SQL_VARCHAR, ReadBytes,
     TypeInfo{.columnSize = kUnlimited, .createParams = "max length",
              .names = {"CHARACTER VARYING", "VARCHAR"}},
     Conversions{SQL_CVT_VARCHAR, DSI_CONN_CONVERT_VARCHAR, 0, SQL_CVT_DECIMAL}},
    {MinorType::MAP, "MAP", "MAP", SQL_VARCHAR, ReadNull,
     TypeInfo{.columnSize = kUnlimited, .createParams = "max length"}, kNoConversions, Trait::Dynamic},
    {MinorType::LATE, "LATE", "ANY", SQL_VARCHAR, ReadBytes,
     TypeInfo{.columnSize = kUnlimited, .createParams = "max length"}, kNoConversions, Trait::Dynamic},
    {MinorType::DM_UNKNOWN, "DM_UNKNOWN", "NULL", SQL_VARCHAR, ReadBytes,
     TypeInfo{.columnSize = kUnlimited, .createParams = "max length"}, kNoConversions, Trait::Dynamic},
    {MinorType::UNION, "UNION", "UNION", SQL_VARCHAR, ReadNull,
     TypeInfo{.columnSize = kUnlimited, .createParams = "max length"}, kNoConversions, Trait::Dynamic},
    {MinorType::LIST, "LIST", "ARRAY", SQL_VARCHAR, ReadNull,
     TypeInfo{.columnSize = kUnlimited, .createParams = "max length"}, kNoConversions, Trait::Dynamic},
    {MinorType::BIT, "BIT", "BOOLEAN", SQL_BIT, ReadPlain<std::uint8_t>,
     TypeInfo{.columnSize = 1, .names = {"BOOLEAN", "BIT"}},
     Conversions{SQL_CVT_BIT, DSI_CONN_CONVERT_BIT, kToBinary | kToNumbers}},
    {MinorType::SMALLINT, "SMALLINT", "SMALLINT", SQL_SMALLINT, ReadPlain<std::uint16_t>,
     TypeInfo{.columnSize = 5}},
    {MinorType::INT, "INT", "INTEGER", SQL_INTEGER, ReadPlain<std::uint32_t>,
     TypeInfo{.columnSize = 10}, Conversions{SQL_CVT_INTEGER, DSI_CONN_CONVERT_INTEGER, kToBinary}},
    {MinorType::BIGINT, "BIGINT", "BIGINT", SQL_BIGINT, ReadPlain<std::uint64_t>,
     TypeInfo{.columnSize = 19}, Conversions{SQL_CVT_BIGINT, DSI_CONN_CONVERT_BIGINT, kToBinary}},
    {MinorType::FLOAT4, "FLOAT4", "FLOAT", SQL_REAL, ReadPlain<std::uint32_t>,
     TypeInfo{.columnSize = 24, .names = {"FLOAT", "REAL"}},
     Conversions{SQL_CVT_FLOAT, DSI_CONN_CONVERT_FLOAT, kToBinary, SQL_CVT_DECIMAL}},
    {MinorType::FLOAT8, "FLOAT8", "DOUBLE", SQL_DOUBLE, ReadPlain<std::uint64_t>,
     TypeInfo{.columnSize = 53},
     Conversions{SQL_CVT_DOUBLE, DSI_CONN_CONVERT_DOUBLE, kToBinary, SQL_CVT_DECIMAL | SQL_CVT_FLOAT}},
    {MinorType::DECIMAL9, "DECIMAL9", "DECIMAL", SQL_DECIMAL, ReadDecimal,
     TypeInfo{.columnSize = 38, .createParams = "precision,scale", .maximumScale = 38},
     Conversions{SQL_CVT_DECIMAL, DSI_CONN_CONVERT_DECIMAL, kToBinary}},
    {MinorType::FIXEDCHAR, "FIXEDCHAR", "CHARACTER", SQL_CHAR, ReadBytes,
     TypeInfo{.columnSize = kUnlimited, .createParams = "length", .names = {"CHAR", "CHARACTER"}},
     Conversions{SQL_CVT_CHAR, DSI_CONN_CONVERT_CHAR, 0, SQL_CVT_DECIMAL | SQL_CVT_TIMESTAMP}},
    {MinorType::VAR16CHAR, "VAR16CHAR", "NATIONAL CHARACTER VARYING", SQL_WVARCHAR, ReadBytes,
     TypeInfo{.columnSize = kUnlimited, .createParams = "max length",
              .names = {"VARCHAR", "NATIONAL CHARACTER VARYING"}},
     Conversions{SQL_CVT_WVARCHAR, DSI_CONN_CONVERT_WVARCHAR, 0, SQL_CVT_DECIMAL}},
    {MinorType::FIXED16CHAR, "FIXED16CHAR", "NATIONAL CHARACTER", SQL_WCHAR, ReadBytes,
     TypeInfo{.columnSize = kUnlimited, .createParams = "max length",
              .names = {"CHAR", "NATIONAL CHARACTER"}},
     Conversions{SQL_CVT_WCHAR, DSI_CONN_CONVERT_WCHAR, 0, SQL_CVT_DECIMAL | SQL_CVT_TIMESTAMP}},
    {MinorType::VARBINARY, "VARBINARY", "BINARY VARYING", SQL_VARBINARY, ReadBytes,
     TypeInfo{.columnSize = kUnlimited, .createParams = "max length",
              .names = {"BINARY VARYING", "VARBINARY"}},
     Conversions{SQL_CVT_VARBINARY, DSI_CONN_CONVERT_VARBINARY, 0, kToNumbers}},
    {MinorType::FIXEDBINARY, "FIXEDBINARY", "BINARY", SQL_BINARY, ReadBytes,
     TypeInfo{.columnSize = kUnlimited, .createParams = "length"},
     Conversions{SQL_CVT_BINARY, DSI_CONN_CONVERT_BINARY, 0, kToNumbers}},
    {MinorType::DATE, "DATE", "DATE", SQL_TYPE_DATE, ReadDate,
     TypeInfo{.columnSize = 10}, Conversions{SQL_CVT_DATE, DSI_CONN_CONVERT_DATE, kToIntervals}},
    {MinorType::TIME, "TIME", "TIME", SQL_TYPE_TIME, ReadTime,
     TypeInfo{.columnSize = 12, .maximumScale = 3}, Conversions{SQL_CVT_TIME, DSI_CONN_CONVERT_TIME}},
    {MinorType::TIMESTAMP, "TIMESTAMP", "TIMESTAMP", SQL_TYPE_TIMESTAMP, ReadTimestamp,
     TypeInfo{.columnSize = 23, .maximumScale = 3},
     Conversions{SQL_CVT_TIMESTAMP, DSI_CONN_CONVERT_TIMESTAMP, kToIntervals}},
    {MinorType::TIMETZ, "TIMETZ", "TIME WITH TIME ZONE", SQL_TYPE_TIMESTAMP, ReadZonedTimestamp,
     TypeInfo{.columnSize = 23, .maximumScale = 3}},
    {MinorType::TIMESTAMPTZ, "TIMESTAMPTZ", "TIMESTAMP WITH TIME ZONE", SQL_TYPE_TIMESTAMP,
     ReadZonedTimestamp,
     TypeInfo{.columnSize = 23, .maximumScale = 3}},
    {MinorType::TINYINT, "TINYINT", "TINYINT", SQL_TINYINT, ReadPlain<std::uint8_t>,
     TypeInfo{.columnSize = 3}},
    {MinorType::INTERVALDAY, "INTERVALDAY", "INTERVAL DAY TO SECOND", SQL_INTERVAL_DAY_TO_SECOND,
     ReadDayInterval,
     TypeInfo{.columnSize = 18},
     Conversions{SQL_CVT_INTERVAL_DAY_TIME, DSI_CONN_CONVERT_INTERVAL_DAY_TIME, SQL_CVT_INTERVAL_YEAR_MONTH}},
    {MinorType::INTERVAL, "INTERVAL", "INTERVAL", SQL_INTERVAL_DAY_TO_SECOND, ReadGeneralInterval,
     TypeInfo{.columnSize = 18}},
    {MinorType::INTERVALYEAR, "INTERVALYEAR", "INTERVAL YEAR TO MONTH", SQL_INTERVAL_YEAR_TO_MONTH,
     ReadYearInterval,
     TypeInfo{.columnSize = 5},
     Conversions{SQL_CVT_INTERVAL_YEAR_MONTH, DSI_CONN_CONVERT_INTERVAL_YEAR_MONTH, SQL_CVT_INTERVAL_DAY_TIME}},

    // SQLGetTypeInfo doesn't list the remaining types. The unsigned integers are described as the next larger
    // signed type, because pyodbc and R's RODBC misread an unsigned INTEGER. UINT8 has no larger type.
    {MinorType::UINT1, "UINT1", "SMALLINT", SQL_SMALLINT, ReadPlain<std::uint8_t, std::uint16_t>},
    {MinorType::UINT2, "UINT2", "INTEGER", SQL_INTEGER, ReadPlain<std::uint16_t, std::uint32_t>},
    {MinorType::UINT4, "UINT4", "BIGINT", SQL_BIGINT, ReadPlain<std::uint32_t, std::uint64_t>},
    {MinorType::UINT8, "UINT8", "BIGINT", SQL_BIGINT, ReadPlain<std::uint64_t>,
     kNotListed, kNoConversions, Trait::Unsigned},
    {MinorType::DECIMAL18, "DECIMAL18", "DECIMAL", SQL_DECIMAL, ReadDecimal,
     kNotListed, Conversions{SQL_CVT_DECIMAL}},
    {MinorType::DECIMAL28SPARSE, "DECIMAL28SPARSE", "DECIMAL", SQL_DECIMAL, ReadDecimal,
     kNotListed, Conversions{SQL_CVT_DECIMAL}},
    {MinorType::DECIMAL38SPARSE, "DECIMAL38SPARSE", "DECIMAL", SQL_DECIMAL, ReadDecimal,
     kNotListed, Conversions{SQL_CVT_DECIMAL}},
    {MinorType::VARDECIMAL, "VARDECIMAL", "DECIMAL", SQL_DECIMAL, ReadDecimal,
     kNotListed, Conversions{SQL_CVT_DECIMAL}},
    {MinorType::DECIMAL28DENSE, "DECIMAL28DENSE", "DECIMAL", SQL_DECIMAL, ReadDecimal},
    {MinorType::DECIMAL38DENSE, "DECIMAL38DENSE", "DECIMAL", SQL_DECIMAL, ReadDecimal},
    {MinorType::MONEY, "MONEY", "DECIMAL", SQL_DECIMAL, ReadDecimal},
    {MinorType::GENERIC_OBJECT, "GENERIC_OBJECT", "", SQL_VARCHAR, ReadNull},
};
// clang-format on
constexpr DrillType kUnknownType = {kUnknownMinorType, "unknown", "", SQL_VARCHAR, ReadNull};

}  // namespace

// The span also covers the rows whose columnSize is 0, so a caller that lists types must skip
// them. The fallback row for unknown types isn't part of it.
std::span<const DrillType> GetDrillTypes() { return kTypes; }

// Each minor type has a single row, so the row order doesn't affect this lookup. The result is
// always a usable description, which spares callers a null check.
const DrillType& GetDrillType(MinorType type) {
  // The search compares the type member of each row and yields a pointer into the table, so no row
  // is copied.
  const DrillType* found = std::ranges::find(kTypes, type, &DrillType::type);
  // The fallback carries kUnknownMinorType, not the requested type, so a caller that wants to name
  // the type in a message needs its own argument. Its read function is ReadNull, so data in an
  // unknown layout is never interpreted.
  return found == std::end(kTypes) ? kUnknownType : *found;
}

// The comparison is exact and uses sqlName, not the minor type's name or the names in typeInfo:
// "INTEGER" is found, but "INT" isn't. Where rows share a name, the earliest wins. "BIGINT" gives
// the signed BIGINT row and not UINT4 or UINT8, and "DECIMAL" gives DECIMAL9.
const DrillType* FindDrillType(std::string_view sqlName) {
  const DrillType* found = std::ranges::find(kTypes, sqlName, &DrillType::sqlName);
  // The check for an empty name is needed because GENERIC_OBJECT has an empty sqlName and would
  // otherwise match it.
  return found == std::end(kTypes) || sqlName.empty() ? nullptr : found;
}

// Only this one short name is translated, and only here: FindDrillType returns null for "VARCHAR".
// Here it becomes "CHARACTER VARYING" and gives SQL_VARCHAR, while "CHAR" has no matching row and
// gives SQL_UNKNOWN_TYPE.
std::int16_t MapStringToSQLType(std::string_view sqlName) {
  // INFORMATION_SCHEMA may list CHARACTER VARYING under its short name.
  const DrillType* found = FindDrillType(sqlName == "VARCHAR" ? "CHARACTER VARYING" : sqlName);
  // Unlike GetDrillType, which describes an unknown type as SQL_VARCHAR, this lets the caller tell
  // an unknown name from types such as MAP that are deliberately mapped to SQL_VARCHAR.
  return found ? found->sqlType : SQL_UNKNOWN_TYPE;
}

}  // namespace Kovra::Halvo
