/*
 * Implements the functions of an environment handle and keeps track of its connections and open
 * transactions. The environment lock guards the connection list, the closed flag and the
 * transaction count. It is not held while a connection closes or ends its transaction, so such a
 * call can enter the environment again without a deadlock.
 */
#include "ODBC/Environment/Environment.h"

#include <algorithm>
#include <utility>

#include "DSI/Core/DSIProperties.h"
#include "ODBC/Attributes/AttributeInfo.h"
#include "ODBC/Connection/Connection.h"
#include "ODBC/Driver/HandleMap.h"

namespace Kovra::ODBC {

// The base class is initialized first, so both pointers are dereferenced for it before the members
// move them away.
Environment::Environment(std::shared_ptr<Driver> driver, std::unique_ptr<DSI::IEnvironment> environment)
    : HandleObject(kHandleType, *driver, environment->GetLog()),
      m_driver(std::move(driver)),
      m_environment(std::move(environment)),
      m_attributes(*m_environment, GetDiagManager()) {
  // The listener pointer stays valid, because m_environment is destroyed before the base class
  // that holds the DiagManager.
  m_environment->RegisterWarningListener(&GetDiagManager());
}

Environment::~Environment() = default;

void Environment::Close() noexcept {
  HandleMap::Unregister(GetHandle());
  std::vector<std::shared_ptr<Connection>> connections;
  {
    const std::lock_guard lock(m_lock);
    // Set under the same lock as the swap. A concurrent SQLAllocHandle has either added its
    // connection already, which is then closed below, or it sees the flag and gives up.
    m_isClosed = true;
    connections.swap(m_connections);
  }
  for (const auto& connection : connections) connection->Close();
}

SQLRETURN Environment::SQLAllocHandle(SQLSMALLINT handleType, SQLHANDLE* output) {
  return Run("SQLAllocHandle", [&]() -> SQLRETURN {
    if (handleType != SQL_HANDLE_DBC) kErrors.invalidChildOfEnvironment.Throw();
    if (!output) kErrors.nullPointer.Throw();
    auto self = std::static_pointer_cast<Environment>(shared_from_this());
    const auto connection = HandleMap::Create<Connection>(std::move(self), CreateConnection());
    const std::lock_guard lock(m_lock);
    // The list doesn't own the new connection yet, so it goes away with the local reference, after
    // the lock is released.
    if (m_isClosed) return SQL_INVALID_HANDLE;  // another thread has freed the environment
    m_connections.push_back(connection);
    *output = connection->GetHandle();
    return SQL_SUCCESS;
  });
}

std::unique_ptr<DSI::IConnection> Environment::CreateConnection() {
  DSI::IDriver& driver = m_environment->GetDriver();
  // Only the lowest bit counts: 1 and 3 select the local credentials, 0 and 2 don't.
  if (driver.Get(DSI::DSI_DRIVER_LOCAL_CREDENTIALS) & 1)
    return m_environment->CreateConnection(driver.CreateCredentialFactory()->GetLocalCredentials());
  return m_environment->CreateConnection();
}

// The caller must hold its own reference, since erasing the entry drops the environment's. If two
// threads free the same connection, only one finds the entry and closes it.
void Environment::SQLFreeHandle(Connection& connection) {
  {
    const std::lock_guard lock(m_lock);
    const auto entry = std::ranges::find(m_connections, &connection, &std::shared_ptr<Connection>::get);
    if (entry == m_connections.end()) kErrors.notAConnection.Throw();
    m_connections.erase(entry);
  }
  connection.Close();
}

SQLRETURN Environment::SQLEndTran(SQLSMALLINT completionType) {
  return Run("SQLEndTran", [&] {
    if (completionType != SQL_COMMIT && completionType != SQL_ROLLBACK) kErrors.unknownCompletionType.Throw();
    const auto connections = GetConnections();
    if (connections.empty()) kSequence.Enforce();

    // Check all connections before any of them ends its transaction.
    for (const auto& connection : connections)
      if (connection->IsWaitingForParameters()) kSequence.Enforce();
    SQLRETURN worst = SQL_SUCCESS;
    for (const auto& connection : connections) {
      if (!connection->IsInTransaction()) continue;
      const SQLRETURN result = connection->SQLEndTran(SQL_HANDLE_ENV, completionType);
      if (!SQL_SUCCEEDED(result)) return result;
      // Only success codes get here. SQL_SUCCESS is 0 and SQL_SUCCESS_WITH_INFO is 1, so the
      // results 0, 1, 0 give 1.
      worst = std::max(worst, result);
    }
    return worst;
  });
}

// Returns a copy, whose references keep the connections alive while the caller works through them
// without the lock.
std::vector<std::shared_ptr<Connection>> Environment::GetConnections() const {
  const std::lock_guard lock(m_lock);
  return m_connections;
}

SQLRETURN Environment::SQLGetEnvAttr(SQLINTEGER attribute, const ValueOut& value) {
  return Run("SQLGetEnvAttr", [&] {
    LogAttribute("SQLGetEnvAttr", attribute);
    value.WriteData(m_attributes.GetAttribute(attribute), GetDiagManager());
  });
}

SQLRETURN Environment::SQLSetEnvAttr(SQLINTEGER attribute, const ValueIn& value) {
  return Run("SQLSetEnvAttr", [&] {
    LogAttribute("SQLSetEnvAttr", attribute);
    // ODBC lets an application set environment attributes only while the environment has no
    // connection.
    if (!GetConnections().empty()) kSequence.Enforce();
    m_attributes.SetAttribute(attribute, value);
  });
}

// An attribute that is not in the table is still logged, for example as "Attribute: unknown
// (9999)".
void Environment::LogAttribute(const char* function, SQLINTEGER attribute) const {
  const AttributeInfo* info = FindAttribute(AttributeTables::kEnvironment, attribute);
  LogSubject(function, "Attribute", info ? info->name : nullptr, attribute);
}

// Reads the connection's properties before taking the lock. Both checks come before the increment,
// so a refused transaction is not counted: with one open and no support for several, the count
// stays 1.
void Environment::BeginTransaction(const Connection& connection) {
  const bool allowsMany = connection.GetDSIConnection().Get(DSI::DSI_CONN_MULTIPLE_ACTIVE_TXN) == u"Y";
  const bool allowsAny = connection.IsTransactionSupported();
  const std::lock_guard lock(m_lock);
  if (m_openTransactionCount > 0 && !allowsMany) kErrors.oneTransactionOnly.Throw();
  if (!allowsAny) kErrors.transactionsUnsupported.Throw();
  ++m_openTransactionCount;
}

void Environment::EndTransaction() {
  const std::lock_guard lock(m_lock);
  // The count is unsigned, so decrementing it at 0 would wrap to 4294967295 and make
  // BeginTransaction believe that transactions are open.
  if (m_openTransactionCount > 0) --m_openTransactionCount;
}

}  // namespace Kovra::ODBC
