#include "Halvo/DataEngine/ResultColumns.h"

#include <algorithm>
#include <span>

#include "Halvo/DataEngine/ColumnReader.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::Halvo {
namespace {

using Drill::DataMode;
using Drill::FieldMetadata;
using Drill::MinorType;
using Drill::PreparedColumn;
using Support::SqlTypeMetadata;

// Drill's SQL names of types. The first name of a date, time or interval is the one that applications see.
struct SqlTypeName {
  std::string_view name;
  std::int16_t sqlType;
  bool isOpen = false;  // only the rows tell what it is
};

constexpr SqlTypeName kSqlTypeNames[] = {
    {"BOOLEAN", -7},
    {"TINYINT", -6},
    {"SMALLINT", 5},
    {"INTEGER", 4},
    {"BIGINT", -5},
    {"FLOAT", 7},
    {"DOUBLE", 8},
    {"DECIMAL", 3},
    {"CHARACTER VARYING", 12},
    {"CHARACTER", 1},
    {"NATIONAL CHARACTER VARYING", -9},
    {"NATIONAL CHARACTER", -8},
    {"BINARY VARYING", -3},
    {"BINARY", -2},
    {"DATE", 91},
    {"TIME", 92},
    {"TIMESTAMP", 93},
    {"TIME WITH TIME ZONE", 93},
    {"TIMESTAMP WITH TIME ZONE", 93},
    {"INTERVAL YEAR TO MONTH", 107},
    {"INTERVAL DAY TO SECOND", 110},
    {"INTERVAL", 110},
    {"ANY", 12, true},
    {"ARRAY", 12, true},
    {"MAP", 12, true},
    {"NULL", 12, true},
    {"UNION", 12, true},
};

const SqlTypeName* FindSqlTypeName(std::string_view name) {
  const SqlTypeName* found = std::ranges::find(kSqlTypeNames, name, &SqlTypeName::name);
  return found == std::end(kSqlTypeNames) ? nullptr : found;
}

bool IsUnsigned(MinorType type) {
  return type == MinorType::UINT1 || type == MinorType::UINT2 || type == MinorType::UINT4 ||
         type == MinorType::UINT8;
}

std::size_t GetColumnLength(const FieldMetadata& field, const HVConnectionSettings& settings) {
  static constexpr std::size_t kDefaultLength = 65536;
  if (settings.stringColumnLength > 0) return settings.stringColumnLength;
  return field.precision > 0 ? field.precision : kDefaultLength;
}

std::int16_t ToInt16(std::int32_t value) {
  return static_cast<std::int16_t>(std::clamp<std::int32_t>(value, 0, INT16_MAX));
}

// The type that the server promised; 0 if only the rows will tell.
std::int16_t GetPromisedType(const PreparedColumn& column) {
  const SqlTypeName* name = FindSqlTypeName(column.dataType);
  return name && !name->isOpen ? name->sqlType : 0;
}

std::unique_ptr<SqlTypeMetadata> CreateType(const FieldMetadata& field, const PreparedColumn* prepared) {
  const std::int16_t promised = prepared ? GetPromisedType(*prepared) : 0;
  const std::int16_t code = promised ? promised : GetDrillType(field.minorType).sqlType;
  const bool isUnsigned = promised ? !prepared->isSigned : IsUnsigned(field.minorType);
  auto type = Support::SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(code, isUnsigned, true);
  type->SetDataSourceType(static_cast<std::int16_t>(field.minorType));

  if (type->IsDatetimeType() || type->IsIntervalType()) {
    const std::string_view shown = std::ranges::find(kSqlTypeNames, code, &SqlTypeName::sqlType)->name;
    type->SetTypeName(Support::Utf8ToWString(shown));
    type->SetLocalTypeName(type->GetTypeName());
  }
  if (type->IsTimeOrTimestampType()) type->SetPrecision(3);
  if (type->IsIntervalType()) {
    const bool isGiven = prepared && field.precision > 0 && field.precision < 9;
    type->SetLengthOrIntervalPrecision(isGiven ? field.precision : 9);
  }
  if (type->IsExactNumericType() && field.precision > 0) {
    type->SetPrecision(ToInt16(field.precision));
    type->SetScale(ToInt16(field.scale));
  }
  return type;
}

// `prepared` is null when the server made no promises. `field` has what it left open.
DSI::DSIColumn DescribeColumn(const FieldMetadata& field, const PreparedColumn* prepared,
                              const HVConnectionSettings& settings) {
  auto type = CreateType(field, prepared);
  DSI::DSIColumnMetadata column;
  column.name = Support::Utf8ToWString(field.name);
  column.label = column.name;
  column.isUnnamed = false;
  column.nullable = field.dataMode == DataMode::Optional ? 1 : field.dataMode == DataMode::Required ? 0 : 2;
  if (type->IsCharacterOrBinaryType()) {
    column.columnLength = GetColumnLength(field, settings);
    type->SetLengthOrIntervalPrecision(column.columnLength);
  }
  if (prepared) {
    column.name = Support::Utf8ToWString(prepared->name);
    column.label = Support::Utf8ToWString(prepared->label);
    column.catalogName = Support::Utf8ToWString(prepared->catalogName);
    column.schemaName = Support::Utf8ToWString(prepared->schemaName);
    column.tableName = Support::Utf8ToWString(prepared->tableName);
    column.nullable = prepared->isNullable;
    column.isCaseSensitive = prepared->isCaseSensitive;
    // ODBC counts the same values from 0.
    column.searchable = static_cast<std::int16_t>(static_cast<std::int32_t>(prepared->searchability) - 1);
    column.updatable = static_cast<std::int16_t>(static_cast<std::int32_t>(prepared->updatability) - 1);
  }
  return {std::move(type), std::move(column)};
}

struct FixedColumn {
  const char* name;
  MinorType type;
};
constexpr FixedColumn kActionColumns[] = {{"ok", MinorType::BIT}, {"summary", MinorType::VARCHAR}};
constexpr FixedColumn kDescribeColumns[] = {{"COLUMN_NAME", MinorType::VARCHAR},
                                            {"DATA_TYPE", MinorType::VARCHAR},
                                            {"IS_NULLABLE", MinorType::VARCHAR}};
constexpr FixedColumn kTablesColumns[] = {{"TABLE_SCHEMA", MinorType::VARCHAR},
                                          {"TABLE_NAME", MinorType::VARCHAR}};
constexpr FixedColumn kFilesColumns[] = {{"name", MinorType::VARCHAR},
                                         {"isDirectory", MinorType::BIT},
                                         {"isFile", MinorType::BIT},
                                         {"length", MinorType::BIGINT},
                                         {"owner", MinorType::VARCHAR},
                                         {"group", MinorType::VARCHAR},
                                         {"permissions", MinorType::VARCHAR},
                                         {"accessTime", MinorType::TIMESTAMP},
                                         {"modificationTime", MinorType::TIMESTAMP}};
constexpr FixedColumn kSchemasColumns[] = {{"SCHEMA_NAME", MinorType::VARCHAR}};

std::span<const FixedColumn> GetFixedColumns(StatementKind kind) {
  switch (kind) {
    case StatementKind::Action:
      return kActionColumns;
    case StatementKind::Describe:
      return kDescribeColumns;
    case StatementKind::ShowTables:
      return kTablesColumns;
    case StatementKind::ShowFiles:
      return kFilesColumns;
    case StatementKind::ShowSchemas:
      return kSchemasColumns;
    default:
      return {};
  }
}

}  // namespace

ResultColumns DescribeColumns(const Drill::RecordBatch& batch, const HVConnectionSettings& settings) {
  auto columns = std::make_shared<DSI::DSIResultSetColumns>();
  for (std::size_t i = 0; i < batch.getNumFields(); ++i)
    columns->AddColumn(DescribeColumn(batch.getFieldMetadata(i), nullptr, settings));
  return columns;
}

ResultColumns DescribeColumns(const Drill::PreparedStatement& statement, const Drill::RecordBatch* batch,
                              const HVConnectionSettings& settings) {
  auto columns = std::make_shared<DSI::DSIResultSetColumns>();
  for (std::size_t i = 0; i < statement.columns.size(); ++i) {
    const PreparedColumn& column = statement.columns[i];
    const bool hasField = GetPromisedType(column) == 0 && batch && i < batch->getNumFields();
    columns->AddColumn(DescribeColumn(hasField ? batch->getFieldMetadata(i) : column, &column, settings));
  }
  return columns;
}

ResultColumns DescribeColumns(StatementKind kind, const HVConnectionSettings& settings) {
  const std::span<const FixedColumn> fixed = GetFixedColumns(kind);
  if (fixed.empty()) return nullptr;
  auto columns = std::make_shared<DSI::DSIResultSetColumns>();
  for (const auto& [name, type] : fixed) {
    const DataMode mode = type == MinorType::VARCHAR ? DataMode::Optional : DataMode::Required;
    columns->AddColumn(DescribeColumn({name, type, mode}, nullptr, settings));
  }
  return columns;
}

std::int16_t MapStringToSQLType(std::string_view name) {
  const SqlTypeName* found = FindSqlTypeName(name);
  return found ? found->sqlType : 0;
}

}  // namespace Kovra::Halvo
