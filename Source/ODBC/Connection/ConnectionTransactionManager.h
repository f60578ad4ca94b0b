#pragma once

#include <atomic>

#include "DSI/Core/IConnection.h"
#include "ODBC/ODBCTypes.h"

namespace Kovra::ODBC {

class Connection;

// Manages the transactions of one connection. With auto-commit off, a transaction begins before the first
// execution and lasts until the application or the data source ends it. Every statement is then notified.
//
// The Connection owns this object and begins and ends transactions under the connection lock. Any thread may
// read the state.
class ConnectionTransactionManager : public DSI::ITransactionStateListener {
 public:
  explicit ConnectionTransactionManager(Connection& connection) : m_connection(connection) {}

  bool IsAutoCommit() const;
  bool IsInTransaction() const { return m_isInTransaction; }
  // Returns true if the last attempt to end the open transaction failed. The application may then abandon the
  // transaction by disconnecting.
  bool IsSuspended() const { return m_isSuspended; }

  // Returns true if auto-commit is off and no transaction is open.
  bool NeedsTransaction() const { return !m_isInTransaction && !IsAutoCommit(); }
  // Begins a transaction if one is needed. If this throws, no transaction is open.
  void BeginTransaction();
  // Commits or rolls back the open transaction, if there is one, and notifies the statements.
  void EndTransaction(SQLSMALLINT completionType);
  // Forgets the open transaction without calling the data source.
  void AbandonTransaction();
  // Notifies the statements if a transaction has ended since the last call. This is a separate step because a
  // data source may end a transaction in the middle of a statement's work.
  void NotifyStatements();

  // A data source calls these when it begins or ends a transaction on its own.
  void NotifyBegin() override;
  void NotifyCommit(bool keepsResults) override { NotifyEnd({SQL_COMMIT, keepsResults}); }
  void NotifyRollback(bool keepsResults) override { NotifyEnd({SQL_ROLLBACK, keepsResults}); }

 private:
  // How a transaction ended: SQL_COMMIT or SQL_ROLLBACK, and whether the statements keep their results.
  struct End {
    SQLSMALLINT completionType;
    bool keepsResults;
  };
  void NotifyEnd(End end);

  Connection& m_connection;
  std::atomic<bool> m_isInTransaction = false;
  std::atomic<bool> m_isSuspended = false;
  static constexpr End kNone = {-1, false};
  // The end of the last transaction, or kNone once the statements have been notified.
  std::atomic<End> m_pendingEnd = kNone;
};

}  // namespace Kovra::ODBC
