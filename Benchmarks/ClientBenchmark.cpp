// Measures the overhead of the client library's embedded mode. Each pair of benchmarks reads the same million
// rows: once value by value through SQLite's API, and once as the library's record batches.

#include <benchmark/benchmark.h>
#include <sqlite3.h>
#include <unistd.h>

#include <condition_variable>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <string>

#include "DrillClient/DrillClient.h"

namespace {

// Must equal the limit 1000000 written in kScript, because both benchmarks compare their row
// counts with it.
constexpr std::int64_t kRows = 1'000'000;

// The values follow from the row number i. For i = 12345, amount is '345.45', made of i % 1000 and
// i % 100. The word TEXT in its declared type gives the column text affinity; with a plain
// DECIMAL, SQLite would store a number instead of these digits. Only rows divisible by 3 have a
// note, so two thirds of that column are NULL.
constexpr char kScript[] = R"(
PRAGMA synchronous = OFF;
CREATE TABLE numbers(a INTEGER, b BIGINT, c DOUBLE, d SMALLINT, e BIGINT, f DOUBLE);
CREATE TABLE texts(a CHARACTER VARYING, b CHARACTER VARYING, c CHARACTER VARYING, d CHARACTER VARYING);
CREATE TABLE orders(id BIGINT, customer CHARACTER VARYING(40), ordered DATE, paid TIMESTAMP, amount DECIMAL TEXT(12,2),
  tax DOUBLE, items INTEGER, note CHARACTER VARYING(100));
WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1000000)
  INSERT INTO numbers SELECT i, i * 1000003, i / 7.0, i % 30000, -i, i * 0.5 FROM n;
WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1000000)
  INSERT INTO texts SELECT 'customer ' || i, 'Main Street ' || i % 99, 'Springfield', hex(i) FROM n;
WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1000000)
  INSERT INTO orders SELECT i, 'customer ' || i % 5000, date('2010-01-01', '+' || i % 5000 || ' days'),
    strftime('%Y-%m-%d %H:%M:%f', '2010-01-01', '+' || i || ' minutes'), printf('%d.%02d', i % 1000, i % 100),
    i % 1000 * 0.19, i % 20, CASE WHEN i % 3 = 0 THEN 'Please ring twice, the bell is broken.' END FROM n;
)";

class DataFolder {
 public:
  DataFolder()
      : path(std::filesystem::temp_directory_path() / ("ClientBenchmark" + std::to_string(getpid()))) {
    std::filesystem::create_directory(path);
    sqlite3* database = nullptr;
    if (sqlite3_open((path / "data.db").c_str(), &database) != SQLITE_OK ||
        sqlite3_exec(database, kScript, nullptr, nullptr, nullptr) != SQLITE_OK)
      std::abort();
    sqlite3_close(database);
  }
  ~DataFolder() { std::filesystem::remove_all(path); }

  const std::filesystem::path path;
};

// Builds the database on the first call and shares it among the benchmarks until the process
// exits. Both benchmarks call this before their loops, so the setup isn't timed.
const DataFolder& Data() {
  static const DataFolder data;
  return data;
}

void Sqlite(benchmark::State& state, const char* table) {
  sqlite3* database = nullptr;
  // The connection stays on this thread, so SQLite's locking for shared connections can be turned
  // off.
  sqlite3_open_v2((Data().path / "data.db").c_str(), &database, SQLITE_OPEN_READONLY | SQLITE_OPEN_NOMUTEX,
                  nullptr);
  const std::string sql = std::string("SELECT * FROM ") + table;
  for (auto _ : state) {
    sqlite3_stmt* statement = nullptr;
    // Prepared anew in each iteration, because the client is also given the SQL text each time.
    sqlite3_prepare_v2(database, sql.c_str(), -1, &statement, nullptr);
    const int columns = sqlite3_column_count(statement);
    std::int64_t rows = 0;
    for (; sqlite3_step(statement) == SQLITE_ROW; ++rows) {
      for (int i = 0; i < columns; ++i) {
        // NULL has no case, since there is no value to read; it occurs in the notes of the orders
        // table.
        switch (sqlite3_column_type(statement, i)) {
          case SQLITE_INTEGER:
            benchmark::DoNotOptimize(sqlite3_column_int64(statement, i));
            break;
          case SQLITE_FLOAT:
            benchmark::DoNotOptimize(sqlite3_column_double(statement, i));
            break;
          case SQLITE_TEXT:
            // The text is requested before its size, the order SQLite recommends, so that the size
            // belongs to the UTF-8 form.
            benchmark::DoNotOptimize(sqlite3_column_text(statement, i));
            benchmark::DoNotOptimize(sqlite3_column_bytes(statement, i));
            break;
        }
      }
    }
    sqlite3_finalize(statement);
    if (rows != kRows) state.SkipWithError("rows are missing");
  }
  sqlite3_close(database);
  state.SetItemsProcessed(state.iterations() * kRows);
}

// Carries the state of one query between the listener and the benchmark's thread. The row count is
// changed without the lock: the waiting thread reads it only after it has seen isAtEnd under the
// mutex, which makes the listener's earlier additions visible to it.
struct Reader {
  std::mutex mutex;
  std::condition_variable changed;
  std::int64_t rows = 0;
  bool isAtEnd = false;

  static Drill::status_t listen(Drill::QueryHandle handle, Drill::RecordBatch* batch,
                                const Drill::DrillClientError*) {
    // The context is the Reader whose address was given to submitQuery.
    Reader& reader = *static_cast<Reader*>(Drill::DrillClient::getApplicationContext(handle));
    if (batch != nullptr) {
      reader.rows += static_cast<std::int64_t>(batch->getNumRecords());
      // The listener owns the batch it receives, and without this call the million rows would pile
      // up in memory.
      Drill::DrillClient::freeRecordBatch(batch);
    } else {
      // A null batch ends the wait whatever its cause, so a failed query shows up as missing rows.
      // The lock is held during the notification because the Reader lives on the waiting thread's
      // stack, and that thread could otherwise wake up and destroy it before notify_all is done.
      const std::lock_guard lock(reader.mutex);
      reader.isAtEnd = true;
      reader.changed.notify_all();
    }
    return Drill::QRY_SUCCESS;
  }
};

void Client(benchmark::State& state, const char* table) {
  Drill::DrillClient client;
  Drill::DrillUserProperties properties;
  properties.setProperty("dataFolder", Data().path);
  properties.setProperty("schema", "data");
  // Lets the batch size be varied from the shell without rebuilding.
  if (const char* rows = std::getenv("ROWS_PER_BATCH")) properties.setProperty("rowsPerBatch", rows);
  client.connect("local=embedded:0", properties);
  const std::string sql = std::string("SELECT * FROM ") + table;
  for (auto _ : state) {
    Reader reader;
    Drill::QueryHandle handle = nullptr;
    client.submitQuery(Drill::QueryType::SQL, sql, Reader::listen, &reader, &handle);
    {
      std::unique_lock lock(reader.mutex);
      // The predicate covers spurious wakeups and the case that the query has ended before the
      // wait begins.
      reader.changed.wait(lock, [&] { return reader.isAtEnd; });
    }
    // Comes before the Reader goes out of scope, since the query still holds its address as
    // context.
    client.freeQueryResources(handle);
    if (reader.rows != kRows) state.SkipWithError("rows are missing");
  }
  state.SetItemsProcessed(state.iterations() * kRows);
}

// The reported CPU time includes all threads.
#define PAIR(table)                                                                                 \
  BENCHMARK_CAPTURE(Sqlite, table, #table)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime(); \
  BENCHMARK_CAPTURE(Client, table, #table)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()
// The argument serves as benchmark name and, turned into a string, as the table to select from.
PAIR(numbers);
PAIR(texts);
PAIR(orders);

}  // namespace
