/*
 * Turns ODBC catalog rows into OLE DB's representation, driven by one constant table keyed by
 * catalog function and column index. OleDbResult converts on demand: a column in the table is read
 * into a private buffer in its ODBC type and then converted, while the others go straight to the
 * wrapped result. OleDbTypesResult loads the whole type list through a temporary OleDbResult in
 * its constructor, then sorts, marks and filters the rows in memory and serves later reads from
 * them.
 */
#include "DSI/Client/Metadata/OleDbResult.h"

#include <sqlext.h>

#include <algorithm>
#include <cstring>

#include "DSI/Client/Metadata/DSIMetadataSource.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::DSI {
namespace {

using Support::SqlData;
using enum CatalogFunction;

// Converts an ODBC value to OLE DB's representation. `source` is never NULL.
using Convert = void (*)(const SqlData& source, SqlData& target);

// The source may be a 16-bit or a 32-bit integer, so its length selects how it is read.
void CopyNumber(const SqlData& source, SqlData& target) {
  SetCell(target,
          source.GetLength() == 4 ? source.GetValue<std::int32_t>() : source.GetValue<std::int16_t>());
}
void CopyBit(const SqlData& source, SqlData& target) { SetCell(target, source.GetValue<std::uint8_t>()); }
void ConvertYes(const SqlData& source, SqlData& target) {
  const Support::kovra_wstring text(source.GetBuffer(), static_cast<std::int64_t>(source.GetLength()),
                                    source.GetMetadata().GetEncoding());
  // Anything but YES becomes false, including NO and the empty string that ODBC uses for unknown
  // nullability.
  SetCell(target, text == u"YES");
}
void ConvertFlag(const SqlData& source, SqlData& target) {
  SetCell(target, source.GetValue<std::int16_t>() == SQL_TRUE);
}
void ConvertNullability(const SqlData& source, SqlData& target) {
  const auto nullable = source.GetValue<std::int16_t>();
  // SQL_NO_NULLS is 0 and SQL_NULLABLE is 1, so the code itself serves as the Boolean.
  // SQL_NULLABLE_UNKNOWN (2) becomes NULL.
  nullable == SQL_NO_NULLS || nullable == SQL_NULLABLE ? SetCell(target, nullable) : target.SetNull(true);
}
void ConvertSearchability(const SqlData& source, SqlData& target) {
  const auto searchable = source.GetValue<std::int16_t>();
  // ODBC's codes run from 0 to 3 and OLE DB's from 1 to 4 in the same order, so SQL_PRED_BASIC (2)
  // becomes 3. Codes outside the range become NULL.
  searchable >= SQL_PRED_NONE&& searchable <= SQL_PRED_SEARCHABLE ? SetCell(target, searchable + 1)
                                                                  : target.SetNull(true);
}
// ODBC numbers unknown, procedure and function 0, 1 and 2, while OLE DB numbers them 1, 2 and 3.
void ConvertProcedureType(const SqlData& source, SqlData& target) {
  SetCell(target, source.GetValue<std::int16_t>() + 1);
}
void ConvertRule(const SqlData& source, SqlData& target) {
  // The table is indexed by ODBC's rule codes. SQL_RESTRICT has no equivalent.
  static constexpr std::string_view kRules[] = {"CASCADE", "", "SET NULL", "NO ACTION", "SET DEFAULT"};
  // The cast turns a negative code into a huge index, so the single comparison below rejects it
  // too. Code 3 gives NO ACTION; codes 1, 5 and -1 all give NULL.
  const auto rule = static_cast<std::size_t>(source.GetValue<std::int16_t>());
  rule < std::size(kRules) && !kRules[rule].empty() ? SetCell(target, kRules[rule]) : target.SetNull(true);
}

// Describes a column whose type or values differ between ODBC and OLE DB.
struct OleDbColumn {
  CatalogFunction function;
  // Zero-based, and the same in the ODBC result and the converted one.
  std::uint16_t column;
  const char16_t* name;
  std::int16_t type;
  bool isUnsigned;
  std::int16_t nullable;
  Convert convert;               // null for a type code, which GetOleDbType converts
  std::uint16_t signColumn = 0;  // for a type code, the index of the UNSIGNED_ATTRIBUTE column
};
constexpr bool kSigned = false, kUnsigned = true;
constexpr std::size_t kRuleLength = 11;  // the length of the longest entry of kRules

// clang-format off
constexpr OleDbColumn kOleDbColumns[] = {
    {TablePrivileges,   6, u"IS_GRANTABLE",           SQL_BIT,      kUnsigned, SQL_NO_NULLS, ConvertYes},
    {Columns,           6, u"ORDINAL_POSITION",       SQL_INTEGER,  kUnsigned, SQL_NULLABLE, CopyNumber},
    {Columns,          10, u"IS_NULLABLE",            SQL_BIT,      kUnsigned, SQL_NO_NULLS, ConvertYes},
    {Columns,          11, u"DATA_TYPE",              SQL_SMALLINT, kUnsigned, SQL_NO_NULLS, nullptr, 28},
    {Columns,          14, u"CHARACTER_OCTET_LENGTH", SQL_INTEGER,  kUnsigned, SQL_NULLABLE, CopyNumber},
    {Columns,          15, u"NUMERIC_PRECISION",      SQL_SMALLINT, kUnsigned, SQL_NULLABLE, CopyNumber},
    {ColumnPrivileges,  9, u"IS_GRANTABLE",           SQL_BIT,      kUnsigned, SQL_NO_NULLS, ConvertYes},
    {ForeignKeys,      12, u"ORDINAL",                SQL_INTEGER,  kUnsigned, SQL_NO_NULLS, CopyNumber},
    {ForeignKeys,      13, u"UPDATE_RULE",            SQL_WVARCHAR, kUnsigned, SQL_NULLABLE, ConvertRule},
    {ForeignKeys,      14, u"DELETE_RULE",            SQL_WVARCHAR, kUnsigned, SQL_NULLABLE, ConvertRule},
    {PrimaryKeys,       6, u"ORDINAL",                SQL_INTEGER,  kUnsigned, SQL_NO_NULLS, CopyNumber},
    {Procedures,        3, u"PROCEDURE_TYPE",         SQL_SMALLINT, kSigned,   SQL_NULLABLE, ConvertProcedureType},
    {ProcedureColumns,  7, u"ORDINAL_POSITION",       SQL_INTEGER,  kUnsigned, SQL_NULLABLE, CopyNumber},
    {ProcedureColumns,  8, u"IS_NULLABLE",            SQL_BIT,      kUnsigned, SQL_NO_NULLS, CopyBit},
    {ProcedureColumns,  9, u"DATA_TYPE",              SQL_SMALLINT, kUnsigned, SQL_NO_NULLS, nullptr, 16},
    {ProcedureColumns, 12, u"CHARACTER_OCTET_LENGTH", SQL_INTEGER,  kUnsigned, SQL_NO_NULLS, CopyNumber},
    {ProcedureColumns, 13, u"NUMERIC_PRECISION",      SQL_INTEGER,  kUnsigned, SQL_NO_NULLS, CopyNumber},
    {TypeInfo,          1, u"DATA_TYPE",              SQL_SMALLINT, kUnsigned, SQL_NO_NULLS, nullptr, 9},
    {TypeInfo,          6, u"IS_NULLABLE",            SQL_BIT,      kUnsigned, SQL_NULLABLE, ConvertNullability},
    {TypeInfo,          7, u"CASE_SENSITIVE",         SQL_BIT,      kUnsigned, SQL_NO_NULLS, ConvertFlag},
    {TypeInfo,          8, u"SEARCHABLE",             SQL_INTEGER,  kUnsigned, SQL_NO_NULLS, ConvertSearchability},
    {TypeInfo,          9, u"UNSIGNED_ATTRIBUTE",     SQL_BIT,      kUnsigned, SQL_NULLABLE, ConvertFlag},
    {TypeInfo,         10, u"FIXED_PREC_SCALE",       SQL_BIT,      kUnsigned, SQL_NO_NULLS, ConvertFlag},
    {TypeInfo,         11, u"AUTO_UNIQUE_VALUE",      SQL_BIT,      kUnsigned, SQL_NO_NULLS, ConvertFlag},
};
// clang-format on
constexpr std::uint16_t kTypeColumn = 1, kBestMatchColumn = 19;  // indexes in the result of TypeInfo

// Returns null for a column that passes through unchanged. The pointer refers to the constant
// table, so it stays valid.
const OleDbColumn* FindColumn(CatalogFunction function, std::uint16_t column) {
  const OleDbColumn* found = std::ranges::find_if(kOleDbColumns, [&](const OleDbColumn& row) {
    return row.function == function && row.column == column;
  });
  return found == std::end(kOleDbColumns) ? nullptr : found;
}

DSIColumn Describe(const OleDbColumn& row) {
  auto type = Support::SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(row.type, row.isUnsigned);
  DSIColumnMetadata metadata;
  metadata.name = metadata.label = row.name;
  metadata.nullable = row.nullable;
  metadata.searchable = SQL_PRED_NONE;
  metadata.isUnnamed = false;
  if (type->IsCharacterData()) {
    metadata.columnLength = kRuleLength;
    type->SetLengthOrIntervalPrecision(kRuleLength);
  }
  return {std::move(type), std::move(metadata)};
}

// Ranks the SQL types that share an OLE DB type number. The highest rank goes to the variable-length type,
// then to the fixed-length one. Intervals and unknown types are never the best match.
int GetPreference(std::int16_t type) {
  const Support::SqlTypeRow* row = Support::FindSqlType(type);
  // 0 bars a type from being the best match, while 1 to 3 only rank it: SQL_VARCHAR (3) beats
  // SQL_CHAR (2), which beats other known types (1).
  if (!row || row->classes & Support::TypeClass::Interval) return 0;
  switch (type) {
    case SQL_VARCHAR:
    case SQL_WVARCHAR:
    case SQL_VARBINARY:
      return 3;
    case SQL_CHAR:
    case SQL_WCHAR:
    case SQL_BINARY:
      return 2;
    default:
      return 1;
  }
}

}  // namespace

bool OleDbResult::NeedsConversion(CatalogFunction function) {
  return std::ranges::find(kOleDbColumns, function, &OleDbColumn::function) != std::end(kOleDbColumns);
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

// Keeps one buffer per column, created on first use with the ODBC column's type, so the converters
// see the value as the source delivers it.
const SqlData& OleDbResult::ReadSource(std::uint16_t column) {
  std::unique_ptr<SqlData>& source = m_sources[column];
  if (!source)
    source = Support::SqlDataFactory().CreateNewSqlData(
        m_result->GetSelectColumns()->GetColumn(column).GetMetadata());
  // The buffer is reused from row to row, so a NULL left by an earlier row is cleared before the
  // read.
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
  // Only type codes get here. The sign has a buffer of its own, so reading it leaves `source`
  // intact. A NULL sign counts as signed.
  const SqlData& sign = ReadSource(row->signColumn);
  const bool isSigned = sign.IsNull() || sign.GetValue<std::int16_t>() == SQL_FALSE;
  SetCell(target, Support::GetOleDbType(source.GetValue<std::int16_t>(), isSigned));
}

void OleDbResult::SetDataNeeded(std::uint16_t column, bool needed) {
  const OleDbColumn* row = FindColumn(m_function, column);
  // Converting a type code also reads the sign column, so that column is requested too. It isn't
  // released when `needed` is false, because the client may want it for itself.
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
    // A data source excludes a type from being the best match by setting BEST_MATCH to false.
    const SqlData& bestMatch = *row.cells[kBestMatchColumn];
    // NULL leaves the choice to the ranking; false keeps the preference at 0. The ranking needs
    // the ODBC type code, but the cell holds the converted number, hence ReadSource.
    if (bestMatch.IsNull() || bestMatch.GetValue<std::uint8_t>())
      row.preference = GetPreference(source.ReadSource(kTypeColumn).GetValue<std::int16_t>());
    m_rows.push_back(std::move(row));
  }

  // The loop treats neighbours with equal numbers as one group, so the rows must be sorted first.
  // The stable sort keeps the source's order within a group, and max_element returns the first
  // maximum, so the earlier row wins a tie.
  std::ranges::stable_sort(m_rows, {}, &Row::dataType);
  for (auto begin = m_rows.begin(); begin != m_rows.end();) {
    const auto end = std::ranges::upper_bound(begin, m_rows.end(), begin->dataType, {}, &Row::dataType);
    const auto best = std::ranges::max_element(begin, end, {}, &Row::preference);
    best->isBestMatch = best->preference > 0;
    // Moves the best match to the front of its group and shifts the rows before it back by one:
    // preferences 1, 2, 3, 1 become 3, 1, 2, 1.
    if (best->isBestMatch) std::rotate(begin, best, best + 1);
    begin = end;
  }
  // Filtering comes last, because isBestMatch is known only after a whole group has been ranked.
  // An absent filter keeps every row.
  std::erase_if(m_rows, [&](const Row& row) {
    return (dataType && row.dataType != *dataType) || (isBestMatch && row.isBestMatch != *isBestMatch);
  });
  for (Row& row : m_rows) {
    row.cells[kBestMatchColumn]->SetNull(false);
    SetCell(*row.cells[kBestMatchColumn], row.isBestMatch);
  }
}

void OleDbTypesResult::RetrieveData(std::uint16_t column, SqlData& target) {
  // m_next is one past the current row: after the first Move it is 1 and row 0 is read. A Move
  // that returned true must therefore come first.
  const SqlData& cell = *m_rows[m_next - 1].cells[column];
  if (cell.IsNull()) return target.SetNull(true);
  // The bytes are copied without conversion, so `target` must have the type that GetSelectColumns
  // gives for the column.
  target.SetLength(cell.GetLength());
  std::memcpy(target.GetBuffer(), cell.GetBuffer(), cell.GetLength());
}

}  // namespace Kovra::DSI
