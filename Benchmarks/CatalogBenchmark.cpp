// Lists 1,000 tables of ten columns through the driver manager, with all result columns bound as strings.
// SQLite's ODBC driver lists the same database for comparison. The drivers alternate, and the fastest of 30
// runs is reported, because other processes disturbed that run least.

#include <sqlite3.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <vector>

#include "Application.h"

namespace {

constexpr int kRuns = 30;

// Creates a temporary folder with the database, and makes it the folder of the embedded data source.
class DataFolder {
 public:
  // The process id in the folder name keeps simultaneous runs apart.
  DataFolder()
      : path(std::filesystem::temp_directory_path() / ("CatalogBenchmark" + std::to_string(getpid()))) {
    std::filesystem::create_directory(path);
    // One transaction around the 1,000 CREATE statements and no waiting for the disk keep the
    // setup short.
    std::string script = "PRAGMA synchronous = OFF; BEGIN;";
    for (int i = 0; i < 1000; ++i) {
      script += "CREATE TABLE table_" + std::to_string(i) + "(id INTEGER";
      // Together with id this makes ten columns: column_1, column_3 and so on up to column_9 are
      // VARCHAR(40), and column_2 to column_8 with even numbers are DOUBLE.
      for (int column = 1; column < 10; ++column)
        script += ", column_" + std::to_string(column) + (column % 2 ? " VARCHAR(40)" : " DOUBLE");
      script += ");";
    }
    sqlite3* database = nullptr;
    if (sqlite3_open((path / "data.db").c_str(), &database) != SQLITE_OK ||
        sqlite3_exec(database, (script + "COMMIT").c_str(), nullptr, nullptr, nullptr) != SQLITE_OK)
      std::abort();
    sqlite3_close(database);
    setenv("DRILL_CLIENT_DATA", path.c_str(), 1);
  }
  ~DataFolder() { std::filesystem::remove_all(path); }

  const std::filesystem::path path;
};

SQLCHAR* Text(const char* text) { return reinterpret_cast<SQLCHAR*>(const_cast<char*>(text)); }

struct Call {
  const char* name;
  // A plain function pointer suffices because the lambdas capture nothing, which also lets the
  // table be constexpr.
  SQLRETURN (*run)(SQLHSTMT statement);
  int rows;
};
constexpr Call kCalls[] = {
    {"SQLTables",
     [](SQLHSTMT statement) {
       return SQLTables(statement, nullptr, 0, nullptr, 0, Text("table%"), SQL_NTS, Text("TABLE"), SQL_NTS);
     },
     1000},
    {"SQLColumns of all",
     [](SQLHSTMT statement) {
       return SQLColumns(statement, nullptr, 0, nullptr, 0, Text("table%"), SQL_NTS, nullptr, 0);
     },
     10000},
    {"SQLColumns of one",
     [](SQLHSTMT statement) {
       // The backslash escapes the underscore, which would otherwise be a wildcard for one
       // character. The pattern thus names exactly one table, with ten columns.
       return SQLColumns(statement, nullptr, 0, nullptr, 0, Text("table\\_77"), SQL_NTS, nullptr, 0);
     },
     10},
};

// Returns the milliseconds from the call until SQLFetch returns SQL_NO_DATA.
double Measure(SQLHSTMT statement, const Call& call) {
  struct Cell {
    char text[200];
    SQLLEN length;
  };
  // Static, because the bindings outlive this function: SQL_CLOSE below closes the cursor but
  // leaves the columns bound to these addresses.
  static Cell cells[20];
  for (SQLUSMALLINT i = 0; i < std::size(cells); ++i)
    SQLBindCol(statement, i + 1, SQL_C_CHAR, cells[i].text, sizeof cells[i].text, &cells[i].length);
  // The clock starts after the binding, so only the catalog call and the fetching are timed.
  const auto start = std::chrono::steady_clock::now();
  call.run(statement);
  int rows = 0;
  while (SQL_SUCCEEDED(SQLFetch(statement))) ++rows;
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
  // Without closing the cursor, the next call on the same statement would fail with an invalid
  // cursor state.
  SQLFreeStmt(statement, SQL_CLOSE);
  if (rows != call.rows) std::printf("%s returned %d rows instead of %d\n", call.name, rows, call.rows);
  return time.count();
}

}  // namespace

int main() {
  // Declared before the connections and therefore destroyed after them, so the folder is removed
  // only once the drivers have disconnected. The constructor also sets the environment variable
  // before a driver is loaded.
  const DataFolder data;
  const std::string drill = "DRIVER=" DRIVER_FOLDER
                            "/libHalvoODBC.so;ConnectionType=Direct;Host=embedded;Port=1;"
                            "AuthenticationType=No Authentication";
  const Application drivers[] = {
      Application("DRIVER=libsqlite3odbc.so;Database=" + (data.path / "data.db").string()),
      Application(drill), Application(drill + ";AdvancedProperties=GetMetadataWithQueries=1")};
  std::printf("%-20s%12s%12s%12s  ms\n", "", "SQLite", "Drill", "with queries");
  for (const Call& call : kCalls) {
    double fastest[std::size(drivers)];
    // A start value of 1e9 ms, more than eleven days, that the first run replaces.
    std::ranges::fill(fastest, 1e9);
    for (int run = 0; run < kRuns; ++run) {
      // The order of the drivers must match the column titles printed above, since the results are
      // printed by index.
      for (std::size_t i = 0; i < std::size(drivers); ++i)
        fastest[i] = std::min(fastest[i], Measure(drivers[i].statement, call));
    }
    std::printf("%-20s%12.2f%12.2f%12.2f\n", call.name, fastest[0], fastest[1], fastest[2]);
  }
}
