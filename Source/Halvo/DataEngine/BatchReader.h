#pragma once

#include <vector>

#include "Halvo/Core/HVStatement.h"
#include "Halvo/DataEngine/ColumnReader.h"
#include "Halvo/DataEngine/DrillTypes.h"
#include "Halvo/DataEngine/ResultColumns.h"

namespace Kovra::Halvo {

// Reads the values of a result where they lie in its batches. Drill learns of columns while it reads the
// data, so batches may differ from what the application was told: they are then read as far as that goes,
// with a warning to the statement.
class BatchReader {
 public:
  // `hasWholeTexts`: values that are longer than their column are not cut.
  BatchReader(HVStatement& statement, bool hasWholeTexts);

  // The columns of another result. Warns of those whose values can't be read.
  void SetColumns(ResultColumns columns);
  void SetBatch(const Drill::RecordBatch& batch);
  void Read(std::size_t row, std::uint16_t column, Support::SqlData& target) const {
    m_readers[column].Read(row, target);
  }
  void WarnOfCutValue(const ColumnReader& column) const;  // for that reader

 private:
  void WarnOfColumnCount(std::size_t count) const;
  void WarnOfUnsupportedColumn(std::uint16_t column, bool isRepeated, const DrillType& type) const;
  void WarnOfChangedColumn(std::uint16_t column, const Drill::FieldMetadata& field) const;

  HVStatement& m_statement;
  const bool m_hasWholeTexts;
  ResultColumns m_columns;
  std::vector<ColumnReader> m_readers;  // one a column
};

}  // namespace Kovra::Halvo
