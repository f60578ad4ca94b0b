#include <gtest/gtest.h>

#include <cstdint>

#include "AllocationCounter.h"
#include "Application.h"

namespace Kovra {
namespace {

constexpr int kFailed = -1;

// Fetches the rest of a result. Returns the number of rows, or kFailed if a call has failed.
int CountRows(SQLHSTMT statement, SQLRETURN result) {
  char text[100];
  int rows = 0;
  while (SQL_SUCCEEDED(result) && SQL_SUCCEEDED(result = SQLFetch(statement))) {
    result = SQLGetData(statement, 1, SQL_C_CHAR, text, sizeof text, nullptr);
    ++rows;
  }
  return result == SQL_NO_DATA ? rows : kFailed;
}

// These strings are allocated in advance, so that only the driver's allocations fail.
const std::string kSettings = "DSN=Drill Sample", kSystemSchema = "INFORMATION_SCHEMA", kTable = "TABLES",
                  kSql = "SELECT full_name, salary FROM cp.`employee.json` LIMIT 10",
                  kEndlessSql = MakeEndlessQuery("a.full_name");

int ExecuteDirectly(SQLHSTMT statement) {
  return CountRows(statement, SQLExecDirect(statement, ToSql(kSql), SQL_NTS));
}

int Prepare(SQLHSTMT statement) {
  SQLSMALLINT columns;
  const bool isPrepared = SQL_SUCCEEDED(SQLPrepare(statement, ToSql(kSql), SQL_NTS)) &&
                          SQL_SUCCEEDED(SQLNumResultCols(statement, &columns));
  return isPrepared ? CountRows(statement, SQLExecute(statement)) : kFailed;
}

int ExecuteAsynchronously(SQLHSTMT statement) {
  SQLSetStmtAttr(statement, SQL_ATTR_ASYNC_ENABLE, SQLPOINTER(SQL_ASYNC_ENABLE_ON), 0);
  SQLRETURN result;
  while ((result = SQLExecDirect(statement, ToSql(kSql), SQL_NTS)) == SQL_STILL_EXECUTING)
    std::this_thread::yield();
  return CountRows(statement, result);
}

int ListColumns(SQLHSTMT statement) {
  return CountRows(statement, SQLColumns(statement, nullptr, 0, ToSql(kSystemSchema), SQL_NTS, ToSql(kTable),
                                         SQL_NTS, nullptr, 0));
}

int Cancel(SQLHSTMT statement) {
  if (!SQL_SUCCEEDED(SQLExecDirect(statement, ToSql(kEndlessSql), SQL_NTS))) return kFailed;
  if (!SQL_SUCCEEDED(SQLFetch(statement))) return kFailed;
  EXPECT_EQ(SQLCancel(statement), SQL_SUCCESS);
  return 1;
}

// Connects without a test's connection, so that the driver also starts and ends.
int Connect(SQLHSTMT) {
  SQLHENV environment;
  SQLHDBC connection;
  SQLHSTMT statement;
  SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &environment);
  SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
  SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection);
  int rows = kFailed;
  if (SQL_SUCCEEDED(SQLDriverConnect(connection, nullptr, ToSql(kSettings), SQL_NTS, nullptr, 0, nullptr,
                                     SQL_DRIVER_NOPROMPT))) {
    if (SQL_SUCCEEDED(SQLAllocHandle(SQL_HANDLE_STMT, connection, &statement)))
      rows = ExecuteDirectly(statement);
    EXPECT_EQ(SQLDisconnect(connection), SQL_SUCCESS);
  }
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_DBC, connection), SQL_SUCCESS);
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_ENV, environment), SQL_SUCCESS);
  return rows;
}

bool IsDead(const Application& application) {
  SQLUINTEGER isDead = SQL_CD_FALSE;
  SQLGetConnectAttr(application.connection, SQL_ATTR_CONNECTION_DEAD, &isDead, 0, nullptr);
  return isDead == SQL_CD_TRUE;
}

// Repeats each case and lets another allocation fail each time, until none is left. A failure must end in
// SQL_ERROR, whether or not the driver can allocate memory afterwards. An exception that leaves a destructor
// or a thread would end this program.
TEST_F(SampleData, AFailingAllocationEndsInAnError) {
  const struct {
    const char* name;
    int (*run)(SQLHSTMT);
    int rows;
    bool needsConnection = true;
  } cases[] = {
      {"direct", ExecuteDirectly, 10}, {"prepared", Prepare, 10}, {"asynchronous", ExecuteAsynchronously, 10},
      {"columns", ListColumns, 4},     {"cancel", Cancel, 1},     {"connect", Connect, 10, false}};
  for (const auto& test : cases) {
    for (const auto threads : {AllocatingThreads::Current, AllocatingThreads::Others}) {
      for (const std::size_t count : {std::size_t{1}, SIZE_MAX}) {
        std::unique_ptr<Application> application;
        bool haveFailed = true;
        for (std::size_t first = 0; haveFailed; ++first) {
          SCOPED_TRACE(testing::Message()
                       << test.name << (threads == AllocatingThreads::Current ? "" : ", other threads")
                       << ", allocation " << first << (count == 1 ? "" : " and all later ones"));
          if (test.needsConnection && (!application || IsDead(*application)))
            application = std::make_unique<Application>();
          SQLHSTMT statement = SQL_NULL_HSTMT;
          if (application) SQLAllocHandle(SQL_HANDLE_STMT, application->connection, &statement);
          int rows = 0;
          SQLRETURN freed = SQL_SUCCESS;
          {
            const FailingAllocations failures(threads, first, count);
            rows = test.run(statement);
            if (statement) freed = SQLFreeHandle(SQL_HANDLE_STMT, statement);
            haveFailed = failures.HaveFailed();
          }
          // A failure at the end of the previous run may have closed the connection only now.
          haveFailed = haveFailed || (application && IsDead(*application));
          EXPECT_EQ(freed, SQL_SUCCESS);
          if (!haveFailed || rows != kFailed) {
            EXPECT_EQ(rows, test.rows);
          }
        }
      }
    }
  }
}

}  // namespace
}  // namespace Kovra
