#include "ODBC/DataProcessing/SqlToCBulkConverterWrapper.h"

#include <limits>

#include "ODBC/DataProcessing/SimpleDataRetriever.h"
#include "ODBC/ODBCDiagnostics/DiagCondition.h"

namespace Kovra::ODBC {

namespace {

constexpr SQLLEN kNoLength = std::numeric_limits<SQLLEN>::min();  // its row has an error

}  // namespace

std::uint32_t SqlToCBulkConverterWrapper::Convert(const SqlToCBulkSource& source) {
  const std::uint32_t first = m_row, count = source.rowCount;
  m_rowset.PrepareBuffers();
  if (count > m_room - first) kErrors.wrongRowCount.Throw();
  if (!m_converter) {
    m_row += count;
    return count;
  }
  if (!IsOneArray()) m_lengths.assign(count, kNoLength);
  if (source.layout == BULK_LAYOUT_STRIDED) {
    ConvertRows(static_cast<const StridedBulkSource&>(source), first);
  } else if (source.layout == BULK_LAYOUT_PAIRS) {
    ConvertRows(static_cast<const PairedBulkSource&>(source), first);
  } else {
    ConvertPart(source, first);
  }
  if (!IsOneArray()) WriteLengths(first);
  return m_row - first;
}

// A value that can't be converted at all is an error of its row. The others can still be had.
template <class Source>
void SqlToCBulkConverterWrapper::ConvertRows(Source source, std::uint32_t first) {
  while (source.rowCount > 0) {
    const std::uint32_t start = m_row;
    try {
      ConvertPart(source, first);
    } catch (ErrorException& error) {
      m_rowset.Report(m_row++, m_column, error);
    }
    source.Skip(m_row - start);
  }
}

// Goes on behind the rows that are done. `first` is the one whose length stands first in `m_lengths`.
void SqlToCBulkConverterWrapper::ConvertPart(const SqlToCBulkSource& source, std::uint32_t first) {
  BulkTarget target = {
      Shift(m_buffers.data, m_row * m_buffers.stride), static_cast<std::int64_t>(m_buffers.size),
      static_cast<std::ptrdiff_t>(m_buffers.stride), Shift(m_buffers.length, m_row * m_buffers.lengthStride),
      static_cast<std::ptrdiff_t>(m_buffers.lengthStride)};
  if (!IsOneArray()) {
    target.lengths = m_lengths.data() + (m_row - first);
    target.lengthStride = sizeof(SQLLEN);
  }
  m_converter->Convert(source, target, *this);
}

void SqlToCBulkConverterWrapper::WriteLengths(std::uint32_t first) {
  for (std::uint32_t row = first; row < m_row; ++row) {
    const SQLLEN length = m_lengths[row - first];
    SQLLEN* const indicator = Shift(m_buffers.indicator, row * m_buffers.lengthStride);
    if (length == kNoLength) continue;
    if (length != SQL_NULL_DATA) {
      WriteLength(indicator, 0);
      WriteLength(Shift(m_buffers.length, row * m_buffers.lengthStride), length);
    } else if (indicator) {
      WriteLength(indicator, SQL_NULL_DATA);
    } else {
      m_rowset.Report(row, m_column, *ConversionResult::Get({CONV_NULL_INDICATOR_NOT_SUPPLIED}));
    }
  }
}

}  // namespace Kovra::ODBC
