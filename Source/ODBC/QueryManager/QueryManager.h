#pragma once

#include <memory>

#include "DSI/Core/IStatement.h"
#include "DSI/Execution/IDataEngine.h"
#include "ODBC/Cursor/ForwardOnlyCursor.h"
#include "ODBC/QueryManager/QueryExecutor.h"

namespace Kovra::ODBC {

// The query that a statement has prepared or executed, with its results, one of which is current, and the
// cursor on that one. Used under the statement's lock.
class QueryManager {
 public:
  // Has the data source prepare the text. The token ends that, with HY008.
  QueryManager(DSI::IStatement& statement, Driver& driver, DiagManager& diagnostics, const kovra_wstring& sql,
               DSI::IDataEngine::Purpose purpose, std::stop_token stop);
  // Of a catalog function, which is executed as a query is.
  QueryManager(DSI::IStatement& statement, DSI::CatalogCall call);

  // The columns that executing will give; null when there will be none or nobody knows yet.
  const std::shared_ptr<const DSI::DSIResultSetColumns>& GetPreparedColumns() const {
    return m_preparedColumns;
  }
  SQLSMALLINT GetNumParams() const { return static_cast<SQLSMALLINT>(m_dsiExecutor->GetNumParams()); }

  // Lets the query describe its parameters,
  void PopulateParameters(ImplParamDescriptor& ipd) {
    if (GetNumParams() > 0) ipd.Populate(*m_dsiExecutor);
  }
  // or tells it where the application will.
  void SetParameterLookup(ImplParamDescriptor& ipd) {
    if (GetNumParams() > 0) m_dsiExecutor->SetParameterLookup(ipd);
  }

  // Runs the query, again if it ran before; the first of its results is then current. The token ends this and
  // the reading of the results, with HY008. Answers as QueryExecutor does.
  SQLRETURN Execute(const AppDescriptor& apd, const ImplParamDescriptor& ipd, std::stop_token stop);
  // While the application sends values for parameters: the next one, or the end of the execution.
  SQLRETURN MoveToNextValue(const AppDescriptor& apd, const ImplParamDescriptor& ipd, std::stop_token stop);
  QueryExecutor* GetQueryExecutor() { return m_queryExecutor ? &*m_queryExecutor : nullptr; }
  bool HasOnlyZeroRowCounts() const { return m_dsiExecutor->GetResults().HasOnlyZeroRowCounts(); }
  // Null when there is none.
  DSI::IResult* GetCurrentResult() const { return m_dsiExecutor->GetResults().GetCurrentResult(); }
  // Returns SQL_NO_DATA after the last result, or SQL_ERROR if the execution only then turns out to have
  // failed.
  SQLRETURN MoveToNextResult(const AppDescriptor& apd, const ImplParamDescriptor& ipd);

  // On the current result, which must have rows.
  void OpenCursor(Driver& driver, DiagManager& diagnostics, ExpectedTypes& expectedTypes);
  ForwardOnlyCursor* GetCursor() const { return m_cursor.get(); }  // null when none is open
  // The open cursor, after telling the data source how many rows the next fetch is likely to want.
  ForwardOnlyCursor& PrepareFetch(SQLULEN rowsetSize) {
    if (rowsetSize != m_rowsetSize) SetRowsetSize(rowsetSize);
    return *m_cursor;
  }
  // The application is through with the results.
  void CloseCursor() noexcept;

 private:
  void LearnColumns();
  void SetRowsetSize(SQLULEN rowsetSize);

  DSI::IStatement& m_statement;
  // In the order in which they depend on each other.
  const std::unique_ptr<DSI::IDataEngine> m_dataEngine;
  const std::unique_ptr<DSI::IQueryExecutor> m_dsiExecutor;
  std::optional<QueryExecutor> m_queryExecutor;  // catalog functions have none
  std::shared_ptr<const DSI::DSIResultSetColumns> m_preparedColumns;
  std::unique_ptr<ForwardOnlyCursor> m_cursor;
  SQLULEN m_rowsetSize;  // as the data source knows it
};

}  // namespace Kovra::ODBC
