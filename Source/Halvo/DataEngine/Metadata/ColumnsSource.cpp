#include <sqlext.h>

#include <algorithm>

#include "DSI/Core/DSIProperties.h"
#include "DSI/Types/ConciseType.h"
#include "Halvo/Core/HVException.h"
#include "Halvo/DataEngine/DrillTypes.h"
#include "Halvo/DataEngine/Metadata/CatalogListing.h"
#include "Halvo/DataEngine/Metadata/CatalogSources.h"
#include "Halvo/DataEngine/Metadata/RecordMetadataSource.h"
#include "Halvo/DataEngine/ResultColumns.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/TypeTables.h"

namespace Kovra::Halvo {
namespace {

using namespace DSI;
using namespace Support::TypeClass;
using Drill::meta::ColumnMetadata;
using Support::SqlData;

// One row of the result: the server's description of a column, and the ODBC type that it maps to.
struct TableColumn {
  const ColumnMetadata* record;
  std::string_view typeName;
  const Support::SqlTypeRow* type;  // null for types that the driver doesn't know
  const HVConnectionSettings* settings;
  Support::EncodingType ansiEncoding;  // the encoding in which the application receives narrow strings
  bool isOdbc3;

  bool Is(int classes) const { return type && (type->classes & classes); }
};

constexpr int kText = Character | Wide;
using Number = std::optional<std::int32_t>;

// Returns a number from the server, or nullopt if it is outside the valid range.
Number KeepInRange(Number number, std::int32_t minimum, std::int32_t maximum) {
  return number && *number >= minimum && *number <= maximum ? number : std::nullopt;
}

// Returns the length of a string in characters, or of a binary value in bytes.
std::int32_t GetLength(const TableColumn& column) {
  if (column.settings->stringColumnLength > 0) return column.settings->stringColumnLength;
  // Drill doesn't truncate binary values to the declared length.
  if (column.Is(Binary)) return kDefaultColumnLength;
  for (const Number length : {column.record->numericPrecision, column.record->charMaxLength}) {
    if (length > 0) return *length;
  }
  return kDefaultColumnLength;
}

Number GetDecimalPrecision(const TableColumn& column) {
  const ColumnMetadata& record = *column.record;
  return KeepInRange(record.columnSize ? record.columnSize : record.numericPrecision, 1, INT16_MAX);
}

Number GetColumnSize(const TableColumn& column) {
  static constexpr std::int32_t kTimeSize = 12, kTimestampSize = 23;  // with milliseconds
  static constexpr std::int32_t kMaxLeadingPrecision = 9;
  const Support::SqlTypeRow* const type = column.type;
  if (!type) return KeepInRange(column.record->columnSize, 0, INT32_MAX);
  if (column.Is(kText | Binary)) return GetLength(column);
  if (column.Is(Exact)) return GetDecimalPrecision(column);
  if (column.Is(Time)) return type->code == SQL_TYPE_TIME ? kTimeSize : kTimestampSize;
  // The size in the type table assumes the default leading precision. Drill's values may have more digits,
  // even if the column declares fewer.
  if (column.Is(Interval)) return type->columnSize - type->length + kMaxLeadingPrecision;
  // Drill reports the sizes of integer and floating-point types in bits. ODBC defines them in decimal digits.
  return type->columnSize;
}

Number GetRadix(const TableColumn& column) {
  return column.Is(Integer | Exact | Approximate) ? Number(10) : std::nullopt;
}

Number GetCharOctetLength(const TableColumn& column) {
  if (column.Is(Binary)) return GetLength(column);
  if (!column.Is(kText)) return std::nullopt;
  const Support::EncodingType encoding =
      column.Is(Wide) ? Support::kovra_wstring::GetDriverManagerEncoding() : column.ansiEncoding;
  // The result must fit into an SQLINTEGER.
  const std::int32_t maxLength = INT32_MAX / Support::EncodingTraits::GetMaxBytesPerCodePoint(encoding);
  return Support::EncodingTraits::GetMaxOctetLength(std::min(GetLength(column), maxLength), encoding);
}

Number GetBufferLength(const TableColumn& column) {
  if (column.Is(kText | Binary)) return GetCharOctetLength(column);
  if (column.Is(Exact)) {
    const Number digits = GetDecimalPrecision(column);
    return digits ? Number(*digits + 2) : std::nullopt;  // room for a sign and a decimal point
  }
  return column.type ? Number(column.type->octetLength) : std::nullopt;
}

Number GetDecimalDigits(const TableColumn& column) {
  if (column.Is(Integer)) return 0;
  if (column.Is(Time)) return 3;  // milliseconds
  if (column.Is(Interval)) return column.type->precision;
  if (column.Is(DateTime)) return KeepInRange(column.record->numericPrecision, 0, INT16_MAX);
  if (!column.Is(Exact)) return std::nullopt;
  if (const Number scale = KeepInRange(column.record->numericScale, 0, INT16_MAX)) return scale;
  return std::min(column.settings->defaultDecimalScale, GetDecimalPrecision(column).value_or(INT16_MAX));
}

std::int16_t GetDataType(const TableColumn& column) {
  return column.type ? AdaptConciseTypeWithOdbcVersion(column.type->code, column.isOdbc3) : SQL_UNKNOWN_TYPE;
}
std::int16_t GetVerboseType(const TableColumn& column) {
  return Support::GetVerboseType(GetDataType(column));
}
Number GetDatetimeSub(const TableColumn& column) {
  const std::int16_t code = Support::GetDatetimeIntervalCode(GetDataType(column));
  return code ? Number(code) : std::nullopt;
}

int GetNullable(const TableColumn& column) {
  const std::optional<bool> isNullable = column.record->isNullable;
  return !isNullable ? SQL_NULLABLE_UNKNOWN : *isNullable ? SQL_NULLABLE : SQL_NO_NULLS;
}
std::string_view IsNullable(const TableColumn& column) {
  const std::optional<bool> isNullable = column.record->isNullable;
  return !isNullable ? "" : *isNullable ? "YES" : "NO";
}

// Fills a cell from `kGetter`, which is a member of the server's record or a function of the column.
template <auto kGetter>
void Read(const TableColumn& column, SqlData& cell) {
  if constexpr (std::is_member_pointer_v<decltype(kGetter)>)
    SetCell(cell, column.record->*kGetter);
  else
    SetCell(cell, kGetter(column));
}

constexpr MetadataCell<TableColumn> kCells[] = {
    {MCT_TABLE_CAT, Read<&ColumnMetadata::catalogName>},
    {MCT_TABLE_SCHEM, Read<&ColumnMetadata::schemaName>},
    {MCT_TABLE_NAME, Read<&ColumnMetadata::tableName>},
    {MCT_COLUMN_NAME, Read<&ColumnMetadata::columnName>},
    {MCT_DATA_TYPE, Read<GetDataType>},
    {MCT_TYPE_NAME, ReadValue<TableColumn, &TableColumn::typeName>},
    {MCT_COLUMN_SIZE, Read<GetColumnSize>},
    {MCT_BUFFER_LENGTH, Read<GetBufferLength>},
    {MCT_DECIMAL_DIGITS, Read<GetDecimalDigits>},
    {MCT_NUM_PREC_RADIX, Read<GetRadix>},
    {MCT_NULLABLE, Read<GetNullable>},
    {MCT_REMARKS, ReadConstant<TableColumn, std::nullopt>},
    {MCT_COLUMN_DEF, Read<&ColumnMetadata::defaultValue>},
    {MCT_SQL_DATA_TYPE, Read<GetVerboseType>},
    {MCT_SQL_DATETIME_SUB, Read<GetDatetimeSub>},
    {MCT_CHAR_OCTET_LENGTH, Read<GetCharOctetLength>},
    {MCT_ORDINAL_POSITION, Read<&ColumnMetadata::ordinalPosition>},
    {MCT_IS_NULLABLE, Read<IsNullable>},
    {MCT_USER_DATA_TYPE, ReadConstant<TableColumn, 0>},
    {MCT_INTERVAL_PRECISION, Read<&ColumnMetadata::intervalPrecision>},
    {MCT_NUMERIC_PRECISION, Read<&ColumnMetadata::numericPrecision>},
    {MCT_NUMERIC_SCALE, Read<&ColumnMetadata::numericScale>},
    {MCT_CHARACTER_MAXIMUM_LENGTH, Read<&ColumnMetadata::charMaxLength>},
};

// Returns the value of TYPE_NAME. Drill lists every interval as INTERVAL, with a qualifier such as "MONTH" or
// "DAY TO HOUR", but sends the values in only two types.
std::string_view GetTypeName(const ColumnMetadata& record) {
  if (record.dataType != "INTERVAL" || !record.intervalType) return *record.dataType;
  const bool hasMonths = record.intervalType->starts_with("YEAR") || record.intervalType == "MONTH";
  return GetDrillType(hasMonths ? Drill::MinorType::INTERVALYEAR : Drill::MinorType::INTERVALDAY).sqlName;
}

[[noreturn]] void ThrowMissing(const char* what) {
  KOVRA_THROW(HVException(HVErrors::kMetadataRequestFailed,
                          {std::string("The server described a column without its ") + what + "."}));
}

}  // namespace

std::unique_ptr<DSIMetadataSource> CreateColumnsSource(HVStatement& statement,
                                                       const MetadataRequest& request) {
  struct Columns {
    Records<ColumnMetadata> records;
    std::vector<TableColumn> list;
  };
  const auto columns =
      std::make_shared<Columns>(Columns{CatalogListing::ListColumns(statement, request), {}});
  const HVConnectionSettings& settings = statement.GetSettings();
  const auto ansiEncoding =
      static_cast<Support::EncodingType>(statement.GetParentConnection().Get(DSI_CONN_ANSI_ENCODING));
  // If the columns come from INFORMATION_SCHEMA, CastAnyToVarchar decides whether ANY and MAP are listed as
  // strings or as unknown types.
  const bool isQueried = !statement.GetClient().HasServerMetadataSupport();
  for (std::size_t i = 0; i < columns->records.GetSize(); ++i) {
    const ColumnMetadata& record = columns->records[i];
    if (!record.dataType) ThrowMissing("type");
    if (!record.ordinalPosition) ThrowMissing("position");
    std::string_view typeName = GetTypeName(record);
    const bool isAny = isQueried && (typeName == "ANY" || typeName == "MAP");
    if (isAny && settings.castAnyToVarchar) typeName = "CHARACTER VARYING";
    const std::int16_t code =
        isAny && !settings.castAnyToVarchar ? SQL_UNKNOWN_TYPE : MapStringToSQLType(typeName);
    columns->list.push_back(
        {&record, typeName, Support::FindSqlType(code), &settings, ansiEncoding, request.isOdbc3});
  }
  return std::make_unique<RecordMetadataSource<TableColumn>>(Records<TableColumn>(columns, columns->list),
                                                             kCells);
}

}  // namespace Kovra::Halvo
