/*
 * Checks how ODBC statements behave in asynchronous mode, driven through the public ODBC
 * functions. A call on such a statement may return SQL_STILL_EXECUTING; the function is then
 * called again on the same handle until it gives its final result, which is the job of Poll and
 * Execute. Tests that need a call to stay pending run kEndless and end it by SQLCancel, by
 * SQLDisconnect or by leaving the process. The tests that end a process do so in a child process
 * and recognize success by its exit code 7.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <deque>
#include <functional>
#include <string>
#include <thread>

#include "Application.h"

namespace Kovra {
namespace {

const std::string kEndless = MakeEndlessQuery("COUNT(*)");

void SetAsync(SQLHSTMT statement, bool isOn = true) {
  EXPECT_EQ(SQLSetStmtAttr(statement, SQL_ATTR_ASYNC_ENABLE, SQLPOINTER(SQLULEN{isOn}), 0), SQL_SUCCESS);
}

// Repeats an asynchronous call until it completes.
template <class Call>
SQLRETURN Poll(const Call& call) {
  SQLRETURN result;
  // The lambda must repeat the same function on the same handle, since that is how ODBC hands over
  // the final result. There is no time limit, so a call that stays pending keeps the test waiting
  // here.
  while ((result = call()) == SQL_STILL_EXECUTING)
    std::this_thread::sleep_for(std::chrono::microseconds(100));
  return result;
}

// This also works on a synchronous statement, where the first call already returns the final
// result.
SQLRETURN Execute(SQLHSTMT statement, const std::string& sql) {
  return Poll([&] { return SQLExecDirect(statement, ToSql(sql), SQL_NTS); });
}

std::string GetDiagnostics(SQLHSTMT statement) {
  std::string all, one;
  // Diagnostic records are numbered from 1, and the first empty text ends the list. Without the
  // marker, find returns npos and substr keeps the whole text.
  for (SQLSMALLINT i = 1; !(one = GetDiagnostic(SQL_HANDLE_STMT, statement, i)).empty(); ++i)
    all += one.substr(0, one.find("[Error Id:")) + '\n';  // a real server gives each error a new id
  return all;
}

// Returns the return code, diagnostics, columns and rows of a call as one string, and closes the cursor.
std::string Describe(SQLHSTMT statement, SQLRETURN result) {
  // The diagnostics are read first, because the next ODBC call on the statement would clear them.
  std::string all = std::to_string(result) + ' ' + GetDiagnostics(statement);
  SQLSMALLINT columns = 0;
  // After a failure the count stays 0, which skips both loops below.
  if (SQL_SUCCEEDED(result)) SQLNumResultCols(statement, &columns);
  for (SQLSMALLINT i = 1; i <= columns; ++i) {
    SQLCHAR name[100];
    SQLSMALLINT type = 0;
    SQLDescribeCol(statement, i, name, sizeof name, nullptr, &type, nullptr, nullptr, nullptr);
    // The parentheses matter: without them, adding ' ' to the char pointer would advance it by 32
    // instead of appending a space.
    all += reinterpret_cast<char*>(name) + (' ' + std::to_string(type)) + ", ";
  }
  // SQLFetch isn't polled. If it returned SQL_STILL_EXECUTING, the loop would end and the text
  // would lack rows, so the comparison with the synchronous run also covers this.
  while (columns > 0 && SQL_SUCCEEDED(SQLFetch(statement))) {
    all += '\n';
    for (SQLSMALLINT i = 1; i <= columns; ++i) {
      SQLCHAR text[300] = "";
      SQLGetData(statement, i, SQL_C_CHAR, text, sizeof text, nullptr);
      all += reinterpret_cast<char*>(text) + std::string("|");
    }
  }
  SQLFreeStmt(statement, SQL_CLOSE);
  return all + GetDiagnostics(statement);
}

TEST(Async, CallsReturnTheSameAsSynchronousCalls) {
  Application application;
  SQLHSTMT statement = application.statement;
  // The SQL is overwritten after the first call, to check that the driver has copied it.
  const auto prepareAndExecute = [&](std::string sql) {
    SQLRETURN result = SQLPrepare(statement, ToSql(sql), SQL_NTS);
    // A text of the same length reuses the string's buffer, so a driver that still read the
    // application's memory would see the number signs. The lambda takes its argument by value to
    // leave the caller's text alone.
    if (result == SQL_STILL_EXECUTING) sql.assign(sql.size(), '#');
    while (result == SQL_STILL_EXECUTING) result = SQLPrepare(statement, ToSql(sql), SQL_NTS);
    return SQL_SUCCEEDED(result) ? Poll([&] { return SQLExecute(statement); }) : result;
  };
  const auto executeDirectly = [&](std::string sql) {
    SQLRETURN result = SQLExecDirect(statement, ToSql(sql), SQL_NTS);
    if (result == SQL_STILL_EXECUTING) sql.assign(sql.size(), '#');
    // The call starts in the narrow function and is polled through the wide one with the text "x".
    // The result must still be that of the SQL passed first.
    SQLWCHAR other[] = {'x', 0};
    while (result == SQL_STILL_EXECUTING) result = SQLExecDirectW(statement, other, SQL_NTS);
    return result;
  };
  const auto getTables = [&](const std::string& name) {
    return Poll(
        [&] { return SQLTables(statement, nullptr, 0, nullptr, 0, ToSql(name), SQL_NTS, nullptr, 0); });
  };
  const auto getColumns = [&](const std::string& name) {
    return Poll(
        [&] { return SQLColumns(statement, nullptr, 0, nullptr, 0, ToSql(name), SQL_NTS, nullptr, 0); });
  };
  const auto getTypes = [&](const std::string&) {
    return Poll([&] { return SQLGetTypeInfo(statement, SQL_ALL_TYPES); });
  };
  const struct {
    std::function<SQLRETURN(const std::string&)> call;
    const char* text;
  } cases[] = {
      {executeDirectly,
       "SELECT employee_id, full_name FROM cp.`employee.json` ORDER BY employee_id LIMIT 1000"},
      {executeDirectly, "SELECT 'é🌍'"},
      {executeDirectly, "SELECT missing FROM cp.`employee.json`"},
      {executeDirectly, "nonsense"},
      {prepareAndExecute, "SELECT employee_id FROM cp.`employee.json` WHERE employee_id < 0"},
      {prepareAndExecute, "SELECT 1 AS a, 'b' AS b"},
      {prepareAndExecute, "nonsense"},
      {getTables, "employee%"},
      {getColumns, "employee.json"},
      {getTypes, ""},
  };
  for (const auto& [call, text] : cases) {
    SetAsync(statement, false);
    const std::string expected = Describe(statement, call(text));
    SetAsync(statement);
    EXPECT_EQ(Describe(statement, call(text)), expected) << text;
  }
}

TEST(Async, CanBeSetOnTheConnection) {
  Application application;
  const auto set = [&](SQLULEN value) {
    EXPECT_EQ(SQLSetConnectAttr(application.connection, SQL_ATTR_ASYNC_ENABLE, SQLPOINTER(value), 0),
              SQL_SUCCESS);
  };
  set(SQL_ASYNC_ENABLE_ON);
  SQLHSTMT later = nullptr;
  ASSERT_EQ(SQLAllocHandle(SQL_HANDLE_STMT, application.connection, &later), SQL_SUCCESS);
  // The attribute must reach both the statement that existed when it was set and the one allocated
  // afterwards. SQL_STILL_EXECUTING from the first call is the sign that it did.
  for (SQLHSTMT statement : {application.statement, later}) {
    EXPECT_EQ(SQLExecDirect(statement, ToSql("SELECT 42"), SQL_NTS), SQL_STILL_EXECUTING);
    EXPECT_EQ(Execute(statement, "SELECT 42"), SQL_SUCCESS);
    EXPECT_EQ(SQLFreeStmt(statement, SQL_CLOSE), SQL_SUCCESS);
  }
  set(SQL_ASYNC_ENABLE_OFF);
  for (SQLHSTMT statement : {application.statement, later})
    EXPECT_EQ(SQLExecDirect(statement, ToSql("SELECT 42"), SQL_NTS), SQL_SUCCESS);
  SQLFreeHandle(SQL_HANDLE_STMT, later);
}

TEST(Async, CallsCanBeCanceled) {
  Application application;
  SQLHSTMT statement = application.statement;
  SetAsync(statement);
  // The number of repeats moves the cancellation to different moments: 0 cancels right after the
  // start, while 1000 gives the finite query time to complete first.
  for (const int polls : {0, 1, 3, 10, 100, 1000}) {
    for (const std::string& sql : {kEndless, std::string("SELECT employee_id FROM cp.`employee.json`")}) {
      SCOPED_TRACE(testing::Message() << polls << ' ' << sql);
      SQLRETURN result = SQLExecDirect(statement, ToSql(sql), SQL_NTS);
      for (int i = 0; i < polls && result == SQL_STILL_EXECUTING; ++i)
        result = SQLExecDirect(statement, ToSql(sql), SQL_NTS);
      // After a completed call, SQLCancel would make unixODBC treat the cursor as closed.
      if (result == SQL_STILL_EXECUTING) {
        EXPECT_EQ(SQLCancel(statement), SQL_SUCCESS);
        // SQLCancel only requests the end, so the call is repeated until it returns its real
        // outcome. That is HY008 if the cancellation took effect, or success if the query was
        // faster, and then at least 1000 rows must follow.
        result = Execute(statement, sql);
      }
      int rows = 0;
      while (SQL_SUCCEEDED(result) && SQLFetch(statement) == SQL_SUCCESS) ++rows;
      if (result == SQL_ERROR) {
        EXPECT_EQ(application.GetError().substr(0, 5), "HY008") << application.GetError();
      } else {
        EXPECT_GE(rows, 1000);
      }
      SQLFreeStmt(statement, SQL_CLOSE);
      EXPECT_EQ(Execute(statement, "SELECT 42"), SQL_SUCCESS) << application.GetError();
      EXPECT_EQ(SQLFreeStmt(statement, SQL_CLOSE), SQL_SUCCESS);
    }
  }
}

TEST(Async, CallsThatNeedDataCompleteSynchronously) {
  Application application("DRIVER=TestDriver");
  SQLHSTMT statement = application.statement;
  SetAsync(statement);
  // This length makes the driver ask for the value during execution, through SQLParamData and
  // SQLPutData.
  SQLLEN length = SQL_DATA_AT_EXEC;
  SQLPOINTER token = nullptr;
  ASSERT_EQ(
      SQLBindParameter(statement, 1, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR, 10, 0, &length, 0, &length),
      SQL_SUCCESS);
  for (int round = 0; round < 2; ++round) {
    // The second text hides quotes in places where they must not count: a doubled one inside a
    // string, one in a block comment and one in a line comment. The line break ends that comment,
    // so the last question mark is a real parameter.
    ASSERT_EQ(application.Execute(round == 0 ? "?" : "'it''s' /* ' */ -- '\n?"), SQL_NEED_DATA);
    EXPECT_EQ(SQLParamData(statement, &token), SQL_NEED_DATA);
    EXPECT_EQ(SQLPutData(statement, ToSql("abc"), SQL_NTS), SQL_SUCCESS);
    // This call supplies the end of the data and completes the execution, without
    // SQL_STILL_EXECUTING although the mode is on.
    EXPECT_EQ(SQLParamData(statement, &token), SQL_SUCCESS);
    EXPECT_EQ(SQLFetch(statement), SQL_SUCCESS);
    EXPECT_EQ(application.GetText(1), "abc");
    application.Close();
    EXPECT_EQ(Execute(statement, "stop=1;"), SQL_ERROR);
  }
}

// The binding is left over from an earlier query, and its length buffer no longer exists.
TEST(Async, QuotedQuestionMarksDoNotReadBindings) {
  Application application;
  SQLHSTMT statement = application.statement;
  SetAsync(statement);
  // Address 8 isn't readable memory, so a driver that looked up this parameter's length would
  // crash.
  ASSERT_EQ(SQLBindParameter(statement, 1, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR, 10, 0, &application, 0,
                             reinterpret_cast<SQLLEN*>(8)),
            SQL_SUCCESS);
  for (const char* sql : {"SELECT 'why?'", "SELECT 'it''s?' AS `a?`", "SELECT 1 AS \"a?\"",
                          "SELECT 1 AS [a?]", "SELECT 1 -- it's?\n, 'why?'", "SELECT /*/ why? */ 1",
                          "SELECT 1 // why?", "SELECT m['x]'], 'why?'", "SELECT 'why?"}) {
    // A pending call shows that no parameter was found. The final result isn't checked, because
    // the last text isn't valid SQL.
    EXPECT_EQ(application.Execute(sql), SQL_STILL_EXECUTING) << sql;
    Execute(statement, sql);
    application.Close();
  }
}

TEST(Async, APendingCallDoesNotBlockTheConnection) {
  Application application;
  SQLHSTMT other = nullptr;
  ASSERT_EQ(SQLAllocHandle(SQL_HANDLE_STMT, application.connection, &other), SQL_SUCCESS);
  ASSERT_EQ(Execute(other, "SELECT employee_id FROM cp.`employee.json`"), SQL_SUCCESS);
  SetAsync(application.statement);
  ASSERT_EQ(application.Execute(kEndless), SQL_STILL_EXECUTING);

  SQLCHAR text[100];
  SQLINTEGER value;
  EXPECT_EQ(SQLGetInfo(application.connection, SQL_DBMS_NAME, text, sizeof text, nullptr), SQL_SUCCESS);
  EXPECT_EQ(SQLGetConnectAttr(application.connection, SQL_ATTR_AUTOCOMMIT, &value, 0, nullptr), SQL_SUCCESS);
  EXPECT_EQ(SQLNativeSql(application.connection, ToSql("SELECT 1"), SQL_NTS, text, sizeof text, nullptr),
            SQL_SUCCESS);
  for (int i = 0; i < 1000; ++i) ASSERT_EQ(SQLFetch(other), SQL_SUCCESS);
  SQLHSTMT further = nullptr;
  EXPECT_EQ(SQLAllocHandle(SQL_HANDLE_STMT, application.connection, &further), SQL_SUCCESS);
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_STMT, further), SQL_SUCCESS);

  // The query must still be pending after the other calls, so none of them waited for it or ended
  // it.
  EXPECT_EQ(application.Execute(kEndless), SQL_STILL_EXECUTING);
  EXPECT_EQ(SQLCancel(application.statement), SQL_SUCCESS);
  EXPECT_EQ(Execute(application.statement, kEndless), SQL_ERROR);
  SQLFreeHandle(SQL_HANDLE_STMT, other);
}

// SQLDisconnect must also end the calls that are still pending.
TEST(Async, CallsOfManyConnectionsRunConcurrently) {
  std::deque<Application> applications(16);
  for (Application& application : applications) {
    SetAsync(application.statement);
    const bool isLast = &application == &applications.back();
    EXPECT_EQ(application.Execute(isLast ? "SELECT 42" : kEndless), SQL_STILL_EXECUTING);
  }
  // The other 15 queries don't finish, so this one can complete only if it doesn't have to wait
  // for them.
  EXPECT_EQ(Execute(applications.back().statement, "SELECT 42"), SQL_SUCCESS);
  for (Application& application : applications) {
    EXPECT_EQ(SQLDisconnect(application.connection), SQL_SUCCESS);
    application.statement = nullptr;  // SQLDisconnect freed the handle, so it must not be freed again.
  }
  applications.clear();
  EXPECT_EQ(Application().QueryValue("SELECT 42"), "42");
}

TEST(Async, APendingCallDoesNotBlockExit) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  setenv("TSAN_OPTIONS", "report_thread_leaks=0", 0);  // exit() doesn't join the worker threads.
  const auto run = [] {
    Application application;
    SetAsync(application.statement);
    // std::exit doesn't destroy local objects, so the query is still pending while static objects
    // are destroyed. If the call weren't pending, run would return and EXPECT_EXIT would fail.
    if (application.Execute(kEndless) == SQL_STILL_EXECUTING) std::exit(7);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(7), "");
}

// The handler is registered before the driver is loaded, so it runs after the destructors of the driver's
// static objects, as the destructor of an application's global object would. Only a sanitizer build reliably
// detects a use of the destroyed objects.
TEST(Exit, HandlersMayRunQueries) {
  // The "threadsafe" style starts the test program anew for the child. A plain fork could inherit
  // a driver that earlier tests had loaded, and the handler would then not be registered first.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto run = [] {
    std::atexit([] {
      // A handler must not call std::exit again, so a wrong result ends the process at once with a
      // code other than 7.
      if (Application().QueryValue("SELECT 42") != "42") std::_Exit(1);
    });
    Application().QueryValue("SELECT 42");
    std::exit(7);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(7), "");
}

TEST(Async, CanBeDisabledByASetting) {
  const std::string home = std::getenv("HOME") ? std::getenv("HOME") : "";
  const TemporaryFolder folder;
  std::filesystem::create_directories(folder.GetPath(".config/kovra"));
  folder.Write(".config/kovra/registry.ini",
               "[SOFTWARE\\Kovra\\Kovra Halvo ODBC Driver\\Driver]\nDisableAsync=1\n");
  setenv("HOME", folder.GetPath("").c_str(), 1);
  {
    Application application;
    // SQL_AM_NONE is 0, so a different start value proves that the driver wrote the result.
    SQLUINTEGER mode = 77;
    EXPECT_EQ(SQLGetInfo(application.connection, SQL_ASYNC_MODE, &mode, 0, nullptr), SQL_SUCCESS);
    EXPECT_EQ(mode, SQL_AM_NONE);
    const SQLPOINTER on = SQLPOINTER(SQL_ASYNC_ENABLE_ON);
    EXPECT_EQ(SQLSetStmtAttr(application.statement, SQL_ATTR_ASYNC_ENABLE, on, 0), SQL_ERROR);
    EXPECT_EQ(application.GetError().substr(0, 5), "HYC00");
    EXPECT_EQ(SQLSetConnectAttr(application.connection, SQL_ATTR_ASYNC_ENABLE, on, 0), SQL_ERROR);
    EXPECT_EQ(GetDiagnostic(SQL_HANDLE_DBC, application.connection).substr(0, 5), "HYC00");
  }
  setenv("HOME", home.c_str(), 1);
}

}  // namespace
}  // namespace Kovra
