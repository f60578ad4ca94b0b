#include "Halvo/DataEngine/DrillTypes.h"

#include <sql.h>
#include <sqlext.h>

#include <algorithm>

namespace Kovra::Halvo {
namespace {

using namespace DSI;
using Drill::MinorType;

constexpr UInt32Property kNone{};

// Of types with the same code, the first is the one whose name applications see.
constexpr DrillType kTypes[] = {
    {MinorType::BIT, "BIT", "BOOLEAN", SQL_BIT, ReadPlain<std::uint8_t>, SQL_CVT_BIT, DSI_CONN_CONVERT_BIT},
    {MinorType::TINYINT, "TINYINT", "TINYINT", SQL_TINYINT, ReadPlain<std::uint8_t>, SQL_CVT_TINYINT,
     DSI_CONN_CONVERT_TINYINT},
    {MinorType::SMALLINT, "SMALLINT", "SMALLINT", SQL_SMALLINT, ReadPlain<std::uint16_t>, SQL_CVT_SMALLINT,
     DSI_CONN_CONVERT_SMALLINT},
    {MinorType::INT, "INT", "INTEGER", SQL_INTEGER, ReadPlain<std::uint32_t>, SQL_CVT_INTEGER,
     DSI_CONN_CONVERT_INTEGER},
    {MinorType::BIGINT, "BIGINT", "BIGINT", SQL_BIGINT, ReadPlain<std::uint64_t>, SQL_CVT_BIGINT,
     DSI_CONN_CONVERT_BIGINT},
    {MinorType::UINT1, "UINT1", "TINYINT", SQL_TINYINT, ReadPlain<std::uint8_t>, 0, kNone, true},
    {MinorType::UINT2, "UINT2", "SMALLINT", SQL_SMALLINT, ReadPlain<std::uint16_t>, 0, kNone, true},
    {MinorType::UINT4, "UINT4", "INTEGER", SQL_INTEGER, ReadPlain<std::uint32_t>, 0, kNone, true},
    {MinorType::UINT8, "UINT8", "BIGINT", SQL_BIGINT, ReadPlain<std::uint64_t>, 0, kNone, true},
    {MinorType::FLOAT4, "FLOAT4", "FLOAT", SQL_REAL, ReadPlain<std::uint32_t>, SQL_CVT_FLOAT,
     DSI_CONN_CONVERT_FLOAT},
    {MinorType::FLOAT8, "FLOAT8", "DOUBLE", SQL_DOUBLE, ReadPlain<std::uint64_t>, SQL_CVT_DOUBLE,
     DSI_CONN_CONVERT_DOUBLE},
    {MinorType::DECIMAL9, "DECIMAL9", "DECIMAL", SQL_DECIMAL, ReadDecimal, SQL_CVT_DECIMAL,
     DSI_CONN_CONVERT_DECIMAL},
    {MinorType::DECIMAL18, "DECIMAL18", "DECIMAL", SQL_DECIMAL, ReadDecimal, SQL_CVT_DECIMAL},
    {MinorType::DECIMAL28SPARSE, "DECIMAL28SPARSE", "DECIMAL", SQL_DECIMAL, ReadDecimal, SQL_CVT_DECIMAL},
    {MinorType::DECIMAL38SPARSE, "DECIMAL38SPARSE", "DECIMAL", SQL_DECIMAL, ReadDecimal, SQL_CVT_DECIMAL},
    {MinorType::VARDECIMAL, "VARDECIMAL", "DECIMAL", SQL_DECIMAL, ReadDecimal, SQL_CVT_DECIMAL},
    {MinorType::DECIMAL28DENSE, "DECIMAL28DENSE", "DECIMAL", SQL_DECIMAL, ReadDecimal},
    {MinorType::DECIMAL38DENSE, "DECIMAL38DENSE", "DECIMAL", SQL_DECIMAL, ReadDecimal},
    {MinorType::MONEY, "MONEY", "DECIMAL", SQL_DECIMAL, ReadDecimal},
    {MinorType::DATE, "DATE", "DATE", SQL_TYPE_DATE, ReadDate, SQL_CVT_DATE, DSI_CONN_CONVERT_DATE},
    {MinorType::TIME, "TIME", "TIME", SQL_TYPE_TIME, ReadTime, SQL_CVT_TIME, DSI_CONN_CONVERT_TIME},
    {MinorType::TIMESTAMP, "TIMESTAMP", "TIMESTAMP", SQL_TYPE_TIMESTAMP, ReadTimestamp, SQL_CVT_TIMESTAMP,
     DSI_CONN_CONVERT_TIMESTAMP},
    {MinorType::TIMESTAMPTZ, "TIMESTAMPTZ", "TIMESTAMP WITH TIME ZONE", SQL_TYPE_TIMESTAMP,
     ReadZonedTimestamp},
    {MinorType::TIMETZ, "TIMETZ", "TIME WITH TIME ZONE", SQL_TYPE_TIMESTAMP, ReadZonedTimestamp},
    {MinorType::INTERVALYEAR, "INTERVALYEAR", "INTERVAL YEAR TO MONTH", SQL_INTERVAL_YEAR_TO_MONTH,
     ReadYearInterval, SQL_CVT_INTERVAL_YEAR_MONTH, DSI_CONN_CONVERT_INTERVAL_YEAR_MONTH},
    {MinorType::INTERVALDAY, "INTERVALDAY", "INTERVAL DAY TO SECOND", SQL_INTERVAL_DAY_TO_SECOND,
     ReadDayInterval, SQL_CVT_INTERVAL_DAY_TIME, DSI_CONN_CONVERT_INTERVAL_DAY_TIME},
    {MinorType::INTERVAL, "INTERVAL", "INTERVAL", SQL_INTERVAL_DAY_TO_SECOND, ReadGeneralInterval},
    {MinorType::VARCHAR, "VARCHAR", "CHARACTER VARYING", SQL_VARCHAR, ReadBytes, SQL_CVT_VARCHAR,
     DSI_CONN_CONVERT_VARCHAR},
    {MinorType::FIXEDCHAR, "FIXEDCHAR", "CHARACTER", SQL_CHAR, ReadBytes, SQL_CVT_CHAR,
     DSI_CONN_CONVERT_CHAR},
    {MinorType::VAR16CHAR, "VAR16CHAR", "NATIONAL CHARACTER VARYING", SQL_WVARCHAR, ReadBytes,
     SQL_CVT_WVARCHAR, DSI_CONN_CONVERT_WVARCHAR},
    {MinorType::FIXED16CHAR, "FIXED16CHAR", "NATIONAL CHARACTER", SQL_WCHAR, ReadBytes, SQL_CVT_WCHAR,
     DSI_CONN_CONVERT_WCHAR},
    {MinorType::VARBINARY, "VARBINARY", "BINARY VARYING", SQL_VARBINARY, ReadBytes, SQL_CVT_VARBINARY,
     DSI_CONN_CONVERT_VARBINARY},
    {MinorType::FIXEDBINARY, "FIXEDBINARY", "BINARY", SQL_BINARY, ReadBytes, SQL_CVT_BINARY,
     DSI_CONN_CONVERT_BINARY},
    {MinorType::LATE, "LATE", "ANY", SQL_VARCHAR, ReadBytes, 0, kNone, false, true},
    {MinorType::LIST, "LIST", "ARRAY", SQL_VARCHAR, ReadNothing, 0, kNone, false, true},
    {MinorType::MAP, "MAP", "MAP", SQL_VARCHAR, ReadNothing, 0, kNone, false, true},
    {MinorType::DM_UNKNOWN, "DM_UNKNOWN", "NULL", SQL_VARCHAR, ReadBytes, 0, kNone, false, true},
    {MinorType::UNION, "UNION", "UNION", SQL_VARCHAR, ReadNothing, 0, kNone, false, true},
    {MinorType::GENERIC_OBJECT, "GENERIC_OBJECT", "", SQL_VARCHAR, ReadNothing},
};
constexpr DrillType kUnknownType = {kUnknownMinorType, "unknown", "", SQL_VARCHAR, ReadNothing};

}  // namespace

std::span<const DrillType> GetDrillTypes() { return kTypes; }

const DrillType& GetDrillType(MinorType type) {
  const DrillType* found = std::ranges::find(kTypes, type, &DrillType::type);
  return found == std::end(kTypes) ? kUnknownType : *found;
}

const DrillType* FindDrillType(std::string_view sqlName) {
  const DrillType* found = std::ranges::find(kTypes, sqlName, &DrillType::sqlName);
  return found == std::end(kTypes) || sqlName.empty() ? nullptr : found;
}

std::int16_t MapStringToSQLType(std::string_view sqlName) {
  // INFORMATION_SCHEMA may have the short name.
  const DrillType* found = FindDrillType(sqlName == "VARCHAR" ? "CHARACTER VARYING" : sqlName);
  return found ? found->sqlType : 0;
}

}  // namespace Kovra::Halvo
