/*
 * Opens and ends the session with the data source, and keeps the lists of statements and explicit
 * descriptors allocated on it. Three locks guard this state and, where several are held, are taken
 * in this order: the connection lock, which running executions hold; the session lock, held
 * exclusively to connect or disconnect and shared to read information or access attributes; and
 * the children lock, for the lists and cursor names. Disconnecting first blocks new children, then
 * closes the existing ones, and only then ends the session.
 */
#include "ODBC/Connection/Connection.h"

#include <algorithm>
#include <utility>

#include "DSI/Core/DSIProperties.h"
#include "ODBC/Attributes/InfoTypes.h"
#include "ODBC/Attributes/StatementAttributeInfo.h"
#include "ODBC/Connection/SupportedFunctions.h"
#include "ODBC/Descriptor/AppDescriptor.h"
#include "ODBC/Driver/HandleMap.h"
#include "ODBC/Statement/Statement.h"
#include "Support/PlatformAbstraction/StepHook.h"

namespace Kovra::ODBC {

using namespace ConnectionFunctions;

namespace {

// Returns the default cursor name, which applies until the application sets one.
kovra_wstring MakeCursorName(const Statement& statement) {
  // The handle's address is written in decimal, so a handle at 0x10 gets "SQL_CUR16". Names are
  // unique while the handles exist, and SetCursorNameForStatement keeps applications from choosing
  // this prefix.
  return "SQL_CUR" + std::to_string(reinterpret_cast<std::uintptr_t>(statement.GetHandle()));
}

}  // namespace

// The base class is initialized before the members, so it can still read both parameters before
// they are moved from. `m_connector` uses `*m_connection`, so `m_connection` must be declared
// before it in the class.
Connection::Connection(std::shared_ptr<Environment> environment, std::unique_ptr<DSI::IConnection> connection)
    : HandleObject(kHandleType, environment->GetDriver(), connection->GetDriverLog()),
      m_environment(std::move(environment)),
      m_connection(std::move(connection)),
      m_transactions(*this),
      m_attributes(*this),
      m_ansiEncoding(kovra_wstring::GetAnsiEncoding()),
      m_connector(*m_connection, GetDriver(), GetDiagManager()) {
  // From here on, warnings from the data source reach this handle's diagnostic records, and
  // changes of the transaction state reach `m_transactions`.
  m_connection->RegisterWarningListener(&GetDiagManager());
  m_connection->SetTransactionStateListener(&m_transactions);
  GetDiagManager().SetODBCVersion(m_environment->GetDiagManager().GetODBCVersion());
}

// Close may have run before. If its disconnect succeeded, the lists are empty and the state is
// Allocated, so nothing is disconnected twice.
Connection::~Connection() { Close(); }

// Unregistering comes first, so that no new call can find the handle. A connect that is already
// waiting for the lock sees `m_isClosed` once it gets its turn and gives up.
void Connection::Close() noexcept {
  HandleMap::Unregister(GetHandle());
  m_isClosed = true;
  RefuseTasks();
  try {
    // Cancel first, because a running execution holds the connection lock.
    for (const auto& statement : GetStatements()) statement->CancelRunningCall();
    const std::lock_guard lock(m_connectionLock);
    m_transactions.AbandonTransaction();
    // Compares with Allocated instead of testing `m_isConnected`, because an unfinished
    // SQLBrowseConnect has to be ended as well.
    if (GetCurrentState() != ConnectionState::Allocated) Disconnect();
  } catch (...) {
    ErrorException::LogCurrentException(&GetLog(), "Kovra::ODBC", "Connection", "Close");
  }
}

// Moves the lists out under the lock and closes the children after releasing it, so closing a
// statement never happens with `m_childrenLock` held. The local vectors keep the objects alive
// until then. The cursor names must go as well, because their keys are plain pointers to the
// statements.
void Connection::FreeChildren() {
  std::vector<std::shared_ptr<Statement>> statements;
  std::vector<std::shared_ptr<AppDescriptor>> descriptors;
  {
    const std::lock_guard lock(m_childrenLock);
    statements.swap(m_statements);
    descriptors.swap(m_descriptors);
    m_cursorNames.clear();
  }
  for (const auto& statement : statements) statement->Close();
  for (const auto& descriptor : descriptors) HandleMap::Unregister(descriptor->GetHandle());
}

// Both callers hold the connection lock. If the data source fails to disconnect, the exception is
// passed on, but the statements and descriptors are already gone.
void Connection::Disconnect() {
  bool wasConnected;
  {
    // SQLAllocHandle tests the flag and adds the new child under this same lock. A child is
    // therefore either in the list before FreeChildren empties it, or refused.
    const std::lock_guard lock(m_childrenLock);
    wasConnected = m_isConnected.exchange(false);  // From now on, SQLAllocHandle fails.
  }
  FreeChildren();
  // Waits for calls that hold the session lock shared, such as SQLGetInfoW, because they use the
  // session that is about to end.
  const std::lock_guard sessionLock(m_sessionLock);
  try {
    m_connection->Disconnect();
  } catch (...) {
    m_isConnected = wasConnected;  // lets the application call SQLDisconnect again
    throw;
  }
  m_connector.EndBrowsing();
  m_connection->Set(DSI::DSI_CONN_CONNECTION_STRING, u"");
}

// `m_isConnected` is tested first, so a connection that was completed by SQLBrowseConnect counts
// as Connected whatever the connector reports.
ConnectionState Connection::GetCurrentState() const {
  if (m_isConnected) return ConnectionState::Connected;
  return m_connector.IsBrowsing() ? ConnectionState::Browsing : ConnectionState::Allocated;
}

// Runs the body if the connection's state allows the function. The caller passes a temporary lock object,
// which holds its lock until this call returns.
template <class Held, class Body>
SQLRETURN Connection::RunIfAllowed(const ConnectionFunction& function, const Held& /*lock*/, Body&& body) {
  return Run(function.name, [&] {
    // The state is read only now, with the caller's lock held, so a connect that was in progress
    // on another thread has already taken effect.
    function.GetRefusal(GetCurrentState()).Enforce();
    return body();
  });
}

// Connecting

template <class Body>
SQLRETURN Connection::RunConnect(const ConnectionFunction& function, Body&& connect) {
  // Taken before the session lock, as in SQLSetConnectAttr. The opposite order could deadlock with
  // it.
  const auto connectionLock = Lock();
  return RunIfAllowed(function, std::lock_guard(m_sessionLock), [&]() -> SQLRETURN {
    // Close may have run while this call waited for the locks. Connecting now would open a session
    // on a handle that is no longer registered.
    if (m_isClosed) return SQL_INVALID_HANDLE;
    // Apply the encoding and the locale even if connecting fails, because the diagnostic records use them.
    const auto applySettings = [&] {
      m_ansiEncoding = static_cast<EncodingType>(m_connection->Get(DSI::DSI_CONN_ANSI_ENCODING));
      GetDiagManager().SetLocale(m_connection->GetLocale());
    };
    try {
      const SQLRETURN result = connect();
      // A connect can also end without success and without an exception. SQLBrowseConnect returns
      // SQL_NEED_DATA (99) while it wants more attributes, and the connection then stays
      // unconnected.
      if (SQL_SUCCEEDED(result)) {
        m_isConnected = true;
        m_attributes.SetDefaultQueryTimeout(m_connector.GetQueryTimeout());
        // The exchange clears the flag even if transactions turn out to be unsupported, so a
        // delayed request is considered once. The null pointer is read as the number 0, which is
        // SQL_AUTOCOMMIT_OFF. SQLSetConnectAttr can't be called here, because it would wait for
        // locks that this thread holds.
        if (std::exchange(m_isAutoCommitOffDelayed, false) && IsTransactionSupported())
          m_attributes.SetAttribute(SQL_ATTR_AUTOCOMMIT, ValueIn(TextForm::Wide, nullptr, SQL_IS_UINTEGER));
      }
      applySettings();
      return result;
    } catch (...) {
      applySettings();
      throw;
    }
  });
}

SQLRETURN Connection::SQLConnectW(const kovra_wstring& dataSource, const kovra_wstring& user,
                                  const kovra_wstring& password) {
  return RunConnect(kConnect, [&] { return m_connector.Connect(dataSource, user, password); });
}

SQLRETURN Connection::SQLDriverConnectW(SQLHWND window, const kovra_wstring& connectionString,
                                        const TextOut& output, SQLUSMALLINT completion) {
  return RunConnect(kDriverConnect,
                    [&] { return m_connector.DriverConnect(window, connectionString, output, completion); });
}

SQLRETURN Connection::SQLBrowseConnectW(const kovra_wstring& connectionString, const TextOut& output) {
  return RunConnect(kBrowseConnect, [&] { return m_connector.BrowseConnect(connectionString, output); });
}

SQLRETURN Connection::SQLDisconnect() {
  // Checked before any lock is taken, so that a disconnect that must be refused doesn't cancel the
  // running calls first.
  if (m_transactions.IsInTransaction() && !m_transactions.IsSuspended())
    return Run(kDisconnect.name, [] { kErrors.transactionAtDisconnect.Throw(); });
  const auto connectionLock = CancelCallsAndLock();
  return RunIfAllowed(kDisconnect, connectionLock, [&] {
    if (m_transactions.IsInTransaction()) {
      // Checked again under the connection lock, because a transaction may have begun, or left the
      // suspended state, while this call was waiting.
      if (!m_transactions.IsSuspended()) kErrors.transactionAtDisconnect.Throw();
      GetLog().Log(LogLevel::Warning, "Kovra::ODBC", "Connection", kDisconnect.name,
                   "Allowing disconnect because connection is in suspended state");
      m_transactions.AbandonTransaction();
    }
    Disconnect();
  });
}

// Statements and descriptors

std::unique_lock<std::mutex> Connection::CancelCallsAndLock() {
  // No allocation may fail while the flag is set, so this function doesn't call GetStatements.
  m_isCanceling = true;
  {
    const std::lock_guard lock(m_childrenLock);
    for (const auto& statement : m_statements) statement->CancelRunningCall();
  }
  // The children lock has to be released before this wait. SQLAllocHandle, for example, can hold
  // the connection lock while it waits for the children lock, and neither thread could then go on.
  auto connectionLock = Lock();
  // Reset only after the lock is obtained, so the flag covers the whole wait.
  m_isCanceling = false;
  return connectionLock;
}

// With statement-level locking, the result is an empty lock that holds nothing. Callers can't rely
// on the connection lock, so the lists need `m_childrenLock` in either case.
std::unique_lock<std::mutex> Connection::LockForStatement() {
  return GetDriver().UsesStatementLevelLocking() ? std::unique_lock<std::mutex>() : Lock();
}

// Returns the owning pointer, so the object survives its removal until the caller is done with it.
// Null means that the object was not in the list.
template <class T>
std::shared_ptr<T> Connection::RemoveChild(std::vector<std::shared_ptr<T>>& children,
                                           const HandleObject& child) {
  const std::lock_guard lock(m_childrenLock);
  m_cursorNames.erase(&child);
  const auto entry = std::ranges::find(children, &child, &std::shared_ptr<T>::get);
  if (entry == children.end()) return nullptr;
  std::shared_ptr<T> removed = std::move(*entry);
  children.erase(entry);
  return removed;
}

void Connection::CheckConnected() const {
  if (!m_isConnected) kNotConnected.Enforce();
}

SQLRETURN Connection::SQLAllocHandle(SQLSMALLINT handleType, SQLHANDLE* output) {
  return Run("SQLAllocHandle", [&] {
    if (!output) kErrors.nullPointer.Throw();
    const auto lock = LockForStatement();
    const StepHook::ConnectionLockSteps steps("SQLAllocHandle");
    auto self = std::static_pointer_cast<Connection>(shared_from_this());
    const std::lock_guard childrenLock(m_childrenLock);
    // Must be tested under `m_childrenLock`. With an earlier test, a disconnect could empty the
    // lists in between, and the new child would then be added to a closed session.
    CheckConnected();
    if (handleType == SQL_HANDLE_STMT) {
      auto statement = HandleMap::Create<Statement>(std::move(self), m_connection->CreateStatement());
      // Tells the data source the default name at once, since the application may never set one.
      statement->GetDSIStatement().OnCursorNameChanged(MakeCursorName(*statement));
      *output = m_statements.emplace_back(std::move(statement))->GetHandle();
    } else {
      // The exported SQLAllocHandle passes only statement and descriptor types to a connection, so
      // this branch needs no test.
      m_descriptors.push_back(
          HandleMap::Create<AppDescriptor>(std::move(self), AppDescriptor::Kind::Explicit));
      *output = m_descriptors.back()->GetHandle();
    }
  });
}

void Connection::SQLFreeHandle(HandleObject& object) {
  // Comes before the wait for the lock, because the task being canceled may be what holds it.
  if (object.GetHandleType() == SQL_HANDLE_STMT) static_cast<Statement&>(object).CancelPendingTask();
  const auto lock = LockForStatement();
  const StepHook::ConnectionLockSteps steps("SQLFreeHandle");
  if (object.GetHandleType() == SQL_HANDLE_STMT) {
    // The statement stays in the list until it is closed, so that a concurrent disconnect waits for it.
    static_cast<Statement&>(object).Close();
    RemoveChild(m_statements, object);  // a concurrent disconnect may have removed it already
  } else {
    const auto descriptor = RemoveChild(m_descriptors, object);
    // A descriptor that a statement allocated for itself is never in the list. Throwing before it
    // is unregistered leaves its handle usable.
    if (!descriptor) kErrors.descriptorOfStatement.Throw();
    HandleMap::Unregister(descriptor->GetHandle());
    // Any statement on the connection may be using an explicit descriptor, so all of them are told
    // to let go of it.
    for (const auto& statement : GetStatements()) statement->DropDescriptor(*descriptor);
    descriptor->DropRecords();  // keeps a fetch in progress from writing to the application's buffers
  }
}

// Returns a copy whose shared pointers keep the statements alive, so callers can work on them
// without the lock. Copying allocates memory and can therefore throw.
std::vector<std::shared_ptr<Statement>> Connection::GetStatements() const {
  const std::lock_guard lock(m_childrenLock);
  return m_statements;
}

bool Connection::IsWaitingForParameters() const {
  const std::lock_guard lock(m_childrenLock);
  return std::ranges::any_of(m_statements, &Statement::IsInNeedDataState);
}

bool Connection::HasOpenCursors() const {
  return std::ranges::any_of(GetStatements(), &Statement::IsInCursorState);
}

bool Connection::HasPendingTasks() const {
  const std::lock_guard lock(m_childrenLock);
  return std::ranges::any_of(m_statements, &Statement::HasPendingTask);
}

// The map holds only names that the application has set. The default name is computed from the
// handle each time.
kovra_wstring Connection::GetCursorName(const Statement& statement) const {
  const std::lock_guard lock(m_childrenLock);
  const auto entry = m_cursorNames.find(&statement);
  if (entry != m_cursorNames.end()) return entry->second;
  return MakeCursorName(statement);
}

void Connection::SetCursorNameForStatement(const kovra_wstring& name, const Statement& statement) {
  if (name.StartsWith(u"SQL_CUR") || name.StartsWith(u"SQLCUR")) kErrors.cursorNameReserved.Throw();
  const std::uint16_t maxLength = m_connection->Get(DSI::DSI_CONN_MAX_CURSOR_NAME_LEN);
  // A limit of 0 means that there is none. With a limit of 18, a name of 18 characters is accepted
  // and one of 19 is refused.
  if (maxLength > 0 && name.GetLength() > maxLength) kErrors.cursorNameTooLong.Throw();

  // Held from the checks to the assignment, so two threads can't give the same name to different
  // statements.
  const std::lock_guard lock(m_childrenLock);
  if (std::ranges::find(m_statements, &statement, &std::shared_ptr<Statement>::get) == m_statements.end())
    kErrors.notAStatement.Throw();  // the statement was freed by another thread
  for (const auto& [other, otherName] : m_cursorNames) {
    // The statement's own entry is skipped, so setting its current name again succeeds.
    if (other != &statement && otherName == name) kErrors.cursorNameTaken.Throw();
  }
  m_cursorNames[&statement] = name;
}

// Transactions

SQLRETURN Connection::SQLEndTran(SQLSMALLINT handleType, SQLSMALLINT completionType) {
  // Trying first tells a free connection from a busy one. If it is busy because of a pending task,
  // the call is refused at once as out of sequence. Otherwise it waits its turn.
  std::unique_lock connectionLock(m_connectionLock, std::try_to_lock);
  if (!connectionLock) {
    if (HasPendingTasks()) return Run("SQLEndTran", [] { kSequence.Enforce(); });
    connectionLock.lock();
  }
  return Run("SQLEndTran", [&] {
    if (IsWaitingForParameters()) kSequence.Enforce();
    // Ending a transaction when none is open succeeds and does nothing.
    if (!m_transactions.IsInTransaction()) return;
    if (completionType != SQL_COMMIT && completionType != SQL_ROLLBACK) kErrors.unknownCompletionType.Throw();
    m_transactions.EndTransaction(completionType);

    // If the application ended the transaction on the environment handle and the cursors stay open
    // (SQL_CB_PRESERVE), they need a new transaction at once.
    const DSI::UInt16Property behavior = completionType == SQL_COMMIT
                                             ? DSI::DSI_CONN_CURSOR_COMMIT_BEHAVIOR
                                             : DSI::DSI_CONN_CURSOR_ROLLBACK_BEHAVIOR;
    if (handleType == SQL_HANDLE_ENV && !GetStatements().empty() &&
        m_connection->Get(behavior) == SQL_CB_PRESERVE)
      m_transactions.BeginTransaction();
  });
}

// Attributes

SQLRETURN Connection::SQLGetConnectAttr(SQLINTEGER attribute, const ValueOut& value) {
  // Without the connection lock, an attribute can be read while a statement executes.
  return RunIfAllowed(kGetConnectAttr, LockSessionShared(), [&] {
    LogAttribute(kGetConnectAttr.name, attribute);
    value.WriteData(m_attributes.GetAttribute(attribute), GetDiagManager());
  });
}

SQLRETURN Connection::SQLSetConnectAttr(SQLINTEGER attribute, const ValueIn& value) {
  // The value is read as a number only for this attribute, since other attributes may pass a
  // pointer to text.
  const bool isReset =
      attribute == SQL_ATTR_RESET_CONNECTION && value.GetNumber<SQLUINTEGER>() == SQL_RESET_CONNECTION_YES;
  // Pending tasks block every attribute except a reset, whose purpose includes canceling them: it
  // goes through CancelCallsAndLock below.
  if (HasPendingTasks() && !isReset) return Run(kSetConnectAttr.name, [] { kSequence.Enforce(); });
  // An attribute that statements inherit is set without the connection lock, so it takes effect even while a
  // statement executes.
  const StatementAttributeInfo* inherited = FindAttribute(AttributeTables::kStatement, attribute);
  const auto connectionLock = inherited && inherited->IsInherited() ? std::unique_lock<std::mutex>()
                              : isReset                             ? CancelCallsAndLock()
                                                                    : Lock();
  // Shared although the call writes an attribute: the lock is there to keep the session from being
  // opened or closed meanwhile, not to exclude other attribute calls.
  return RunIfAllowed(kSetConnectAttr, LockSessionShared(), [&] {
    LogAttribute(kSetConnectAttr.name, attribute);
    CheckAttributeCanBeSet(attribute);
    if (attribute == SQL_ATTR_AUTOCOMMIT && !PrepareAutoCommit(value.GetNumber<SQLUINTEGER>())) return;
    m_attributes.SetAttribute(attribute, value);
  });
}

// An unknown attribute leaves the name null and is still logged with its number, before any check
// can refuse it.
void Connection::LogAttribute(const char* function, SQLINTEGER attribute) const {
  const char* name = nullptr;
  if (const auto* own = FindAttribute(AttributeTables::kConnection, attribute)) {
    name = own->name;
  } else if (const auto* inherited = FindAttribute(AttributeTables::kStatement, attribute)) {
    name = inherited->name;
  }
  LogSubject(function, "Attribute", name, attribute);
}

// The switch names only attributes that depend on the connection's state. Others pass once no
// statement is waiting for parameter data.
void Connection::CheckAttributeCanBeSet(SQLINTEGER attribute) const {
  if (IsWaitingForParameters()) kSequence.Enforce();
  switch (attribute) {
    case SQL_ATTR_TRANSLATE_LIB:
    case SQL_ATTR_TRANSLATE_OPTION:
      return CheckConnected();
    case SQL_ATTR_PACKET_SIZE:
      if (m_isConnected) kTooLate.Enforce();
      return;
    case SQL_ATTR_TXN_ISOLATION:
      // With autocommit on, open cursors are tested as well, because a cursor can stay open across
      // calls and its rows are read under the current isolation level.
      if (IsInTransaction() || (m_transactions.IsAutoCommit() && HasOpenCursors())) kTooLate.Enforce();
      return;
    case SQL_ATTR_CURRENT_CATALOG:
      if (HasOpenCursors()) kErrors.catalogInUse.Throw();
  }
}

bool Connection::PrepareAutoCommit(SQLUINTEGER value) {
  // The newest request counts, so turning autocommit on before connecting cancels an earlier
  // delayed request to turn it off.
  m_isAutoCommitOffDelayed = false;
  // Turning autocommit on commits the open transaction, as ODBC requires, so its changes are not
  // left pending.
  if (value == SQL_AUTOCOMMIT_ON) m_transactions.EndTransaction(SQL_COMMIT);
  if (value != SQL_AUTOCOMMIT_OFF || IsTransactionSupported()) return true;

  Driver& driver = GetDriver();
  if (!m_isConnected) {
    m_isAutoCommitOffDelayed = driver.GetDSIDriver().Get(DSI::DSI_DRIVER_REFUSE_EARLY_AUTOCOMMIT) != 1;
  } else if (m_connection->Get(DSI::DSI_CONN_DATA_SOURCE_READ_ONLY) == u"Y" ||
             driver.GetSemantics().IgnoresTransactions(*m_connection)) {
    // The caller then returns without setting the attribute, so the request is accepted but has no
    // effect.
    return false;
  }
  kErrors.transactionsUnsupported.Throw();
}

// Information

SQLRETURN Connection::SQLGetInfoW(SQLUSMALLINT infoType, const ValueOut& value) {
  // This uses Run and not RunIfAllowed, so no connection state is refused here. The lock is a
  // named variable because it must last until the function returns.
  const auto sessionLock = LockSessionShared();
  return Run("SQLGetInfo", [&] {
    const InfoType* info = FindInfoType(infoType);
    LogSubject("SQLGetInfo", "InfoType", info ? info->name : nullptr, infoType);
    value.WriteData(GetInfoValue(infoType), GetDiagManager());
  });
}

AttributeData Connection::GetInfoValue(SQLUSMALLINT infoType) const {
  const InfoType* info = FindInfoType(infoType);
  if (!info) kErrors.noSuchInfoType.Throw({std::to_string(infoType)});
  switch (info->source) {
    case InfoType::Source::Driver:
      return GetDriver().GetDSIDriver().GetProperty(info->value);
    case InfoType::Source::Environment:
      return m_environment->GetDSIEnvironment().GetProperty(info->value);
    case InfoType::Source::Connection:
      return m_connection->GetProperty(info->value);
    case InfoType::Source::Constant:
      return info->GetConstant();
    case InfoType::Source::Handle:
      break;
  }
  // Only the types marked Handle get this far. Whichever is not the data source name receives the
  // bit mask below, so another type of this kind needs its own branch.
  if (infoType == SQL_DATA_SOURCE_NAME) return AttributeData(m_connection->GetDataSourceName());
  // SQL_GD_BLOCK is never set, because it needs SQLSetPos to select a row of the rowset.
  const bool isFull = GetDriver().GetDSIDriver().Get(DSI::DSI_DRIVER_FULL_GETDATA) == 1;
  // With full support the mask is 1 | 2 | 8 = 11.
  return AttributeData(std::uint32_t(isFull ? SQL_GD_ANY_COLUMN | SQL_GD_ANY_ORDER | SQL_GD_BOUND : 0));
}

SQLRETURN Connection::SQLGetFunctions(SQLUSMALLINT function, SQLUSMALLINT* supported) {
  return RunIfAllowed(kGetFunctions, LockSessionShared(), [&] {
    // Depending on `function`, the pointer leads to a single value or to an array, and the
    // application passes no size. Null is all that can be checked.
    if (!supported) kErrors.nullPointer.Throw();
    WriteSupportedFunctions(function, supported);
  });
}

// Translates the text without executing it. The shared session lock is enough, so this works while
// a statement runs.
SQLRETURN Connection::SQLNativeSqlW(const kovra_wstring& text, const TextOut& output) {
  return RunIfAllowed(kNativeSql, LockSessionShared(), [&] {
    const kovra_wstring native = m_connection->ToNativeSQL(text, nullptr, {});
    KOVRA_LOG(GetLog(), LogLevel::Debug, "Kovra::ODBC", "Connection", kNativeSql.name,
              "Query Before: %s, Query After: %s", text.GetAsUtf8().c_str(), native.GetAsUtf8().c_str());
    output.Write(native, GetDiagManager());
  });
}

}  // namespace Kovra::ODBC
