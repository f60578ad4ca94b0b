// Reads a million rows from the embedded data source through the driver manager, from SQLExecDirect to
// SQL_NO_DATA: with bound columns (1,000 rows or one row per call), and with SQLGetData. SQLite's ODBC driver
// and a plain loop over SQLite's API read the same file for comparison.

#include <benchmark/benchmark.h>
#include <sqlite3.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "Application.h"

namespace {

// Times complete reads of one table, which is written once to a SQLite file in a temporary folder
// and removed at exit. Whichever benchmark runs first creates the file, before its timed loop
// starts. One reader steps through SQLite directly; the others open an ODBC connection for the
// driver they are given and either bind columns or ask for each value. Each iteration runs the
// query anew and feeds its rows to a fresh Sum, whose final check turns a short result into an
// error.
constexpr std::int64_t kRows = 1'000'000;
constexpr char kQuery[] = "SELECT * FROM entries";

// The process id in the name keeps simultaneous runs apart. The object owns the folder and deletes
// it with its content.
class DataFolder {
 public:
  DataFolder()
      : path(std::filesystem::temp_directory_path() / ("QueryBenchmark" + std::to_string(getpid()))) {
    std::filesystem::create_directory(path);
    sqlite3* database = nullptr;
    // The number of rows in the script must equal kRows, or Sum::Check would reject every result.
    // Row 1234 gets the id 1,234,003,702, an amount of about 176.29 and the text "Customer, number
    // 234". Synchronous writes are off because the file is temporary.
    constexpr char kScript[] = R"(
      PRAGMA synchronous = OFF;
      CREATE TABLE entries(id BIGINT, amount DOUBLE, customer VARCHAR(40));
      WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1000000)
        INSERT INTO entries SELECT i * 1000003, i / 7.0, 'Customer, number ' || i % 1000 FROM n)";
    if (sqlite3_open((path / "data.db").c_str(), &database) != SQLITE_OK ||
        sqlite3_exec(database, kScript, nullptr, nullptr, nullptr) != SQLITE_OK)
      std::abort();
    sqlite3_close(database);
    setenv("DRILL_CLIENT_DATA", path.c_str(), 1);
  }
  ~DataFolder() { std::filesystem::remove_all(path); }

  const std::filesystem::path path;
};

const DataFolder& Data() {
  // Created on the first call and destroyed at normal exit, so the file outlasts every benchmark
  // that uses it.
  static const DataFolder data;
  return data;
}

// Consumes every value of a row, so that the compiler can't remove the reads.
class Sum {
 public:
  void Add(std::int64_t id, double amount, const char* customer, std::int64_t length) {
    ++m_rows;
    // Reading the last character needs a length of at least 1. An empty or null text would index
    // before the buffer, but the script writes neither. The ids add up to about 5 * 10^17, which
    // fits in 64 bits.
    m_sum += id + static_cast<std::int64_t>(amount) + customer[length - 1];
  }
  void Check(benchmark::State& state) {
    benchmark::DoNotOptimize(m_sum);
    // The readers stop at the first result that isn't a row, whether that is the end or an error.
    // The count tells the two apart.
    if (m_rows != kRows) state.SkipWithError("rows are missing");
  }

 private:
  std::int64_t m_rows = 0;
  std::int64_t m_sum = 0;
};

void PlainLoop(benchmark::State& state) {
  sqlite3* database = nullptr;
  sqlite3_open_v2((Data().path / "data.db").c_str(), &database, SQLITE_OPEN_READONLY, nullptr);
  for (auto _ : state) {
    Sum sum;
    sqlite3_stmt* statement = nullptr;
    sqlite3_prepare_v2(database, kQuery, -1, &statement, nullptr);
    while (sqlite3_step(statement) == SQLITE_ROW) {
      // The pointer is valid until the next step, so Add must use it at once. Fetching the text
      // before asking for its size makes the size refer to this form of the text.
      const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement, 2));
      sum.Add(sqlite3_column_int64(statement, 0), sqlite3_column_double(statement, 1), text,
              sqlite3_column_bytes(statement, 2));
    }
    sqlite3_finalize(statement);
    sum.Check(state);
  }
  sqlite3_close(database);
}

enum class Driver { Drill, Sqlite };

std::string GetConnectionString(Driver driver) {
  // This runs for both drivers, though only SQLite's string contains the path. For Drill, the call
  // makes sure that the file exists and DRILL_CLIENT_DATA is set before the connection opens.
  const std::string file = Data().path / "data.db";
  return driver == Driver::Drill ? "DRIVER=" DRIVER_FOLDER
                                   "/libHalvoODBC.so;ConnectionType=Direct;Host=embedded;Port=1;Schema=data;"
                                   "AuthenticationType=No Authentication"
                                 : "DRIVER=libsqlite3odbc.so;Database=" + file;
}

void Execute(const Application& application) {
  SQLExecDirect(application.statement, reinterpret_cast<SQLCHAR*>(const_cast<char*>(kQuery)), SQL_NTS);
}

// Room for the 40 characters of the VARCHAR(40) column and a null.
constexpr std::size_t kCapacity = 41;

void Bound(benchmark::State& state, Driver driver) {
  const Application application(GetConnectionString(driver));
  // The benchmark's argument is the number of rows per SQLFetch. It sizes the arrays, so it must
  // match the attribute set below.
  const auto size = static_cast<std::size_t>(state.range(0));
  std::vector<std::int64_t> ids(size);
  std::vector<double> amounts(size);
  std::vector<char> customers(size * kCapacity);
  std::vector<SQLLEN> idLengths(size), amountLengths(size), customerLengths(size);
  SQLULEN fetched = 0;
  // The driver writes row i of a rowset to element i of each array, and its text to byte i * 41.
  // The vectors must not be resized after the columns are bound.
  SQLSetStmtAttr(application.statement, SQL_ATTR_ROW_ARRAY_SIZE, SQLPOINTER(size), 0);
  SQLSetStmtAttr(application.statement, SQL_ATTR_ROWS_FETCHED_PTR, &fetched, 0);
  SQLBindCol(application.statement, 1, SQL_C_SBIGINT, ids.data(), 0, idLengths.data());
  SQLBindCol(application.statement, 2, SQL_C_DOUBLE, amounts.data(), 0, amountLengths.data());
  SQLBindCol(application.statement, 3, SQL_C_CHAR, customers.data(), kCapacity, customerLengths.data());
  for (auto _ : state) {
    Sum sum;
    Execute(application);
    while (SQLFetch(application.statement) == SQL_SUCCESS) {
      // Only the first `fetched` elements belong to this rowset; those behind them could be left
      // from an earlier one.
      for (SQLULEN i = 0; i < fetched; ++i)
        sum.Add(ids[i], amounts[i], &customers[i * kCapacity], customerLengths[i]);
    }
    // Closes the cursor, without which the next SQLExecDirect would fail. The bindings remain for
    // the next iteration.
    SQLFreeStmt(application.statement, SQL_CLOSE);
    sum.Check(state);
  }
}

void GetData(benchmark::State& state, Driver driver) {
  const Application application(GetConnectionString(driver));
  for (auto _ : state) {
    Sum sum;
    Execute(application);
    while (SQLFetch(application.statement) == SQL_SUCCESS) {
      std::int64_t id = 0;
      double amount = 0;
      char customer[kCapacity];
      SQLLEN length = 0;
      // The columns are read in ascending order, because ODBC doesn't oblige drivers to support
      // another. All three calls share `length`, so the text comes last and leaves its own length
      // for Add.
      SQLGetData(application.statement, 1, SQL_C_SBIGINT, &id, 0, &length);
      SQLGetData(application.statement, 2, SQL_C_DOUBLE, &amount, 0, &length);
      SQLGetData(application.statement, 3, SQL_C_CHAR, customer, sizeof customer, &length);
      sum.Add(id, amount, customer, length);
    }
    SQLFreeStmt(application.statement, SQL_CLOSE);
    sum.Check(state);
  }
}

// These benchmarks report wall-clock time, because the driver reads the rows on a second thread.
BENCHMARK(PlainLoop)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(Bound, Drill, Driver::Drill)
    ->Arg(1000)
    ->Arg(1)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(Bound, SQLite, Driver::Sqlite)
    ->Arg(1000)
    ->Arg(1)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
// Takes no argument, because the row array size stays at its default of one row.
BENCHMARK_CAPTURE(GetData, Drill, Driver::Drill)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(GetData, SQLite, Driver::Sqlite)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
