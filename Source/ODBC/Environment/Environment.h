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

// Behind an environment handle: the application's ODBC version and its connections.
class Environment : public HandleObject {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_ENV;

  Environment(std::shared_ptr<Driver> driver, std::unique_ptr<DSI::IEnvironment> environment);
  ~Environment() override;

  // The handle is being freed: closes the connections, which hold the environment.
  void Close() noexcept;

  SQLRETURN SQLAllocHandle(SQLSMALLINT handleType, SQLHANDLE* output);
  void SQLFreeHandle(Connection& connection);  // throws when it isn't one of these
  SQLRETURN SQLEndTran(SQLSMALLINT completionType);
  SQLRETURN SQLGetEnvAttr(SQLINTEGER attribute, const ValueOut& value);
  SQLRETURN SQLSetEnvAttr(SQLINTEGER attribute, const ValueIn& value);

  DSI::IEnvironment& GetDSIEnvironment() const { return *m_environment; }

  // Count the connections that are inside a manual transaction. Begin throws when the data source allows only
  // one at a time, or none.
  void BeginTransaction(const Connection& connection);
  void EndTransaction();

 private:
  std::unique_ptr<DSI::IConnection> CreateConnection();
  std::vector<std::shared_ptr<Connection>> GetConnections() const;
  void LogAttribute(const char* function, SQLINTEGER attribute) const;

  const std::shared_ptr<Driver> m_driver;
  const std::unique_ptr<DSI::IEnvironment> m_environment;
  EnvironmentAttributes m_attributes;

  mutable std::mutex m_lock;  // guards everything below
  std::vector<std::shared_ptr<Connection>> m_connections;
  bool m_isClosed = false;
  std::uint32_t m_openTransactionCount = 0;
};

}  // namespace Kovra::ODBC
