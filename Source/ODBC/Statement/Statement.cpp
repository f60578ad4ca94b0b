#include "ODBC/Statement/Statement.h"

#include <algorithm>
#include <climits>
#include <limits>
#include <optional>
#include <string_view>
#include <utility>

#include "DSI/Core/DSIProperties.h"
#include "ODBC/CatalogFunctions/CatalogCalls.h"
#include "ODBC/CatalogFunctions/CatalogFunctionText.h"
#include "ODBC/Driver/HandleMap.h"
#include "Sql/Scanner.h"
#include "Support/PlatformAbstraction/StepHook.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::ODBC {

using namespace StatementFunctions;

namespace {

// Returns true for the attributes that cannot be changed once a query has been prepared or executed.
bool IsCursorAttribute(SQLINTEGER attribute) {
  switch (attribute) {
    case SQL_ATTR_CURSOR_SENSITIVITY:
    case SQL_ATTR_CURSOR_SCROLLABLE:
    case SQL_ATTR_CURSOR_TYPE:
    case SQL_ATTR_CONCURRENCY:
    case SQL_ATTR_SIMULATE_CURSOR:
    case SQL_ATTR_USE_BOOKMARKS:
      return true;
    default:
      return false;
  }
}

// Counts the question marks outside of literals, quoted identifiers and comments. Those in square brackets
// are left out too, because a data source may accept [name] without reporting it. A count that is too low is
// harmless, whereas one that is too high would make the caller read a stale binding.
std::uint16_t CountParameterMarkers(std::u16string_view sql, std::string_view identifierQuote) {
  std::uint16_t count = 0;
  int openBrackets = 0;
  while (!sql.empty() && count < SHRT_MAX) {
    const auto token = Sql::ReadToken(sql, identifierQuote);
    openBrackets += token.Is('[') - token.Is(']');
    count += openBrackets == 0 && token.Is('?');
    sql.remove_prefix(token.text.size());
  }
  return count;
}

}  // namespace

Statement::Statement(std::shared_ptr<Connection> connection, std::unique_ptr<DSI::IStatement> statement)
    : HandleObject(kHandleType, connection->GetDriver(), statement->GetLog()),
      m_connection(std::move(connection)),
      m_statement(std::move(statement)),
      m_ipd(HandleMap::Create<ImplParamDescriptor>(m_connection)),
      m_ird(HandleMap::Create<ImplRowDescriptor>(m_connection)),
      m_attributes(*this),
      m_statementLock(HandleMap::FindSlot(GetHandle())->statementLock),
      m_apd(HandleMap::Create<AppDescriptor>(m_connection, AppDescriptor::Kind::Parameter)),
      m_ard(HandleMap::Create<AppDescriptor>(m_connection, AppDescriptor::Kind::Row)) {
  m_statement->RegisterWarningListener(&GetDiagManager().GetDataSourceListener());
  GetDiagManager().SetLocale(m_connection->GetDiagManager().GetLocale());
  GetDiagManager().SetODBCVersion(m_connection->GetDiagManager().GetODBCVersion());
}

Statement::~Statement() { Close(); }

void Statement::Close() noexcept {
  for (const SQLHANDLE handle : {GetHandle(), m_ipd->GetHandle(), m_ird->GetHandle(),
                                 m_apd.GetOwn()->GetHandle(), m_ard.GetOwn()->GetHandle()})
    HandleMap::Unregister(handle);
  m_isClosed = true;  // set before canceling, so that no new call starts after the cancel
  RefuseTasks();
  m_cancellation.CancelForClose();
  const std::lock_guard lock(m_statementLock);
  DropQuery();
  m_apd.UseOwn();
  m_ard.UseOwn();
}

// Wrappers for locking, state checks and cancellation
//
// An execution passes through all of these steps, and every other function starts at a later one:
//
//   1. RunExecution lets SQLCancel cancel the call, and takes the execution lock and the connection lock.
//   2. RunInState takes the statement lock.
//   3. RunLocked returns SQL_INVALID_HANDLE if another thread has freed the statement in the meantime.
//   4. Run (in HandleObject) logs the call, discards the previous call's diagnostic records, and turns any
//      exception of the next steps into a new record.
//   5. RunLocked checks the call against the state table and runs the body.
//
// RunReading, for SQLFetch and the other functions that read results, starts with step 3.

// Takes the statement lock, and runs the body if the state table allows the function in the current state.
template <class Body>
SQLRETURN Statement::RunInState(const StatementFunction& function, Body&& body) {
  const std::lock_guard lock(m_statementLock);
  return RunLocked(function, body);
}

// Like RunInState, but the caller holds the statement lock.
template <class Body>
SQLRETURN Statement::RunLocked(const StatementFunction& function, Body&& body) {
  if (m_isClosed) return SQL_INVALID_HANDLE;  // the statement was freed while this call waited for the lock
  return Run(function.name, [&] {
    if (IsInNeedDataState()) [[unlikely]] {
      CheckNeedDataState(function);
      return body();
    }
    if (function.Has(kStartsExecution)) CheckExecutable(function);
    function.GetRefusal(m_state).Enforce();
    return body();
  });
}

// Like RunLocked, for a function that reads the results of the last execution. SQLCancel cancels that
// execution while the body runs.
template <class Body>
SQLRETURN Statement::RunReading(const StatementFunction& function, Body&& body) {
  return RunLocked(function, [&] {
    const Cancellation::Reading reading(m_cancellation);
    return body();
  });
}

// Runs a function that starts or continues an execution, and takes the locks that it needs. The body receives
// the std::stop_token through which SQLCancel cancels it.
template <class Body>
SQLRETURN Statement::RunExecution(const StatementFunction& function, Body&& body) {
  const Cancellation::Call call(m_cancellation, function.Has(kStartsExecution));
  ConnectionTransactionManager& transactions = m_connection->GetTransactions();
  const bool locksConnection = function.Has(kLocksConnection) || transactions.NeedsTransaction() ||
                               !GetDriver().UsesStatementLevelLocking();
  std::optional<ExecutionLock::Guard> executionLock;
  if (locksConnection && !executionLock.emplace(m_connection->GetExecutionLock(), call.GetToken()))
    return EndCanceledWait(function);
  const auto connectionLock = locksConnection ? m_connection->Lock() : std::unique_lock<std::mutex>();
  const StepHook::ConnectionLockSteps steps(function.name);
  if (m_connection->IsClosed()) return SQL_INVALID_HANDLE;
  if (connectionLock) transactions.NotifyStatements();
  const SQLRETURN result = RunInState(function, [&] {
    const std::stop_token stop = call.GetToken();
    if (stop.stop_requested() || m_connection->IsCanceling()) ThrowCanceled();
    if (connectionLock) transactions.BeginTransaction();
    call.Begin();
    m_statement->StartTimeout();
    const SQLRETURN bodyResult = body(stop);
    // The body may have finished without noticing a cancel. Its results are unreadable nevertheless, so the
    // call must fail.
    if (!call.Complete() && (m_state >= StatementState::S4 || IsInNeedDataState())) {
      GetDiagManager().ResetHeader();
      if (!IsInNeedDataState()) CloseResults();
      ThrowCanceled();
    }
    return bodyResult;
  });
  if (connectionLock) transactions.NotifyStatements();
  return result;
}

// Completes a call that was canceled while it waited for the execution lock.
SQLRETURN Statement::EndCanceledWait(const StatementFunction& function) {
  if (!function.Has(kStartsExecution)) {
    const auto connectionLock = m_connection->LockForStatement();
    return RunInState(function, [&] { ThrowCanceled(); });
  }
  // A new execution hasn't begun, so the statement keeps its state, including an open cursor.
  const std::lock_guard lock(m_statementLock);
  if (m_isClosed) return SQL_INVALID_HANDLE;
  return Run(function.name, [] { kErrors.canceled.Throw(); });
}

// Throws HY008 and abandons the data-at-execution values that were sent so far.
void Statement::ThrowCanceled() {
  if (IsInNeedDataState()) ReturnToQuery();
  kErrors.canceled.Throw();
}

// Throws unless the function is allowed while the application is sending data-at-execution parameters.
void Statement::CheckNeedDataState(const StatementFunction& function) {
  if (&function == &kSetCursorAttribute && m_isPrepared) kTooLate.Enforce();
  function.GetRefusal(m_needDataState).Enforce();
}

// Throws if the function needs a prepared query and there is none. If a cursor is open and the data source
// allows a new execution in that state, closes the cursor.
void Statement::CheckExecutable(const StatementFunction& function) {
  if (function.Has(kNeedsPrepared) && !m_isPrepared) kSequence.Enforce();
  if (IsInCursorState() &&
      m_connection->GetDSIConnection().Get(DSI::DSI_CONN_REEXECUTE_WITH_OPEN_CURSOR) == 1)
    CloseResults();
}

// A binding that is left over from an earlier query may point to freed memory, so only the bindings of this
// query's parameter markers are read.
bool Statement::WillNeedData(const kovra_wstring& text) {
  const std::lock_guard lock(m_statementLock);
  const kovra_wstring quote = m_connection->GetDSIConnection().Get(DSI::DSI_CONN_IDENTIFIER_QUOTE_CHAR);
  return ParameterTransfer::WillPushValues(*m_apd, CountParameterMarkers(text.GetView(), quote.GetAsUtf8()));
}

bool Statement::WillNeedData() {
  const std::lock_guard lock(m_statementLock);
  return m_isPrepared && ParameterTransfer::WillPushValues(*m_apd, m_query->GetNumParams());
}

SQLRETURN Statement::RefuseKeepingDiagnostics(const DiagCondition& refusal) {
  GetDiagManager().PostTransientError(refusal);
  return SQL_ERROR;
}

SQLRETURN Statement::RefuseWhileTaskPending(SQLINTEGER attribute, const ValueIn&) {
  return RefuseKeepingDiagnostics(m_isPrepared && IsCursorAttribute(attribute) ? kTooLate : kSequence);
}

// Canceling

SQLRETURN Statement::SQLCancel() {
  if (CancelRunningCall() || HasPendingTask()) return SQL_SUCCESS;
  const bool closesCursor = GetDiagManager().IsODBCVersion(SQL_OV_ODBC2) && IsInCursorState();
  if (!closesCursor && !IsInNeedDataState()) return IsAsyncEnabled() ? SQL_SUCCESS : Run("SQLCancel", [] {});
  // No function is running, so SQLCancel abandons the data-at-execution sequence or, for an ODBC 2
  // application, closes the cursor.
  const auto connectionLock = m_connection->LockForStatement();
  return RunInState(kCancel, [&] {
    if (IsInNeedDataState()) return ReturnToQuery();
    if (!closesCursor || !IsInCursorState()) return;
    GetDiagManager().PostWarning(kErrors.cancelClosedCursor);
    CloseResults();
  });
}

// Preparing and executing

void Statement::Prepare(const kovra_wstring& text, DSI::IDataEngine::Purpose purpose,
                        const std::stop_token& stop) {
  if (text.IsNull()) kErrors.nullPointer.Throw();

  const DSI::IDriver& driver = GetDriver().GetDSIDriver();
  if (driver.Get(DSI::DSI_DRIVER_TRACE_QUERIES) == DSI::kTraceQueryText)
    KOVRA_LOG(GetLog(), LogLevel::Info, "Kovra::ODBC", "Statement", "Prepare", "Preparing query: %s",
              text.GetAsUtf8().c_str());
  DropQuery();
  const bool translates = driver.Get(DSI::DSI_DRIVER_TRANSLATE_SQL) == 1;
  m_query = std::make_unique<QueryManager>(
      *m_statement, GetDriver(), GetDiagManager(),
      translates ? m_connection->GetDSIConnection().ToNativeSQL(text, m_statement.get(), stop) : text,
      purpose, stop);
  if (purpose == DSI::IDataEngine::Purpose::Prepare && IsAutoIpdEnabled())
    PopulateParameters();
  else
    m_query->SetParameterLookup(*m_ipd);
}

bool Statement::IsAutoIpdEnabled() const {
  return m_attributes.GetAttribute(SQL_ATTR_ENABLE_AUTO_IPD).GetUIntNativeValue() == SQL_TRUE;
}

// Describes the query's parameters in the IPD. A parameter that is still bound keeps the description that the
// application gave it.
void Statement::PopulateParameters() {
  m_ipd->DropUnboundRecords(*m_apd);
  m_query->PopulateParameters(*m_ipd);
}

SQLRETURN Statement::SQLPrepareW(const kovra_wstring& text) {
  return RunExecution(kPrepare, [&](const std::stop_token& stop) {
    Prepare(text, DSI::IDataEngine::Purpose::Prepare, stop);
    m_isPrepared = true;
    ReturnToQuery();
    return SQL_SUCCESS;
  });
}

SQLRETURN Statement::SQLExecDirectW(const kovra_wstring& text) {
  return RunExecution(kExecDirect, [&](const std::stop_token& stop) {
    StepHook::ReportStep("SetCancelable_SQLExecDirect");
    Prepare(text, DSI::IDataEngine::Purpose::DirectExecute, stop);
    return Execute(stop);
  });
}

SQLRETURN Statement::SQLExecute() {
  return RunExecution(kExecute, [&](const std::stop_token& stop) {
    StepHook::ReportStep("SetCancelable_SQLExecute");
    return Execute(stop);
  });
}

// Records the current SQL type of each column that is bound as SQL_C_DEFAULT. The column then keeps its C
// type even if the execution changes its SQL type.
void Statement::PinDefaultCTypes() {
  const auto& columns = m_query->GetPreparedColumns();
  if (!columns) return;
  const auto lock = m_ard->LockBindings();
  for (const auto& [number, binding] : m_ard->GetBindings()) {
    if (binding.type.GetTDWType() == TDW_C_DEFAULT && number <= columns->GetColumnCount())
      m_ird->GetExpectedTypes().GetForBinding(number, binding, columns);
  }
}

SQLRETURN Statement::Execute(std::stop_token stop) {
  PinDefaultCTypes();
  const SQLRETURN result = RunStep([&] { return m_query->Execute(*m_apd, *m_ipd, std::move(stop)); });
  if (result == SQL_NEED_DATA) m_needDataState = NeedDataState::NeedData;
  return result;
}

// Runs an execution until it ends or needs the next data-at-execution value, and updates the state.
template <class Step>
SQLRETURN Statement::RunStep(Step&& step) {
  try {
    const SQLRETURN result = step();
    if (result == SQL_NEED_DATA) return result;
    if (result == SQL_ERROR) {
      ReturnToQuery();
      return result;
    }
    // In ODBC 2, a statement that changes no rows does not return SQL_NO_DATA.
    const bool mayBeNoData = !m_query->GetCurrentResult() || !GetDiagManager().IsODBCVersion(SQL_OV_ODBC2);
    const bool isNoData = result == SQL_SUCCESS && mayBeNoData && m_query->HasOnlyZeroRowCounts();
    EnterResult();
    return isNoData ? SQL_NO_DATA : result;
  } catch (...) {
    ReturnToQuery();
    throw;
  }
}

SQLRETURN Statement::ExecuteCatalogFunction(DSI::CatalogFunction function,
                                            const std::vector<Variant>& arguments) {
  return RunExecution(kCatalogFunction, [&](const std::stop_token& stop) {
    KOVRA_LOG(GetLog(), LogLevel::Info, "Kovra::ODBC", "Statement", kCatalogFunction.name, "%s",
              FormatCatalogFunction(function, arguments).c_str());
    if (m_state == StatementState::S4) DropQuery();
    const bool argumentsAreIdentifiers =
        m_attributes.GetAttribute(SQL_ATTR_METADATA_ID).GetUIntNativeValue() == SQL_TRUE;
    DSI::CatalogCall call = MakeCatalogCall(*m_statement, GetDriver().GetSemantics(), function, arguments,
                                            argumentsAreIdentifiers);
    DropQuery();
    m_query = std::make_unique<QueryManager>(*m_statement, std::move(call));
    return Execute(stop);
  });
}

// State transitions

void Statement::DropQuery() {
  m_needDataState = NeedDataState::None;
  m_ird->ClearColumns();
  m_isPrepared = false;
  m_isOnLaterResult = false;
  m_state = StatementState::S1;
  m_query.reset();
}

void Statement::ReturnToQuery() {
  if (!m_isPrepared) return DropQuery();
  m_needDataState = NeedDataState::None;
  if (m_query->GetQueryExecutor()) m_query->GetQueryExecutor()->Cancel();
  if (std::exchange(m_isOnLaterResult, false)) m_ird->GetExpectedTypes().Clear();
  const auto& columns = m_query->GetPreparedColumns();
  m_ird->SetColumns(columns);
  m_state = columns ? StatementState::S3 : StatementState::S2;
}

void Statement::EnterResult() {
  m_needDataState = NeedDataState::None;
  DSI::IResult* result = m_query->GetCurrentResult();
  const bool hasRows = result && result->GetResultType() == DSI::IResult::Type::ResultSet;
  if (hasRows) m_query->OpenCursor(GetDriver(), GetDiagManager(), m_ird->GetExpectedTypes());
  if (result) GetDiagManager().OnNewResult(*result);
  m_ird->SetColumns(result ? result->GetSelectColumns() : nullptr);
  m_state = hasRows ? StatementState::S5 : StatementState::S4;
}

void Statement::CloseResults() {
  const bool hadCursor = IsInCursorState();
  m_query->CloseResults();
  ReturnToQuery();
  if (hadCursor) m_attributes.RevertToSavedSettings();
}

void Statement::EndTransaction(SQLSMALLINT completionType, bool keepsResults) {
  try {
    const std::uint16_t behavior = m_connection->GetDSIConnection().Get(
        completionType == SQL_COMMIT ? DSI::DSI_CONN_CURSOR_COMMIT_BEHAVIOR
                                     : DSI::DSI_CONN_CURSOR_ROLLBACK_BEHAVIOR);
    // Return before taking the lock, so that a commit does not wait for a fetch.
    if (behavior == SQL_CB_PRESERVE) return;
    const std::lock_guard lock(m_statementLock);
    if (IsInNeedDataState()) return;  // an execution that still needs data has no results to close
    if (behavior == SQL_CB_DELETE) return DropQuery();
    if (m_state < StatementState::S4) return;
    if (!keepsResults) return CloseResults();
    if (!IsInCursorState()) return;
    m_query->CloseCursor();
    m_ird->SetColumns(nullptr);
    m_state = StatementState::S4;
    m_attributes.RevertToSavedSettings();
  } catch (...) {
    PostCurrentException(kEndTransaction.name);
  }
}

// Results

SQLRETURN Statement::SQLMoreResults() {
  return RunExecution(kMoreResults, [&](const std::stop_token&) -> SQLRETURN {
    SQLRETURN result;
    try {
      result = m_query->MoveToNextResult(*m_apd, *m_ipd);
      if (result == SQL_SUCCESS) {
        m_ird->GetExpectedTypes().Clear();
        m_isOnLaterResult = true;
        EnterResult();
        return result;
      }
    } catch (...) {
      ReturnToQuery();
      throw;
    }
    GetDiagManager().ResetHeader();
    CloseResults();
    return result;
  });
}

SQLRETURN Statement::SQLRowCount(SQLLEN* count) {
  return RunInState(kRowCount, [&] {
    if (!count) return;
    const DSI::IResult* result = m_query->GetCurrentResult();
    const auto rows = result ? result->GetRowCount() : std::nullopt;
    const bool fits = rows && *rows <= std::uint64_t{std::numeric_limits<SQLLEN>::max()};
    *count = fits ? static_cast<SQLLEN>(*rows) : -1;
    if (rows && !fits) GetDiagManager().PostWarning(kErrors.rowCountTruncated, {std::to_string(*rows)});
  });
}

SQLRETURN Statement::SQLCloseCursor() {
  const auto connectionLock = m_connection->LockForStatement();
  const StepHook::ConnectionLockSteps steps(kCloseCursor.name);
  return RunInState(kCloseCursor, [&] { CloseResults(); });
}

SQLRETURN Statement::SQLFreeStmt(SQLUSMALLINT option) {
  const auto connectionLock = m_connection->LockForStatement();
  const StepHook::ConnectionLockSteps steps(kFreeStmt.name);
  return RunInState(kFreeStmt, [&] {
    switch (option) {
      case SQL_CLOSE:
        if (m_state >= StatementState::S4) CloseResults();
        return;
      case SQL_UNBIND:
        return m_ard->DropRecords();
      case SQL_RESET_PARAMS:
        m_apd->DropRecords();
        if (m_isPrepared && IsAutoIpdEnabled()) PopulateParameters();
        return;
    }
    kErrors.unknownFreeOption.Throw();
  });
}

// Rows

// Applications call SQLFetch for every row and SQLGetData for every value, so RunReading and RunLocked are
// inlined into both functions.
[[gnu::flatten]] SQLRETURN Statement::SQLFetch() {
  return RunReading(kFetch, [&] { return Fetch(SQL_FETCH_NEXT); });
}

SQLRETURN Statement::SQLFetchScroll(SQLSMALLINT orientation, SQLLEN) {
  return RunReading(kFetchScroll, [&] { return Fetch(orientation); });
}

SQLRETURN Statement::Fetch(SQLSMALLINT orientation) {
  const SQLRETURN result = m_query->PrepareFetch(m_ard->GetArraySize()).Fetch(orientation, *m_ard, *m_ird);
  // This runs for every row, and a release store is cheaper than the default sequentially consistent one.
  m_state.store(StatementState::S6, std::memory_order_release);
  return result;
}

SQLRETURN Statement::SQLExtendedFetch(SQLUSMALLINT orientation, SQLLEN, SQLULEN* rowCount,
                                      SQLUSMALLINT* rowStatus) {
  const std::lock_guard lock(m_statementLock);
  return RunReading(kExtendedFetch, [&] {
    const SQLULEN rowsetSize = m_attributes.GetAttribute(SQL_ROWSET_SIZE).GetUIntNativeValue();
    const SQLRETURN result =
        m_query->PrepareFetch(rowsetSize)
            .Fetch(static_cast<SQLSMALLINT>(orientation), rowsetSize, *m_ard, rowStatus, rowCount);
    m_state = StatementState::S7;
    return result;
  });
}

[[gnu::flatten]] SQLRETURN Statement::SQLGetData(SQLUSMALLINT column, SQLSMALLINT type, SQLPOINTER value,
                                                 SQLLEN capacity, SQLLEN* lengthOrIndicator) {
  return RunReading(kGetData, [&] {
    return m_query->GetCursor()->GetData(column, type, value, capacity, lengthOrIndicator, *m_ard);
  });
}

SQLRETURN Statement::SQLSetPos(SQLSETPOSIROW, SQLUSMALLINT, SQLUSMALLINT) {
  return RunInState(kSetPos, [&] {
    const bool isPositioned = m_query->GetCursor()->IsPositioned();
    (isPositioned ? kErrors.noPositionedUpdates : kErrors.invalidCursorPosition).Throw();
  });
}

// Columns

SQLRETURN Statement::SQLBindCol(SQLUSMALLINT column, SQLSMALLINT type, SQLPOINTER value, SQLLEN capacity,
                                SQLLEN* lengthOrIndicator) {
  return RunInState(kBindCol, [&] {
    if (column == 0) kErrors.bookmarksUnsupported.Throw();
    if (!value) return m_ard->DropRecord(column);
    const auto types = m_connection->GetDSIConnection().GetTypeFactoryProvider().GetTypeConversionInfo();
    if (!types.IsCTypeSupported(type)) kErrors.cTypeUnsupported.Throw();
    const std::uint16_t maxColumns =
        m_connection->GetDSIConnection().Get(DSI::DSI_CONN_MAX_COLUMNS_IN_SELECT);
    if (maxColumns > 0 && column > maxColumns) kErrors.noSuchColumn.Throw();
    m_ard->Bind(column, type, value, capacity, lengthOrIndicator);
  });
}

SQLRETURN Statement::SQLNumResultCols(SQLSMALLINT* count) {
  return RunInState(kNumResultCols, [&] {
    if (count) *count = m_ird->GetColumnCount();
  });
}

SQLRETURN Statement::SQLDescribeColW(SQLUSMALLINT column, const TextOut& name, SQLSMALLINT* type,
                                     SQLULEN* columnSize, SQLSMALLINT* decimalDigits, SQLSMALLINT* nullable) {
  return RunInState(kDescribeCol, [&] {
    const auto write = [&]<class T>(T* target, SQLSMALLINT field) {
      if (target) *target = static_cast<T>(m_ird->GetColumnField(column, field).GetIntegerValue());
    };
    name.Write(m_ird->GetColumnField(column, SQL_DESC_NAME).GetWStringValue(), GetDiagManager());
    write(type, SQL_DESC_CONCISE_TYPE);
    if (columnSize) *columnSize = m_ird->GetDescribedSize(column);
    write(decimalDigits, SQL_DESC_SCALE);
    write(nullable, SQL_DESC_NULLABLE);
  });
}

SQLRETURN Statement::SQLColAttributeW(SQLUSMALLINT column, SQLUSMALLINT field, const ValueOut& text,
                                      SQLLEN* number) {
  const bool isCount = field == SQL_DESC_COUNT;
  return RunInState(isCount ? kColAttributeCount : kColAttribute, [&] {
    const DescriptorField* info = DescriptorFields::Find(static_cast<SQLSMALLINT>(field));
    LogSubject(kColAttribute.name, "FieldIdentifier", info ? info->name : nullptr, field);
    const AttributeData value =
        isCount ? AttributeData(m_ird->GetColumnCount()) : m_ird->GetColumnAttribute(column, field);
    if (value.GetType() == AttributeData::Type::WString)
      return text.Write(value.GetWStringValue(), GetDiagManager());
    if (number) *number = value.GetIntegerValue();
    text.WriteLength(sizeof(SQLINTEGER));
  });
}

// Attributes and names

SQLRETURN Statement::SQLGetStmtAttrW(SQLINTEGER attribute, const ValueOut& value) {
  const bool isRowNumber = attribute == SQL_ATTR_ROW_NUMBER;
  return RunInState(isRowNumber ? kGetRowNumber : kGetStmtAttr, [&] {
    LogAttribute(kGetStmtAttr.name, attribute);
    if (isRowNumber) return value.WriteNumber(SQLULEN{m_query->GetCursor()->GetRowNumber()});
    value.WriteData(m_attributes.GetAttribute(attribute), GetDiagManager());
  });
}

SQLRETURN Statement::SQLSetStmtAttrW(SQLINTEGER attribute, const ValueIn& value) {
  return RunInState(IsCursorAttribute(attribute) ? kSetCursorAttribute : kSetStmtAttr, [&] {
    LogAttribute(kSetStmtAttr.name, attribute);
    m_attributes.SetAttribute(attribute, value);
  });
}

SQLRETURN Statement::SQLGetCursorNameW(const TextOut& name) {
  return RunInState(kGetCursorName,
                    [&] { name.Write(m_connection->GetCursorName(*this), GetDiagManager()); });
}

SQLRETURN Statement::SQLSetCursorNameW(const kovra_wstring& name) {
  return RunInState(kSetCursorName, [&] {
    m_connection->SetCursorNameForStatement(name, *this);
    m_statement->OnCursorNameChanged(name);
  });
}

void Statement::LogAttribute(const char* function, SQLINTEGER attribute) const {
  const StatementAttributeInfo* info = FindAttribute(AttributeTables::kStatement, attribute);
  LogSubject(function, "Attribute", info ? info->name : nullptr, attribute);
}

// Parameters

SQLRETURN Statement::SQLBindParameter(SQLUSMALLINT parameter, SQLSMALLINT direction, SQLSMALLINT cType,
                                      SQLSMALLINT sqlType, SQLULEN columnSize, SQLSMALLINT decimalDigits,
                                      SQLPOINTER value, SQLLEN capacity, SQLLEN* lengthOrIndicator) {
  return RunInState(kBindParameter, [&] {
    DSI::ParameterBinding binding = {parameter,     direction, cType,    sqlType,          columnSize,
                                     decimalDigits, value,     capacity, lengthOrIndicator};
    DSI::ODBCSemantics& semantics = GetDriver().GetSemantics();
    semantics.AdjustBinding(*m_statement, binding);
    const auto types = m_connection->GetDSIConnection().GetTypeFactoryProvider().GetTypeConversionInfo();
    if (!types.IsCTypeSupported(binding.cType)) kErrors.unknownBufferType.Throw();
    if (!types.IsSqlTypeSupported(binding.sqlType)) kErrors.unknownSqlType.Throw();
    if (!types.CanConvertCToSql(binding.cType, binding.sqlType)) kErrors.cannotConvert.Throw();
    const bool isVariableLength = binding.cType == SQL_C_CHAR || binding.cType == SQL_C_BINARY;
    if (binding.direction == SQL_PARAM_OUTPUT && !binding.value && isVariableLength && binding.capacity > 0)
      kErrors.nullPointer.Throw();

    // Applications pass arbitrary buffer lengths for input parameters, so a negative length counts as zero.
    const AppDescriptorRecord buffer = m_apd->MakeRecord(
        binding.cType, binding.value, std::max<SQLLEN>(binding.capacity, 0), binding.lengthOrIndicator);
    const ImplParamDescriptorRecord record = m_ipd->MakeRecord(binding, buffer.GetBinding().type);
    m_apd->StoreRecord(binding.parameter, buffer);
    m_ipd->StoreRecord(binding.parameter, record);
    semantics.OnParameterBound(*m_statement, binding, *record.GetParameter().type, buffer.GetBinding().type);
  });
}

SQLRETURN Statement::SQLNumParams(SQLSMALLINT* count) {
  return RunInState(kNumParams, [&] {
    if (count) *count = m_query->GetNumParams();
  });
}

SQLRETURN Statement::SQLDescribeParam(SQLUSMALLINT parameter, SQLSMALLINT* type, SQLULEN* parameterSize,
                                      SQLSMALLINT* decimalDigits, SQLSMALLINT* nullable) {
  return RunInState(kDescribeParam, [&] {
    const auto get = [&](SQLSMALLINT field) {
      return m_ipd->GetParameterField(parameter, field).GetIntegerValue();
    };
    const auto write = [&]<class T>(T* target, SQLSMALLINT field) {
      if (target) *target = static_cast<T>(get(field));
    };
    const auto& types = m_connection->GetDSIConnection().GetTypeFactoryProvider().GetSqlTypeUtilities();
    const auto classes = types.GetTypeClasses(static_cast<std::int16_t>(get(SQL_DESC_CONCISE_TYPE)));
    const bool reportsPrecision =
        classes & TypeClass::Approximate &&
        GetDriver().GetDSIDriver().Get(DSI::DSI_DRIVER_DESCRIBE_WITH_PRECISION) == 1;
    write(type, SQL_DESC_CONCISE_TYPE);
    write(parameterSize, reportsPrecision ? SQL_DESC_PRECISION : SQL_DESC_LENGTH);
    write(decimalDigits, SQL_DESC_SCALE);
    write(nullable, SQL_DESC_NULLABLE);
    if (parameterSize && *parameterSize == 0) GetDriver().GetSemantics().OnUnknownParameterSize(*m_statement);
  });
}

SQLRETURN Statement::SQLParamData(SQLPOINTER* value) {
  return RunExecution(kParamData, [&](const std::stop_token& stop) {
    const SQLRETURN result = RunStep([&] { return m_query->MoveToNextValue(*m_apd, *m_ipd, stop); });
    if (result != SQL_NEED_DATA) return result;
    m_needDataState = NeedDataState::MustPut;
    if (value) *value = m_query->GetQueryExecutor()->GetToken();
    return result;
  });
}

SQLRETURN Statement::SQLPutData(SQLPOINTER data, SQLLEN lengthOrIndicator) {
  return RunExecution(kPutData, [&](const std::stop_token&) {
    try {
      m_query->GetQueryExecutor()->PutData(*m_apd, *m_ipd, data, lengthOrIndicator);
      m_needDataState = NeedDataState::CanPut;
      return SQL_SUCCESS;
    } catch (...) {
      ReturnToQuery();
      throw;
    }
  });
}

}  // namespace Kovra::ODBC
