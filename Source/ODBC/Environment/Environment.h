#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "DSI/Core/IEnvironment.h"
#include "ODBC/Driver/Driver.h"
#include "ODBC/Driver/HandleObject.h"
#include "ODBC/Environment/EnvironmentAttributes.h"

namespace Kovra::ODBC {

class Connection;

// The object behind an environment handle. It holds the application's ODBC version and owns its connections.
// The Driver owns the environment, and any thread may call it.
class Environment : public HandleObject {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_ENV;

  Environment(std::shared_ptr<Driver> driver, std::unique_ptr<DSI::IEnvironment> environment);
  ~Environment() override;

  // Closes the connections, because their references would keep the environment alive. Called when the handle
  // is being freed.
  void Close() noexcept;

  SQLRETURN SQLAllocHandle(SQLSMALLINT handleType, SQLHANDLE* output);
  void SQLFreeHandle(Connection& connection);  // throws if the environment does not own the connection
  SQLRETURN SQLEndTran(SQLSMALLINT completionType);
  SQLRETURN SQLGetEnvAttr(SQLINTEGER attribute, const ValueOut& value);
  SQLRETURN SQLSetEnvAttr(SQLINTEGER attribute, const ValueIn& value);

  DSI::IEnvironment& GetDSIEnvironment() const { return *m_environment; }

  // Counts a connection's open transaction until EndTransaction. Throws if the data source supports no
  // transactions, or if it supports only one at a time and one is already open.
  void BeginTransaction(const Connection& connection);
  void EndTransaction();

 private:
  std::unique_ptr<DSI::IConnection> CreateConnection();
  std::vector<std::shared_ptr<Connection>> GetConnections() const;
  void LogAttribute(const char* function, SQLINTEGER attribute) const;

  const std::shared_ptr<Driver> m_driver;
  const std::unique_ptr<DSI::IEnvironment> m_environment;
  EnvironmentAttributes m_attributes;

  mutable std::mutex m_lock;  // the environment lock; guards the members below
  std::vector<std::shared_ptr<Connection>> m_connections;
  bool m_isClosed = false;
  std::uint32_t m_openTransactionCount = 0;
};

}  // namespace Kovra::ODBC
