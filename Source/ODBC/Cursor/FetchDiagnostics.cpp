/*
 * Turns conversion results, exceptions and data source warnings into diagnostic records with a
 * position in the rowset, and into row statuses. Truncations collect in m_truncations and are
 * posted when the array is full or the rowset ends, while errors are posted or thrown at once.
 */
#include "ODBC/Cursor/FetchDiagnostics.h"

#include <span>

#include "Support/Tools/Trace.h"

namespace Kovra::ODBC {
namespace {

// Describes the only two warnings that a conversion can have.
DiagManager::Truncation ToTruncation(const ConversionResult& warning, SQLULEN row, SQLUSMALLINT column) {
  return {warning.GetKind() == CONV_FRACTIONAL_TRUNCATION ? DIAG_01S07 : DIAG_01004,
          static_cast<std::int32_t>(row + 1), column};
}

}  // namespace

void ThrowAtColumn(SQLUSMALLINT column, const DiagCondition& condition) {
  KOVRA_THROW(ODBCException(condition, {}, /*row=*/0, column));
}

void FetchDiagnostics::PostWarning(const ErrorException& warning) {
  // A warning without a column isn't about a value, so it doesn't affect the status of a row.
  if (warning.GetColumnNumber() == ErrorException::kUnknown) return m_diagnostics.PostWarning(warning);
  // The argument is const, so the row goes into a copy. A row number that the data source has set
  // itself is kept.
  ErrorException withRow = warning;
  withRow.SetRowNumber(m_rowNumber, /*overwrite=*/false);
  m_diagnostics.PostWarning(withRow);
  UpdateRowStatus(SQL_ROW_SUCCESS_WITH_INFO);
}

void FetchDiagnostics::Report(ErrorException& error, SQLULEN row, SQLUSMALLINT column) {
  error.SetRowNumber(static_cast<std::int32_t>(row + 1), /*overwrite=*/false);
  error.SetColumnNumber(column, /*overwrite=*/false);
  m_diagnostics.PostError(error);
}

SQLUSMALLINT FetchDiagnostics::Report(const ConversionResult& result, SQLULEN row, SQLUSMALLINT column) {
  if (!result.IsError()) {
    // The 101st truncation first posts the 100 pending ones and then takes element 0.
    if (m_truncationCount == m_truncations.size()) PostTruncations();
    m_truncations[m_truncationCount++] = ToTruncation(result, row, column);
    return SQL_ROW_SUCCESS_WITH_INFO;
  }
  try {
    // If this returns, the diagnostics have accepted the result without throwing, so the row only
    // gets a warning.
    PostOrThrow(result, row, column);
    return SQL_ROW_SUCCESS_WITH_INFO;
  } catch (const ErrorException& error) {
    m_diagnostics.PostError(error);
    return SQL_ROW_ERROR;
  }
}

void FetchDiagnostics::PostOrThrow(const ConversionResult& result, SQLULEN row, SQLUSMALLINT column) {
  if (!result.IsError()) return m_diagnostics.PostTruncation(ToTruncation(result, row, column));
  const auto rowNumber = static_cast<std::int32_t>(row + 1);
  std::int32_t quotedNumber = rowNumber;
  if (result.GetKind() == CONV_NUMERIC_OUT_OF_RANGE) {  // Only this message quotes the row.
    // With 200 rows before this rowset, row 4 is quoted as 205, but its record says 5. A number
    // too large for the 32-bit field is quoted as 0.
    const SQLULEN numberInResult = m_rowCount + row + 1;
    constexpr std::int32_t kUnknownRow = 0;
    quotedNumber =
        std::in_range<std::int32_t>(numberInResult) ? static_cast<std::int32_t>(numberInResult) : kUnknownRow;
  }
  try {
    result.PostToDiagnostics(m_diagnostics, column, quotedNumber, /*throwErrors=*/true);
  } catch (ErrorException& error) {
    // The exception may carry the quoted number, so the position in the rowset has to replace it.
    error.SetRowNumber(rowNumber, /*overwrite=*/true);
    throw;
  }
}

void FetchDiagnostics::PostTruncations() {
  m_diagnostics.PostTruncations(std::span(m_truncations).first(m_truncationCount));
  m_truncationCount = 0;
}

}  // namespace Kovra::ODBC
