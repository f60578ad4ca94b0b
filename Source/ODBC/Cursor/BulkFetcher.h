#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "DSI/Results/IResult.h"
#include "ODBC/Cursor/BoundColumn.h"
#include "ODBC/Cursor/FetchDiagnostics.h"
#include "ODBC/DataProcessing/SqlToCBulkConverterWrapper.h"

namespace Kovra::ODBC {

// Fills a rowset column by column (bulk fetch), for results that hold their rows in columns.
// ForwardOnlyCursor owns it and uses it for rowsets of more than one row, under the statement lock.
//
// A `generation` argument is the value that AppDescriptor::GetGeneration had when `columns` were built.
class BulkFetcher final : private IBulkRowset {
 public:
  // The arguments must outlive the fetcher.
  BulkFetcher(DSI::IResult& result, const TypeFactoryProvider& types, FetchDiagnostics& diagnostics)
      : m_result(result), m_types(types), m_diagnostics(diagnostics) {}
  BulkFetcher(const BulkFetcher&) = delete;
  BulkFetcher& operator=(const BulkFetcher&) = delete;

  // Returns whether the result and the converters support a bulk fetch of these columns, and prepares for it
  // if they do. The result is consulted once for each generation.
  bool CanFetch(const std::vector<BoundColumn>& columns, std::uint64_t generation) {
    if (generation != m_generation) CreateWriters(columns, generation);
    return !m_writers.empty();
  }

  // Fetches up to `maxRows` rows and returns their number. `prepareBuffers` may run many times, always before
  // values are written; it must call SetBuffers the first time. Throws HY000 if the result delivers more or
  // fewer rows than it reports.
  SQLULEN Fetch(SQLULEN maxRows, const std::function<void()>& prepareBuffers);

  // Sets the application buffers of the rowset, which have room for `rowCapacity` rows. The bindings may have
  // changed since CanFetch, while the fetch waited for its first row. A rebound column then uses its new
  // buffer, an unbound column is skipped, and a newly bound column is first written in the next rowset.
  void SetBuffers(std::span<const BoundColumn> columns, std::uint64_t generation, SQLULEN rowCapacity,
                  std::uintptr_t bindOffset, SQLULEN bindType);

  // Returns how many rows of the latest rowset have `status`, which must be SQL_ROW_ERROR or
  // SQL_ROW_SUCCESS_WITH_INFO.
  SQLULEN CountRowsWithStatus(SQLUSMALLINT status) const { return std::ranges::count(m_rowStatuses, status); }
  // Writes the row statuses of the latest rowset. `statuses` has one element for each fetched row.
  void CopyStatusesTo(std::span<SQLUSMALLINT> statuses) const {
    std::fill(std::ranges::copy(m_rowStatuses, statuses.begin()).out, statuses.end(), SQL_ROW_SUCCESS);
  }

 private:
  void PrepareBuffers() override { (*m_prepareBuffers)(); }
  void Report(SQLULEN row, SQLUSMALLINT column, const ConversionResult& result) override;
  void Report(SQLULEN row, SQLUSMALLINT column, ErrorException& error) override;

  void CreateWriters(std::span<const BoundColumn> columns, std::uint64_t generation);
  std::unique_ptr<ISqlToCBulkConverter> CreateConverter(const BoundColumn& column) const;
  void UpdateRowStatus(SQLULEN row, SQLUSMALLINT status);

  DSI::IResult& m_result;
  const TypeFactoryProvider& m_types;
  FetchDiagnostics& m_diagnostics;

  // One writer for each bound column; empty if the bindings don't allow a bulk fetch.
  std::vector<std::unique_ptr<SqlToCBulkConverterWrapper>> m_writers;
  std::vector<DSI::IBulkColumn*> m_writerPointers;  // m_writers in the form that IResult::BulkFetch takes
  std::uint64_t m_generation = 0;                   // the ARD generation that m_writers were created for

  const std::function<void()>* m_prepareBuffers = nullptr;  // valid during Fetch
  std::vector<SQLUSMALLINT> m_rowStatuses;  // ends at the last row that has a warning or an error
};

}  // namespace Kovra::ODBC
