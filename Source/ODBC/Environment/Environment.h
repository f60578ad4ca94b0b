#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "DSI/IEnvironment.h"
#include "ODBC/Driver/Driver.h"
#include "ODBC/Driver/HandleObject.h"

namespace Kovra::ODBC {

class Connection;

// Behind an environment handle: the application's ODBC version and its connections.
class Environment : public HandleObject {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_ENV;

  Environment(std::shared_ptr<Driver> driver, std::unique_ptr<DSI::IEnvironment> environment);
  ~Environment() override;

  SQLRETURN SQLAllocHandle(SQLSMALLINT handleType, SQLHANDLE* output);
  SQLRETURN SQLFreeHandle(SQLSMALLINT handleType, SQLHANDLE handle);
  SQLRETURN SQLEndTran(SQLSMALLINT completionType);
  SQLRETURN SQLGetEnvAttr(SQLINTEGER attribute, ValueOut value);
  SQLRETURN SQLSetEnvAttr(SQLINTEGER attribute, ValueIn value);

  DSI::IEnvironment& GetDSIEnvironment() const { return *m_environment; }

  // Count the connections that are inside a manual transaction. Begin throws when the data source allows only
  // one, or none.
  void BeginTransaction(Connection& connection);
  void EndTransaction();

 private:
  const std::shared_ptr<Driver> m_driver;
  const std::unique_ptr<DSI::IEnvironment> m_environment;
  std::recursive_mutex m_apiLock;  // guards the connections
  std::vector<std::shared_ptr<Connection>> m_connections;
};

}  // namespace Kovra::ODBC
