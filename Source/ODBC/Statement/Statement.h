#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "DSI/Core/IStatement.h"
#include "ODBC/Connection/Connection.h"
#include "ODBC/Descriptor/ImplParamDescriptor.h"
#include "ODBC/Descriptor/ImplRowDescriptor.h"
#include "ODBC/Descriptor/UsedDescriptor.h"
#include "ODBC/Driver/HandleObject.h"
#include "ODBC/QueryManager/QueryManager.h"
#include "ODBC/Statement/Cancellation.h"
#include "ODBC/Statement/StatementAttributes.h"
#include "ODBC/Statement/StatementState.h"
#include "ODBC/Task/TaskHost.h"
#include "Support/PlatformAbstraction/Threading/LightMutex.h"

namespace Kovra::ODBC {

// The object behind a statement handle. It prepares and executes a query and lets the application read the
// results. StatementState.h lists the functions that are allowed in each state.
//
// The connection owns the statement, and any thread may call it. The ODBC functions hold the statement lock
// while they run; ARCHITECTURE.md gives the order of the locks. SQLFetch, SQLFetchScroll and SQLGetData
// require that the caller has taken it, and the others take it themselves. SQLCancel cancels a running
// function without taking the statement lock.
class Statement : public HandleObject, public TaskHost {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_STMT;

  Statement(std::shared_ptr<Connection> connection, std::unique_ptr<DSI::IStatement> statement);
  ~Statement() override;

  EncodingType GetAnsiEncoding() const override { return m_connection->GetAnsiEncoding(); }
  Connection& GetParentConnection() const { return *m_connection; }
  DSI::IStatement& GetDSIStatement() const { return *m_statement; }
  LightMutex& GetLock() const { return m_statementLock; }

  SQLRETURN SQLBindCol(SQLUSMALLINT column, SQLSMALLINT type, SQLPOINTER value, SQLLEN capacity,
                       SQLLEN* lengthOrIndicator);
  SQLRETURN SQLBindParameter(SQLUSMALLINT parameter, SQLSMALLINT direction, SQLSMALLINT cType,
                             SQLSMALLINT sqlType, SQLULEN columnSize, SQLSMALLINT decimalDigits,
                             SQLPOINTER value, SQLLEN capacity, SQLLEN* lengthOrIndicator);
  SQLRETURN SQLCancel();
  SQLRETURN SQLCloseCursor();
  SQLRETURN SQLColAttributeW(SQLUSMALLINT column, SQLUSMALLINT field, const ValueOut& text, SQLLEN* number);
  SQLRETURN SQLDescribeColW(SQLUSMALLINT column, const TextOut& name, SQLSMALLINT* type, SQLULEN* columnSize,
                            SQLSMALLINT* decimalDigits, SQLSMALLINT* nullable);
  SQLRETURN SQLDescribeParam(SQLUSMALLINT parameter, SQLSMALLINT* type, SQLULEN* parameterSize,
                             SQLSMALLINT* decimalDigits, SQLSMALLINT* nullable);
  SQLRETURN SQLExecDirectW(const kovra_wstring& text);
  SQLRETURN SQLExecute();
  SQLRETURN SQLExtendedFetch(SQLUSMALLINT orientation, SQLLEN offset, SQLULEN* rowCount,
                             SQLUSMALLINT* rowStatus);
  SQLRETURN SQLFetch();
  SQLRETURN SQLFetchScroll(SQLSMALLINT orientation, SQLLEN offset);
  SQLRETURN SQLFreeStmt(SQLUSMALLINT option);  // HandleExports.cpp handles SQL_DROP
  SQLRETURN SQLGetCursorNameW(const TextOut& name);
  SQLRETURN SQLGetData(SQLUSMALLINT column, SQLSMALLINT type, SQLPOINTER value, SQLLEN capacity,
                       SQLLEN* lengthOrIndicator);
  SQLRETURN SQLGetStmtAttrW(SQLINTEGER attribute, const ValueOut& value);
  SQLRETURN SQLMoreResults();
  SQLRETURN SQLNumParams(SQLSMALLINT* count);
  SQLRETURN SQLNumResultCols(SQLSMALLINT* count);
  SQLRETURN SQLParamData(SQLPOINTER* value);
  SQLRETURN SQLPrepareW(const kovra_wstring& text);
  SQLRETURN SQLPutData(SQLPOINTER data, SQLLEN lengthOrIndicator);
  SQLRETURN SQLRowCount(SQLLEN* count);
  SQLRETURN SQLSetCursorNameW(const kovra_wstring& name);
  SQLRETURN SQLSetPos(SQLSETPOSIROW row, SQLUSMALLINT operation, SQLUSMALLINT lockType);
  SQLRETURN SQLSetStmtAttrW(SQLINTEGER attribute, const ValueIn& value);

  // Executes a catalog function. `arguments` are the arguments of the ODBC function, in their order.
  SQLRETURN ExecuteCatalogFunction(DSI::CatalogFunction function, const std::vector<Variant>& arguments);

  // The connection calls the next six functions at any time and from any thread. It may hold the connection
  // lock at that time, so these functions must not take it.

  // Cancels the running call and waits for it, then discards the query and its results. Later calls return
  // SQL_INVALID_HANDLE. Called when the handle is being freed.
  void Close() noexcept;
  bool IsInCursorState() const { return m_state >= StatementState::S5; }
  bool IsInNeedDataState() const { return m_needDataState != NeedDataState::None; }
  // Closes or keeps the cursor after a commit or rollback, as the data source's SQL_CURSOR_COMMIT_BEHAVIOR or
  // SQL_CURSOR_ROLLBACK_BEHAVIOR demands. If `keepsResults` is true, a closed cursor's result stays current,
  // so that SQLMoreResults can still return the results after it.
  void EndTransaction(SQLSMALLINT completionType, bool keepsResults);
  // Sets an attribute that the statement inherits from its connection, and returns the old value.
  std::uint64_t ReplaceAttribute(SQLINTEGER attribute, std::uint64_t value) {
    return m_attributes.ReplaceAttribute(attribute, value);
  }
  // Switches back to the implicit descriptor wherever the statement uses `descriptor`, which is being freed.
  void DropDescriptor(AppDescriptor& descriptor) {
    m_apd.Drop(descriptor);
    m_ard.Drop(descriptor);
  }

  // Cancels the running function without waiting for it. Returns false if no function is running. Any thread
  // may call this.
  bool CancelRunningCall() { return m_cancellation.Cancel(); }
  // Like CancelRunningCall, but only if an asynchronous call is pending.
  void CancelPendingTask() {
    if (HasPendingTask()) m_cancellation.Cancel();
  }

  // Returns true if SQLExecDirect of `text`, or SQLExecute, would return SQL_NEED_DATA with the current
  // bindings.
  bool WillNeedData(const kovra_wstring& text);
  bool WillNeedData();

  void OnTaskStarted() override { m_cancellation.ExpectCall(); }
  void OnTaskFinished() override { m_cancellation.EndCall(); }
  // Fails a function that is called while an asynchronous call is pending. The diagnostic records of the
  // pending call are kept.
  template <class... Arguments>
  SQLRETURN RefuseWhileTaskPending(const Arguments&...) {
    return RefuseKeepingDiagnostics(kSequence);
  }
  SQLRETURN RefuseWhileTaskPending(SQLINTEGER attribute, const ValueIn&);  // for SQLSetStmtAttr

 private:
  friend class StatementAttributes;

  template <class Body>
  SQLRETURN RunInState(const StatementFunction& function, Body&& body);
  template <class Body>
  SQLRETURN RunLocked(const StatementFunction& function, Body&& body);
  template <class Body>
  SQLRETURN RunReading(const StatementFunction& function, Body&& body);
  template <class Body>
  SQLRETURN RunExecution(const StatementFunction& function, Body&& body);
  SQLRETURN EndCanceledWait(const StatementFunction& function);
  [[noreturn]] void ThrowCanceled();
  void CheckNeedDataState(const StatementFunction& function);
  void CheckExecutable(const StatementFunction& function);
  SQLRETURN RefuseKeepingDiagnostics(const DiagCondition& refusal);

  void Prepare(const kovra_wstring& text, DSI::IDataEngine::Purpose purpose, const std::stop_token& stop);
  bool IsAutoIpdEnabled() const;
  void PopulateParameters();
  void PinDefaultCTypes();
  SQLRETURN Execute(std::stop_token stop);
  template <class Step>
  SQLRETURN RunStep(Step&& step);
  SQLRETURN Fetch(SQLSMALLINT orientation);
  void LogAttribute(const char* function, SQLINTEGER attribute) const;

  // State transitions
  void EnterResult();    // to S5 if the current result is a result set, otherwise to S4
  void ReturnToQuery();  // to S2 or S3 if the query was prepared, otherwise to S1
  void DropQuery();      // to S1
  void CloseResults();   // closes the cursor, then does the same as ReturnToQuery

  const std::shared_ptr<Connection> m_connection;
  const std::unique_ptr<DSI::IStatement> m_statement;

  const std::shared_ptr<ImplParamDescriptor> m_ipd;
  const std::shared_ptr<ImplRowDescriptor> m_ird;

  StatementAttributes m_attributes;

  LightMutex& m_statementLock;  // the statement lock; guards the next four members
  UsedDescriptor m_apd;
  UsedDescriptor m_ard;
  std::unique_ptr<QueryManager> m_query;  // null only in S1
  bool m_isOnLaterResult = false;         // SQLMoreResults has moved past the first result
  // These are written under the statement lock, but any thread may read them without it.
  std::atomic<bool> m_isPrepared = false;  // the query came from SQLPrepare, so it outlives its results
  std::atomic<StatementState> m_state = StatementState::S1;
  std::atomic<NeedDataState> m_needDataState = NeedDataState::None;

  Cancellation m_cancellation;
  std::atomic<bool> m_isClosed = false;
};

}  // namespace Kovra::ODBC
