#include "Halvo/DataEngine/ResultColumns.h"

#include <sql.h>
#include <sqlext.h>

#include <algorithm>
#include <span>

#include "Halvo/DataEngine/DrillTypes.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::Halvo {
namespace {

using Drill::DataMode;
using Drill::FieldMetadata;
using Drill::MinorType;
using Drill::PreparedColumn;
using Support::SqlTypeMetadata;

std::size_t GetColumnLength(const FieldMetadata& field, const HVConnectionSettings& settings) {
  static constexpr std::size_t kDefaultLength = 65536;
  if (settings.stringColumnLength > 0) return settings.stringColumnLength;
  return field.precision > 0 ? field.precision : kDefaultLength;
}

std::int16_t ToInt16(std::int32_t value) {
  return static_cast<std::int16_t>(std::clamp<std::int32_t>(value, 0, INT16_MAX));
}

// The type that the server promised; null if only the rows will tell.
const DrillType* FindPromisedType(const PreparedColumn& column) {
  const DrillType* type = FindDrillType(column.dataType);
  return type && !type->isOpen ? type : nullptr;
}

std::unique_ptr<SqlTypeMetadata> CreateType(const FieldMetadata& field, const PreparedColumn* prepared) {
  const DrillType* promised = prepared ? FindPromisedType(*prepared) : nullptr;
  const DrillType& drillType = promised ? *promised : GetDrillType(field.minorType);
  const std::int16_t code = drillType.sqlType;
  // Of the smallest type servers don't say that it is signed.
  const bool isUnsigned = promised && code != SQL_TINYINT ? !prepared->isSigned : drillType.isUnsigned;
  auto type = Support::SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(code, isUnsigned, true);
  type->SetDataSourceType(static_cast<std::int16_t>(field.minorType));

  if (type->IsDatetimeType() || type->IsIntervalType()) {
    const DrillType& shown = *std::ranges::find(GetDrillTypes(), code, &DrillType::sqlType);
    type->SetTypeName(Support::Utf8ToWString(shown.sqlName));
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

std::int16_t GetSearchable(Drill::Searchability code) {
  switch (code) {
    case Drill::Searchability::OnlyLike:
      return SQL_PRED_CHAR;
    case Drill::Searchability::AllButLike:
      return SQL_PRED_BASIC;
    case Drill::Searchability::All:
      return SQL_PRED_SEARCHABLE;
    default:
      return SQL_PRED_NONE;
  }
}

std::int16_t GetUpdatable(Drill::Updatability code) {
  switch (code) {
    case Drill::Updatability::ReadOnly:
      return SQL_ATTR_READONLY;
    case Drill::Updatability::Writable:
      return SQL_ATTR_WRITE;
    default:
      return SQL_ATTR_READWRITE_UNKNOWN;
  }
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
    column.searchable = GetSearchable(prepared->searchability);
    column.updatable = GetUpdatable(prepared->updatability);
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
    FieldMetadata field = column;
    if (!FindPromisedType(column) && batch && i < batch->getNumFields()) {
      field = batch->getFieldMetadata(i);
    } else if (!FindDrillType(column.dataType)) {
      field.minorType = kUnknownMinorType;
    }
    columns->AddColumn(DescribeColumn(field, &column, settings));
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

}  // namespace Kovra::Halvo
