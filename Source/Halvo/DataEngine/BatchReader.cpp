#include "Halvo/DataEngine/BatchReader.h"

#include <sql.h>
#include <sqlext.h>

#include "Halvo/Core/HVException.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Halvo {
namespace {

void PostWarning(HVStatement& statement, const char16_t* key, const std::string& text) {
  statement.PostWarning(HVException(key, {Support::Utf8ToWString(text)}));
}

// Whether the column has the rows that it should have, and its values their width.
bool IsWhole(const Drill::RecordBatch& batch, std::size_t column) {
  const Drill::ValueVector& vector = batch.getVector(column);
  return vector.size() >= batch.getNumRecords() &&
         vector.getWidth() == Drill::GetValueWidth(batch.getFieldMetadata(column).minorType);
}

}  // namespace

BatchReader::BatchReader(HVStatement& statement, bool hasWholeTexts)
    : m_statement(statement),
      m_hasWholeTexts(hasWholeTexts || statement.GetSettings().useLegacyBinaryAndCharacterRetrievalBehavior) {
}

void BatchReader::SetColumns(ResultColumns columns) {
  m_columns = std::move(columns);
  m_readers.assign(m_columns->GetColumnCount(), {});
  for (std::uint16_t i = 0; i < m_readers.size(); ++i) {
    const DSI::DSIColumn& column = m_columns->GetColumn(i);
    const DrillType& type = GetDrillType(Drill::MinorType{column.GetMetadata().GetDataSourceType()});
    const bool isRepeated = column.GetColumnMetadata().nullable == SQL_NULLABLE_UNKNOWN;
    if (!isRepeated && type.read != ColumnReader::ReadNothing) continue;
    m_readers[i].function = ColumnReader::ReadNothing;
    WarnOfUnsupportedColumn(i, isRepeated, type);
  }
}

void BatchReader::SetBatch(const Drill::RecordBatch& batch) {
  const std::size_t fieldCount = batch.getNumFields();
  if (fieldCount != m_readers.size()) WarnOfColumnCount(fieldCount);
  for (std::uint16_t i = 0; i < m_readers.size(); ++i) {
    if (i >= fieldCount) {
      m_readers[i] = {.vector = &batch.getVector(0), .function = ColumnReader::ReadNothing};
      continue;
    }
    if (!IsWhole(batch, i)) {
      KOVRA_THROW(HVException(u"HVQueryMiscFailure",
                              {u"The server sent a damaged column; execute the query again."}));
    }
    const Drill::FieldMetadata& field = batch.getFieldMetadata(i);
    const DSI::DSIColumn& column = m_columns->GetColumn(i);
    const bool wasReadable = !m_readers[i].ReadsNothing();
    m_readers[i] = {.vector = &batch.getVector(i),
                    .function = FindReader(field, column.GetMetadata()),
                    .maxLength = m_hasWholeTexts ? SIZE_MAX : column.GetColumnMetadata().columnLength,
                    .displaysInUtc = m_statement.GetSettings().DisplaysInUtc(),
                    .owner = this};
    if (!wasReadable || !m_readers[i].ReadsNothing()) continue;
    if (field.dataMode == Drill::DataMode::Repeated) {
      WarnOfUnsupportedColumn(i, true, GetDrillType(field.minorType));
    } else {
      WarnOfChangedColumn(i, field);
    }
  }
}

void BatchReader::WarnOfColumnCount(std::size_t count) const {
  PostWarning(m_statement, u"HVSchemaChanged",
              count > m_readers.size() ? "Late-appearing columns were not returned in this result set. "
                                         "Please create a view and/or resubmit your query."
                                       : "Column count mismatch due to late-disappearing columns. Please "
                                         "create a view and/or resubmit your query.");
}

void BatchReader::WarnOfUnsupportedColumn(std::uint16_t column, bool isRepeated,
                                          const DrillType& type) const {
  static constexpr const char* kModes[] = {"REQUIRED", "OPTIONAL"};
  const DSI::DSIColumnMetadata& description = m_columns->GetColumn(column).GetColumnMetadata();
  PostWarning(m_statement, u"HVUnsupportedDataTypes",
              "Column " + std::to_string(column + 1) + " " + description.name.GetAsUtf8() +
                  ": [Data Mode = " + (isRepeated ? "REPEATED" : kModes[description.nullable]) +
                  ", Minor Types = " + std::string(type.name) + "]");
}

void BatchReader::WarnOfChangedColumn(std::uint16_t column, const Drill::FieldMetadata& field) const {
  PostWarning(m_statement, u"HVSchemaChanged",
              "Column " + std::to_string(column + 1) + " " + field.name + " changed its type to " +
                  std::string(GetDrillType(field.minorType).name) +
                  ", so its values are NULL; cast it in the query.");
}

void BatchReader::WarnOfCutValue(const ColumnReader& column) const {
  const auto number = static_cast<std::int32_t>(&column - m_readers.data()) + 1;
  m_statement.PostWarning(
      HVException(Support::DIAG_01004, u"HVValueCut", {std::to_string(column.maxLength)}, number));
}

}  // namespace Kovra::Halvo
