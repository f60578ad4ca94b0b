/*
 * Runs queries through the ODBC API against the DSN "Drill Sample" and checks return codes,
 * SQLSTATEs and the values that arrive in the application's buffers. Each test creates its own
 * Application, calls ODBC functions directly on its statement handle, and closes the cursor before
 * the handle runs another query. MakeNumbersQuery supplies rows whose content follows from their
 * position, so tests can compute what each fetch must deliver. Tests in the SampleData fixture
 * need the sample tables or injected delays and failures and are skipped on a real server, while
 * those in the Query suite also run there.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <functional>
#include <thread>
#include <vector>

#include "Application.h"

namespace Kovra {
namespace {

using namespace std::chrono_literals;

// Returns a query for the numbers from 1 to `count` (at most 3,000), each as an integer and as a string. It
// uses cp.`employee.json`, which every Drill server has.
std::string MakeNumbersQuery(int count) {
  std::string ids = "SELECT employee_id FROM cp.`employee.json`";
  // The right side is built from the old value of ids before anything is appended, so the result
  // is three copies of the SELECT, not more. UNION ALL keeps the duplicates, which is what makes
  // enough rows.
  ids += " UNION ALL " + ids + " UNION ALL " + ids;
  // ROW_NUMBER gives equal employee_ids different numbers, so n has no gaps or repeats despite the
  // tripled input. Callers rely on the rows arriving in ascending n.
  return "SELECT n, CAST(n AS VARCHAR) AS s FROM (SELECT ROW_NUMBER() OVER (ORDER BY employee_id) AS n FROM "
         "(" +
         ids + ") AS ids) AS numbers WHERE n <= " + std::to_string(count);
}

// The constant has 16 significant digits. A value that passed through single precision would come
// back as roughly 3.1415927, so the exact text shows that the conversion kept double precision.
TEST(Query, SettingsControlFunctionEscapesAndDoublePrecision) {
  Application application("DSN=Drill Sample;UseCustomSqlToCConverter=1;AdvancedProperties={ConvertToCast=1}");
  EXPECT_EQ(application.QueryValue("SELECT {fn ABS(-5)}"), "5");
  EXPECT_EQ(application.QueryValue("SELECT {fn CONVERT('3.141592653589793', SQL_DOUBLE)}"),
            "3.141592653589793");
}

TEST_F(SampleData, EveryTypeArrivesAsText) {
  Application application;
  ASSERT_EQ(application.Execute("SELECT * FROM sample.types ORDER BY id"), SQL_SUCCESS)
      << application.GetError();
  SQLSMALLINT columns = 0;
  ASSERT_EQ(SQLNumResultCols(application.statement, &columns), SQL_SUCCESS);
  // Row 1 holds ordinary values, rows 2 and 3 the smallest and largest integers of 8, 16, 32 and
  // 64 bits, and row 4 NULL in all columns but the id. Rows 2 and 3 list just six values, because
  // their other columns aren't compared.
  const std::vector<std::vector<std::string>> expected = {
      {"1", "1", "1", "2", "3", "4", "1.5", "2.25", "12.5000000000", "2024-02-29", "10:20:30.500",
       "2024-02-29 10:20:30.500"},
      {"2", "0", "-128", "-32768", "-2147483648", "-9223372036854775808"},
      {"3", "1", "127", "32767", "2147483647", "9223372036854775807"},
      {"4", "NULL", "NULL", "NULL", "NULL", "NULL", "NULL", "NULL", "NULL", "NULL", "NULL", "NULL"}};
  for (const auto& row : expected) {
    ASSERT_EQ(SQLFetch(application.statement), SQL_SUCCESS) << application.GetError();
    for (std::size_t i = 0; i < row.size(); ++i)
      EXPECT_EQ(application.GetText(static_cast<SQLUSMALLINT>(i + 1)), row[i])
          << "row " << row[0] << " column " << i + 1;
    // Columns beyond the listed values are still read, so that their conversion runs too, but
    // their text is ignored.
    for (SQLUSMALLINT i = static_cast<SQLUSMALLINT>(row.size() + 1); i <= columns; ++i)
      application.GetText(i);
  }
  EXPECT_EQ(SQLFetch(application.statement), SQL_NO_DATA);
}

// Covers column-wise and row-wise binding with an offset, and both full and partial last rowsets.
TEST(Query, RowsetsFillBoundArrays) {
  // One element of the row-wise array. The driver steps from row to row by sizeof(Row), so padding
  // in the struct does no harm.
  struct Row {
    SQLBIGINT number;
    SQLLEN numberLength;
    char text[8];
    SQLLEN textLength;
  };
  // 2,500 isn't a multiple of 3 or 1,000: the last rowset has 1 row for size 3 (833 * 3 = 2,499)
  // and 500 rows for size 1,000. Size 1 always fills its rowset.
  constexpr int kCount = 2500;
  Application application;
  SQLHSTMT statement = application.statement;

  for (const SQLULEN size : {1, 3, 1000}) {
    for (const bool isRowWise : {false, true}) {
      SCOPED_TRACE(testing::Message() << size << (isRowWise ? " row-wise" : " column-wise"));
      std::vector<Row> rows(size + 1);  // The offset skips the first element.
      std::vector<SQLBIGINT> numbers(size + 1);
      std::vector<SQLLEN> numberLengths(size + 1), textLengths(size + 1);
      std::vector<char> texts((size + 1) * 8);
      // The checks below don't accept 77, so a status that the driver fails to write is noticed.
      std::vector<SQLUSMALLINT> status(size, 77);
      SQLULEN fetched = 0;
      // The driver adds this one number of bytes to all bound data and length addresses.
      // Column-wise binding therefore works only because an element has 8 bytes in each array: the
      // number, the length and the text slot. Changing the text width would need a different test
      // setup.
      SQLLEN offset = isRowWise ? sizeof(Row) : sizeof(SQLBIGINT);  // one element of each array

      SQLSetStmtAttr(statement, SQL_ATTR_ROW_ARRAY_SIZE, SQLPOINTER(size), 0);
      SQLSetStmtAttr(statement, SQL_ATTR_ROW_BIND_TYPE, SQLPOINTER(isRowWise ? sizeof(Row) : 0), 0);
      // The statement keeps these addresses and uses them during SQLFetch. Since the variables
      // belong to one pass of the loop, each pass must set them again before it fetches.
      SQLSetStmtAttr(statement, SQL_ATTR_ROW_BIND_OFFSET_PTR, &offset, 0);
      SQLSetStmtAttr(statement, SQL_ATTR_ROW_STATUS_PTR, status.data(), 0);
      SQLSetStmtAttr(statement, SQL_ATTR_ROWS_FETCHED_PTR, &fetched, 0);
      ASSERT_EQ(application.Execute(MakeNumbersQuery(kCount)), SQL_SUCCESS) << application.GetError();
      if (isRowWise) {
        SQLBindCol(statement, 1, SQL_C_SBIGINT, &rows[0].number, 0, &rows[0].numberLength);
        SQLBindCol(statement, 2, SQL_C_CHAR, rows[0].text, sizeof rows[0].text, &rows[0].textLength);
      } else {
        SQLBindCol(statement, 1, SQL_C_SBIGINT, numbers.data(), 0, numberLengths.data());
        SQLBindCol(statement, 2, SQL_C_CHAR, texts.data(), 8, textLengths.data());
      }

      SQLBIGINT next = 1;
      // A partial rowset still returns SQL_SUCCESS, and SQL_NO_DATA ends the loop. An error would
      // end it as well, which the check of next after the loop detects.
      while (SQLFetch(statement) == SQL_SUCCESS) {
        // With size 1,000, the third rowset starts at next = 2,001, so min(1,000, 2,501 - 2,001)
        // expects 500 rows.
        ASSERT_EQ(fetched, std::min<SQLULEN>(size, kCount + 1 - next));
        for (SQLULEN i = 0; i < size; ++i) {
          // The driver must also mark the unused entries at the end of a partial rowset, not just
          // leave them alone.
          ASSERT_EQ(status[i], i < fetched ? SQL_ROW_SUCCESS : SQL_ROW_NOROW);
          if (i >= fetched) continue;
          const std::string text = std::to_string(next);
          // Row i of the rowset is at index i + 1 because of the bind offset.
          ASSERT_EQ(isRowWise ? rows[i + 1].number : numbers[i + 1], next);
          ASSERT_STREQ(isRowWise ? rows[i + 1].text : &texts[(i + 1) * 8], text.c_str());
          // Lengths are in bytes: 8 for the 64-bit integer, and for text the characters without
          // the terminator, such as 4 for "2500".
          ASSERT_EQ(isRowWise ? rows[i + 1].numberLength : numberLengths[i + 1], 8);
          ASSERT_EQ(isRowWise ? rows[i + 1].textLength : textLengths[i + 1], SQLLEN(text.size()));
          ++next;
        }
      }
      EXPECT_EQ(next, kCount + 1);
      application.Close();
      // The bindings point into vectors that are destroyed at the end of this pass, so they must
      // be gone before the statement is used again.
      SQLFreeStmt(statement, SQL_UNBIND);
    }
  }
}

// The text repeats characters of 1, 2, 3 and 4 bytes in UTF-8, so it has 3,000 * 10 = 30,000
// bytes. With a buffer of 2 bytes, a part holds one byte and the terminator, so characters have to
// be split across calls. The buffer of 100,000 bytes takes everything at once.
TEST(Query, AStringReadInPartsIsComplete) {
  std::string text;
  for (int i = 0; i < 3000; ++i) text += "aé世🌍"[0] + std::string("é世🌍");
  Application application;
  for (const SQLLEN size : {2, 5, 64, 1000, 100000}) {
    ASSERT_EQ(application.Execute("SELECT '" + text + "', 7 AS n"), SQL_SUCCESS) << application.GetError();
    ASSERT_EQ(SQLFetch(application.statement), SQL_SUCCESS);
    EXPECT_EQ(application.GetText(2), "7");  // Columns can be read in any order.

    std::string read;
    // The extra byte lies behind the size that the driver is told. It must stay '#', or the driver
    // wrote past the buffer.
    std::vector<char> buffer(size + 1, '#');
    SQLLEN length = 0;
    SQLRETURN result;
    // Each call continues where the previous one stopped. SQL_SUCCESS marks the last part, and the
    // call after it must return SQL_NO_DATA, which ends the loop.
    while (SQL_SUCCEEDED(
        result = SQLGetData(application.statement, 1, SQL_C_CHAR, buffer.data(), size, &length))) {
      ASSERT_EQ(buffer[size], '#');
      // Appends up to the terminator, so a part without one, or with the wrong bytes before it,
      // spoils the comparison below.
      read += buffer.data();
      if (result == SQL_SUCCESS_WITH_INFO) {
        ASSERT_EQ(application.GetError().substr(0, 5), "01004");
      }
    }
    EXPECT_EQ(result, SQL_NO_DATA);
    EXPECT_TRUE(read == text) << "in parts of " << size;
    application.Close();
  }
}

// The buffers have room for 10 bytes, so the truncation of 'abc' to 'ab' comes from
// StringColumnLength=2 alone. The value 'ab' has exactly the permitted length and must not cause a
// warning.
TEST(Query, TruncationAtTheColumnLengthIsReportedWithItsPosition) {
  Application application("DSN=Drill Sample;AdvancedProperties={StringColumnLength=2}");
  SQLUSMALLINT status[3];
  char texts[3][10];
  SQLSetStmtAttr(application.statement, SQL_ATTR_ROW_ARRAY_SIZE, SQLPOINTER(3), 0);
  SQLSetStmtAttr(application.statement, SQL_ATTR_ROW_STATUS_PTR, status, 0);
  SQLBindCol(application.statement, 2, SQL_C_CHAR, texts, 10, nullptr);
  ASSERT_EQ(application.Execute("SELECT 1, 'a' UNION ALL SELECT 2, 'abc' UNION ALL SELECT 3, 'ab'"),
            SQL_SUCCESS);
  // One truncated row is enough to change the result of the whole fetch. The status array then
  // tells which row it was, and the diagnostic record gives row and column, both counted from 1.
  EXPECT_EQ(SQLFetch(application.statement), SQL_SUCCESS_WITH_INFO);
  EXPECT_EQ(status[0], SQL_ROW_SUCCESS);
  EXPECT_EQ(status[1], SQL_ROW_SUCCESS_WITH_INFO);
  EXPECT_EQ(status[2], SQL_ROW_SUCCESS);
  SQLLEN row = 0;
  SQLINTEGER column = 0;
  SQLGetDiagField(SQL_HANDLE_STMT, application.statement, 1, SQL_DIAG_ROW_NUMBER, &row, 0, nullptr);
  SQLGetDiagField(SQL_HANDLE_STMT, application.statement, 1, SQL_DIAG_COLUMN_NUMBER, &column, 0, nullptr);
  EXPECT_EQ(row, 2);
  EXPECT_EQ(column, 2);

  // SQLFetch reports the truncation of an unbound column too. SQLGetData can't report it, because there 01004
  // means that more parts follow.
  application.Close();
  // Only the bindings are removed. The status array stays attached, so status[0] at the end
  // describes the second row of the new result and shows that the earlier warning doesn't stick.
  SQLFreeStmt(application.statement, SQL_UNBIND);
  SQLSetStmtAttr(application.statement, SQL_ATTR_ROW_ARRAY_SIZE, SQLPOINTER(1), 0);
  ASSERT_EQ(application.Execute("SELECT 'abc' UNION ALL SELECT 'a'"), SQL_SUCCESS);
  EXPECT_EQ(SQLFetch(application.statement), SQL_SUCCESS_WITH_INFO);
  EXPECT_EQ(application.GetError().substr(0, 5), "01004");
  EXPECT_EQ(application.GetText(1), "ab");
  EXPECT_EQ(SQLFetch(application.statement), SQL_SUCCESS);
  EXPECT_EQ(status[0], SQL_ROW_SUCCESS);
}

// The record holds the row's number in the rowset, and the message its number in the result.
TEST(Query, AnErrorAboutAValueNamesItsRowInTheResult) {
  Application application;
  SQLHSTMT const statement = application.statement;
  // Checks both numbers: the record's row depends on the rowset size, whereas the message must
  // name row 128 either way. The space after 128 in the search text keeps a longer number such as
  // 1280 from matching.
  const auto expectError = [&](SQLLEN rowInRowset) {
    SQLLEN row = 0;
    SQLGetDiagField(SQL_HANDLE_STMT, statement, 1, SQL_DIAG_ROW_NUMBER, &row, 0, nullptr);
    EXPECT_EQ(row, rowInRowset);
    const std::string error = application.GetError();
    EXPECT_EQ(error.substr(0, 5), "22003");
    EXPECT_NE(error.find("column 1 of row 128 "), std::string::npos) << error;
  };
  signed char numbers[100];  // The number 128 is the first that doesn't fit.
  for (const SQLULEN size : {1, 100}) {
    SQLSetStmtAttr(statement, SQL_ATTR_ROW_ARRAY_SIZE, SQLPOINTER(size), 0);
    SQLBindCol(statement, 1, SQL_C_STINYINT, numbers, 0, nullptr);
    ASSERT_EQ(application.Execute(MakeNumbersQuery(200)), SQL_SUCCESS) << application.GetError();
    // Fetches the rowsets that end before row 128: 127 of them for size 1, and one for size 100,
    // which covers rows 1 to 100.
    for (SQLULEN read = 0; read + size < 128; read += size) ASSERT_EQ(SQLFetch(statement), SQL_SUCCESS);
    // If the failing row is the whole rowset, the fetch fails. Among 100 rows the others are still
    // delivered, so the fetch succeeds with information, and row 128 is number 128 - 100 = 28 in
    // the second rowset.
    EXPECT_EQ(SQLFetch(statement), size == 1 ? SQL_ERROR : SQL_SUCCESS_WITH_INFO);
    expectError(size == 1 ? 1 : 28);
    if (size == 1) {
      // After the failed fetch the cursor is on row 128, so reading the value again must report
      // the same error and position.
      EXPECT_EQ(SQLGetData(statement, 1, SQL_C_STINYINT, numbers, 0, nullptr), SQL_ERROR);
      expectError(1);
    }
    application.Close();
  }
}

TEST(Query, ReportsTheErrorOfAnInvalidStatement) {
  Application application;
  ASSERT_EQ(application.Execute("SELECT missing() FROM cp.`employee.json`"), SQL_ERROR);
  EXPECT_EQ(application.GetError().substr(0, 5), "HY000");
  EXPECT_NE(application.GetError().find("missing"), std::string::npos) << application.GetError();
  // A failed statement must leave the connection usable.
  EXPECT_EQ(application.QueryValue("SELECT 42"), "42");
}

TEST_F(SampleData, ALostConnectionFailsTheFetch) {
  // Two batches of 10 rows arrive before the simulated failure, hence the 20 rows expected below.
  Application lost("DSN=Drill Sample;AdvancedProperties={rowsPerBatch=10;failAfterBatches=2}");
  ASSERT_EQ(lost.Execute(MakeNumbersQuery(1000)), SQL_SUCCESS) << lost.GetError();
  int rows = 0;
  while (SQLFetch(lost.statement) == SQL_SUCCESS) ++rows;
  EXPECT_EQ(rows, 20);
  EXPECT_EQ(lost.GetError().substr(0, 5), "08S01") << lost.GetError();
  // Were this SQL_NO_DATA, an application that fetches on after the error would take 20 of the
  // 1,000 rows for the full result.
  EXPECT_EQ(SQLFetch(lost.statement), SQL_ERROR) << "The result seems to be complete.";
}

TEST(Query, APreparedStatementCanBeDescribedAndExecutedAgain) {
  Application application;
  SQLHSTMT statement = application.statement;
  // Anything appended to this statement on the same line would become part of the trailing comment
  // and have no effect.
  ASSERT_EQ(SQLPrepare(statement, ToSql(MakeNumbersQuery(100) + " -- and a comment"), SQL_NTS), SQL_SUCCESS)
      << application.GetError();
  // The passes read the whole result, a part of it, nothing, and the whole again. Each one closes
  // the cursor without fetching to SQL_NO_DATA, and the next execution must still start at row 1.
  for (const int rowsToRead : {100, 3, 0, 100}) {
    SQLSMALLINT columns = 0, type = 0;
    EXPECT_EQ(SQLNumResultCols(statement, &columns), SQL_SUCCESS) << application.GetError();
    EXPECT_EQ(columns, 2);
    SQLCHAR name[10];
    EXPECT_EQ(SQLDescribeCol(statement, 2, name, sizeof name, nullptr, &type, nullptr, nullptr, nullptr),
              SQL_SUCCESS)
        << application.GetError();
    EXPECT_STREQ(reinterpret_cast<char*>(name), "s");
    ASSERT_EQ(SQLExecute(statement), SQL_SUCCESS) << application.GetError();
    for (int row = 1; row <= rowsToRead; ++row) {
      ASSERT_EQ(SQLFetch(statement), SQL_SUCCESS);
      ASSERT_EQ(application.GetText(1), std::to_string(row));
    }
    application.Close();
  }
}

// A result without rows is a success, not SQL_NO_DATA, at execution. The column count has to be
// known even though no row arrives to derive it from.
TEST(Query, AnEmptyResultHasColumnsAndNoRows) {
  Application application;
  ASSERT_EQ(
      application.Execute("SELECT employee_id, full_name FROM cp.`employee.json` WHERE employee_id < 0"),
      SQL_SUCCESS)
      << application.GetError();
  SQLSMALLINT columns = 0;
  EXPECT_EQ(SQLNumResultCols(application.statement, &columns), SQL_SUCCESS);
  EXPECT_EQ(columns, 2);
  EXPECT_EQ(SQLFetch(application.statement), SQL_NO_DATA);
}

// A second CREATE TABLE would fail, because the table exists.
TEST(Query, AStatementWithSideEffectsRunsOnce) {
  Application application;
  for (const bool isPrepared : {true, false}) {
    // The real server gets the table in its dfs.tmp workspace, the other setups in the schema
    // "work".
    const std::string table = std::string(IsRealServer() ? "dfs.tmp" : "work") + ".created_once",
                      sql = "CREATE TABLE " + table + " AS SELECT 7 AS n";
    if (isPrepared) {
      ASSERT_EQ(SQLPrepare(application.statement, ToSql(sql), SQL_NTS), SQL_SUCCESS)
          << application.GetError();
      SQLSMALLINT columns = 0;
      SQLNumResultCols(application.statement, &columns);  // This must not execute the statement.
    }
    ASSERT_TRUE(SQL_SUCCEEDED(isPrepared ? SQLExecute(application.statement) : application.Execute(sql)))
        << application.GetError();
    application.Close();
    EXPECT_EQ(application.QueryValue("SELECT SUM(n) FROM " + table), "7");
    // Without this, the second pass would fail because the table exists, as would a later run on a
    // server that keeps its tables.
    ASSERT_TRUE(SQL_SUCCEEDED(application.Execute("DROP TABLE " + table))) << application.GetError();
    application.Close();
  }
}

TEST(Query, CanBeCanceledFromAnotherThread) {
  Application application("DSN=Drill Sample;AdvancedProperties={rowsPerBatch=1;delayMs=50}");
  const SQLHSTMT statement = application.statement;
  // COUNT(*) has no row to return before its input ends, so preparing or executing it stays busy.
  // The plain column lets execution succeed, which leaves the long wait to SQLFetch.
  const std::string count = MakeEndlessQuery("COUNT(*)"), rows = MakeEndlessQuery("a.employee_id");
  // A real server prepares even this query at once, so its process is suspended during the call.
  const char* const serverProcess = IsRealServer() ? std::getenv("DRILL_PIDS") : nullptr;
  // While the server is stopped it can't answer, so the cancellation must end SQLPrepare without
  // its help. SIGCONT follows whatever the result is, since later phases need the server.
  const auto prepare = [&] {
    if (serverProcess) kill(std::stoi(serverProcess), SIGSTOP);
    const SQLRETURN result = SQLPrepare(statement, ToSql(count), SQL_NTS);
    if (serverProcess) kill(std::stoi(serverProcess), SIGCONT);
    return result;
  };
  const std::pair<const char*, std::function<SQLRETURN()>> phases[] = {
      {"preparing", prepare},
      {"executing", [&] { return application.Execute(count); }},
      {"fetching", [&] { return SQLFetch(statement); }},
  };
  for (const auto& [phase, call] : phases) {
    SCOPED_TRACE(phase);
    // A server that ./drill-server didn't start can't be suspended.
    if (phase == std::string("preparing") && IsRealServer() && !serverProcess) continue;
    if (phase == std::string("fetching")) {
      // One fetch of this rowset takes far longer than the delay below.
      ASSERT_EQ(SQLSetStmtAttr(statement, SQL_ATTR_ROW_ARRAY_SIZE, SQLPOINTER(1'000'000'000), 0),
                SQL_SUCCESS);
      ASSERT_EQ(application.Execute(rows), SQL_SUCCESS) << application.GetError();
    }
    std::jthread canceler = CancelAfter(statement, 300ms);
    const SQLRETURN result = call();
    // Waits for the canceling thread before going on, so that a late cancellation can't hit the
    // queries below.
    canceler.join();
    EXPECT_EQ(result, SQL_ERROR);
    EXPECT_EQ(application.GetError().substr(0, 5), "HY008") << application.GetError();
    // The fetching phase set a rowset of a billion rows. The size returns to 1 before the handle
    // is used for anything else.
    SQLSetStmtAttr(statement, SQL_ATTR_ROW_ARRAY_SIZE, SQLPOINTER(1), 0);
    SQLFreeStmt(statement, SQL_CLOSE);
    EXPECT_EQ(application.QueryValue("SELECT 42"), "42");
  }
}

TEST_F(SampleData, TheApplicationsTimeoutReplacesTheSetting) {
  // The delay of 1.2 seconds is longer than either limit of 1 second. In the first case the
  // application's 0, which means no limit, overrides the setting's 1, so the calls succeed. In the
  // second its 1 overrides the setting's 0, so they fail with a message that names the attribute.
  const struct {
    std::string setting;
    SQLULEN timeout;
    std::string error;
  } cases[] = {{"1", 0, ""}, {"0", 1, "SQL_ATTR_QUERY_TIMEOUT to 1 seconds"}};
  for (const auto& [setting, timeout, error] : cases) {
    Application application("DSN=Drill Sample;AdvancedProperties={delayMs=1200;QueryTimeout=" + setting +
                            "}");
    const SQLHSTMT statement = application.statement;
    SQLSetStmtAttr(statement, SQL_ATTR_QUERY_TIMEOUT, SQLPOINTER(timeout), 0);
    // Executing, preparing and catalog functions must each obey the timeout.
    const std::function<SQLRETURN()> calls[] = {
        [&] { return application.Execute("SELECT 42"); },
        [&] { return SQLPrepare(statement, ToSql("SELECT 42"), SQL_NTS); },
        [&] { return SQLTables(statement, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0); }};
    for (const auto& call : calls) {
      EXPECT_EQ(call(), error.empty() ? SQL_SUCCESS : SQL_ERROR) << application.GetError();
      EXPECT_THAT(application.GetError(), testing::HasSubstr(error));
      application.Close();
    }
  }
}

TEST(Query, TwoStatementsShareARowDescriptor) {
  Application application;
  SQLHSTMT other;
  SQLHDESC descriptor;
  ASSERT_EQ(SQLAllocHandle(SQL_HANDLE_STMT, application.connection, &other), SQL_SUCCESS);
  ASSERT_EQ(SQLAllocHandle(SQL_HANDLE_DESC, application.connection, &descriptor), SQL_SUCCESS);
  SQLINTEGER first = 0, second = 0;
  // Each statement has its own result and position, but both take their bindings from the one
  // descriptor.
  for (SQLHSTMT statement : {application.statement, other}) {
    ASSERT_EQ(SQLSetStmtAttr(statement, SQL_ATTR_APP_ROW_DESC, descriptor, 0), SQL_SUCCESS);
    ASSERT_EQ(SQLExecDirect(statement, ToSql(MakeNumbersQuery(10)), SQL_NTS), SQL_SUCCESS);
  }
  // Binding through either statement changes the shared descriptor. Hence the fetch on the other
  // statement overwrites first with its own row 1, and the later binding of second replaces that
  // of first for both: the third row of application.statement goes to second, and first stays 1.
  SQLBindCol(application.statement, 1, SQL_C_SLONG, &first, 0, nullptr);
  ASSERT_EQ(SQLFetch(application.statement), SQL_SUCCESS);
  ASSERT_EQ(SQLFetch(application.statement), SQL_SUCCESS);
  EXPECT_EQ(first, 2);
  ASSERT_EQ(SQLFetch(other), SQL_SUCCESS);
  EXPECT_EQ(first, 1);
  SQLBindCol(other, 1, SQL_C_SLONG, &second, 0, nullptr);
  ASSERT_EQ(SQLFetch(application.statement), SQL_SUCCESS);
  EXPECT_EQ(second, 3);
  EXPECT_EQ(first, 1);
  SQLFreeHandle(SQL_HANDLE_DESC, descriptor);
  // The statement reverts to its implicit ARD, which has no bindings.
  ASSERT_EQ(SQLFetch(other), SQL_SUCCESS);
  EXPECT_EQ(second, 3);
  SQLFreeHandle(SQL_HANDLE_STMT, other);
}

// Thread i uses connection i % 4, so threads 0, 4, 8 and 12 share the first one. Each has its own
// statement, but SQLEndTran acts on the whole connection and can interrupt the others. That is why
// the results of the calls between allocating and freeing the statement aren't checked.
TEST(Query, ManyThreadsShareConnections) {
  constexpr int kConnections = 4, kThreads = 16;
  const int rounds = IsRealServer() ? 3 : 20;  // a real server needs 0.1 s to plan each query
  std::vector<std::unique_ptr<Application>> applications;
  for (int i = 0; i < kConnections; ++i) {
    applications.push_back(
        std::make_unique<Application>("DSN=Drill Sample;AdvancedProperties={EnableSimulatedTransactions=1}"));
    ASSERT_EQ(SQLSetConnectAttr(applications.back()->connection, SQL_ATTR_AUTOCOMMIT,
                                SQLPOINTER(SQL_AUTOCOMMIT_OFF), 0),
              SQL_SUCCESS)
        << GetDiagnostic(SQL_HANDLE_DBC, applications.back()->connection);
  }
  std::vector<std::thread> threads;
  std::atomic<int> rows = 0;
  for (int i = 0; i < kThreads; ++i) {
    // The index is captured by value, because the loop changes i while the threads run.
    threads.emplace_back([&, i] {
      Application& application = *applications[i % kConnections];
      for (int round = 0; round < rounds; ++round) {
        SQLHSTMT statement;
        ASSERT_EQ(SQLAllocHandle(SQL_HANDLE_STMT, application.connection, &statement), SQL_SUCCESS);
        // Cursor names must be unique within a connection. The underscore keeps thread 1 in round
        // 11 ("cursor1_11") apart from thread 11 in round 1 ("cursor11_1").
        SQLSetCursorName(statement, ToSql("cursor" + std::to_string(i) + "_" + std::to_string(round)),
                         SQL_NTS);
        SQLPrepare(statement, ToSql(MakeNumbersQuery(10)), SQL_NTS);
        SQLExecute(statement);
        while (SQLFetch(statement) == SQL_SUCCESS) ++rows;  // ends early when another thread commits
        SQLEndTran(SQL_HANDLE_DBC, application.connection, round % 2 ? SQL_COMMIT : SQL_ROLLBACK);
        SQLFreeHandle(SQL_HANDLE_STMT, statement);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // The exact count depends on how often a thread's cursor is closed early, so the test asks just
  // for some rows. Its main demand is that all threads finish without a crash or deadlock.
  EXPECT_GT(rows, 0);
}

}  // namespace
}  // namespace Kovra
