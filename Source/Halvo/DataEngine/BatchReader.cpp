/*
 * Turns Drill's record batches into one reader per result column, so that a value can be fetched
 * by row and column whatever the layout of its batch. Work is split by how often it is needed:
 * SetColumns runs once per result, MapFields when a batch's fields differ from the last mapping,
 * and CreateReader for each column of each batch. SetColumns must come first, then SetBatch before
 * values are read. The mapping in m_sources outlives a batch, while m_readers, m_copies and
 * m_truncations describe just the current one. Losses are posted to the statement as warnings, but
 * a damaged column throws.
 */
#include "Halvo/DataEngine/BatchReader.h"

#include <sql.h>
#include <sqlext.h>

#include <algorithm>
#include <cstring>

#include "DrillClient/VectorBuilder.h"
#include "Halvo/Core/HVException.h"
#include "Halvo/DataEngine/ColumnConversion.h"
#include "Halvo/DataEngine/DrillTypes.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Halvo {
namespace {

void PostWarning(HVStatement& statement, const HVError& warning, const std::string& text) {
  statement.PostWarning(HVException(warning, {Support::Utf8ToWString(text)}));
}

// Throws unless the field has a value of the right width for every row.
void CheckField(const Drill::RecordBatch& batch, std::size_t field) {
  const Drill::ValueVector& vector = batch.getVector(field);
  // Later steps go through the vector by row and by the width of its type, so neither a wrong row
  // count nor a wrong width may get past this point. Columns that are read as NULL skip the check.
  if (vector.size() != batch.getNumRecords() ||
      vector.getWidth() != Drill::GetValueWidth(batch.getFieldMetadata(field).minorType)) {
    KOVRA_THROW(HVException(HVErrors::kOtherQueryFailure,
                            {u"The server sent a damaged column. Execute the query again."}));
  }
}

Drill::ValueVector MakeNulls(std::size_t rows) {
  // The element type is arbitrary, because ReadNull ignores the vector.
  Drill::VectorBuilder values(Drill::MinorType::BIT, rows);
  for (std::size_t row = 0; row < rows; ++row) values.appendNull();
  return values.take();
}

// Returns whether values of both types have the same representation in SqlData.
bool HaveSameRepresentation(const Support::SqlTypeMetadata& a, const Support::SqlTypeMetadata& b) {
  // Character types are interchangeable here, and so are binary types. Their differing lengths are
  // left to the truncation in CreateReader.
  return a.GetTDWType() == b.GetTDWType() || (a.IsCharacterData() && b.IsCharacterData()) ||
         (a.IsBinaryType() && b.IsBinaryType());
}

}  // namespace

// The legacy setting overrides a caller that asks for LongValues::Truncate.
BatchReader::BatchReader(HVStatement& statement, LongValues longValues)
    : m_statement(statement),
      m_keepsLongValues(longValues == LongValues::Keep ||
                        statement.GetSettings().useLegacyBinaryAndCharacterRetrievalBehavior) {}

void BatchReader::SetColumns(ResultColumns columns) {
  m_columns = std::move(columns);
  m_fields.clear();
  m_hasLateFields = m_hasLostFields = false;
  m_sources = std::vector<Source>(m_columns->GetColumnCount());
  for (std::uint16_t i = 0; i < m_sources.size(); ++i) {
    const DSI::DSIColumn& column = m_columns->GetColumn(i);
    const Drill::MinorType type{column.GetMetadata().GetDataSourceType()};
    // An unknown nullability in the result's description marks a repeated column.
    const bool isRepeated = column.GetColumnMetadata().nullable == SQL_NULLABLE_UNKNOWN;
    if (!isRepeated && GetDrillType(type).read != ReadNull) continue;
    // Presetting ReadNull also records that the warning has been posted: MapField stays silent if
    // the batch's field turns out to be unreadable too.
    m_sources[i].read = ReadNull;
    WarnOfUnsupportedColumn(i, isRepeated, type);
  }
}

void BatchReader::SetBatch(const Drill::RecordBatch& batch) {
  // SetColumns leaves m_fields empty, so the first batch is mapped unless it has no fields itself.
  // In that case no column has a source, and CreateReader returns NULL readers.
  if (!HasSameFields(batch)) MapFields(batch);
  // Both flags belong to the mapping, not to the batch, so the warnings are posted again for each
  // batch that shares it.
  if (m_hasLateFields) {
    PostWarning(m_statement, HVErrors::kSchemaChanged,
                "Late-appearing columns were not returned in this result set. Please create a view and/or "
                "resubmit your query.");
  }
  // Files often lack a column of others, which is then NULL. An application that reads JSON gets no warning
  // about it, because PHP's PDO, for example, reports every warning as an exception.
  if (m_hasLostFields && !m_statement.GetSettings().useComplexTypeToJson) {
    PostWarning(m_statement, HVErrors::kSchemaChanged,
                "Column count mismatch due to late-disappearing columns. Please create a view and/or "
                "resubmit your query.");
  }
  m_readers.clear();
  m_copies.clear();
  m_truncations.clear();
  for (std::uint16_t i = 0; i < m_sources.size(); ++i) m_readers.push_back(CreateReader(batch, i));
  // The entries were added column by column, but WarnOfTruncations does a binary search by row. If
  // column 0 has truncated values in rows 2 and 7 and column 1 has one in row 2, the rows arrive
  // as 2, 7, 2 and are sorted to 2, 2, 7.
  std::ranges::sort(m_truncations);
}

bool BatchReader::HasSameFields(const Drill::RecordBatch& batch) const {
  // Position counts: the same fields in another order are mapped again, because m_sources refers
  // to fields by index. The data mode is compared because a repeated field is read as NULL.
  if (batch.getNumFields() != m_fields.size()) return false;
  for (std::size_t i = 0; i < m_fields.size(); ++i) {
    const Drill::FieldMetadata &a = m_fields[i], &b = batch.getFieldMetadata(i);
    if (std::tie(a.name, a.minorType, a.dataMode, a.precision, a.scale) !=
        std::tie(b.name, b.minorType, b.dataMode, b.precision, b.scale))
      return false;
  }
  return true;
}

// Matches the fields of a batch to the columns, and notes whether fields have appeared or disappeared.
void BatchReader::MapFields(const Drill::RecordBatch& batch) {
  m_fields.clear();
  for (std::size_t i = 0; i < batch.getNumFields(); ++i) m_fields.push_back(batch.getFieldMetadata(i));
  const FieldIndexes fields = MatchFields(*m_columns, batch);
  std::size_t matchCount = 0;
  m_hasLostFields = false;
  for (std::uint16_t i = 0; i < m_sources.size(); ++i) {
    m_sources[i].field = fields[i];
    if (fields[i]) {
      MapField(i, m_fields[*fields[i]]);
      ++matchCount;
    } else {
      // A null function means that no batch has had this column so far, so it isn't lost, just
      // absent. A column that was mapped before keeps its function, and therefore still counts as
      // lost after further changes of the fields.
      m_hasLostFields |= m_sources[i].read != nullptr;
    }
  }
  // Fields left over have no column to go to. With three fields and two matches, one field is
  // late. The count relies on MatchFields not giving one field to two columns.
  m_hasLateFields = matchCount < m_fields.size();
}

void BatchReader::MapField(std::uint16_t column, const Drill::FieldMetadata& field) {
  Source& source = m_sources[column];
  const bool isRepeated = field.dataMode == Drill::DataMode::Repeated;
  ColumnReader::Function* read = isRepeated ? ReadNull : GetDrillType(field.minorType).read;
  if (read == ReadZonedTimestamp && m_statement.GetSettings().DisplaysInUtc()) read = ReadZonedTimestampInUtc;
  // Warn when a column becomes unreadable, not at each new mapping. The comparison needs the
  // previous function, so it must come before the assignment.
  if (read == ReadNull && source.read != ReadNull)
    WarnOfUnsupportedColumn(column, isRepeated, field.minorType);
  source.read = read;
  source.otherType = DescribeType(field);
  const Support::SqlTypeMetadata& type = m_columns->GetColumn(column).GetMetadata();
  const bool castsInterval = m_statement.GetSettings().castIntervalToVarchar && IsInterval(field.minorType);
  if (castsInterval && !isRepeated && type.IsCharacterData()) {
    source.read = ReadBytes;  // The client library delivers intervals as strings.
    source.otherType.reset();
  } else if (HaveSameRepresentation(*source.otherType, type)) {
    source.otherType.reset();
  }
}

// Returns a reader for the batch's own vector, or for a copy if values must be converted or truncated.
ColumnReader BatchReader::CreateReader(const Drill::RecordBatch& batch, std::uint16_t column) {
  const Source& source = m_sources[column];
  if (batch.getNumFields() == 0) {
    if (m_copies.empty()) m_copies.push_back(MakeNulls(batch.getNumRecords()));  // shared by all columns
    return {m_copies[0], ReadNull};
  }
  // ReadNull ignores its vector, so the batch's first one serves as a placeholder. Because this
  // comes before CheckField, damage in a field that isn't read doesn't end the query.
  if (!source.field || source.read == ReadNull) return {batch.getVector(0), ReadNull};
  CheckField(batch, *source.field);
  const Support::SqlTypeMetadata& type = m_columns->GetColumn(column).GetMetadata();
  const Drill::ValueVector* vector = &batch.getVector(*source.field);
  ColumnReader::Function* read = source.read;
  // A zero among the null flags marks a row that has a value. Without one, ReadNull gives the same
  // result as a converted copy.
  if (source.otherType) {
    // Don't convert a column that the batch lacks: thousands of them may have 65,536 rows each.
    if (std::memchr(vector->getNulls(), 0, vector->size()) == nullptr) return {*vector, ReadNull};
    ConvertedColumn converted = ConvertColumn({*vector, read}, vector->size(), *source.otherType, type);
    // For example, if a DOUBLE column receives the BIGINT 9,007,199,254,740,993, the conversion
    // back gives a number that is one less. The value becomes NULL and this warning is posted once
    // for the batch.
    if (converted.hasLostValues) WarnOfChangedColumn(column, m_fields[*source.field]);
    vector = &m_copies.emplace_back(std::move(converted.vector));
    read = converted.read;
  }
  // Truncation follows conversion, so a number that was converted for a VARCHAR column must fit
  // the column's length as well.
  if (m_keepsLongValues || !type.IsCharacterOrBinaryType()) return {*vector, read};
  if (auto truncated = TruncateColumn(*vector, GetMaxLength(column), type.IsBinaryType())) {
    for (const std::size_t row : truncated->rows) m_truncations.push_back({row, column});
    vector = &m_copies.emplace_back(std::move(truncated->vector));
  }
  return {*vector, read};
}

// Returns the length at which a column's values are truncated. Without StringColumnLength it is at least
// kDefaultColumnLength, because the server's lengths are estimates: UPPER of a VARCHAR(6) is described as
// VARCHAR(6), but can have more characters.
std::size_t BatchReader::GetMaxLength(std::uint16_t column) const {
  const std::size_t length = m_columns->GetColumn(column).GetColumnMetadata().columnLength;
  return m_statement.GetSettings().stringColumnLength > 0 ? length : std::max(length, kDefaultColumnLength);
}

std::size_t BatchReader::WarnOfTruncations(std::size_t row) const {
  // With truncated values in rows 2 and 7, a call for row 0 posts nothing and returns 2, a call
  // for row 2 posts one warning per truncated column and returns 7, and a call for row 7 returns
  // SIZE_MAX.
  auto next = std::ranges::lower_bound(m_truncations, row, {}, &Truncation::row);
  for (; next != m_truncations.end() && next->row == row; ++next) {
    m_statement.PostWarning(HVException(HVErrors::kValueTruncated,
                                        {std::to_string(GetMaxLength(next->column))}, next->column + 1));
  }
  return next == m_truncations.end() ? SIZE_MAX : next->row;
}

void BatchReader::WarnOfUnsupportedColumn(std::uint16_t column, bool isRepeated,
                                          Drill::MinorType type) const {
  const DSI::DSIColumnMetadata& description = m_columns->GetColumn(column).GetColumnMetadata();
  // OPTIONAL and REQUIRED come from the result's description, even if a batch's field caused the
  // warning. SQL_NO_NULLS is 0, so other nullabilities count as OPTIONAL.
  const char* const mode = isRepeated ? "REPEATED" : description.nullable ? "OPTIONAL" : "REQUIRED";
  PostWarning(m_statement, HVErrors::kUnsupportedType,
              "Column " + std::to_string(column + 1) + " " + description.name.GetAsUtf8() +
                  ": [Data Mode = " + mode + ", Minor Types = " + std::string(GetDrillType(type).name) + "]");
}

void BatchReader::WarnOfChangedColumn(std::uint16_t column, const Drill::FieldMetadata& field) const {
  PostWarning(m_statement, HVErrors::kSchemaChanged,
              "Column " + std::to_string(column + 1) + " " + field.name + " changed its type to " +
                  std::string(GetDrillType(field.minorType).name) +
                  ". Values that the original type can't hold exactly are returned as NULL. Cast the column "
                  "in the query.");
}

}  // namespace Kovra::Halvo
