#pragma once

#include <optional>
#include <vector>

#include "Halvo/Core/HVStatement.h"
#include "Halvo/DataEngine/ColumnReader.h"
#include "Halvo/DataEngine/ResultColumns.h"

namespace Kovra::Halvo {

// Whether character and binary values that exceed their column's maximum length are truncated.
enum class LongValues { Truncate, Keep };

// Reads a result's values from its batches. Drill discovers columns while it reads the data, so the fields of
// a batch may differ from the result's columns in number, order and type. Fields are matched to columns by
// name and converted if necessary; any loss is posted to the statement as a warning. HVResultSet owns the
// reader and uses it on the thread that fetches.
class BatchReader {
 public:
  BatchReader(HVStatement& statement, LongValues longValues);

  // Starts a new result, and warns of columns whose type can't be read.
  void SetColumns(ResultColumns columns);
  // Makes a batch current. It must have rows, and must stay alive while they are read.
  void SetBatch(const Drill::RecordBatch& batch);
  // Warns of the truncated values in a row. Returns the batch's next row with a truncated value, or SIZE_MAX
  // if there is none.
  std::size_t WarnOfTruncations(std::size_t row) const;
  void Read(std::size_t row, std::uint16_t column, Support::SqlData& target) const {
    m_readers[column].Read(row, target);
  }

 private:
  // Describes where a column's values come from. It is valid until the fields of the batches change.
  struct Source {
    std::optional<std::size_t> field;                     // unset if the batch lacks the column
    ColumnReader::Function* read = nullptr;               // keeps its last value while `field` is unset
    std::unique_ptr<Support::SqlTypeMetadata> otherType;  // the field's type; null if no conversion is needed
  };
  struct Truncation {
    std::size_t row;
    std::uint16_t column;
    auto operator<=>(const Truncation&) const = default;
  };

  bool HasSameFields(const Drill::RecordBatch& batch) const;
  void MapFields(const Drill::RecordBatch& batch);
  void MapField(std::uint16_t column, const Drill::FieldMetadata& field);
  ColumnReader CreateReader(const Drill::RecordBatch& batch, std::uint16_t column);
  std::size_t GetMaxLength(std::uint16_t column) const;

  void WarnOfUnsupportedColumn(std::uint16_t column, bool isRepeated, Drill::MinorType type) const;
  void WarnOfChangedColumn(std::uint16_t column, const Drill::FieldMetadata& field) const;

  HVStatement& m_statement;
  const bool m_keepsLongValues;
  ResultColumns m_columns;

  // The mapping from fields to columns.
  std::vector<Drill::FieldMetadata> m_fields;
  std::vector<Source> m_sources;  // one for each column
  bool m_hasLateFields = false, m_hasLostFields = false;

  // The current batch.
  std::vector<ColumnReader> m_readers;       // one for each column
  std::vector<Drill::ValueVector> m_copies;  // the converted and truncated columns
  std::vector<Truncation> m_truncations;     // sorted by row
};

}  // namespace Kovra::Halvo
