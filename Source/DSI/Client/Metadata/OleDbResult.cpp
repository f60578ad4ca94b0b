#include "DSI/Client/Metadata/OleDbResult.h"

#include <algorithm>
#include <cstring>

#include "DSI/Client/Metadata/DSIMetadataSource.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::DSI {
namespace {

using Support::SqlData;
using enum CatalogFunction;

// What a column has for OLE DB. The source is not NULL.
using Convert = void (*)(const SqlData& source, SqlData& target);

void CopyNumber(const SqlData& source, SqlData& target) {
  SetCell(target,
          source.GetLength() == 4 ? source.GetValue<std::int32_t>() : source.GetValue<std::int16_t>());
}
void CopyBit(const SqlData& source, SqlData& target) { SetCell(target, source.GetValue<std::uint8_t>()); }
void ConvertYes(const SqlData& source, SqlData& target) {
  const Support::kovra_wstring text(source.GetBuffer(), static_cast<std::int64_t>(source.GetLength()),
                                    source.GetMetadata().GetEncoding());
  SetCell(target, text == u"YES");
}
void ConvertFlag(const SqlData& source, SqlData& target) {
  SetCell(target, source.GetValue<std::int16_t>() == 1);
}
void ConvertNullability(const SqlData& source, SqlData& target) {
  const auto nullable = source.GetValue<std::int16_t>();
  nullable == 0 || nullable == 1 ? SetCell(target, nullable) : target.SetNull(true);
}
void ConvertSearchability(const SqlData& source, SqlData& target) {
  const auto searchable = source.GetValue<std::int16_t>();
  searchable >= 0 && searchable <= 3 ? SetCell(target, searchable + 1) : target.SetNull(true);
}
void ConvertProcedureType(const SqlData& source, SqlData& target) {
  SetCell(target, source.GetValue<std::int16_t>() + 1);
}
void ConvertRule(const SqlData& source, SqlData& target) {
  static constexpr std::string_view kRules[] = {"CASCADE", "", "SET NULL", "NO ACTION", "SET DEFAULT"};
  const auto rule = static_cast<std::size_t>(source.GetValue<std::int16_t>());
  rule < std::size(kRules) && !kRules[rule].empty() ? SetCell(target, kRules[rule]) : target.SetNull(true);
}

struct OleDbColumn {
  CatalogFunction function;
  std::uint16_t column;
  const char16_t* name;
  std::int16_t type;
  bool isUnsigned;
  std::int16_t nullable;
  Convert convert;               // null: the number of a data type
  std::uint16_t signColumn = 0;  // then, whether that type is unsigned
};
constexpr std::int16_t kBit = -7, kSmallInt = 5, kInteger = 4, kWVarchar = -9;
constexpr std::size_t kRuleLength = 11;  // of the longest text of a rule

// clang-format off
constexpr OleDbColumn kColumns[] = {
    {TablePrivileges,   6, u"IS_GRANTABLE",           kBit,      true,  0, ConvertYes},
    {Columns,           6, u"ORDINAL_POSITION",       kInteger,  true,  1, CopyNumber},
    {Columns,          10, u"IS_NULLABLE",            kBit,      true,  0, ConvertYes},
    {Columns,          11, u"DATA_TYPE",              kSmallInt, true,  0, nullptr, 28},
    {Columns,          14, u"CHARACTER_OCTET_LENGTH", kInteger,  true,  1, CopyNumber},
    {Columns,          15, u"NUMERIC_PRECISION",      kSmallInt, true,  1, CopyNumber},
    {ColumnPrivileges,  9, u"IS_GRANTABLE",           kBit,      true,  0, ConvertYes},
    {ForeignKeys,      12, u"ORDINAL",                kInteger,  true,  0, CopyNumber},
    {ForeignKeys,      13, u"UPDATE_RULE",            kWVarchar, true,  1, ConvertRule},
    {ForeignKeys,      14, u"DELETE_RULE",            kWVarchar, true,  1, ConvertRule},
    {PrimaryKeys,       6, u"ORDINAL",                kInteger,  true,  0, CopyNumber},
    {Procedures,        3, u"PROCEDURE_TYPE",         kSmallInt, false, 1, ConvertProcedureType},
    {ProcedureColumns,  7, u"ORDINAL_POSITION",       kInteger,  true,  1, CopyNumber},
    {ProcedureColumns,  8, u"IS_NULLABLE",            kBit,      true,  0, CopyBit},
    {ProcedureColumns,  9, u"DATA_TYPE",              kSmallInt, true,  0, nullptr, 16},
    {ProcedureColumns, 12, u"CHARACTER_OCTET_LENGTH", kInteger,  true,  0, CopyNumber},
    {ProcedureColumns, 13, u"NUMERIC_PRECISION",      kInteger,  true,  0, CopyNumber},
    {TypeInfo,          1, u"DATA_TYPE",              kSmallInt, true,  0, nullptr, 9},
    {TypeInfo,          6, u"IS_NULLABLE",            kBit,      true,  1, ConvertNullability},
    {TypeInfo,          7, u"CASE_SENSITIVE",         kBit,      true,  0, ConvertFlag},
    {TypeInfo,          8, u"SEARCHABLE",             kInteger,  true,  0, ConvertSearchability},
    {TypeInfo,          9, u"UNSIGNED_ATTRIBUTE",     kBit,      true,  1, ConvertFlag},
    {TypeInfo,         10, u"FIXED_PREC_SCALE",       kBit,      true,  0, ConvertFlag},
    {TypeInfo,         11, u"AUTO_UNIQUE_VALUE",      kBit,      true,  0, ConvertFlag},
};
// clang-format on
constexpr std::uint16_t kTypeColumn = 1, kBestMatchColumn = 19;  // of the data types

const OleDbColumn* FindColumn(CatalogFunction function, std::uint16_t column) {
  const OleDbColumn* found = std::ranges::find_if(
      kColumns, [&](const OleDbColumn& row) { return row.function == function && row.column == column; });
  return found == std::end(kColumns) ? nullptr : found;
}

DSIColumn Describe(const OleDbColumn& row) {
  auto type = Support::SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(row.type, row.isUnsigned);
  DSIColumnMetadata metadata;
  metadata.name = metadata.label = row.name;
  metadata.nullable = row.nullable;
  metadata.searchable = 0;
  metadata.isUnnamed = false;
  if (type->IsCharacterData()) {
    metadata.columnLength = kRuleLength;
    type->SetLengthOrIntervalPrecision(kRuleLength);
  }
  return {std::move(type), std::move(metadata)};
}

// Of several types with the same number in OLE DB, the one that can hold what the others can.
int GetPreference(std::int16_t type) {
  const Support::SqlTypeRow* row = Support::FindSqlType(type);
  if (!row || row->classes & Support::TypeClass::Interval) return 0;
  switch (type) {
    case 12:
    case -9:
    case -3:
      return 3;
    case 1:
    case -8:
    case -2:
      return 2;
    default:
      return 1;
  }
}

}  // namespace

bool OleDbResult::IsFor(CatalogFunction function) {
  return std::ranges::find(kColumns, function, &OleDbColumn::function) != std::end(kColumns);
}

OleDbResult::OleDbResult(std::unique_ptr<IResult> result, CatalogFunction function)
    : m_result(std::move(result)), m_function(function) {
  const DSIResultSetColumns& sources = *m_result->GetSelectColumns();
  auto columns = std::make_shared<DSIResultSetColumns>();
  for (std::uint16_t i = 0; i < sources.GetColumnCount(); ++i) {
    const OleDbColumn* row = FindColumn(function, i);
    columns->AddColumn(row ? Describe(*row) : sources.GetColumn(i));
  }
  m_columns = std::move(columns);
}

const SqlData& OleDbResult::ReadSource(std::uint16_t column) {
  std::unique_ptr<SqlData>& source = m_sources[column];
  if (!source)
    source = Support::SqlDataFactory().CreateNewSqlData(
        m_result->GetSelectColumns()->GetColumn(column).GetMetadata());
  source->SetNull(false);
  m_result->RetrieveData(column, *source);
  return *source;
}

void OleDbResult::RetrieveData(std::uint16_t column, SqlData& target) {
  const OleDbColumn* row = FindColumn(m_function, column);
  if (!row) return m_result->RetrieveData(column, target);
  const SqlData& source = ReadSource(column);
  if (source.IsNull()) return target.SetNull(true);
  if (row->convert) return row->convert(source, target);
  const SqlData& sign = ReadSource(row->signColumn);
  const bool isSigned = sign.IsNull() || sign.GetValue<std::int16_t>() == 0;
  SetCell(target, Support::GetOleDbType(source.GetValue<std::int16_t>(), isSigned));
}

void OleDbResult::SetDataNeeded(std::uint16_t column, bool needed) {
  const OleDbColumn* row = FindColumn(m_function, column);
  if (row && row->signColumn && needed) m_result->SetDataNeeded(row->signColumn, true);
  m_result->SetDataNeeded(column, needed);
}

OleDbTypesResult::OleDbTypesResult(std::unique_ptr<IResult> types, std::optional<std::uint16_t> dataType,
                                   std::optional<bool> isBestMatch) {
  OleDbResult source(std::move(types), TypeInfo);
  m_columns = source.GetSelectColumns();
  const std::uint16_t count = m_columns->GetColumnCount();
  for (std::uint16_t i = 0; i < count; ++i) source.SetDataNeeded(i, true);
  while (source.Move()) {
    Row row{};
    for (std::uint16_t i = 0; i < count; ++i) {
      row.cells.push_back(Support::SqlDataFactory().CreateNewSqlData(m_columns->GetColumn(i).GetMetadata()));
      source.RetrieveData(i, *row.cells.back());
    }
    row.dataType = row.cells[kTypeColumn]->GetValue<std::uint16_t>();
    // Data sources may rule a type out.
    const SqlData& bestMatch = *row.cells[kBestMatchColumn];
    if (bestMatch.IsNull() || bestMatch.GetValue<std::uint8_t>())
      row.preference = GetPreference(source.ReadSource(kTypeColumn).GetValue<std::int16_t>());
    m_rows.push_back(std::move(row));
  }

  std::ranges::stable_sort(m_rows, {}, &Row::dataType);
  for (auto begin = m_rows.begin(); begin != m_rows.end();) {
    const auto end = std::ranges::upper_bound(begin, m_rows.end(), begin->dataType, {}, &Row::dataType);
    const auto best = std::ranges::max_element(begin, end, {}, &Row::preference);
    best->isBestMatch = best->preference > 0;
    if (best->isBestMatch) std::rotate(begin, best, best + 1);
    begin = end;
  }
  std::erase_if(m_rows, [&](const Row& row) {
    return (dataType && row.dataType != *dataType) || (isBestMatch && row.isBestMatch != *isBestMatch);
  });
  for (Row& row : m_rows) {
    row.cells[kBestMatchColumn]->SetNull(false);
    SetCell(*row.cells[kBestMatchColumn], row.isBestMatch);
  }
}

void OleDbTypesResult::RetrieveData(std::uint16_t column, SqlData& target) {
  const SqlData& cell = *m_rows[m_next - 1].cells[column];
  if (cell.IsNull()) return target.SetNull(true);
  target.SetLength(cell.GetLength());
  std::memcpy(target.GetBuffer(), cell.GetBuffer(), cell.GetLength());
}

}  // namespace Kovra::DSI
