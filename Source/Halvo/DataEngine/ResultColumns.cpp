#include "Halvo/DataEngine/ResultColumns.h"

#include <sql.h>
#include <sqlext.h>

#include <algorithm>
#include <map>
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

constexpr std::int16_t kMillisecondDigits = 3;
constexpr std::int32_t kMaxLeadingPrecision = 9;

std::size_t GetColumnLength(const SqlTypeMetadata& type, const FieldMetadata& field,
                            const HVConnectionSettings& settings) {
  if (settings.stringColumnLength > 0) return settings.stringColumnLength;
  // Drill doesn't truncate binary values to the declared length.
  return field.precision > 0 && !type.IsBinaryType() ? field.precision : kDefaultColumnLength;
}

std::int16_t ToInt16(std::int32_t value) {
  return static_cast<std::int16_t>(std::clamp<std::int32_t>(value, 0, INT16_MAX));
}

// Returns the type that the server reported for a prepared column, or null if it is unknown until rows
// arrive.
const DrillType* FindPreparedType(const PreparedColumn& column) {
  const DrillType* type = FindDrillType(column.dataType);
  return type && type->trait != DrillType::Trait::Dynamic ? type : nullptr;
}

std::unique_ptr<SqlTypeMetadata> CreateType(const FieldMetadata& field, const PreparedColumn* prepared) {
  const DrillType* preparedType = prepared ? FindPreparedType(*prepared) : nullptr;
  const DrillType& drillType = preparedType ? *preparedType : GetDrillType(field.minorType);
  const std::int16_t code = drillType.sqlType;
  // The prepared column's flag isSigned is ignored, because Drill can't prepare a query with unsigned
  // columns.
  const bool isUnsigned = drillType.trait == DrillType::Trait::Unsigned;
  auto type = Support::SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(code, isUnsigned, true);
  type->SetDataSourceType(static_cast<std::int16_t>(field.minorType));

  // The names in ODBC's type table, such as BIT and REAL, aren't Drill's.
  if (!type->IsCharacterOrBinaryType()) {
    const DrillType& primaryType = *std::ranges::find(GetDrillTypes(), code, &DrillType::sqlType);
    type->SetTypeName(Support::Utf8ToWString(primaryType.sqlName));
    // The local names of the numeric types stay: they show the sign, as in SINTEGER.
    if (type->IsDatetimeType() || type->IsIntervalType()) type->SetLocalTypeName(type->GetTypeName());
  }
  if (type->IsBinaryType() || type->IsIntervalType() || code == SQL_BIT) {
    // Drill compares these types with quoted strings, as SQLGetTypeInfo reports.
    type->SetLiteralPrefix(u"'");
    type->SetLiteralSuffix(u"'");
  }
  if (type->IsTimeOrTimestampType()) type->SetPrecision(kMillisecondDigits);
  if (type->IsIntervalType()) {
    const bool isGiven = prepared && field.precision > 0 && field.precision < kMaxLeadingPrecision;
    type->SetLengthOrIntervalPrecision(isGiven ? field.precision : kMaxLeadingPrecision);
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

// Builds a column from its type and metadata, and fills in its nullability and length.
DSI::DSIColumn CreateColumn(std::unique_ptr<SqlTypeMetadata> type, const FieldMetadata& field,
                            DSI::DSIColumnMetadata column, const HVConnectionSettings& settings) {
  if (settings.castIntervalToVarchar && IsInterval(field.minorType)) {
    const FieldMetadata text{field.name, MinorType::VARCHAR, field.dataMode};
    type = DescribeType(text);
    type->SetDataSourceType(static_cast<std::int16_t>(field.minorType));
    return CreateColumn(std::move(type), text, std::move(column), settings);
  }
  column.isUnnamed = false;
  column.nullable = field.dataMode == DataMode::Optional   ? SQL_NULLABLE
                    : field.dataMode == DataMode::Required ? SQL_NO_NULLS
                                                           : SQL_NULLABLE_UNKNOWN;
  column.isCaseSensitive = type->IsCharacterData();
  column.columnLength = 0;
  if (type->IsCharacterOrBinaryType()) {
    column.columnLength = GetColumnLength(*type, field, settings);
    type->SetLengthOrIntervalPrecision(column.columnLength);
  }
  return {std::move(type), std::move(column)};
}

DSI::DSIColumn DescribeColumn(const FieldMetadata& field, const HVConnectionSettings& settings) {
  DSI::DSIColumnMetadata column;
  column.name = column.label = Support::Utf8ToWString(field.name);
  return CreateColumn(DescribeType(field), field, std::move(column), settings);
}

DSI::DSIColumn DescribeColumn(const PreparedColumn& prepared, const HVConnectionSettings& settings) {
  FieldMetadata field = prepared;
  field.dataMode = prepared.isNullable ? DataMode::Optional : DataMode::Required;
  // Without a name, the type comes from a batch and is exact.
  if (!prepared.dataType.empty() && !FindDrillType(prepared.dataType)) field.minorType = kUnknownMinorType;
  DSI::DSIColumnMetadata column;
  column.name = Support::Utf8ToWString(prepared.name);
  column.label = Support::Utf8ToWString(prepared.label);
  column.catalogName = Support::Utf8ToWString(prepared.catalogName);
  column.schemaName = Support::Utf8ToWString(prepared.schemaName);
  column.tableName = Support::Utf8ToWString(prepared.tableName);
  column.searchable = GetSearchable(prepared.searchability);
  column.updatable = GetUpdatable(prepared.updatability);
  return CreateColumn(CreateType(field, &prepared), field, std::move(column), settings);
}

// A result column of a statement whose columns are known without a request to the server.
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

std::unique_ptr<SqlTypeMetadata> DescribeType(const FieldMetadata& field) {
  return CreateType(field, nullptr);
}

FieldIndexes MatchFields(const DSI::DSIResultSetColumns& columns, const Drill::RecordBatch& batch) {
  FieldIndexes indexes(columns.GetColumnCount());
  std::vector<bool> isMatched(batch.getNumFields());
  for (const bool ignoresCase : {false, true}) {
    const auto getKey = [&](const Support::kovra_wstring& name) {
      return ignoresCase ? name.GetCaseFolded() : name;
    };
    std::multimap<Support::kovra_wstring, std::size_t> fields;
    for (std::size_t i = 0; i < isMatched.size(); ++i)
      if (!isMatched[i]) fields.emplace(getKey(Support::Utf8ToWString(batch.getFieldMetadata(i).name)), i);
    for (std::uint16_t i = 0; i < indexes.size(); ++i) {
      if (indexes[i]) continue;
      const auto [first, end] = fields.equal_range(getKey(columns.GetColumn(i).GetColumnMetadata().name));
      if (first == end) continue;
      indexes[i] = first->second;
      isMatched[first->second] = true;
      fields.erase(first);
    }
  }
  return indexes;
}

ResultColumns DescribeColumns(const Drill::RecordBatch& batch, const HVConnectionSettings& settings,
                              const DSI::DSIResultSetColumns& known) {
  auto columns = std::make_shared<DSI::DSIResultSetColumns>();
  std::vector<bool> isKnown(batch.getNumFields());
  const FieldIndexes fields = known.GetColumnCount() > 0 ? MatchFields(known, batch) : FieldIndexes();
  for (std::uint16_t i = 0; i < fields.size(); ++i) {
    DSI::DSIColumnMetadata column = known.GetColumn(i).GetColumnMetadata();
    if (fields[i]) {
      isKnown[*fields[i]] = true;
      const FieldMetadata& field = batch.getFieldMetadata(*fields[i]);
      columns->AddColumn(CreateColumn(DescribeType(field), field, std::move(column), settings));
    } else {
      column.nullable = SQL_NULLABLE;
      columns->AddColumn({known.GetColumn(i).GetMetadata().Clone(), std::move(column)});
    }
  }
  for (std::size_t i = 0; i < isKnown.size(); ++i)
    if (!isKnown[i]) columns->AddColumn(DescribeColumn(batch.getFieldMetadata(i), settings));
  return columns;
}

ResultColumns DescribeUntypedColumns(const DSI::DSIResultSetColumns& columns,
                                     const HVConnectionSettings& settings) {
  auto untyped = std::make_shared<DSI::DSIResultSetColumns>();
  for (std::uint16_t i = 0; i + 1 < columns.GetColumnCount(); ++i) {
    const std::string name = columns.GetColumn(i).GetColumnMetadata().name.GetAsUtf8();
    untyped->AddColumn(DescribeColumn(FieldMetadata{name, MinorType::LATE, DataMode::Optional}, settings));
  }
  return untyped;
}

ResultColumns DescribeColumns(const Drill::PreparedStatement& statement,
                              const HVConnectionSettings& settings) {
  auto columns = std::make_shared<DSI::DSIResultSetColumns>();
  for (const PreparedColumn& column : statement.columns) columns->AddColumn(DescribeColumn(column, settings));
  return columns;
}

ResultColumns DescribeColumns(StatementKind kind, const HVConnectionSettings& settings) {
  const std::span<const FixedColumn> fixed = GetFixedColumns(kind);
  if (fixed.empty()) return nullptr;
  auto columns = std::make_shared<DSI::DSIResultSetColumns>();
  for (const auto& [name, type] : fixed) {
    const DataMode mode = type == MinorType::VARCHAR ? DataMode::Optional : DataMode::Required;
    columns->AddColumn(DescribeColumn(FieldMetadata{name, type, mode}, settings));
  }
  return columns;
}

}  // namespace Kovra::Halvo
