// Measures connecting and disconnecting through the driver manager, compared with SQLite's ODBC driver.

#include <benchmark/benchmark.h>
#include <sql.h>
#include <sqlext.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

namespace {

// The connection strings name the drivers' libraries, so no odbcinst.ini is needed.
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

// Connects while another connection keeps the driver initialized.
void WarmConnect(benchmark::State& state, const char* connectionString) {
  const SQLHENV environment = OpenEnvironment();
  {
    const Connection other(environment, connectionString);
    for (auto _ : state) {
      if (!Connection(environment, connectionString).isOpen) state.SkipWithError("no connection");
    }
  }
  SQLFreeHandle(SQL_HANDLE_ENV, environment);
}

// Connects without another connection, so the driver is initialized and shut down each time.
void ColdConnect(benchmark::State& state, const char* connectionString) {
  for (auto _ : state) {
    const SQLHENV environment = OpenEnvironment();
    if (!Connection(environment, connectionString).isOpen) state.SkipWithError("no connection");
    SQLFreeHandle(SQL_HANDLE_ENV, environment);
  }
}

BENCHMARK_CAPTURE(WarmConnect, Drill, kDrill);
BENCHMARK_CAPTURE(WarmConnect, SQLite, kSqlite);
BENCHMARK_CAPTURE(ColdConnect, Drill, kDrill);
BENCHMARK_CAPTURE(ColdConnect, SQLite, kSqlite);

}  // namespace
