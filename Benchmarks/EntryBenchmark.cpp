// Measures the fixed cost of an ODBC call: the handle lookup, the check whether logging is on, and clearing
// the diagnostics.

#include <benchmark/benchmark.h>

#include "ODBC/ODBCTypes.h"

namespace {

// An environment and a connection. Each benchmark thread has its own.
class Handles {
 public:
  Handles() {
    SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &m_environment);
    SQLSetEnvAttr(m_environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
    SQLAllocHandle(SQL_HANDLE_DBC, m_environment, &m_connection);
  }
  ~Handles() {
    SQLFreeHandle(SQL_HANDLE_DBC, m_connection);
    SQLFreeHandle(SQL_HANDLE_ENV, m_environment);
  }

  SQLHENV m_environment;
  SQLHDBC m_connection;
};

void GetEnvAttr(benchmark::State& state) {
  const Handles handles;
  SQLINTEGER value, length;
  for (auto _ : state)
    if (SQLGetEnvAttr(handles.m_environment, SQL_ATTR_ODBC_VERSION, &value, 0, &length) != SQL_SUCCESS)
      state.SkipWithError("SQLGetEnvAttr failed");
}
BENCHMARK(GetEnvAttr)->ThreadRange(1, 8)->UseRealTime();

void GetConnectAttr(benchmark::State& state) {
  const Handles handles;
  SQLUINTEGER value;
  for (auto _ : state)
    if (SQLGetConnectAttr(handles.m_connection, SQL_ATTR_AUTOCOMMIT, &value, 0, nullptr) != SQL_SUCCESS)
      state.SkipWithError("SQLGetConnectAttr failed");
}
BENCHMARK(GetConnectAttr)->ThreadRange(1, 8)->UseRealTime();

// Measures a call that takes the connection lock, as an execution does.
void EndTran(benchmark::State& state) {
  const Handles handles;
  for (auto _ : state)
    if (SQLEndTran(SQL_HANDLE_DBC, handles.m_connection, SQL_COMMIT) != SQL_SUCCESS)
      state.SkipWithError("SQLEndTran failed");
}
BENCHMARK(EndTran)->ThreadRange(1, 8)->UseRealTime();

// Measures initializing and shutting down the driver, which happens with the first and the last environment.
void StartAndEnd(benchmark::State& state) {
  for (auto _ : state) Handles();
}
BENCHMARK(StartAndEnd);

}  // namespace
