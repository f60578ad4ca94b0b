#include "ODBC/Connection/ConnectionTransactionManager.h"

#include "DSI/Core/DSIProperties.h"
#include "ODBC/Connection/Connection.h"
#include "ODBC/Statement/Statement.h"

namespace Kovra::ODBC {

bool ConnectionTransactionManager::IsAutoCommit() const {
  return m_connection.GetDSIConnection().Get(DSI::DSI_CONN_AUTOCOMMIT) != SQL_AUTOCOMMIT_OFF;
}

void ConnectionTransactionManager::BeginTransaction() {
  if (!NeedsTransaction()) return;
  NotifyBegin();
  try {
    m_connection.GetDSIConnection().BeginTransaction();
  } catch (...) {
    AbandonTransaction();
    throw;
  }
}

void ConnectionTransactionManager::EndTransaction(SQLSMALLINT completionType) {
  if (!m_isInTransaction) return;
  try {
    DSI::IConnection& connection = m_connection.GetDSIConnection();
    completionType == SQL_COMMIT ? connection.Commit() : connection.Rollback();
  } catch (...) {
    m_isSuspended = true;
    throw;
  }
  NotifyEnd({completionType, /*keepsResults=*/false});
  NotifyStatements();
}

void ConnectionTransactionManager::AbandonTransaction() {
  if (m_isInTransaction.exchange(false)) m_connection.GetParentEnvironment().EndTransaction();
  m_isSuspended = false;
}

void ConnectionTransactionManager::NotifyBegin() {
  if (m_isInTransaction.exchange(true)) kErrors.transactionOpen.Throw();
  try {
    m_connection.GetParentEnvironment().BeginTransaction(m_connection);
  } catch (...) {
    m_isInTransaction = false;
    throw;
  }
}

void ConnectionTransactionManager::NotifyEnd(End end) {
  if (!m_isInTransaction) kErrors.transactionOpen.Throw();
  AbandonTransaction();
  m_pendingEnd = end;
}

void ConnectionTransactionManager::NotifyStatements() {
  const End end = m_pendingEnd.exchange(kNone);
  if (end.completionType == kNone.completionType) return;
  for (const auto& statement : m_connection.GetStatements())
    statement->EndTransaction(end.completionType, end.keepsResults);
}

}  // namespace Kovra::ODBC
