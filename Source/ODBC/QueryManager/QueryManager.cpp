/*
 * Carries one query or catalog function from preparation to its last result. The constructors
 * prepare it, Execute and MoveToNextValue run it, and MoveToNextResult steps through the results
 * while a cursor reads the current one. Queries run through m_queryExecutor, which handles their
 * parameters, whereas catalog functions leave it empty and run directly on m_dsiExecutor.
 */
#include "ODBC/QueryManager/QueryManager.h"

#include "DSI/Core/DSIProperties.h"

namespace Kovra::ODBC {

QueryManager::QueryManager(DSI::IStatement& statement, Driver& driver, DiagManager& diagnostics,
                           const kovra_wstring& sql, DSI::IDataEngine::Purpose purpose, std::stop_token stop)
    : m_statement(statement),
      m_dataEngine(statement.CreateDataEngine()),
      m_dsiExecutor(m_dataEngine->Prepare(sql, purpose, std::move(stop))),
      m_rowsetSize(statement.Get(DSI::DSI_STMT_ROWSET_SIZE)) {
  m_queryExecutor.emplace(*m_dsiExecutor, statement, driver, diagnostics);
  // For a direct execution the columns stay null here, and UpdatePreparedColumns takes them from
  // the first result.
  if (purpose == DSI::IDataEngine::Purpose::Prepare) m_preparedColumns = m_dsiExecutor->GetPrepareMetadata();
}

QueryManager::QueryManager(DSI::IStatement& statement, DSI::CatalogCall call)
    : m_statement(statement),
      m_dataEngine(statement.CreateDataEngine()),
      m_dsiExecutor(m_dataEngine->PrepareCatalogFunction(std::move(call))),
      m_rowsetSize(statement.Get(DSI::DSI_STMT_ROWSET_SIZE)) {}

SQLRETURN QueryManager::Execute(const AppDescriptor& apd, const ImplParamDescriptor& ipd,
                                std::stop_token stop) {
  m_cursor.reset();  // The execution destroys the result that the cursor reads.
  SQLRETURN result = SQL_SUCCESS;
  if (m_queryExecutor) {
    result = m_queryExecutor->Execute(apd, ipd, std::move(stop));
  } else {
    m_dsiExecutor->Execute(std::move(stop));
  }
  if (result != SQL_NEED_DATA) UpdatePreparedColumns();
  return result;
}

SQLRETURN QueryManager::MoveToNextValue(const AppDescriptor& apd, const ImplParamDescriptor& ipd,
                                        std::stop_token stop) {
  // Only a query can have returned SQL_NEED_DATA, because Execute returns SQL_SUCCESS for catalog
  // functions, so m_queryExecutor is set here.
  const SQLRETURN result = m_queryExecutor->MoveToNextValue(apd, ipd, std::move(stop));
  if (result != SQL_NEED_DATA) UpdatePreparedColumns();
  return result;
}

void QueryManager::UpdatePreparedColumns() {
  const DSI::IResult* result = GetCurrentResult();
  // Columns that are already known are kept, so executing the query again doesn't replace them.
  if (!m_preparedColumns && result) m_preparedColumns = result->GetSelectColumns();
}

SQLRETURN QueryManager::MoveToNextResult(const AppDescriptor& apd, const ImplParamDescriptor& ipd) {
  m_cursor.reset();
  const bool hasResult = m_dsiExecutor->GetResults().MoveToNextResult();
  // This must follow the move, even one that finds no further result, because some statuses and a
  // late failure become known only then.
  if (m_queryExecutor && m_queryExecutor->Continue(apd, ipd) == SQL_ERROR) return SQL_ERROR;
  return hasResult ? SQL_SUCCESS : SQL_NO_DATA;
}

void QueryManager::OpenCursor(Driver& driver, DiagManager& diagnostics, ExpectedTypes& expectedTypes) {
  m_cursor = std::make_unique<ForwardOnlyCursor>(m_statement, *GetCurrentResult(), driver, diagnostics,
                                                 &expectedTypes);
}

void QueryManager::SetRowsetSize(SQLULEN rowsetSize) {
  const AttributeData wanted(rowsetSize);
  const bool isSupported = m_statement.IsValueSupported(DSI::DSI_STMT_ROWSET_SIZE, wanted);
  const auto value =
      isSupported ? wanted : m_statement.GetClosestSupportedValue(DSI::DSI_STMT_ROWSET_SIZE, wanted);
  if (value) m_statement.SetProperty(DSI::DSI_STMT_ROWSET_SIZE, *value);
  // Stores the requested size, not the accepted one. If 500 is requested and 100 is set, the next
  // PrepareFetch(500) still matches and skips this negotiation.
  m_rowsetSize = rowsetSize;
}

void QueryManager::CloseResults() noexcept {
  // The cursor refers to the current result, so it goes before the data source learns that the
  // results are no longer needed.
  CloseCursor();
  m_dsiExecutor->NotifyCursorClosed();
}

}  // namespace Kovra::ODBC
