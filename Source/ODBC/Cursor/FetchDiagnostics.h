#pragma once

#include <array>
#include <cstdint>
#include <utility>

#include "ODBC/ODBCDiagnostics/DiagManager.h"
#include "Support/TypedDataWrapper/Conversion/ConversionResult.h"

namespace Kovra::ODBC {

// Returns the more severe of two row statuses (SQL_ROW_SUCCESS, SQL_ROW_SUCCESS_WITH_INFO, SQL_ROW_ERROR).
inline SQLUSMALLINT GetWorseStatus(SQLUSMALLINT a, SQLUSMALLINT b) {
  return a == SQL_ROW_ERROR || b == SQL_ROW_SUCCESS ? a : b;
}

// Throws an error whose diagnostic record names a column but no row.
[[noreturn]] void ThrowAtColumn(SQLUSMALLINT column, const DiagCondition& condition);

// Posts errors and warnings about single values to the statement's diagnostics, with their position in the
// rowset. While a cursor is open, this class is also the data source's warning listener, because the data
// source doesn't know a value's row in the rowset. ForwardOnlyCursor owns it, and it is used under the
// statement lock.
//
// `row` arguments count from 0, and `column` arguments from 1. The reporting functions are marked cold, which
// keeps them from slowing down the fetch loop.
class FetchDiagnostics final : public DSI::IWarningListener {
 public:
  // `rowCount` is the cursor's number of rows before the current rowset.
  FetchDiagnostics(DiagManager& diagnostics, const SQLULEN& rowCount)
      : m_diagnostics(diagnostics), m_rowCount(rowCount) {}

  void BeginRowset() {
    m_truncationCount = 0;
    m_rowStatus = SQL_ROW_SUCCESS;  // A warning during SQLGetData may have changed it.
  }
  void EndRowset() {
    if (m_truncationCount > 0) PostTruncations();
  }

  // Sets the row that the data source's next warnings refer to.
  void SetRow(SQLULEN row) { m_rowNumber = static_cast<std::int32_t>(row + 1); }
  // Makes the data source's next warnings refer to no row. A bulk fetch needs this, because it has no current
  // row.
  void ClearRow() { m_rowNumber = ErrorException::kUnknown; }
  // Sets the current row's status, unless it is already worse. The data source's warnings about values set it
  // to SQL_ROW_SUCCESS_WITH_INFO.
  void UpdateRowStatus(SQLUSMALLINT status) { m_rowStatus = GetWorseStatus(m_rowStatus, status); }
  // Returns the current row's status, and resets it for the next row.
  SQLUSMALLINT TakeRowStatus() {
    if (m_rowStatus == SQL_ROW_SUCCESS) [[likely]]
      return SQL_ROW_SUCCESS;
    return std::exchange(m_rowStatus, SQL_ROW_SUCCESS);
  }

  // Reports a conversion's warning or error, and returns the row status that it causes. A warning may be held
  // back until EndRowset.
  [[gnu::cold]] SQLUSMALLINT Report(const ConversionResult& result, SQLULEN row, SQLUSMALLINT column);
  // Posts a conversion's warning, or throws its error. A record holds the row's number in the rowset, but the
  // message of an error may quote the number in the whole result, by which a user can find the row.
  [[gnu::cold]] void PostOrThrow(const ConversionResult& result, SQLULEN row, SQLUSMALLINT column);
  // Reports an exception that reading or converting a value has thrown.
  [[gnu::cold]] void Report(ErrorException& error, SQLULEN row, SQLUSMALLINT column);

  void PostError(const ErrorException& error) override { m_diagnostics.PostError(error); }
  void PostWarning(const ErrorException& warning) override;

 private:
  static constexpr std::size_t kMaxPendingTruncations = 100;

  [[gnu::cold]] void PostTruncations();

  DiagManager& m_diagnostics;
  const SQLULEN& m_rowCount;
  std::int32_t m_rowNumber = 1;
  SQLUSMALLINT m_rowStatus = SQL_ROW_SUCCESS;

  // Every value of a rowset may be truncated, so these warnings are posted in batches.
  std::size_t m_truncationCount = 0;
  std::array<DiagManager::Truncation, kMaxPendingTruncations> m_truncations;
};

}  // namespace Kovra::ODBC
