/*
 * Runs whole statements against the server and checks when they return, how they fail, and whether
 * their text and columns stay intact under various settings of the driver. The fixture adds a
 * folder of two uneven files, so that a query over it has rows early and reaches its last value
 * late. The tests of canceling and of the timeout use endless queries instead. Session options and
 * statement attributes are set before the statements that depend on them, and last until the
 * test's connection ends.
 */
#include <thread>

#include "RealServer.h"

namespace Kovra {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class Statements : public RealServer {
 protected:
  // Writes a folder with a small file and a large file that ends with `lastValue`. Returns a query that reads
  // both in parallel, so that the small file's rows arrive long before that value.
  std::string WriteUnevenFolder(const std::string& lastValue) {
    std::string large;
    // The loop writes kLargeRows - 1 lines and `lastValue` adds one more, so the large file has
    // 300,000 rows and the folder 300,001.
    for (int i = 1; i < kLargeRows; ++i) large += "{\"a\": \"1\"}\n";
    WriteFile("t/small.json", R"({"a": "1"})");
    WriteFile("t/large.json", large + "{\"a\": \"" + lastValue + "\"}");
    // With this threshold, the planner spreads even small inputs over several fragments, which
    // lets the two files be read at the same time.
    Query(application, "ALTER SESSION SET `planner.slice_target` = 1");
    // The cast fails for a value such as "oops", but not before the end of the large file is
    // reached.
    return "SELECT CAST(a AS INTEGER) AS a FROM " + GetTable("t");
  }

  static constexpr int kLargeRows = 300'000;
};

TEST_F(Statements, CreateTableAsReturnsWhenTheTableIsComplete) {
  const std::string query = WriteUnevenFolder("1");
  for (const Execution execution : kExecutions) {
    const std::string table = GetTable(testing::PrintToString(execution));
    ASSERT_EQ(Execute(application, "CREATE TABLE " + table + " AS " + query, execution), SQL_SUCCESS);
    application.Close();
    // The count would be too small if the statement returned before the fragments had written
    // their rows.
    EXPECT_EQ(application.QueryValue("SELECT COUNT(*) FROM " + table), std::to_string(kLargeRows + 1))
        << execution;
  }
  const Table result =
      Query(application, "CREATE TABLE " + GetTable("kept") + " AS " + query, Execution::Prepared);
  EXPECT_EQ(result.names, (Row{"Fragment", "Number of records written"}));
  // A row belongs to a fragment that writes. The next check adds the counts, such as 1 and
  // 300,000, and so doesn't depend on the order of the rows.
  ASSERT_EQ(result.rows.size(), 2u);
  EXPECT_EQ(std::stoi(result.rows[0][1]) + std::stoi(result.rows[1][1]), kLargeRows + 1);
}

TEST_F(Statements, ALateFailureIsReportedUntilTheCursorIsClosed) {
  const std::string query = WriteUnevenFolder("oops");
  for (const Execution execution : kExecutions) {
    const std::string table = GetTable(testing::PrintToString(execution));
    EXPECT_EQ(Execute(application, "CREATE TABLE " + table + " AS " + query, execution), SQL_ERROR);
    EXPECT_THAT(application.GetError(), HasSubstr("oops"));

    // The driver must recognize these as queries, and return their first rows before the failure.
    for (const std::string& sql : {"(" + query + ")", "// note\n" + query}) {
      ASSERT_EQ(Execute(application, sql, execution), SQL_SUCCESS) << application.GetError();
      while (SQL_SUCCEEDED(SQLFetch(application.statement))) continue;
      const std::string error = application.GetError();
      EXPECT_THAT(error, HasSubstr("oops"));
      // A further fetch must repeat the error and not report the end of the data, which an
      // application could take for a complete result.
      EXPECT_EQ(SQLFetch(application.statement), SQL_ERROR);
      EXPECT_EQ(application.GetError(), error);
      application.Close();
    }
  }
  EXPECT_EQ(application.QueryValue("SELECT 1"), "1");
}

TEST_F(Statements, CreateTableAsCanBeCanceled) {
  // Execute() blocks, so the cancellation has to come from another thread, which is started first.
  std::jthread canceler = CancelAfter(application.statement, std::chrono::seconds(1));
  EXPECT_EQ(application.Execute("CREATE TABLE " + GetTable("t") + " AS " + MakeEndlessQuery("COUNT(*) AS n")),
            SQL_ERROR);
  // Ends the other thread before the diagnostics are read from the statement that it uses. HY008
  // is the ODBC state for a canceled operation.
  canceler.join();
  EXPECT_THAT(application.GetError(), StartsWith("HY008"));
}

TEST_F(Statements, AStatementEndsAfterTheApplicationsTimeout) {
  const std::string query = MakeEndlessQuery("COUNT(*) AS n");
  // The timeout is in seconds and stays set on the statement for the four executions below.
  SQLSetStmtAttr(application.statement, SQL_ATTR_QUERY_TIMEOUT, SQLPOINTER(1), 0);
  for (const Execution execution : kExecutions) {
    // Drill may still be deleting the table of the previous execution, so each has its own.
    const std::string table = GetTable(testing::PrintToString(execution));
    for (const std::string& sql : {query, "CREATE TABLE " + table + " AS " + query}) {
      EXPECT_EQ(Execute(application, sql, execution), SQL_ERROR) << execution << ": " << sql;
      EXPECT_THAT(application.GetError(), StartsWith("HYT00"));
    }
  }
}

TEST_F(Statements, EveryValidQueryCanBePreparedAndNoInvalidOne) {
  const std::string join =
      " FROM cp.`employee.json` a JOIN cp.`employee.json` b ON a.supervisor_id = b.employee_id "
      "WHERE a.employee_id = 2";
  // These cases hold what could disturb a driver that wraps or splits a query: a trailing comment,
  // semicolons in names, literals and comments, names that differ in case alone, parentheses, and
  // two columns with one name.
  const std::pair<std::string, Row> valid[] = {{"SELECT 1 -- note", {"1"}},
                                               {"SELECT 1 AS `;`, ';' -- a;\n; /* b */ ; -- c", {"1", ";"}},
                                               {"SELECT 1 a, 2 A -- note", {"1", "2"}},
                                               {"(SELECT 1)", {"1"}},
                                               {"SELECT a.employee_id, b.employee_id" + join, {"2", "1"}}};
  for (const char* settings : {"", "CastIntervalToVarchar=1", "AdvancedProperties={GetMetadataWithQueries=1}",
                               "AdvancedProperties={FallbackAPIPrepare=1}"}) {
    Application client(RealServerConnectionString(settings));
    for (const auto& [sql, row] : valid) {
      for (const Execution execution : kExecutions)
        EXPECT_EQ(Query(client, sql, execution).rows, Rows{row})
            << settings << ", " << execution << ": " << sql;
    }
    for (const std::string& sql :
         {"SELECT missing(a.gender)" + join, std::string("(SELECT 1 FROM missing)")}) {
      EXPECT_EQ(SQLPrepare(client.statement, ToSql(sql), SQL_NTS), SQL_ERROR) << settings << ": " << sql;
      EXPECT_THAT(client.GetError(), HasSubstr("VALIDATION ERROR"));
    }
  }
}

// The driver looks for catalogs, wildcards and function escapes outside of literals, comments and quoted
// names.
TEST_F(Statements, LiteralsAreSentUnchanged) {
  WriteFile("t.json", R"({"m": {"x]": 1}})");
  // Resembles a catalog name, an escape, the end of a statement and a parameter, so a replacement
  // inside the literal would change the value.
  const std::string literal = "'DRILL.a.b {fn f(x)}; ?'", value = "DRILL.a.b {fn f(x)}; ?";
  const std::pair<std::string, Row> cases[] = {
      {"t.m['x]'], " + literal, {"1", value}},       {"1 // it's one\n, " + literal, {"1", value}},
      {"1 -- it's one\r, " + literal, {"1", value}}, {"1 /* it's /*/, " + literal, {"1", value}},
      {"1 AS `it's`, " + literal, {"1", value}},     {"E'\\'', " + literal, {"'", value}}};
  for (const char* settings : {"", "CastIntervalToVarchar=1;AdvancedProperties={ConvertToCast=1}"}) {
    Application client(RealServerConnectionString(settings));
    for (const auto& [items, row] : cases) {
      for (const Execution execution : kExecutions) {
        const std::string sql = "SELECT " + items + " FROM " + GetTable("t.json") + " t";
        EXPECT_EQ(Query(client, sql, execution).rows, Rows{row}) << settings << ", " << execution;
      }
    }
  }
}

TEST_F(Statements, AnAliasMayHaveTheNameOfTheCatalog) {
  WriteFile("t.json", R"({"k": 1, "a": {"b": 5, "l": [6, 7]}})");
  WriteFile("u.json", R"({"k": 1, "b": 9})");
  const std::string t = GetTable("t.json"),
                    join = " drill JOIN " + GetTable("u.json") + " a ON drill.k = a.k";
  // The alias drill must not be dropped as if it were the catalog. The other table has the alias a
  // and b = 9, so "a.b" without the prefix would give 9 and not 5.
  const std::pair<std::string, std::string> cases[] = {{"SELECT drill.a.b FROM " + t + join, "5"},
                                                       {"SELECT .5 * drill.a.b FROM " + t + join, "2.5"},
                                                       {"SELECT drill.a.l [1] FROM " + t + " AS drill", "7"},
                                                       {"SELECT COUNT(*) FROM drill.sys.version", "1"},
                                                       {"SELECT COUNT(*) FROM [DRILL].sys.version", "1"}};
  for (const auto& [sql, value] : cases)
    for (const Execution execution : kExecutions)
      EXPECT_EQ(Query(application, sql, execution).rows, Rows{{value}}) << execution << ": " << sql;
}

TEST_F(Statements, AQueryIsPreparedEvenIfTheServersPrepareTimesOut) {
  // One millisecond leaves the server hardly any time to prepare the query, and the prepared
  // execution must still return its result.
  Query(application, "ALTER SESSION SET `prepare.statement.create_timeout_ms` = 1");
  EXPECT_EQ(Query(application, "SELECT COUNT(*) FROM cp.`employee.json`", Execution::Prepared).rows,
            Rows{{"1155"}});
}

TEST_F(Statements, ErrorsHaveThePositionInTheStatement) {
  // Columns count from 1: "SELECT " has 7 characters, so `missing` is at column 8. In the third
  // case, FRM can be read as an alias, which makes the x at column 31 the error. Text in a
  // statement that looks like a position must come back unchanged.
  const std::pair<const char*, const char*> cases[] = {
      {"SELECT missing FROM sys.version", "line 1, column 8"},
      {"SELECT 1,\n missing(commit_id)\n FROM sys.version", "From line 2, column 2 to line 2, column 19"},
      {"SELECT 'line 2, column 1' FRM x", "line 1, column 31"},
      {"SELECT `at line 2, column 3` FROM sys.version", "'at line 2, column 3' not found"}};
  for (const auto& [sql, position] : cases) {
    for (const Execution execution : kExecutions) {
      EXPECT_EQ(Execute(application, sql, execution), SQL_ERROR);
      EXPECT_THAT(application.GetError(), HasSubstr(position)) << execution;
    }
  }
}

TEST_F(Statements, IntervalsArriveAsStringsIfConfigured) {
  Application client(RealServerConnectionString("CastIntervalToVarchar=1"));
  for (const Execution execution : kExecutions) {
    // The sign stands before the whole interval, so minus one hour is written with zero days as
    // "-0 01:00:00.000".
    EXPECT_EQ(Query(client,
                    "SELECT INTERVAL '1-2' YEAR TO MONTH, INTERVAL '3 04:05:06.007' DAY TO SECOND, "
                    "INTERVAL '-1' HOUR, INTERVALTYPE(1, 2, 3, 4, 5, 6, 7)",
                    execution)
                  .rows,
              (Rows{{"1-2", "3 04:05:06.007", "-0 01:00:00.000", "1-2-3 04:05:06.007"}}))
        << execution;
  }
}

TEST_F(Statements, CastingIntervalsLosesNoColumns) {
  WriteFile("t/0/a.json", R"({"k": 1, "a": "x"})");
  WriteFile("t/1/a.json", R"({"k": 1, "a": "y", "b": "z"})");
  const std::string t0 = GetTable("t/0"), t1 = GetTable("t/1"), day = "INTERVAL '1' DAY AS i FROM ";
  // Each query has a column that an outer query can't select by name.
  const std::string queries[] = {"SELECT *, " + day + GetTable("t") + " WHERE dir0 = '1'",
                                 "SELECT *, " + day + GetTable("t") + " WHERE dir0 = '0'",
                                 "SELECT l.*, r.a, " + day + t0 + " l JOIN " + t1 + " r ON l.k = r.k",
                                 "SELECT a, a, " + day + t0};
  Application client(RealServerConnectionString("CastIntervalToVarchar=1"));
  for (const std::string& sql : queries) {
    for (const Execution execution : kExecutions) {
      Table expected = Query(application, sql, execution);
      // The connection without the setting is the reference. Its text has six digits in the
      // fraction where the other has three, so the expected row is adapted. at(0) throws if the
      // query gave no row.
      std::ranges::replace(expected.rows.at(0), std::string("1 00:00:00.000000"),
                           std::string("1 00:00:00.000"));
      const Table table = Query(client, sql, execution);
      EXPECT_EQ(table.names, expected.names) << execution << ": " << sql;
      EXPECT_EQ(table.rows, expected.rows) << execution << ": " << sql;
    }
  }
}

}  // namespace
}  // namespace Kovra
