/*
 * Owns a connected ODBC statement for a benchmark. Callers run their calls on the public statement
 * handle but don't free it, because the destructor does. Copying is disabled since two copies
 * would free the same handles.
 */
#pragma once

#include <sql.h>
#include <sqlext.h>

#include <string>

// An environment, a connection and a statement, allocated through the driver manager. The constructor
// connects.
class Application {
 public:
  explicit Application(std::string connectionString) {
    SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &m_environment);
    SQLSetEnvAttr(m_environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
    SQLAllocHandle(SQL_HANDLE_DBC, m_environment, &m_connection);
    SQLDriverConnect(m_connection, nullptr, reinterpret_cast<SQLCHAR*>(connectionString.data()), SQL_NTS,
                     nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT);
    SQLAllocHandle(SQL_HANDLE_STMT, m_connection, &statement);
  }
  ~Application() {
    // ODBC wants children released first, and a connection has to be disconnected before its
    // handle can be freed.
    SQLFreeHandle(SQL_HANDLE_STMT, statement);
    SQLDisconnect(m_connection);
    SQLFreeHandle(SQL_HANDLE_DBC, m_connection);
    SQLFreeHandle(SQL_HANDLE_ENV, m_environment);
  }
  Application(const Application&) = delete;
  Application& operator=(const Application&) = delete;

  SQLHSTMT statement = nullptr;

 private:
  SQLHENV m_environment = nullptr;
  SQLHDBC m_connection = nullptr;
};
