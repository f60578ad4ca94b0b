#pragma once

#include <gtest/gtest.h>
#include <sql.h>
#include <sqlext.h>
#include <sqlucode.h>

#include <chrono>
#include <string>
#include <thread>

#include "PrivateConfiguration.h"

namespace Kovra {

inline SQLCHAR* ToSql(const std::string& text) {
  return reinterpret_cast<SQLCHAR*>(const_cast<char*>(text.c_str()));
}

// Returns a query with a trillion rows. With inner joins, a real server would run out of memory within
// seconds.
inline std::string MakeEndlessQuery(const std::string& columns) {
  std::string query = "SELECT " + columns + " FROM cp.`employee.json` AS a";
  for (const char* table : {"b", "c", "d"})
    query += std::string(" LEFT JOIN cp.`employee.json` AS ") + table + " ON MOD(a.employee_id, 1) = MOD(" +
             table + ".employee_id, 1)";
  return query;
}

// Returns a diagnostic record as "SQLSTATE message", or an empty string if there is no such record.
inline std::string GetDiagnostic(SQLSMALLINT type, SQLHANDLE handle, SQLSMALLINT number = 1) {
  SQLCHAR state[6] = "", text[1000] = "";
  if (!SQL_SUCCEEDED(SQLGetDiagRec(type, handle, number, state, nullptr, text, sizeof text, nullptr)))
    return {};
  return std::string(reinterpret_cast<char*>(state)) + ' ' + reinterpret_cast<char*>(text);
}

// Returns a connection string for the server at "host:port". `settings` take precedence over the defaults.
inline std::string MakeConnectionString(const std::string& address, const std::string& settings = "") {
  const std::size_t colon = address.rfind(':');
  std::string text =
      settings + ";DRIVER=Kovra Halvo ODBC Driver;ConnectionType=Direct;Host=" + address.substr(0, colon) +
      ";Port=" + address.substr(colon + 1) + ";AuthenticationType=No Authentication;AdvancedProperties={}";
  // The machine may be busy, so the default handshake timeout is long.
  return text.insert(text.find('}', text.find("AdvancedProperties={")), ";HandshakeTimeout=60");
}

// Tries to connect. Returns the diagnostic of the failure, or "connected".
inline std::string TryConnect(const std::string& connectionString) {
  SQLHENV environment;
  SQLHDBC connection;
  SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &environment);
  SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
  SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection);
  const SQLRETURN result = SQLDriverConnect(connection, nullptr, ToSql(connectionString), SQL_NTS, nullptr, 0,
                                            nullptr, SQL_DRIVER_NOPROMPT);
  const std::string text = result == SQL_ERROR ? GetDiagnostic(SQL_HANDLE_DBC, connection) : "connected";
  SQLDisconnect(connection);
  SQLFreeHandle(SQL_HANDLE_DBC, connection);
  SQLFreeHandle(SQL_HANDLE_ENV, environment);
  return text;
}

// An environment, a connection and a statement, as an application allocates them through the driver manager.
// The constructor connects, and fails the test if it can't.
class Application {
 public:
  explicit Application(const std::string& connectionString = "DSN=Drill Sample",
                       SQLULEN version = SQL_OV_ODBC3) {
    SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &environment);
    SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(version), 0);
    SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection);
    const SQLRETURN result = SQLDriverConnect(connection, nullptr, ToSql(connectionString), SQL_NTS, nullptr,
                                              0, nullptr, SQL_DRIVER_NOPROMPT);
    EXPECT_TRUE(SQL_SUCCEEDED(result)) << GetDiagnostic(SQL_HANDLE_DBC, connection);
    SQLAllocHandle(SQL_HANDLE_STMT, connection, &statement);
  }
  ~Application() {
    SQLFreeHandle(SQL_HANDLE_STMT, statement);
    SQLDisconnect(connection);
    SQLFreeHandle(SQL_HANDLE_DBC, connection);
    SQLFreeHandle(SQL_HANDLE_ENV, environment);
  }
  Application(const Application&) = delete;
  Application& operator=(const Application&) = delete;

  SQLRETURN Execute(const std::string& sql) { return SQLExecDirect(statement, ToSql(sql), SQL_NTS); }
  void Close() { EXPECT_EQ(SQLFreeStmt(statement, SQL_CLOSE), SQL_SUCCESS); }
  std::string GetError() { return GetDiagnostic(SQL_HANDLE_STMT, statement); }

  // Returns a value of the current row as a string, or "NULL".
  std::string GetText(SQLUSMALLINT column) {
    SQLCHAR text[1000];
    SQLLEN length = 0;
    EXPECT_EQ(SQLGetData(statement, column, SQL_C_CHAR, text, sizeof text, &length), SQL_SUCCESS)
        << GetError();
    return length == SQL_NULL_DATA ? "NULL" : std::string(reinterpret_cast<char*>(text), length);
  }
  // Executes a statement, returns the first value of its first row and closes the cursor.
  std::string QueryValue(const std::string& sql) {
    EXPECT_EQ(Execute(sql), SQL_SUCCESS) << GetError();
    EXPECT_EQ(SQLFetch(statement), SQL_SUCCESS) << GetError();
    const std::string text = GetText(1);
    Close();
    return text;
  }

  SQLHENV environment = nullptr;
  SQLHDBC connection = nullptr;
  SQLHSTMT statement = nullptr;
};

// Returns a thread that cancels the statement's running call after `delay`. That call must not end by itself:
// unixODBC is not thread-safe if SQLCancel arrives between two calls.
inline std::jthread CancelAfter(SQLHSTMT statement, std::chrono::milliseconds delay) {
  return std::jthread([=] {
    std::this_thread::sleep_for(delay);
    SQLCancel(statement);
  });
}

}  // namespace Kovra
