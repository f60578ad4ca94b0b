#include "ODBC/DataProcessing/SqlToCBulkConverterWrapper.h"

#include <limits>

#include "ODBC/DataProcessing/SimpleDataRetriever.h"
#include "ODBC/ODBCDiagnostics/DiagCondition.h"

namespace Kovra::ODBC {

namespace {

// Marks the rows of m_lengths for which the converter wrote no length, because their value has an error.
constexpr SQLLEN kNoLength = std::numeric_limits<SQLLEN>::min();

}  // namespace

std::uint32_t SqlToCBulkConverterWrapper::Convert(const SqlToCBulkSource& source) {
  const std::uint32_t first = m_row, count = source.rowCount;
  m_rowset.PrepareBuffers();
  if (count > m_rowCapacity - first) kErrors.wrongRowCount.Throw();
  if (!m_converter) {
    m_row += count;
    return count;
  }
  if (!HasSharedLengthArray()) m_lengths.assign(count, kNoLength);
  if (source.layout == BULK_LAYOUT_STRIDED) {
    ConvertRows(static_cast<const StridedBulkSource&>(source), first);
  } else if (source.layout == BULK_LAYOUT_PAIRS) {
    ConvertRows(static_cast<const PairedBulkSource&>(source), first);
  } else {
    ConvertChunk(source, first);
  }
  if (!HasSharedLengthArray()) WriteLengths(first);
  return m_row - first;
}

// An exception from the converter fails only the current row, so the conversion resumes at the next one.
template <class Source>
void SqlToCBulkConverterWrapper::ConvertRows(Source source, std::uint32_t first) {
  while (source.rowCount > 0) {
    const std::uint32_t start = m_row;
    try {
      ConvertChunk(source, first);
    } catch (ErrorException& error) {
      m_rowset.Report(m_row++, m_column, error);
    }
    source.Skip(m_row - start);
  }
}

// Converts `source` into the rowset, starting at m_row. `first` is the row that m_lengths[0] belongs to.
void SqlToCBulkConverterWrapper::ConvertChunk(const SqlToCBulkSource& source, std::uint32_t first) {
  BulkTarget target = {AddOffset(m_buffers.data, m_row * m_buffers.dataStride),
                       static_cast<std::int64_t>(m_buffers.elementSize),
                       static_cast<std::ptrdiff_t>(m_buffers.dataStride),
                       AddOffset(m_buffers.length, m_row * m_buffers.lengthStride),
                       static_cast<std::ptrdiff_t>(m_buffers.lengthStride)};
  if (!HasSharedLengthArray()) {
    target.lengths = m_lengths.data() + (m_row - first);
    target.lengthStride = sizeof(SQLLEN);
  }
  m_converter->Convert(source, target, *this);
}

void SqlToCBulkConverterWrapper::WriteLengths(std::uint32_t first) {
  for (std::uint32_t row = first; row < m_row; ++row) {
    const SQLLEN length = m_lengths[row - first];
    SQLLEN* const indicator = AddOffset(m_buffers.indicator, row * m_buffers.lengthStride);
    if (length == kNoLength) continue;
    if (length != SQL_NULL_DATA) {
      WriteLength(indicator, 0);
      WriteLength(AddOffset(m_buffers.length, row * m_buffers.lengthStride), length);
    } else if (indicator) {
      WriteLength(indicator, SQL_NULL_DATA);
    } else {
      m_rowset.Report(row, m_column, *ConversionResult::Get({CONV_NULL_INDICATOR_NOT_SUPPLIED}));
    }
  }
}

}  // namespace Kovra::ODBC
