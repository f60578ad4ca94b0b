#pragma once

#include <memory>

#include "DSI/Core/IStatement.h"
#include "DSI/Execution/IDataEngine.h"
#include "ODBC/Cursor/ForwardOnlyCursor.h"
#include "ODBC/QueryManager/QueryExecutor.h"

namespace Kovra::ODBC {

// Holds a statement's prepared or executed query, its results, and the cursor on the current result.
// Statement owns it, and it is used under the statement lock.
class QueryManager {
 public:
  // Prepares `sql` in the data source. Throws HY008 if `stop` cancels the preparation.
  QueryManager(DSI::IStatement& statement, Driver& driver, DiagManager& diagnostics, const kovra_wstring& sql,
               DSI::IDataEngine::Purpose purpose, std::stop_token stop);
  // Prepares a catalog function, which Execute then runs like a query.
  QueryManager(DSI::IStatement& statement, DSI::CatalogCall call);

  // Returns the columns that an execution will produce, or null if there are none or they aren't known yet.
  const std::shared_ptr<const DSI::DSIResultSetColumns>& GetPreparedColumns() const {
    return m_preparedColumns;
  }
  SQLSMALLINT GetNumParams() const { return static_cast<SQLSMALLINT>(m_dsiExecutor->GetNumParams()); }

  // Fills the IPD with the data source's descriptions of the parameters.
  void PopulateParameters(ImplParamDescriptor& ipd) {
    if (GetNumParams() > 0) ipd.Populate(*m_dsiExecutor);
  }
  // Lets the data source look up the application's descriptions of the parameters in the IPD.
  void SetParameterLookup(ImplParamDescriptor& ipd) {
    if (GetNumParams() > 0) m_dsiExecutor->SetParameterLookup(ipd);
  }

  // Executes the query, which may have been executed before, and makes its first result current. `stop`
  // cancels the execution and the later reading of its results with HY008. Returns the same codes as
  // QueryExecutor::Execute.
  SQLRETURN Execute(const AppDescriptor& apd, const ImplParamDescriptor& ipd, std::stop_token stop);
  // Moves to the next data-at-execution value, or completes the execution after the last one.
  SQLRETURN MoveToNextValue(const AppDescriptor& apd, const ImplParamDescriptor& ipd, std::stop_token stop);
  QueryExecutor* GetQueryExecutor() { return m_queryExecutor ? &*m_queryExecutor : nullptr; }
  bool HasOnlyZeroRowCounts() const { return m_dsiExecutor->GetResults().HasOnlyZeroRowCounts(); }
  // Returns the current result, or null if there is none.
  DSI::IResult* GetCurrentResult() const { return m_dsiExecutor->GetResults().GetCurrentResult(); }
  // Returns SQL_SUCCESS if there is another result, and SQL_NO_DATA if there is none. Returns SQL_ERROR if
  // the data source reports after the last result that the execution failed.
  SQLRETURN MoveToNextResult(const AppDescriptor& apd, const ImplParamDescriptor& ipd);

  // Opens a cursor on the current result, which must be a result set.
  void OpenCursor(Driver& driver, DiagManager& diagnostics, ExpectedTypes& expectedTypes);
  ForwardOnlyCursor* GetCursor() const { return m_cursor.get(); }  // null if no cursor is open
  // Passes the rowset size to the data source as a hint, and returns the cursor, which must be open.
  ForwardOnlyCursor& PrepareFetch(SQLULEN rowsetSize) {
    if (rowsetSize != m_rowsetSize) SetRowsetSize(rowsetSize);
    return *m_cursor;
  }
  // Closes the cursor, if one is open. Its result stays current.
  void CloseCursor() noexcept { m_cursor.reset(); }
  // Closes the cursor and notifies the data source that the results are no longer needed.
  void CloseResults() noexcept;

 private:
  void UpdatePreparedColumns();
  void SetRowsetSize(SQLULEN rowsetSize);

  DSI::IStatement& m_statement;
  // These members may refer to the ones above them, so their order matters for destruction.
  const std::unique_ptr<DSI::IDataEngine> m_dataEngine;
  const std::unique_ptr<DSI::IQueryExecutor> m_dsiExecutor;
  std::optional<QueryExecutor> m_queryExecutor;  // empty for catalog functions
  std::shared_ptr<const DSI::DSIResultSetColumns> m_preparedColumns;
  std::unique_ptr<ForwardOnlyCursor> m_cursor;
  SQLULEN m_rowsetSize;  // the most recent rowset size hint
};

}  // namespace Kovra::ODBC
