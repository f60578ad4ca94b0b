#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <vector>

#include "DSI/Core/DSIProperties.h"
#include "DSI/Core/IConnection.h"
#include "ODBC/Connection/ConnectionAttributes.h"
#include "ODBC/Connection/ConnectionState.h"
#include "ODBC/Connection/ConnectionTransactionManager.h"
#include "ODBC/Connection/Connector.h"
#include "ODBC/Connection/ExecutionLock.h"
#include "ODBC/Environment/Environment.h"
#include "ODBC/Task/TaskHost.h"
#include "Support/AttributeData.h"

namespace Kovra::ODBC {

class AppDescriptor;
class Descriptor;
class Statement;

// The object behind a connection handle. It connects to the data source, and owns the connection's statements
// and explicitly allocated descriptors. The environment owns the connection, and any thread may call it.
// ARCHITECTURE.md lists its locks in the order in which a thread takes them.
class Connection : public HandleObject, public TaskHost {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_DBC;

  Connection(std::shared_ptr<Environment> environment, std::unique_ptr<DSI::IConnection> connection);
  ~Connection() override;

  // Disconnects, and frees the statements and descriptors, because their references would keep the connection
  // alive. Called when the handle is being freed. An execution that is still waiting for the connection then
  // returns SQL_INVALID_HANDLE.
  void Close() noexcept;

  SQLRETURN SQLAllocHandle(SQLSMALLINT handleType, SQLHANDLE* output);
  // Frees a statement or descriptor of this connection. Throws HY017 for an implicitly allocated descriptor;
  // the caller posts that error on the descriptor, which stays valid.
  void SQLFreeHandle(HandleObject& object);
  SQLRETURN SQLBrowseConnectW(const kovra_wstring& connectionString, const TextOut& output);
  SQLRETURN SQLConnectW(const kovra_wstring& dataSource, const kovra_wstring& user,
                        const kovra_wstring& password);
  SQLRETURN SQLDriverConnectW(SQLHWND window, const kovra_wstring& connectionString, const TextOut& output,
                              SQLUSMALLINT completion);
  SQLRETURN SQLDisconnect();
  // Commits or rolls back. `handleType` is SQL_HANDLE_ENV if the application called SQLEndTran on the
  // environment, and SQL_HANDLE_DBC otherwise.
  SQLRETURN SQLEndTran(SQLSMALLINT handleType, SQLSMALLINT completionType);
  SQLRETURN SQLGetConnectAttr(SQLINTEGER attribute, const ValueOut& value);
  SQLRETURN SQLSetConnectAttr(SQLINTEGER attribute, const ValueIn& value);
  SQLRETURN SQLGetFunctions(SQLUSMALLINT function, SQLUSMALLINT* supported);
  SQLRETURN SQLGetInfoW(SQLUSMALLINT infoType, const ValueOut& value);
  SQLRETURN SQLNativeSqlW(const kovra_wstring& text, const TextOut& output);

  EncodingType GetAnsiEncoding() const override { return m_ansiEncoding; }
  Environment& GetParentEnvironment() const { return *m_environment; }
  DSI::IConnection& GetDSIConnection() const { return *m_connection; }
  ConnectionAttributes& GetAttributes() { return m_attributes; }
  // Returns the value of a SQLGetInfo information type. Throws HY096 for an unknown type.
  AttributeData GetInfoValue(SQLUSMALLINT infoType) const;
  bool IsTransactionSupported() const { return m_connection->Get(DSI::DSI_CONN_TXN_CAPABLE) != SQL_TC_NONE; }
  bool IsInTransaction() const { return m_transactions.IsInTransaction(); }
  // Returns true if any statement is waiting for data-at-execution parameters.
  bool IsWaitingForParameters() const;
  bool IsClosed() const { return m_isClosed; }  // true once the handle is being freed
  // Returns true while CancelCallsAndLock waits for the connection lock. An execution must then end as if
  // canceled.
  bool IsCanceling() const { return m_isCanceling; }

  // The following functions are for the connection's statements.

  // Returns the execution lock, which an execution must take before the connection lock.
  ExecutionLock& GetExecutionLock() { return m_executionLock; }
  // Takes the connection lock. The caller must not hold a statement lock.
  std::unique_lock<std::mutex> Lock() { return std::unique_lock(m_connectionLock); }
  // Takes the connection lock unless the data source uses statement-level locking. This is for functions that
  // do not execute but may affect an execution on the same connection, such as closing a cursor.
  std::unique_lock<std::mutex> LockForStatement();
  ConnectionTransactionManager& GetTransactions() { return m_transactions; }

  // Sets the name of a statement's cursor. Throws 34000 if the name is reserved or too long, and 3C000 if
  // another cursor of the connection has that name.
  void SetCursorNameForStatement(const kovra_wstring& name, const Statement& statement);
  // Returns the name that the application set, or a default name that is derived from the handle.
  kovra_wstring GetCursorName(const Statement& statement) const;

  // Frees all statements and explicitly allocated descriptors. The caller must hold the connection lock.
  void FreeChildren();
  // Returns a snapshot of the statements. The pointers keep them alive, but another thread may close them.
  std::vector<std::shared_ptr<Statement>> GetStatements() const;

 private:
  // Takes the connection lock. Cancels the running calls of all statements instead of waiting for them.
  std::unique_lock<std::mutex> CancelCallsAndLock();
  std::shared_lock<std::shared_mutex> LockSessionShared() { return std::shared_lock(m_sessionLock); }
  template <class Held, class Body>
  SQLRETURN RunIfAllowed(const ConnectionFunction& function, const Held& lock, Body&& body);
  template <class Body>
  SQLRETURN RunConnect(const ConnectionFunction& function, Body&& connect);
  ConnectionState GetCurrentState() const;
  void CheckConnected() const;
  void Disconnect();

  template <class T>
  std::shared_ptr<T> RemoveChild(std::vector<std::shared_ptr<T>>& children, const HandleObject& child);
  bool HasOpenCursors() const;
  bool HasPendingTasks() const;

  void LogAttribute(const char* function, SQLINTEGER attribute) const;
  void CheckAttributeCanBeSet(SQLINTEGER attribute) const;
  // Prepares for a change of SQL_ATTR_AUTOCOMMIT: turning it on commits the open transaction. Returns false
  // if SQLSetConnectAttr must succeed without changing the attribute. Throws HYC00 if auto-commit is turned
  // off although the data source supports no transactions.
  bool PrepareAutoCommit(SQLUINTEGER value);

  const std::shared_ptr<Environment> m_environment;
  // Declared before the members that use it, so that it is destroyed after them.
  const std::unique_ptr<DSI::IConnection> m_connection;
  ConnectionTransactionManager m_transactions;
  ConnectionAttributes m_attributes;
  std::atomic<EncodingType> m_ansiEncoding;

  ExecutionLock m_executionLock;
  std::mutex m_connectionLock;
  // True if the application tried to turn auto-commit off before connecting, when transaction support was
  // still unknown. RunConnect then applies that request. Guarded by the connection lock.
  bool m_isAutoCommitOffDelayed = false;
  std::shared_mutex m_sessionLock;
  Connector m_connector;  // modified only under both the connection lock and the session lock

  std::atomic<bool> m_isClosed = false;
  std::atomic<bool> m_isCanceling = false;
  std::atomic<bool> m_isConnected = false;  // cleared under m_childrenLock
  // The children lock guards the members below. It is also held while a statement or descriptor is created,
  // so that the connection cannot be disconnected meanwhile.
  mutable std::mutex m_childrenLock;
  std::vector<std::shared_ptr<Statement>> m_statements;
  std::vector<std::shared_ptr<AppDescriptor>> m_descriptors;
  std::map<const HandleObject*, kovra_wstring> m_cursorNames;  // only the names that the application set
};

}  // namespace Kovra::ODBC
