// Inserts a million rows into an in-memory SQLite table in one transaction, through the driver manager and
// the ODBC layer, with 1,000 parameter sets or one set per call. SQLite's ODBC driver and a plain loop over
// SQLite's API do the same for comparison.

#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <cstdint>
#include <cstring>
#include <string>
#include <vector>

#include "Application.h"

namespace {

// Times the same insert with SQLite's own API and with an ODBC statement, both fed from one shared
// set of columns that is built before the timed loops. Each iteration creates the table, inserts
// the rows, commits, and drops the table while the clock is paused, so the next one can create it
// again. With one set per call, the ODBC benchmark copies each row into fixed buffers. With larger
// sizes it binds the shared columns directly and moves the bindings forward after each call.
constexpr std::int64_t kRows = 1'000'000;
// Every text has a slot of 24 bytes. "Customer, number " has 17 characters, the number has three
// and the null is one more, which makes 21.
constexpr std::size_t kTextSize = 24;
constexpr char kCreate[] = "CREATE TABLE entries(id BIGINT, amount DOUBLE, customer VARCHAR(40))",
               kInsert[] = "INSERT INTO entries VALUES (?, ?, ?)", kDrop[] = "DROP TABLE entries";

// Holds one array per column, as column-wise binding needs. Row i's text starts at byte i * 24 of
// customers. The vectors keep their size after construction, so bound addresses stay valid.
struct Rows {
  Rows() : ids(kRows), amounts(kRows), customers(kRows * kTextSize), lengths(kRows) {
    for (std::int64_t i = 0; i < kRows; ++i) {
      // The last id is 999,999 * 1,000,003 = 1,000,001,999,997, which needs 64 bits.
      ids[i] = i * 1'000'003;
      amounts[i] = static_cast<double>(i) / 7;
      // The number stays between 100 and 999, so that every text has 20 characters. Row 899 gets
      // 999 and row 900 gets 100 again.
      const std::string text = "Customer, number " + std::to_string(100 + i % 900);
      std::memcpy(&customers[i * kTextSize], text.c_str(), text.size() + 1);
      lengths[i] = static_cast<SQLLEN>(text.size());
    }
  }
  std::vector<std::int64_t> ids;
  std::vector<double> amounts;
  std::vector<char> customers;
  std::vector<SQLLEN> lengths;
};
Rows& GetRows() {
  static Rows rows;
  return rows;
}

void PlainLoop(benchmark::State& state) {
  const Rows& rows = GetRows();
  sqlite3* database = nullptr;
  // An in-memory database lasts as long as its connection, so one connection serves all
  // iterations.
  sqlite3_open(":memory:", &database);
  const auto run = [&](const char* sql) { sqlite3_exec(database, sql, nullptr, nullptr, nullptr); };
  for (auto _ : state) {
    run(kCreate);
    // Without an explicit transaction, SQLite would commit after every insert.
    run("BEGIN");
    sqlite3_stmt* statement = nullptr;
    sqlite3_prepare_v2(database, kInsert, -1, &statement, nullptr);
    for (std::int64_t i = 0; i < kRows; ++i) {
      sqlite3_bind_int64(statement, 1, rows.ids[i]);
      sqlite3_bind_double(statement, 2, rows.amounts[i]);
      // SQLITE_STATIC lets SQLite use the text without copying it. That needs memory that stays
      // unchanged, which the shared rows provide.
      sqlite3_bind_text(statement, 3, &rows.customers[i * kTextSize], static_cast<int>(rows.lengths[i]),
                        SQLITE_STATIC);
      if (sqlite3_step(statement) != SQLITE_DONE) state.SkipWithError("a row is missing");
      // A statement must be reset before it can take new bindings for the next row.
      sqlite3_reset(statement);
    }
    sqlite3_finalize(statement);
    run("COMMIT");
    state.PauseTiming();
    run(kDrop);
    state.ResumeTiming();
  }
  sqlite3_close(database);
}

// The benchmark's argument is the number of parameter sets per call.
void Insert(benchmark::State& state, const char* connectionString) {
  // This reference isn't const because SQLBindParameter takes non-const pointers, even for input.
  Rows& rows = GetRows();
  const Application application(connectionString);
  SQLHSTMT const statement = application.statement;
  const auto text = [](const char* sql) { return reinterpret_cast<SQLCHAR*>(const_cast<char*>(sql)); };
  const auto run = [&](const char* sql) {
    if (!SQL_SUCCEEDED(SQLExecDirect(statement, text(sql), SQL_NTS))) state.SkipWithError(sql);
    SQLFreeStmt(statement, SQL_CLOSE);
  };
  const std::int64_t size = state.range(0);
  for (auto _ : state) {
    // The attribute outlasts an iteration, so CREATE TABLE and BEGIN would otherwise start with
    // the size of the preceding inserts.
    SQLSetStmtAttr(statement, SQL_ATTR_PARAMSET_SIZE, SQLPOINTER(1), 0);
    run(kCreate);
    run("BEGIN");
    SQLPrepare(statement, text(kInsert), SQL_NTS);
    SQLSetStmtAttr(statement, SQL_ATTR_PARAMSET_SIZE, SQLPOINTER(size), 0);
    if (size == 1) {
      // Bind once and reuse the buffers, as applications do.
      std::int64_t id;
      double amount;
      char customer[kTextSize];
      SQLLEN length;
      // The numbers are never null and have a fixed size, so they need no length pointer. The text
      // passes its length in bytes.
      SQLBindParameter(statement, 1, SQL_PARAM_INPUT, SQL_C_SBIGINT, SQL_BIGINT, 0, 0, &id, 0, nullptr);
      SQLBindParameter(statement, 2, SQL_PARAM_INPUT, SQL_C_DOUBLE, SQL_DOUBLE, 0, 0, &amount, 0, nullptr);
      SQLBindParameter(statement, 3, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR, 40, 0, customer, kTextSize,
                       &length);
      for (std::int64_t i = 0; i < kRows; ++i) {
        id = rows.ids[i];
        amount = rows.amounts[i];
        length = rows.lengths[i];
        // Copies the whole slot, so the size is a constant. The length tells the driver where the
        // text ends.
        std::memcpy(customer, &rows.customers[i * kTextSize], kTextSize);
        if (SQLExecute(statement) != SQL_SUCCESS) state.SkipWithError("a row is missing");
      }
    } else {
      // The size must divide kRows, or the last call would read past the arrays. With 1,000 sets,
      // a million rows take 1,000 calls.
      for (std::int64_t i = 0; i < kRows; i += size) {
        // Binds the address of row i, from which the driver steps by 8 bytes for the numbers and
        // by 24 for the text. At i = 1,000 the text starts at byte 24,000.
        SQLBindParameter(statement, 1, SQL_PARAM_INPUT, SQL_C_SBIGINT, SQL_BIGINT, 0, 0, &rows.ids[i], 0,
                         nullptr);
        SQLBindParameter(statement, 2, SQL_PARAM_INPUT, SQL_C_DOUBLE, SQL_DOUBLE, 0, 0, &rows.amounts[i], 0,
                         nullptr);
        SQLBindParameter(statement, 3, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR, 40, 0,
                         &rows.customers[i * kTextSize], kTextSize, &rows.lengths[i]);
        if (SQLExecute(statement) != SQL_SUCCESS) state.SkipWithError("rows are missing");
      }
    }
    // Removes the bound addresses, so that the statements that follow don't refer to the insert's
    // buffers.
    SQLFreeStmt(statement, SQL_RESET_PARAMS);
    run("COMMIT");
    state.PauseTiming();
    run(kDrop);
    state.ResumeTiming();
  }
}

// DRIVER_FOLDER must be a string literal, because it is joined with its neighbours at compile
// time.
constexpr char kOurs[] = "DRIVER=" DRIVER_FOLDER "/libSqliteDriver.so",
               kTheirs[] = "DRIVER=libsqlite3odbc.so;Database=:memory:";
BENCHMARK(PlainLoop)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(Insert, Ours, kOurs)->Arg(1000)->Arg(1)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(Insert, SQLite, kTheirs)->Arg(1)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
