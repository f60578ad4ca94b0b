// Connecting and disconnecting through the driver manager, beside SQLite's own ODBC driver.

#include <benchmark/benchmark.h>
#include <sql.h>
#include <sqlext.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

namespace {

// The drivers are named by their files, so there is nothing to configure.
constexpr char kDrill[] =
    "DRIVER=" DRIVER_FOLDER
    "/libHalvoODBC.so;ConnectionType=Direct;Host=embedded;Port=1;AuthenticationType=No Authentication";
constexpr char kSqlite[] = "DRIVER=libsqlite3odbc.so;Database=" DRIVER_FOLDER "/SampleData/cp.db";

SQLHENV OpenEnvironment() {
  SQLHENV environment = nullptr;
  SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &environment);
  SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
  return environment;
}

class Connection {
 public:
  Connection(SQLHENV environment, const char* connectionString) {
    SQLAllocHandle(SQL_HANDLE_DBC, environment, &m_handle);
    auto* text = reinterpret_cast<SQLCHAR*>(const_cast<char*>(connectionString));
    isOpen = SQL_SUCCEEDED(
        SQLDriverConnect(m_handle, nullptr, text, SQL_NTS, nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT));
  }
  ~Connection() {
    SQLDisconnect(m_handle);
    SQLFreeHandle(SQL_HANDLE_DBC, m_handle);
  }

  bool isOpen;

 private:
  SQLHDBC m_handle = nullptr;
};

// While another connection keeps the driver at work.
void Again(benchmark::State& state, const char* connectionString) {
  const SQLHENV environment = OpenEnvironment();
  {
    const Connection other(environment, connectionString);
    for (auto _ : state) {
      if (!Connection(environment, connectionString).isOpen) state.SkipWithError("no connection");
    }
  }
  SQLFreeHandle(SQL_HANDLE_ENV, environment);
}

// The driver starts and ends each time.
void FromTheStart(benchmark::State& state, const char* connectionString) {
  for (auto _ : state) {
    const SQLHENV environment = OpenEnvironment();
    if (!Connection(environment, connectionString).isOpen) state.SkipWithError("no connection");
    SQLFreeHandle(SQL_HANDLE_ENV, environment);
  }
}

BENCHMARK_CAPTURE(Again, Drill, kDrill);
BENCHMARK_CAPTURE(Again, SQLite, kSqlite);
BENCHMARK_CAPTURE(FromTheStart, Drill, kDrill);
BENCHMARK_CAPTURE(FromTheStart, SQLite, kSqlite);

}  // namespace
