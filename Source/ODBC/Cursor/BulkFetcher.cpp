/*
 * Fetches a rowset in bulk: the result hands whole columns to one writer for each bound column,
 * which converts the values into the application's arrays. CanFetch has to come first, because it
 * creates the writers. Fetch then drives the result, and its callback leads to SetBuffers before
 * values are written. The Report overrides pass conversion problems on to FetchDiagnostics and
 * keep the worst status of a row in m_rowStatuses.
 */
#include "ODBC/Cursor/BulkFetcher.h"

#include <utility>

#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::ODBC {

// Leaves m_writers empty unless every column can be fetched in bulk.
void BulkFetcher::CreateWriters(std::span<const BoundColumn> columns, std::uint64_t generation) {
  // Recorded before the checks, so that a refusal is remembered too: CanFetch then sees the same
  // generation and doesn't ask the result again.
  m_generation = generation;
  m_writers.clear();
  m_writerPointers.clear();
  std::vector<std::uint16_t> indexes;
  for (const BoundColumn& column : columns) indexes.push_back(static_cast<std::uint16_t>(column.number - 1));
  if (indexes.empty() || !m_result.SupportsBulkFetch(indexes)) return;

  // The base class is private, so make_unique couldn't do this conversion itself.
  IBulkRowset& rowset = *this;
  std::vector<std::unique_ptr<SqlToCBulkConverterWrapper>> writers;
  for (const BoundColumn& column : columns) {
    auto converter = CreateConverter(column);
    if (!converter) return;
    writers.push_back(std::make_unique<SqlToCBulkConverterWrapper>(rowset, column.number));
    writers.back()->SetConverter(std::move(converter));
    m_writerPointers.push_back(writers.back().get());
  }
  // Moving the vector leaves the wrappers where they are on the heap, so m_writerPointers stays
  // valid.
  m_writers = std::move(writers);
}

std::unique_ptr<ISqlToCBulkConverter> BulkFetcher::CreateConverter(const BoundColumn& column) const {
  return m_types.GetSqlConverterFactory().CreateNewSqlToCBulkConverter(*column.sqlType,
                                                                       column.retriever.GetType());
}

SQLULEN BulkFetcher::Fetch(SQLULEN maxRows, const std::function<void()>& prepareBuffers) {
  m_prepareBuffers = &prepareBuffers;
  m_rowStatuses.clear();
  for (const auto& writer : m_writers) writer->BeginRowset();
  SQLULEN count = 0;
  while (count < maxRows) {
    // The result may deliver fewer rows than requested. With maxRows 100, deliveries of 60 and 40
    // end the loop at 100, while 60 followed by 0 ends it at 60.
    const SQLULEN fetched = m_result.BulkFetch(maxRows - count, m_writerPointers);
    count += fetched;
    for (const auto& writer : m_writers)
      if (writer->GetRowCount() != count) kErrors.wrongRowCount.Throw();
    if (fetched == 0) break;
  }
  return count;
}

void BulkFetcher::SetBuffers(std::span<const BoundColumn> columns, std::uint64_t generation,
                             SQLULEN rowCapacity, std::uintptr_t bindOffset, SQLULEN bindType) {
  const bool isByColumn = bindType == SQL_BIND_BY_COLUMN;
  for (const auto& writer : m_writers) {
    const SQLUSMALLINT number = writer->GetColumnIndex() + 1;
    const auto column = std::ranges::find(columns, number, &BoundColumn::number);
    const bool isBound = column != columns.end();
    // m_generation keeps its old value here, so the next CanFetch creates new writers, which is
    // when a newly bound column gets one.
    if (generation != m_generation) {
      auto converter = isBound ? CreateConverter(*column) : nullptr;
      if (isBound && !converter) ThrowAtColumn(number, kErrors.cannotConvert);
      writer->SetConverter(std::move(converter));
    }
    if (!isBound) {
      writer->SetBuffers({}, rowCapacity);
      continue;
    }
    writer->SetBuffers({.data = AddOffset(column->binding.data, bindOffset),
                        .elementSize = column->elementSize,
                        .dataStride = isByColumn ? column->elementSize : bindType,
                        .length = AddOffset(column->binding.length, bindOffset),
                        .indicator = AddOffset(column->binding.indicator, bindOffset),
                        .lengthStride = isByColumn ? sizeof(SQLLEN) : bindType},
                       rowCapacity);
  }
}

void BulkFetcher::Report(SQLULEN row, SQLUSMALLINT column, const ConversionResult& result) {
  UpdateRowStatus(row, m_diagnostics.Report(result, row, column));
}

void BulkFetcher::Report(SQLULEN row, SQLUSMALLINT column, ErrorException& error) {
  m_diagnostics.Report(error, row, column);
  UpdateRowStatus(row, SQL_ROW_ERROR);
}

void BulkFetcher::UpdateRowStatus(SQLULEN row, SQLUSMALLINT status) {
  // If the first problem is in row 5, the vector grows to 6 elements, and rows 0 to 4 count as
  // successful.
  if (row >= m_rowStatuses.size()) m_rowStatuses.resize(row + 1, SQL_ROW_SUCCESS);
  m_rowStatuses[row] = GetWorseStatus(m_rowStatuses[row], status);
}

}  // namespace Kovra::ODBC
