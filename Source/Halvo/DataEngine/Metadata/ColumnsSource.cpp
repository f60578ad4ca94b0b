#include <algorithm>

#include "Halvo/Core/HVException.h"
#include "Halvo/DataEngine/DrillTypes.h"
#include "Halvo/DataEngine/Metadata/CatalogListing.h"
#include "Halvo/DataEngine/Metadata/CatalogSources.h"
#include "Halvo/DataEngine/Metadata/RecordMetadataSource.h"
#include "Support/StringUtils.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/TypeTables.h"

namespace Kovra::Halvo {
namespace {

using namespace DSI;
using namespace Support::TypeClass;
using Drill::meta::ColumnMetadata;
using Support::SqlData;

// A column of a table as the server describes it, and what the driver makes of its type.
struct TableColumn {
  const ColumnMetadata* record;
  std::string_view typeName;
  const Support::SqlTypeRow* type;  // null for types that the driver doesn't know
  const HVConnectionSettings* settings;
  bool isOdbc3;

  bool Is(int classes) const { return type && (type->classes & classes); }
};

constexpr int kText = Character | Wide;
using Number = std::optional<std::int32_t>;

// Characters or bytes.
std::int32_t GetLength(const TableColumn& column) {
  static constexpr std::int32_t kDefaultLength = 65536;
  if (column.settings->stringColumnLength != -1) return column.settings->stringColumnLength;
  const ColumnMetadata& record = *column.record;
  return record.numericPrecision ? *record.numericPrecision : record.charMaxLength.value_or(kDefaultLength);
}

// The most bytes that so many characters take, as far as ODBC can say it.
std::int32_t ToBytes(std::int32_t characters) {
  static constexpr std::int32_t kBytesPerCharacter = 4;
  return std::min(characters, INT32_MAX / kBytesPerCharacter) * kBytesPerCharacter;
}

Number GetColumnSize(const TableColumn& column) {
  if (column.Is(kText | Binary)) return GetLength(column);
  if (column.Is(Time)) return column.type->code == 92 ? 12 : 23;  // with milliseconds
  // The table has the size for the usual leading precision.
  if (column.Is(Interval))
    return column.type->columnSize - column.type->length +
           column.record->intervalPrecision.value_or(column.type->length);
  if (column.record->columnSize) return column.record->columnSize;
  // Servers may leave it out, and INFORMATION_SCHEMA does.
  const bool isFixed = column.type && column.type->columnSize;
  return isFixed ? Number(column.type->columnSize) : column.record->numericPrecision;
}

Number GetBufferLength(const TableColumn& column) {
  if (column.Is(Wide) && column.settings->stringColumnLength != -1) return ToBytes(GetLength(column));
  if (column.Is(kText | Binary)) return GetLength(column);
  if (column.Is(Exact)) {
    const Number digits = GetColumnSize(column);
    return digits ? Number(*digits + 2) : std::nullopt;  // with a sign and a point
  }
  return column.type ? Number(column.type->octetLength) : std::nullopt;
}

Number GetCharOctetLength(const TableColumn& column) {
  if (!column.Is(kText | Binary)) return std::nullopt;
  if (column.settings->stringColumnLength == -1 && column.record->charOctetLength)
    return column.record->charOctetLength;
  return column.Is(Binary) ? GetLength(column) : ToBytes(GetLength(column));
}

Number GetDecimalDigits(const TableColumn& column) {
  const ColumnMetadata& record = *column.record;
  if (column.Is(Integer)) return 0;
  if (column.Is(Time)) return 3;
  if (column.Is(Interval)) return column.type->precision;
  if (column.Is(DateTime)) return record.numericPrecision;
  if (!column.Is(Exact)) return std::nullopt;
  const std::int32_t usual = column.settings->defaultDecimalScale;
  return record.numericScale.value_or(std::min(usual, record.numericPrecision.value_or(usual)));
}

std::int16_t GetDataType(const TableColumn& column) {
  if (!column.type) return 0;
  return column.Is(DateTime) && !column.isOdbc3 ? column.type->code - 82 : column.type->code;
}
std::int16_t GetVerboseType(const TableColumn& column) {
  return Support::GetVerboseType(GetDataType(column));
}
Number GetDatetimeSub(const TableColumn& column) {
  const std::int16_t code = Support::GetDatetimeIntervalCode(GetDataType(column));
  return code ? Number(code) : std::nullopt;
}

int GetNullable(const TableColumn& column) { return column.record->isNullable.value_or(2); }
std::string_view IsNullable(const TableColumn& column) {
  const std::optional<bool> isNullable = column.record->isNullable;
  return !isNullable ? "" : *isNullable ? "YES" : "NO";
}

// A member of the server's record, or a function of the column.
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
    {MCT_NUM_PREC_RADIX, Read<&ColumnMetadata::numericRadix>},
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

[[noreturn]] void ThrowMissing(const char* what) {
  KOVRA_THROW(HVException(u"HVMetadataAPIFailure",
                          {std::string("The server describes a column without its ") + what + "."}));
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
  // Queries may have these two as texts, or leave them open.
  const bool isQueried = !statement.GetClient().HasServerMetadataSupport();
  const bool isCast = Support::StringUtils::EqualsIgnoringCase(settings.castAnyToVarchar, "true");
  for (std::size_t i = 0; i < columns->records.GetSize(); ++i) {
    const ColumnMetadata& record = columns->records[i];
    if (!record.dataType) ThrowMissing("type");
    if (!record.ordinalPosition) ThrowMissing("position");
    std::string_view typeName = *record.dataType;
    const bool isAny = isQueried && (typeName == "ANY" || typeName == "MAP");
    if (isAny && isCast) typeName = "CHARACTER VARYING";
    const std::int16_t code = isAny && !isCast ? 0 : MapStringToSQLType(typeName);
    columns->list.push_back({&record, typeName, Support::FindSqlType(code), &settings, request.isOdbc3});
  }
  return std::make_unique<RecordMetadataSource<TableColumn>>(Records<TableColumn>(columns, columns->list),
                                                             kCells);
}

}  // namespace Kovra::Halvo
