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
// while they run; Connection.h gives the order of the locks. SQLCancel cancels a running function without
// taking the statement lock.
class Statement : public HandleObject, public TaskHost {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_STMT;

  Statement(std::shared_ptr<Connection> connection, std::unique_ptr<DSI::IStatement> statement);
  ~Statement() override;

  EncodingType GetAnsiEncoding() const override { return m_connection->GetAnsiEncoding(); }
  Connection& GetParentConnection() const { return *m_connection; }
  DSI::IStatement& GetDSIStatement() const { return *m_statement; }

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
  SQLRETURN SQLFreeStmt(SQLUSMALLINT option);  // never SQL_DROP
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

  // `arguments` are those of the ODBC function, in its order.
  SQLRETURN ExecuteCatalogFunction(DSI::CatalogFunction function, const std::vector<Variant>& arguments);

  // What the connection asks and tells its statements, at any time and from any thread. It may hold its own
  // lock, so none of these may ask for it.

  // The handle is being freed: waits for the call in progress, then gives up the query and its results. Later
  // calls are refused.
  void Close() noexcept;
  bool IsInCursorState() const { return m_state >= StatementState::S5; }
  bool IsInNeedDataState() const { return m_needDataState != NeedDataState::None; }
  // SQL_COMMIT or SQL_ROLLBACK ended the transaction: closes or keeps the cursor as the data source wants it.
  void EndTransaction(SQLSMALLINT completionType);
  // Sets an attribute as SQLSetStmtAttr does and returns what it was. For attributes that statements inherit.
  std::uint64_t ReplaceAttribute(SQLINTEGER attribute, std::uint64_t value) {
    return m_attributes.ReplaceAttribute(attribute, value);
  }
  // An explicitly allocated descriptor is being freed: where the statement uses it, its own takes over.
  void DropDescriptor(AppDescriptor& descriptor) {
    m_apd.Drop(descriptor);
    m_ard.Drop(descriptor);
  }

  // Ends the function that runs, from any thread and without waiting for it. False if none runs.
  bool CancelRunningCall() { return m_cancellation.Cancel(); }
  // The same for an asynchronous call only.
  void CancelPendingTask() {
    if (HasPendingTask()) m_cancellation.Cancel();
  }

  // Whether SQLExecDirect or SQLExecute would answer SQL_NEED_DATA now.
  bool WillNeedData(const kovra_wstring& text);
  bool WillNeedData();

  void OnTaskStarted() override { m_cancellation.ExpectCall(); }
  void OnTaskFinished() override { m_cancellation.EndCall(); }
  // Answers a function that can't run beside an asynchronous call, and leaves the call's diagnostics alone.
  template <class... Arguments>
  SQLRETURN RefuseBesideTask(const Arguments&...) {
    return RefuseAside(kSequence);
  }
  SQLRETURN RefuseBesideTask(SQLINTEGER attribute, const ValueIn&);  // SQLSetStmtAttr

 private:
  friend class StatementAttributes;

  template <class Body>
  SQLRETURN RunInState(const StatementFunction& function, Body&& body);
  template <class Body>
  SQLRETURN RunReading(const StatementFunction& function, Body&& body);
  template <class Body>
  SQLRETURN RunExecution(const StatementFunction& function, Body&& body);
  SQLRETURN EndCanceledWait(const StatementFunction& function);
  [[noreturn]] void ThrowCanceled();
  void CheckNeedDataState(const StatementFunction& function);
  void CheckExecutable(const StatementFunction& function);
  SQLRETURN RefuseAside(const DiagCondition& refusal);

  void Prepare(const kovra_wstring& text, DSI::IDataEngine::Purpose purpose, const std::stop_token& stop);
  bool IsAutoIpdEnabled() const;
  void PopulateParameters();
  void KeepBoundTypes();
  SQLRETURN Execute(std::stop_token stop);
  template <class Step>
  SQLRETURN RunStep(Step&& step);
  SQLRETURN Fetch(SQLSMALLINT orientation);
  void LogAttribute(const char* function, SQLINTEGER attribute) const;

  // Where a function leaves the statement:
  void EnterResult();    // S4 or S5, as the current result has it
  void ReturnToQuery();  // S2 or S3 after a prepared query, or S1
  void DropQuery();      // S1
  void CloseResults();   // as ReturnToQuery, and the application is through with them

  const std::shared_ptr<Connection> m_connection;
  const std::unique_ptr<DSI::IStatement> m_statement;

  const std::shared_ptr<ImplParamDescriptor> m_ipd;
  const std::shared_ptr<ImplRowDescriptor> m_ird;

  StatementAttributes m_attributes;

  LightMutex m_statementLock;  // the statement lock; guards the next four members
  UsedDescriptor m_apd;
  UsedDescriptor m_ard;
  std::unique_ptr<QueryManager> m_query;  // null in S1 only
  bool m_isOnLaterResult = false;         // SQLMoreResults has left the first result
  // Anyone may read these.
  std::atomic<bool> m_isPrepared = false;  // by SQLPrepare, so that it outlives its results
  std::atomic<StatementState> m_state = StatementState::S1;
  std::atomic<NeedDataState> m_needDataState = NeedDataState::None;

  Cancellation m_cancellation;
  std::atomic<bool> m_isClosed = false;
};

}  // namespace Kovra::ODBC
