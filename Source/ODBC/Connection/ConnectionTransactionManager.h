#pragma once

#include <atomic>

#include "DSI/Core/IConnection.h"
#include "ODBC/ODBCTypes.h"

namespace Kovra::ODBC {

class Connection;

// The transactions of one connection. With auto-commit off, one begins before the first execution and lasts
// until the application or the data source ends it; then every statement is told.
//
// Runs under the connection's lock. Any thread may ask for the state.
class ConnectionTransactionManager : public DSI::ITransactionStateListener {
 public:
  explicit ConnectionTransactionManager(Connection& connection) : m_connection(connection) {}

  bool IsAutoCommit() const;
  bool IsInTransaction() const { return m_isInTransaction; }
  // The last attempt to end the open transaction failed. The application may then give it up by
  // disconnecting.
  bool IsSuspended() const { return m_isSuspended; }

  bool ShallBegin() const { return !m_isInTransaction && !IsAutoCommit(); }
  // Begins one if that shall be. Throws what stands against it; then everything is as before.
  void BeginTransaction();
  // Commits or rolls back, if a transaction is open.
  void EndTransaction(SQLSMALLINT completionType);
  void AbandonTransaction();
  // Tells the statements that the data source has ended the transaction by itself. It may do so in the midst
  // of a statement's work, so they hear of it only afterwards.
  void NotifyStatements();

  // Called by data sources that begin and end transactions by themselves.
  void NotifyBegin() override;
  void NotifyCommit() override { NotifyEnd(SQL_COMMIT); }
  void NotifyRollback() override { NotifyEnd(SQL_ROLLBACK); }

 private:
  void NotifyEnd(SQLSMALLINT completionType);

  Connection& m_connection;
  std::atomic<bool> m_isInTransaction = false;
  std::atomic<bool> m_isSuspended = false;
  static constexpr SQLSMALLINT kNone = -1;
  std::atomic<SQLSMALLINT> m_pendingEnd = kNone;  // how a transaction ended, until the statements know
};

}  // namespace Kovra::ODBC
