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
#include "ODBC/Connection/ExecutionTurns.h"
#include "ODBC/Environment/Environment.h"
#include "ODBC/Task/TaskHost.h"
#include "Support/AttributeData.h"

namespace Kovra::ODBC {

class AppDescriptor;
class Descriptor;
class Statement;

// Behind a connection handle: makes the connection, and owns its statements and its explicitly allocated
// descriptors.
//
// The connection's lock is the first in the order of locks: nobody takes it who holds that of a statement or
// descriptor. It is held while a statement executes, or a function of the connection runs that must not meet
// an execution. Those that only ask for something, such as SQLGetInfo, share the session instead, which
// others hold alone while they connect or disconnect. Who only looks at the list of statements takes a small
// lock, under which nothing else is called.
class Connection : public HandleObject, public TaskHost {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_DBC;

  Connection(std::shared_ptr<Environment> environment, std::unique_ptr<DSI::IConnection> connection);
  ~Connection() override;

  // The handle is being freed: frees the statements and descriptors, which hold the connection, and
  // disconnects. Calls that still wait for the connection find it gone.
  void Close() noexcept;

  SQLRETURN SQLAllocHandle(SQLSMALLINT handleType, SQLHANDLE* output);
  // Frees a statement or descriptor of this connection, or throws why it can't. The diagnostic is the
  // object's, as it stays alive then.
  void SQLFreeHandle(HandleObject& object);
  SQLRETURN SQLBrowseConnectW(const kovra_wstring& connectionString, const TextOut& output);
  SQLRETURN SQLConnectW(const kovra_wstring& dataSource, const kovra_wstring& user,
                        const kovra_wstring& password);
  SQLRETURN SQLDriverConnectW(SQLHWND window, const kovra_wstring& connectionString, const TextOut& output,
                              SQLUSMALLINT completion);
  SQLRETURN SQLDisconnect();
  // `handleType` tells whether the application ended the transactions of the connection or the environment.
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
  // What SQLGetInfo answers, as it is kept; throws HY096 for an unknown type.
  AttributeData GetInfoValue(SQLUSMALLINT infoType) const;
  bool IsTransactionSupported() const { return m_connection->Get(DSI::DSI_CONN_TXN_CAPABLE) != SQL_TC_NONE; }
  bool IsInTransaction() const { return m_transactions.IsInTransaction(); }
  bool IsWaitingForParameters() const;          // one of its statements is
  bool IsClosed() const { return m_isClosed; }  // being freed

  // For statements.

  // For who takes the connection's lock to execute: first the turn.
  ExecutionTurns& GetExecutionTurns() { return m_executionTurns; }
  // The connection's lock, to be taken before the statement's own.
  std::unique_lock<std::mutex> Lock() { return std::unique_lock(m_connectionLock); }
  // For functions that don't execute but may change what an execution on the same connection sees, such as
  // closing a cursor. Holds the lock, or nothing if the data source does without.
  std::unique_lock<std::mutex> LockForStatement();
  ConnectionTransactionManager& GetTransactions() { return m_transactions; }

  // A statement's cursor has the name that the application gave it, or one made from the handle. Throws when
  // the name is reserved, too long or that of another cursor of the connection.
  void SetCursorNameForStatement(const kovra_wstring& name, const Statement& statement);
  kovra_wstring GetCursorName(const Statement& statement) const;

  // Those that exist now. They stay alive while somebody holds them, but may be closed meanwhile.
  std::vector<std::shared_ptr<Statement>> GetStatements() const;

 private:
  std::shared_lock<std::shared_mutex> ShareSession() { return std::shared_lock(m_sessionLock); }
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
  // False when the request shall succeed without any effect.
  bool PrepareAutoCommit(SQLUINTEGER value);

  const std::shared_ptr<Environment> m_environment;
  const std::unique_ptr<DSI::IConnection> m_connection;  // the others use it and die before it
  ConnectionTransactionManager m_transactions;
  ConnectionAttributes m_attributes;
  std::atomic<EncodingType> m_ansiEncoding;

  ExecutionTurns m_executionTurns;
  std::mutex m_connectionLock;
  bool m_isAutoCommitOffDelayed = false;  // asked for before it was known whether there are transactions
  std::shared_mutex m_sessionLock;        // comes after m_connectionLock
  Connector m_connector;                  // changes while both are held

  std::atomic<bool> m_isClosed = false;
  std::atomic<bool> m_isConnected = false;  // ends under m_childrenLock
  // Guards everything below. Children are made under it, as that takes a session which doesn't end meanwhile;
  // nothing else is called.
  mutable std::mutex m_childrenLock;
  std::vector<std::shared_ptr<Statement>> m_statements;
  std::vector<std::shared_ptr<AppDescriptor>> m_descriptors;
  std::map<const HandleObject*, kovra_wstring> m_cursorNames;  // those that the application chose
};

}  // namespace Kovra::ODBC
