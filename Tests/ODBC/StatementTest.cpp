/*
 * Tests ODBC statements by calling the driver's own entry points against a data source whose "SQL"
 * is a script for ScriptedExecutor, so each test picks the results, errors or delays it needs. The
 * fixture connects and allocates one statement; short helpers run scripts on it and turn return
 * codes, SQLSTATEs and rows into strings that a test can compare. The canceling tests add a second
 * thread and find the right moment through the executor's static counters. These counters are
 * shared by the whole process, so a test that counts executions resets the counter first, and the
 * fixture checks at the end that no executor is left.
 */
#include <functional>
#include <thread>
#include <vector>

#include "AllocationCounter.h"
#include "ConnectionFixture.h"
#include "ODBC/Driver/HandleMap.h"
#include "ODBC/Statement/Statement.h"
#include "ScriptedStatement.h"
#include "StepHost.h"

namespace Kovra::ODBC {
namespace {

// Gives each test a connected handle and one statement. Helpers with a script argument pass it as
// SQL text, and helpers that return a string fold the diagnostics in, so one comparison covers
// both the return code and the SQLSTATE.
class StatementTest : public ConnectionFixture {
 protected:
  StatementTest() {
    Connect();
    m_statement = Allocate(SQL_HANDLE_STMT, m_connection);
  }
  // The result of SQLDisconnect is not checked, because a test may already have freed the
  // connection. Statements are freed with their connection, so an executor that is still counted
  // here has outlived its statement.
  ~StatementTest() override {
    SQLDisconnect(m_connection);
    EXPECT_EQ(ScriptedExecutor::s_count, 0);
  }

  SQLRETURN Prepare(const char* script) { return SQLPrepare(m_statement, Text(script), SQL_NTS); }
  SQLRETURN ExecDirect(const char* script) { return SQLExecDirect(m_statement, Text(script), SQL_NTS); }
  SQLRETURN Close() { return SQLFreeStmt(m_statement, SQL_CLOSE); }

  // Returns "OK" for SQL_SUCCESS, "none" for SQL_NO_DATA, and otherwise the SQLSTATEs.
  std::string GetOutcome(SQLRETURN result) const {
    // The records belong to the last call on the statement, so this must run before any other call
    // on the same handle.
    if (result == SQL_SUCCESS) return "OK";
    return result == SQL_NO_DATA ? "none" : GetRecords(SQL_HANDLE_STMT, m_statement, false);
  }

  // Returns the name of the first column and its values in the remaining rows, for example "n: 1 2 3". If a
  // fetch fails, its SQLSTATE follows.
  std::string Read() {
    // The name stays empty if the column cannot be described. A statement without a query
    // therefore reads as ": HY010", while one that is prepared but not executed reads as "n:
    // HY010".
    SQLCHAR name[10] = "";
    SQLINTEGER value = 0;
    SQLDescribeCol(m_statement, 1, name, sizeof name, nullptr, nullptr, nullptr, nullptr, nullptr);
    std::string rows = reinterpret_cast<char*>(name) + std::string(":");
    EXPECT_EQ(SQLBindCol(m_statement, 1, SQL_C_SLONG, &value, 0, nullptr), SQL_SUCCESS);
    SQLRETURN result;
    while (SQL_SUCCEEDED(result = SQLFetch(m_statement))) rows += " " + std::to_string(value);
    // SQL_NO_DATA is the normal end and adds nothing. The outcome is taken before SQLFreeStmt,
    // which would replace the diagnostics of the failed fetch.
    if (result != SQL_NO_DATA) rows += " " + GetOutcome(result);
    // The column is bound to a local variable, so the binding must not survive this method.
    SQLFreeStmt(m_statement, SQL_UNBIND);
    return rows;
  }

  SQLULEN Get(SQLINTEGER attribute) {
    // Starts with a value that no test expects, so a call that succeeds without writing the
    // attribute is noticed.
    SQLULEN value = 4711;
    EXPECT_EQ(SQLGetStmtAttr(m_statement, attribute, &value, 0, nullptr), SQL_SUCCESS) << attribute;
    return value;
  }
  std::string Set(SQLINTEGER attribute, SQLULEN value) {
    // ODBC passes integer attributes in the pointer argument itself, hence the cast instead of an
    // address.
    return GetOutcome(SQLSetStmtAttr(m_statement, attribute, reinterpret_cast<SQLPOINTER>(value), 0));
  }

  // Some tests put another handle here, because the helpers above work on whichever statement this
  // names.
  SQLHANDLE m_statement = nullptr;
};

TEST_F(StatementTest, AFailedAllocationReturnsNoHandle) {
  bool haveFailed = true;
  // Moves the failing allocation one step further in each round. The loop ends with the first
  // round in which no allocation failed, so by then each allocation of the call has failed once.
  for (std::size_t first = 0; haveFailed; ++first) {
    // Deliberately not initialized: the driver must write it on success and on failure, where it
    // must become null.
    SQLHANDLE handle;
    const FailingAllocations failures(AllocatingThreads::Current, first, 1);
    const SQLRETURN result = SQLAllocHandle(SQL_HANDLE_STMT, m_connection, &handle);
    EXPECT_EQ(handle == nullptr, result == SQL_ERROR) << first;
    haveFailed = failures.HaveFailed();
  }
}

// Calls each function in each of the states S1 to S7, and checks the result against the state table.
TEST_F(StatementTest, FollowsTheStateTable) {
  SQLSMALLINT small;
  SQLLEN length;
  SQLULEN size;
  SQLPOINTER pointer;
  // The "bind" entry leaves column 1 bound to this buffer, and later fetches write to it, so it
  // must live as long as the loop below.
  SQLCHAR text[100];
  const SQLHANDLE s = m_statement;
  // outcomes[0] belongs to S1 and outcomes[6] to S7. For example, "fetch" succeeds in S5 and S6
  // but gives HY010 in S7, because a cursor that was moved by SQLExtendedFetch cannot go on with
  // SQLFetch; "extended fetch" is the mirror image.
  const struct {
    const char* name;
    std::function<SQLRETURN()> call;
    const char* outcomes[7];
  } functions[] = {
      {"bind",
       [&] { return SQLBindCol(s, 1, SQL_C_SLONG, text, 0, nullptr); },
       {"OK", "OK", "OK", "OK", "OK", "OK", "OK"}},
      {"cancel", [&] { return SQLCancel(s); }, {"OK", "OK", "OK", "OK", "OK", "OK", "OK"}},
      {"close", [&] { return SQLCloseCursor(s); }, {"24000", "24000", "24000", "24000", "OK", "OK", "OK"}},
      {"column type",
       [&] { return SQLColAttribute(s, 1, SQL_DESC_TYPE, nullptr, 0, nullptr, &length); },
       {"HY010", "07005", "OK", "07005", "OK", "OK", "OK"}},
      {"column count",
       [&] { return SQLColAttribute(s, 0, SQL_DESC_COUNT, nullptr, 0, nullptr, &length); },
       {"HY010", "OK", "OK", "OK", "OK", "OK", "OK"}},
      {"describe",
       [&] { return SQLDescribeCol(s, 1, text, 100, &small, &small, &size, &small, &small); },
       {"HY010", "07005", "OK", "24000", "OK", "OK", "OK"}},
      {"parameter",
       [&] { return SQLDescribeParam(s, 1, &small, &size, &small, &small); },
       {"HY010", "07009", "07009", "HY010", "HY010", "HY010", "HY010"}},
      {"execute", [&] { return SQLExecute(s); }, {"HY010", "OK", "OK", "HY010", "HY010", "24000", "24000"}},
      {"execute directly",
       [&] { return ExecDirect("1 changed"); },
       {"OK", "OK", "OK", "OK", "24000", "24000", "24000"}},
      {"extended fetch",
       [&] { return SQLExtendedFetch(s, SQL_FETCH_NEXT, 0, &size, nullptr); },
       {"HY010", "HY010", "HY010", "24000", "OK", "HY010", "OK"}},
      {"fetch", [&] { return SQLFetch(s); }, {"HY010", "HY010", "HY010", "24000", "OK", "OK", "HY010"}},
      {"scroll",
       [&] { return SQLFetchScroll(s, SQL_FETCH_NEXT, 0); },
       {"HY010", "HY010", "HY010", "24000", "OK", "OK", "HY010"}},
      {"free",
       [&] { return SQLFreeStmt(s, 4); },
       {"HY092", "HY092", "HY092", "HY092", "HY092", "HY092", "HY092"}},
      {"reset", [&] { return SQLFreeStmt(s, SQL_RESET_PARAMS); }, {"OK", "OK", "OK", "OK", "OK", "OK", "OK"}},
      {"data",
       [&] { return SQLGetData(s, 1, SQL_C_SLONG, text, 0, nullptr); },
       {"HY010", "HY010", "HY010", "24000", "24000", "OK", "OK"}},
      {"row number",
       [&] { return SQLGetStmtAttr(s, SQL_ATTR_ROW_NUMBER, &size, 0, nullptr); },
       {"24000", "24000", "24000", "24000", "24000", "OK", "OK"}},
      {"more", [&] { return SQLMoreResults(s); }, {"none", "none", "none", "none", "none", "none", "none"}},
      {"parameters", [&] { return SQLNumParams(s, &small); }, {"HY010", "OK", "OK", "OK", "OK", "OK", "OK"}},
      {"columns", [&] { return SQLNumResultCols(s, &small); }, {"HY010", "OK", "OK", "OK", "OK", "OK", "OK"}},
      {"parameter data",
       [&] { return SQLParamData(s, &pointer); },
       {"HY010", "HY010", "HY010", "HY010", "HY010", "HY010", "HY010"}},
      {"prepare", [&] { return Prepare("2 rows"); }, {"OK", "OK", "OK", "OK", "24000", "24000", "24000"}},
      {"put",
       [&] { return SQLPutData(s, text, 1); },
       {"HY010", "HY010", "HY010", "HY010", "HY010", "HY010", "HY010"}},
      {"row count",
       [&] { return SQLRowCount(s, &length); },
       {"HY010", "HY010", "HY010", "OK", "OK", "OK", "OK"}},
      {"name",
       [&] { return SQLSetCursorName(s, Text("c"), SQL_NTS); },
       {"OK", "OK", "OK", "24000", "24000", "24000", "24000"}},
      {"position",
       [&] { return SQLSetPos(s, 1, SQL_POSITION, SQL_LOCK_NO_CHANGE); },
       {"HY010", "HY010", "HY010", "24000", "24000", "HY109", "HY109"}},
      {"cursor type",
       [&] { return SQLSetStmtAttr(s, SQL_ATTR_CURSOR_TYPE, nullptr, 0); },
       {"OK", "HY011", "HY011", "24000", "24000", "24000", "24000"}},
      {"timeout",
       [&] { return SQLSetStmtAttr(s, SQL_ATTR_QUERY_TIMEOUT, nullptr, 0); },
       {"OK", "OK", "OK", "OK", "OK", "OK", "OK"}},
  };
  // Each entry leads from S1 to one state: allocated, prepared without and with a result set,
  // executed without and with a result set, and positioned by SQLFetch or SQLExtendedFetch. S4 and
  // S5 use SQLExecDirect and so have no prepared query, which is why "execute" gives HY010 there,
  // but 24000 in S6 and S7.
  const std::function<SQLRETURN()> states[] = {
      [] { return SQL_SUCCESS; },
      [&] { return Prepare("1 changed"); },
      [&] { return Prepare("2 rows"); },
      [&] { return ExecDirect("1 changed"); },
      [&] { return ExecDirect("2 rows"); },
      [&] { return Prepare("2 rows") | SQLExecute(s) | SQLFetch(s); },
      [&] {
        // SQL_SUCCESS is 0, so the combined value is 0 only if each of the calls returned exactly
        // SQL_SUCCESS.
        return Prepare("2 rows") | SQLExecute(s) | SQLExtendedFetch(s, SQL_FETCH_NEXT, 0, &size, nullptr);
      },
  };
  for (const auto& [name, call, outcomes] : functions) {
    for (int state = 0; state < 7; ++state) {
      SCOPED_TRACE(name + std::string(" in S") + std::to_string(state + 1));
      // Stops the test if the state is not reached, since the outcomes after that would say
      // nothing about the table.
      ASSERT_EQ(states[state](), SQL_SUCCESS);
      EXPECT_EQ(GetOutcome(call()), outcomes[state]);
      // An open cursor would make the next SQLExecDirect fail with 24000 and leave the statement
      // where it is, so it is closed first.
      Close();
      ExecDirect("syntax");  // a syntax error returns the statement to S1
    }
  }
}

TEST_F(StatementTest, DescribesAndExecutesAPreparedQueryAgain) {
  // The columns of some queries are known only after execution.
  for (const char* script : {"3 rows", "3 rows late"}) {
    SCOPED_TRACE(script);
    EXPECT_EQ(Prepare(script), SQL_SUCCESS);
    for (int round = 0; round < 3; ++round) {
      EXPECT_EQ(SQLExecute(m_statement), SQL_SUCCESS);
      EXPECT_EQ(Read(), "n: 1 2 3");
      // Ends the cursor in a different way in each round: SQL_CLOSE, SQLCloseCursor, and
      // SQLMoreResults, which returns SQL_NO_DATA because the query has just one result. Each way
      // must leave the query ready for the next SQLExecute.
      EXPECT_EQ(round == 0   ? Close()
                : round == 1 ? SQLCloseCursor(m_statement)
                             : SQLMoreResults(m_statement),
                round == 2 ? SQL_NO_DATA : SQL_SUCCESS);
      SQLSMALLINT count = 0;
      EXPECT_EQ(SQLNumResultCols(m_statement, &count), SQL_SUCCESS);
      // The column stays known after the cursor is closed, also for "late", where only the
      // execution revealed it.
      EXPECT_EQ(count, 1);
      // The name is still described, but there is no row to fetch: the statement is back in the
      // prepared state, not in the initial one.
      EXPECT_EQ(Read(), "n: HY010");
    }
  }
}

TEST_F(StatementTest, ExecutesEachQueryOnce) {
  // The counter is static, so it still holds the executions of earlier tests.
  ScriptedExecutor::s_executions = 0;
  EXPECT_EQ(Prepare("5 changed"), SQL_SUCCESS);
  EXPECT_EQ(ScriptedExecutor::s_executions, 0);
  EXPECT_EQ(SQLExecute(m_statement), SQL_SUCCESS);
  SQLLEN count = 0;
  EXPECT_EQ(SQLRowCount(m_statement, &count), SQL_SUCCESS);
  EXPECT_EQ(count, 5);
  // Neither SQLPrepare nor SQLRowCount may run the query. The two calls that follow add one
  // execution each, which gives 3.
  EXPECT_EQ(ScriptedExecutor::s_executions, 1);
  EXPECT_EQ(SQLExecute(m_statement), SQL_SUCCESS) << "A row count need not be closed before executing again.";
  EXPECT_EQ(ExecDirect("5 changed"), SQL_SUCCESS);
  EXPECT_EQ(ScriptedExecutor::s_executions, 3);
}

// A connection's diagnostics belong to the last function that was called on the connection handle.
TEST_F(StatementTest, PreservesTheDiagnosticsOfTheConnection) {
  // The unknown attribute leaves HY092 on the connection. The successful call on the statement
  // must not clear it.
  EXPECT_EQ(SQLSetConnectAttr(m_connection, 4711, nullptr, 0), SQL_ERROR);
  EXPECT_EQ(ExecDirect("1 changed"), SQL_SUCCESS);
  EXPECT_EQ(GetStates(), "HY092");
}

TEST_F(StatementTest, MayExecuteAgainWithAnOpenCursor) {
  // Without this property, executing with an open cursor gives 24000, as the state table test
  // shows for S6.
  HandleMap::Lookup<Connection>(m_connection)
      ->GetDSIConnection()
      .Set(DSI::DSI_CONN_REEXECUTE_WITH_OPEN_CURSOR, 1);
  EXPECT_EQ(Prepare("2 rows") | SQLExecute(m_statement) | SQLFetch(m_statement), SQL_SUCCESS);
  EXPECT_EQ(SQLExecute(m_statement), SQL_SUCCESS);
  // One row was fetched before the query was executed again. Reading starts at 1, so the second
  // execution has replaced the old cursor instead of continuing it.
  EXPECT_EQ(Read(), "n: 1 2");
  EXPECT_EQ(ExecDirect("3 rows"), SQL_SUCCESS);
  EXPECT_EQ(Read(), "n: 1 2 3");
  EXPECT_EQ(Prepare("1 rows"), SQL_SUCCESS);
  // Preparing also discards the open cursor, and the new query has not been executed yet.
  EXPECT_EQ(Read(), "n: HY010");
}

// After any failure the statement is usable, and it keeps either the whole prepared query or none.
TEST_F(StatementTest, SurvivesFailures) {
  // A null `direct` executes the prepared query itself. A direct execution gives up the prepared
  // query even if it fails, so the next SQLExecute finds nothing (HY010). A failed SQLExecute
  // keeps the query, so the same error comes back.
  const struct {
    const char* prepared;
    const char* direct;
    const char *outcome, *nextExecute;
  } cases[] = {
      {"3 rows", "syntax", "42000", "HY010"},           {"3 rows", "failure", "23000", "HY010"},
      {"3 rows", "2 rows broken", "08S01", "HY010"},    {"3 rows", "", "none", "HY010"},
      {"3 rows failure", nullptr, "23000", "23000"},    {"3 rows broken", nullptr, "08S01", "08S01"},
      {"1 changed failure", nullptr, "23000", "23000"},
  };
  for (const auto& [prepared, direct, outcome, nextExecute] : cases) {
    SCOPED_TRACE(prepared + std::string("; ") + (direct ? direct : "SQLExecute"));
    EXPECT_EQ(Prepare(prepared), SQL_SUCCESS);
    EXPECT_EQ(GetOutcome(direct ? ExecDirect(direct) : SQLExecute(m_statement)), outcome);
    EXPECT_EQ(GetOutcome(SQLExecute(m_statement)), nextExecute);
    Close();
    // Shows that the statement still works after the failure. The cursor must be closed before and
    // after, or this call or the next SQLPrepare would fail with 24000.
    EXPECT_EQ(ExecDirect("2 rows"), SQL_SUCCESS);
    EXPECT_EQ(Read(), "n: 1 2");
    Close();
  }
  EXPECT_EQ(Prepare("3 rows"), SQL_SUCCESS);
  EXPECT_EQ(GetOutcome(Prepare("syntax")), "42000");
  // The failed SQLPrepare has also dropped "3 rows", which had been prepared successfully before.
  EXPECT_EQ(GetOutcome(SQLExecute(m_statement)), "HY010");
  // SQLPrepare passes an empty string on to the data source, but SQLExecDirect rejects it.
  EXPECT_EQ(SQLPrepare(m_statement, Text("3 rows"), 0), SQL_SUCCESS);
  EXPECT_EQ(GetOutcome(SQLExecDirect(m_statement, Text("3 rows"), 0)), "HY090");
}

TEST_F(StatementTest, StepsThroughMultipleResults) {
  // Returns SQL_SUCCESS although the first result is a count of 0, because more results follow. A
  // lone "0 changed" returns SQL_NO_DATA instead.
  EXPECT_EQ(ExecDirect("0 changed, 2 rows, 7 changed, 0 rows"), SQL_SUCCESS);
  std::string results;
  SQLLEN count;
  SQLSMALLINT columns;
  do {
    EXPECT_EQ(SQLRowCount(m_statement, &count), SQL_SUCCESS);
    EXPECT_EQ(SQLNumResultCols(m_statement, &columns), SQL_SUCCESS);
    // A row count has no columns, so the column count tells the two kinds of result apart. The
    // four rounds append " 0", " n: 1 2", " 7" and " n:".
    results += columns ? " " + Read() : " " + std::to_string(count);
  } while (SQLMoreResults(m_statement) == SQL_SUCCESS);
  EXPECT_EQ(results, " 0 n: 1 2 7 n:");
  // After the last result the statement is no longer executed. The query was not prepared, so its
  // executor is gone as well.
  EXPECT_EQ(GetOutcome(SQLRowCount(m_statement, &count)), "HY010");
  EXPECT_EQ(ScriptedExecutor::s_count, 0);
}

TEST_F(StatementTest, ResolvesTheDefaultCTypeForEachResult) {
  std::int32_t value;
  SQLLEN length;
  EXPECT_EQ(Prepare("1 rows, 1 rows mixed"), SQL_SUCCESS);
  // Bound once, before any execution. SQL_C_DEFAULT must be resolved again for each result: column
  // "n" is an INTEGER of 4 bytes in the first and a SMALLINT of 2 bytes in the second.
  SQLBindCol(m_statement, 1, SQL_C_DEFAULT, &value, 0, &length);
  std::vector<SQLLEN> lengths;
  // The second execution shows that the 2-byte type of the last result does not stick to the
  // binding. The inner loop must run to the end of the results, since a cursor that is still open
  // would make SQLExecute fail.
  for (int execution = 0; execution < 2; ++execution) {
    EXPECT_EQ(SQLExecute(m_statement), SQL_SUCCESS);
    do {
      EXPECT_EQ(SQLFetch(m_statement), SQL_SUCCESS);
      lengths.push_back(length);
    } while (SQLMoreResults(m_statement) == SQL_SUCCESS);
  }
  EXPECT_EQ(lengths, (std::vector<SQLLEN>{4, 2, 4, 2}));
}

TEST_F(StatementTest, ReturnsNoDataIfNoRowsChanged) {
  EXPECT_EQ(ExecDirect("0 changed"), SQL_NO_DATA);
  SQLLEN count = 7;
  // SQL_NO_DATA does not mean that there is no count: the statement is executed, and the 0 can be
  // read.
  EXPECT_EQ(SQLRowCount(m_statement, &count), SQL_SUCCESS);
  EXPECT_EQ(count, 0);
  // The script has no word that adds a result, so the executor reports none, and the row count is
  // -1 for unknown.
  EXPECT_EQ(ExecDirect("no result"), SQL_NO_DATA);
  EXPECT_EQ(SQLRowCount(m_statement, &count), SQL_SUCCESS);
  EXPECT_EQ(count, -1);
  // An empty result set is still a result, so this is not SQL_NO_DATA.
  EXPECT_EQ(ExecDirect("0 rows"), SQL_SUCCESS);
}

TEST_F(StatementTest, DescribesColumns) {
  EXPECT_EQ(Prepare("1 rows typed"), SQL_SUCCESS);
  // The size counts decimal digits for INTEGER and DECIMAL, binary digits for DOUBLE, and
  // characters for TIMESTAMP: 19 for date and time, one for the point and 3 for the fraction make
  // 23.
  const struct {
    const char* name;
    SQLSMALLINT type;
    SQLULEN size;
    SQLSMALLINT digits;
  } columns[] = {{"n", SQL_INTEGER, 10, 0},
                 {"double", SQL_DOUBLE, 53, 0},
                 {"decimal", SQL_DECIMAL, 10, 2},
                 {"timestamp", SQL_TYPE_TIMESTAMP, 23, 3}};
  SQLUSMALLINT number = 0;
  SQLSMALLINT length, type, digits, nullable;
  SQLULEN size;
  SQLCHAR name[12];
  for (const auto& column : columns) {
    EXPECT_EQ(
        SQLDescribeCol(m_statement, ++number, name, sizeof name, &length, &type, &size, &digits, &nullable),
        SQL_SUCCESS);
    EXPECT_EQ(reinterpret_cast<char*>(name), std::string(column.name));
    EXPECT_EQ(length, std::ssize(std::string(column.name)));
    EXPECT_EQ(type, column.type);
    EXPECT_EQ(size, column.size);
    EXPECT_EQ(digits, column.digits);
    EXPECT_EQ(nullable, SQL_NULLABLE_UNKNOWN);
  }
  // The buffer holds four characters and the terminator, so "timestamp" is cut with a warning. The
  // length still reports all 9 characters, from which an application can size its buffer.
  EXPECT_EQ(GetOutcome(SQLDescribeCol(m_statement, 4, name, 5, &length, nullptr, nullptr, nullptr, nullptr)),
            "01004");
  EXPECT_EQ(length, 9);
  // The result has columns 1 to 4. Column 0 is the bookmark column, so both 0 and 5 are out of
  // range here.
  EXPECT_EQ(GetOutcome(SQLDescribeCol(m_statement, 0, name, 5, &length, nullptr, nullptr, nullptr, nullptr)),
            "07009");
  EXPECT_EQ(GetOutcome(SQLDescribeCol(m_statement, 5, name, 5, &length, nullptr, nullptr, nullptr, nullptr)),
            "07009");

  // The number -7 marks the calls that must fail: the value is set to it beforehand and must stay
  // untouched. The octet length of DECIMAL(10,2) is 12, that is 10 digits plus the sign and the
  // decimal point.
  const struct {
    SQLUSMALLINT column, field;
    const char* outcome;
    SQLLEN number;
  } attributes[] = {{0, SQL_DESC_COUNT, "OK", 4},
                    {2, SQL_DESC_LENGTH, "OK", 53},
                    {3, SQL_DESC_OCTET_LENGTH, "OK", 12},
                    {4, SQL_DESC_PRECISION, "OK", 3},
                    {2, SQL_DESC_UNSIGNED, "OK", SQL_FALSE},
                    {5, SQL_DESC_TYPE, "07009", -7},
                    {1, SQL_DESC_DATETIME_INTERVAL_CODE, "HY091", -7},
                    {1, SQL_DESC_ALLOC_TYPE, "HY091", -7},
                    {1, SQL_DESC_DATA_PTR, "HY091", -7},
                    {1, 9999, "HY091", -7}};
  for (const auto& [column, field, outcome, expected] : attributes) {
    SCOPED_TRACE(field);
    SQLLEN value = -7;
    EXPECT_EQ(GetOutcome(SQLColAttribute(m_statement, column, field, nullptr, 0, &length, &value)), outcome);
    EXPECT_EQ(value, expected);
  }
  EXPECT_EQ(SQLColAttribute(m_statement, 2, SQL_DESC_NAME, name, sizeof name, &length, nullptr), SQL_SUCCESS);
  EXPECT_EQ(reinterpret_cast<char*>(name), std::string("double"));
  EXPECT_EQ(length, 6);
}

TEST_F(StatementTest, RefusesColumnsThatCannotBeBound) {
  SQLCHAR value[10];
  const auto bind = [&](SQLUSMALLINT column, SQLSMALLINT type, SQLPOINTER data) {
    return GetOutcome(SQLBindCol(m_statement, column, type, data, sizeof value, nullptr));
  };
  // Column 0 is the bookmark column, which cannot be bound here.
  EXPECT_EQ(bind(0, SQL_C_CHAR, value), "HYC00");
  EXPECT_EQ(bind(1, 4711, value), "HYC00");
  EXPECT_EQ(bind(1, 4711, nullptr), "OK") << "A null buffer unbinds the column, whatever the type.";
  // No query is prepared, so only this limit decides which column numbers can be bound: 3 is the
  // last one accepted, and 4 is refused.
  HandleMap::Lookup<Connection>(m_connection)->GetDSIConnection().Set(DSI::DSI_CONN_MAX_COLUMNS_IN_SELECT, 3);
  EXPECT_EQ(bind(3, SQL_C_CHAR, value), "OK");
  EXPECT_EQ(bind(4, SQL_C_CHAR, value), "07009");
}

TEST_F(StatementTest, StoresAndValidatesAttributes) {
  EXPECT_EQ(Get(SQL_ATTR_CURSOR_SENSITIVITY), 0u);
  EXPECT_EQ(Get(SQL_ATTR_CONCURRENCY), SQL_CONCUR_READ_ONLY);
  EXPECT_EQ(Get(SQL_ATTR_ROW_ARRAY_SIZE), 1u);
  // The order of the cases matters: the refused SQL_UNSPECIFIED must leave the SQL_INSENSITIVE
  // that the case before it stored. HY024 and HY017 keep the old value, while 01S02 means that the
  // driver stored a substitute. The numbers above 4,294,967,295 show that values are not cut to 32
  // bits.
  const struct {
    SQLINTEGER attribute;
    SQLULEN value;
    const char* outcome;
    SQLULEN newValue;
  } cases[] = {
      {SQL_ATTR_CURSOR_SENSITIVITY, SQL_INSENSITIVE, "OK", SQL_INSENSITIVE},
      {SQL_ATTR_CURSOR_SENSITIVITY, SQL_UNSPECIFIED, "HY024", SQL_INSENSITIVE},
      {SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC, "01S02", SQL_CURSOR_FORWARD_ONLY},
      {SQL_ATTR_CONCURRENCY, SQL_CONCUR_LOCK, "HY024", SQL_CONCUR_READ_ONLY},
      {SQL_ATTR_MAX_ROWS, 5'000'000'000, "OK", 5'000'000'000},
      {SQL_ATTR_NOSCAN, 2, "HY024", SQL_NOSCAN_OFF},
      {SQL_ATTR_METADATA_ID, SQL_TRUE, "OK", SQL_TRUE},
      {SQL_ATTR_ROW_ARRAY_SIZE, 5'000'000'000, "OK", 5'000'000'000},
      {SQL_ATTR_ROW_STATUS_PTR, 0x123456789A, "OK", 0x123456789A},
      {SQL_ATTR_PARAMS_PROCESSED_PTR, 0x123456789A, "OK", 0x123456789A},
      {SQL_ATTR_IMP_ROW_DESC, 1, "HY017", Get(SQL_ATTR_IMP_ROW_DESC)},
  };
  for (const auto& [attribute, value, outcome, newValue] : cases) {
    SCOPED_TRACE(attribute);
    EXPECT_EQ(Set(attribute, value), outcome);
    EXPECT_EQ(Get(attribute), newValue);
  }
  // The row number can be read but not set, so setting it is refused just like an unknown
  // attribute.
  EXPECT_EQ(Set(SQL_ATTR_ROW_NUMBER, 1), "HY092");
  EXPECT_EQ(Set(9999, 1), "HY092");
}

TEST_F(StatementTest, InheritsAttributesFromTheConnection) {
  const auto setOnConnection = [&](SQLINTEGER attribute, SQLULEN value) {
    return SQLSetConnectAttr(m_connection, attribute, reinterpret_cast<SQLPOINTER>(value), 0);
  };
  EXPECT_EQ(setOnConnection(SQL_ATTR_MAX_ROWS, 7), SQL_SUCCESS);
  EXPECT_EQ(setOnConnection(SQL_ATTR_METADATA_ID, SQL_TRUE), SQL_SUCCESS);
  // Keeps the first statement, which was allocated before the attributes were set, and adds one
  // allocated afterwards. Both must report the values of the connection.
  const SQLHANDLE old = std::exchange(m_statement, Allocate(SQL_HANDLE_STMT, m_connection));
  for (const SQLHANDLE statement : {old, m_statement}) {
    // Get reads from m_statement, so the handle to test has to be put there.
    m_statement = statement;
    EXPECT_EQ(Get(SQL_ATTR_MAX_ROWS), 7u);
    EXPECT_EQ(Get(SQL_ATTR_METADATA_ID), SQL_TRUE);
  }
}

// The data source allows timeouts from 10 to 100 seconds.
TEST_F(StatementTest, RevertsSubstitutedValuesWhenTheCursorCloses) {
  DSI::IStatement& statement = HandleMap::Lookup<Statement>(m_statement)->GetDSIStatement();
  statement.Set(DSI::DSI_STMT_QUERY_TIMEOUT_MINIMUM, 10);
  statement.Set(DSI::DSI_STMT_QUERY_TIMEOUT_MAXIMUM, 100);
  const auto closeCursor = [&] { EXPECT_EQ(ExecDirect("1 rows") | Close(), SQL_SUCCESS); };
  EXPECT_EQ(Set(SQL_ATTR_QUERY_TIMEOUT, 20), "OK");
  // 200 becomes 100 and then 1 becomes 10, each with a warning. When the cursor closes, the
  // timeout returns to 20, the last value that was accepted unchanged, and not to the substitute
  // 100.
  EXPECT_EQ(Set(SQL_ATTR_QUERY_TIMEOUT, 200), "01S02");
  EXPECT_EQ(Set(SQL_ATTR_QUERY_TIMEOUT, 1), "01S02");
  EXPECT_EQ(Get(SQL_ATTR_QUERY_TIMEOUT), 10u);
  closeCursor();
  EXPECT_EQ(Get(SQL_ATTR_QUERY_TIMEOUT), 20u);
  EXPECT_EQ(Set(SQL_ATTR_QUERY_TIMEOUT, 200), "01S02");
  // Setting a permitted value also cancels the pending return to 20, so 30 is still there after
  // the cursor closes.
  EXPECT_EQ(Set(SQL_ATTR_QUERY_TIMEOUT, 30), "OK");
  closeCursor();
  EXPECT_EQ(Get(SQL_ATTR_QUERY_TIMEOUT), 30u);
}

TEST_F(StatementTest, UsesDescriptorsThatTheApplicationAllocates) {
  // The descriptor that came with the statement. The statement must return to it once the shared
  // one is freed.
  const SQLHANDLE own = reinterpret_cast<SQLHANDLE>(Get(SQL_ATTR_APP_ROW_DESC));
  const auto use = [&](SQLINTEGER attribute, SQLHANDLE descriptor) {
    return Set(attribute, reinterpret_cast<SQLULEN>(descriptor));
  };
  const SQLHANDLE shared = Allocate(SQL_HANDLE_DESC, m_connection);
  const SQLHANDLE otherConnection = Allocate(SQL_HANDLE_DBC, m_environment);
  // A descriptor can only be allocated on an open connection, so the second one has to connect
  // first.
  ASSERT_EQ(DriverConnect(otherConnection, "DSN=Sample"), SQL_SUCCESS);
  // None of these four handles may become the row descriptor: one belongs to another connection,
  // two were allocated by the driver for other roles, and the last is no descriptor at all.
  EXPECT_EQ(use(SQL_ATTR_APP_ROW_DESC, Allocate(SQL_HANDLE_DESC, otherConnection)), "HY024");
  EXPECT_EQ(use(SQL_ATTR_APP_ROW_DESC, reinterpret_cast<SQLHANDLE>(Get(SQL_ATTR_IMP_ROW_DESC))), "HY024");
  EXPECT_EQ(use(SQL_ATTR_APP_ROW_DESC, reinterpret_cast<SQLHANDLE>(Get(SQL_ATTR_APP_PARAM_DESC))), "HY017");
  EXPECT_EQ(use(SQL_ATTR_APP_ROW_DESC, m_connection), "HY024");

  // This goes into the statement's own descriptor. It disappears from view while `shared` is in
  // use, which starts with an array size of 1, and shows again as 5 after `shared` is freed.
  EXPECT_EQ(Set(SQL_ATTR_ROW_ARRAY_SIZE, 5), "OK");
  EXPECT_EQ(use(SQL_ATTR_APP_ROW_DESC, shared), "OK");
  EXPECT_EQ(use(SQL_ATTR_APP_PARAM_DESC, shared), "OK");
  EXPECT_EQ(Get(SQL_ATTR_ROW_ARRAY_SIZE), 1u);
  EXPECT_EQ(Set(SQL_ATTR_ROW_ARRAY_SIZE, 9), "OK");
  // Row array size and parameter set size are the same field of a descriptor. As `shared` now
  // serves both roles, the 9 written through one attribute is read through the other.
  EXPECT_EQ(Get(SQL_ATTR_PARAMSET_SIZE), 9u);
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_DESC, shared), SQL_SUCCESS);
  EXPECT_EQ(Get(SQL_ATTR_ROW_ARRAY_SIZE), 5u);
  EXPECT_EQ(Get(SQL_ATTR_PARAMSET_SIZE), 1u);
  EXPECT_EQ(reinterpret_cast<SQLHANDLE>(Get(SQL_ATTR_APP_ROW_DESC)), own);
  // A descriptor that the driver allocated with the statement cannot be freed by the application.
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_DESC, own), SQL_ERROR);
}

TEST_F(StatementTest, ClosesOrKeepsItsCursorAfterATransaction) {
  // The null value is 0, which turns autocommit off, so that the rollback below has a transaction
  // to end.
  ASSERT_EQ(SQLSetConnectAttr(m_connection, SQL_ATTR_AUTOCOMMIT, nullptr, 0), SQL_SUCCESS);
  DSI::IConnection& connection = HandleMap::Lookup<Connection>(m_connection)->GetDSIConnection();
  // One row is fetched before the rollback. Deleting loses the query, so not even the column name
  // remains. Closing keeps the query, which can be executed again. Preserving continues with rows
  // 2 and 3 and leaves the cursor open, so SQLExecute gives 24000.
  const struct {
    std::uint16_t behavior;
    const char *rows, *execute;
  } cases[] = {{SQL_CB_DELETE, ": HY010", "HY010"},
               {SQL_CB_CLOSE, "n: HY010", "OK"},
               {SQL_CB_PRESERVE, "n: 2 3", "24000"}};
  for (const auto& [behavior, rows, execute] : cases) {
    SCOPED_TRACE(behavior);
    connection.Set(DSI::DSI_CONN_CURSOR_ROLLBACK_BEHAVIOR, behavior);
    EXPECT_EQ(Prepare("3 rows") | SQLExecute(m_statement) | SQLFetch(m_statement), SQL_SUCCESS);
    EXPECT_EQ(SQLEndTran(SQL_HANDLE_DBC, m_connection, SQL_ROLLBACK), SQL_SUCCESS);
    EXPECT_EQ(Read(), rows);
    EXPECT_EQ(GetOutcome(SQLExecute(m_statement)), execute);
    // The SQLExecute above may have opened a cursor, and SQLPrepare in the next case would fail
    // with 24000.
    Close();
    SQLEndTran(SQL_HANDLE_DBC, m_connection, SQL_COMMIT);
  }
}

// SQLNativeSql stands in for any call during which the data source commits on its own.
TEST_F(StatementTest, KeepsItsResultsIfTheDataSourceCommits) {
  const SQLHANDLE other = Allocate(SQL_HANDLE_STMT, m_connection);
  const auto commit = [&] {
    for (const char* sql : {"BEGIN", "COMMIT"})
      EXPECT_EQ(SQLNativeSql(m_connection, Text(sql), SQL_NTS, nullptr, 0, nullptr), SQL_SUCCESS);
    SQLExecDirect(other, Text("1 changed"), SQL_NTS);  // This call notifies the statements.
  };
  // Three results with a commit during each of the first two. The count of 5 survives the first
  // commit. The second closes the cursor on "3 rows" after one row, but the result behind it stays
  // available.
  EXPECT_EQ(ExecDirect("5 changed, 3 rows, 2 rows"), SQL_SUCCESS);
  commit();
  SQLLEN count = 0;
  EXPECT_EQ(SQLRowCount(m_statement, &count), SQL_SUCCESS);
  EXPECT_EQ(count, 5);
  EXPECT_EQ(SQLMoreResults(m_statement), SQL_SUCCESS);
  EXPECT_EQ(SQLFetch(m_statement), SQL_SUCCESS);
  commit();
  EXPECT_EQ(GetOutcome(SQLFetch(m_statement)), "24000") << "The commit must close the cursor.";
  EXPECT_EQ(SQLMoreResults(m_statement), SQL_SUCCESS);
  EXPECT_EQ(Read(), "n: 1 2");
}

// Adds a helper for calls that block until another thread cancels them.
class Canceling : public StatementTest {
 protected:
  // Runs `call`, and cancels it from another thread as soon as `isReached` returns true.
  template <class Call>
  std::string CancelWhile(Call&& call, const std::function<bool()>& isReached) {
    // `isReached` must become true at some point, or this thread never ends and the join below
    // hangs.
    std::thread other([&] {
      while (!isReached()) std::this_thread::yield();
      EXPECT_EQ(SQLCancel(m_statement), SQL_SUCCESS);
    });
    const SQLRETURN result = call();
    // The outcome is read only after the join, so that SQLCancel is no longer working on the
    // statement at that time.
    other.join();
    return GetOutcome(result);
  }
};

TEST_F(Canceling, EndsARunningExecutionOrFetch) {
  // The executor raises this counter just before it blocks, so a cancel can no longer come too
  // early.
  const auto isWaiting = [] { return ScriptedExecutor::s_waiting > 0; };
  EXPECT_EQ(CancelWhile([&] { return ExecDirect("wait"); }, isWaiting), "HY008");
  EXPECT_EQ(Prepare("wait"), SQL_SUCCESS);
  EXPECT_EQ(CancelWhile([&] { return SQLExecute(m_statement); }, isWaiting), "HY008");
  // Runs the same prepared query again: canceling must neither lose the query nor leave the next
  // execution canceled from the start.
  EXPECT_EQ(CancelWhile([&] { return SQLExecute(m_statement); }, isWaiting), "HY008");
  // The first fetch returns the only row. The second finds no more rows and blocks, because the
  // script contains "wait".
  EXPECT_EQ(ExecDirect("1 rows wait"), SQL_SUCCESS);
  EXPECT_EQ(SQLFetch(m_statement), SQL_SUCCESS);
  EXPECT_EQ(CancelWhile([&] { return SQLFetch(m_statement); }, isWaiting), "HY008");
  EXPECT_EQ(GetOutcome(SQLFetch(m_statement)), "HY008") << "Canceling discards the remaining rows.";
  EXPECT_EQ(Close(), SQL_SUCCESS);
  // Each execution gets a stop token of its own, so the earlier cancel has no effect on this
  // query.
  EXPECT_EQ(ExecDirect("3 rows"), SQL_SUCCESS);
  EXPECT_EQ(Read(), "n: 1 2 3");
}

// Each fetch is short, so the fetch that is canceled may still succeed. A later fetch must then fail.
TEST_F(Canceling, EndsALoopOfShortFetches) {
  // Far more rows than the loop can read in the time of a test, so it ends only when a fetch is
  // canceled.
  EXPECT_EQ(ExecDirect("1000000000000 rows"), SQL_SUCCESS);
  std::atomic<bool> isRunning = true;
  std::thread other([&] {
    while (isRunning) SQLCancel(m_statement);
  });
  SQLRETURN result;
  while ((result = SQLFetch(m_statement)) == SQL_SUCCESS) continue;
  isRunning = false;
  other.join();
  // Must be an error and not SQL_NO_DATA, or an application would take the canceled result for a
  // complete one.
  EXPECT_EQ(result, SQL_ERROR);
  EXPECT_EQ(Close(), SQL_SUCCESS);
  EXPECT_EQ(ExecDirect("1 changed"), SQL_SUCCESS);
}

// Another statement holds the execution lock, so this execution is canceled before it starts.
TEST_F(Canceling, EndsTheWaitForTheExecutionLock) {
  const SQLHANDLE other = Allocate(SQL_HANDLE_STMT, m_connection);
  // This query blocks inside the executor and keeps the connection's execution lock until it is
  // canceled.
  std::thread busy([&] { SQLExecDirect(other, Text("wait"), SQL_NTS); });
  while (ScriptedExecutor::s_waiting == 0) std::this_thread::yield();
  // Reset only after the other query has started, so that it is not counted. The 0 expected below
  // then means that the canceled query never reached its executor.
  ScriptedExecutor::s_executions = 0;
  const auto statement = HandleMap::Lookup<Statement>(m_statement);
  // Tries again until there is a running call to cancel, because this thread may be faster than
  // the SQLExecDirect below.
  std::thread canceler([&] {
    while (!statement->CancelRunningCall()) std::this_thread::yield();
  });
  EXPECT_EQ(GetOutcome(ExecDirect("1 changed")), "HY008");  // the other query is still running
  EXPECT_EQ(ScriptedExecutor::s_executions, 0);
  // Comes after the checks: releasing the lock earlier would let the execution under test go
  // ahead.
  EXPECT_EQ(SQLCancel(other), SQL_SUCCESS);
  canceler.join();
  busy.join();
  EXPECT_EQ(ExecDirect("1 changed"), SQL_SUCCESS);
}

TEST_F(Canceling, HappensWhenTheConnectionIsFreed) {
  std::thread other([&] { EXPECT_EQ(ExecDirect("wait"), SQL_ERROR); });
  while (ScriptedExecutor::s_waiting == 0) std::this_thread::yield();
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_DBC, m_connection), SQL_SUCCESS);
  // The executor gives up with an error after 20 seconds even if nobody cancels it. Only a time
  // well below that proves that freeing the connection canceled the query.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
  other.join();
}

TEST_F(Canceling, ClosesAnIdleCursorOnlyInODBC2) {
  EXPECT_EQ(ExecDirect("3 rows"), SQL_SUCCESS);
  EXPECT_EQ(SQLFetch(m_statement), SQL_SUCCESS);
  // In ODBC 3 canceling an idle statement does nothing, so reading goes on with the second row.
  EXPECT_EQ(SQLCancel(m_statement), SQL_SUCCESS);
  EXPECT_EQ(Read(), "n: 2 3");
  // From here the statement follows ODBC 2, where SQLCancel closes an idle cursor with a warning.
  // S1010 is the ODBC 2 form of HY010.
  HandleMap::Lookup<Statement>(m_statement)->GetDiagManager().SetODBCVersion(SQL_OV_ODBC2);
  EXPECT_EQ(GetOutcome(SQLCancel(m_statement)), "01S05");
  EXPECT_EQ(GetOutcome(SQLFetch(m_statement)), "S1010");
}

// Threads use their own and shared statements of one connection at the same time.
TEST_F(Canceling, IsSafeAmongConcurrentCalls) {
  ASSERT_EQ(SQLSetConnectAttr(m_connection, SQL_ATTR_AUTOCOMMIT, nullptr, 0), SQL_SUCCESS);
  std::vector<SQLHANDLE> statements;
  for (int i = 0; i < 8; ++i) statements.push_back(Allocate(SQL_HANDLE_STMT, m_connection));
  const SQLHANDLE descriptor = Allocate(SQL_HANDLE_DESC, m_connection);
  std::vector<std::thread> threads;
  // Sixteen threads share eight statements, so calls on the same statement keep meeting. For
  // example, threads 0 and 8 both pick statement 0 in round 0.
  for (int i = 0; i < 16; ++i) {
    threads.emplace_back([&, i] {
      for (int round = 0; round < 100; ++round) {
        SQLHANDLE own = nullptr;
        EXPECT_EQ(SQLAllocHandle(SQL_HANDLE_STMT, m_connection, &own), SQL_SUCCESS);
        // The results of the calls in this loop are ignored, since another thread may cancel,
        // commit or use the same statement at any time. The test is about all calls returning and
        // the handles staying usable.
        for (const SQLHANDLE statement : {own, statements[(i + round) % statements.size()]}) {
          SQLINTEGER value = 0;
          // In every third round the null handle switches the statement back to its own
          // descriptor; otherwise it uses the one that all threads share.
          SQLSetStmtAttr(statement, SQL_ATTR_APP_ROW_DESC, round % 3 ? descriptor : nullptr, 0);
          SQLSetCursorName(statement, Text(std::to_string(i).c_str()), SQL_NTS);
          SQLPrepare(statement, Text("3 rows"), SQL_NTS);
          SQLExecute(statement);
          while (SQL_SUCCEEDED(SQLFetch(statement)))
            SQLGetData(statement, 1, SQL_C_SLONG, &value, 0, nullptr);
          SQLCancel(statements[static_cast<std::size_t>(round) % statements.size()]);
          // Each thread commits in one round out of ten, and threads whose numbers have different
          // last digits do so in different rounds.
          if (round % 10 == i % 10) SQLEndTran(SQL_HANDLE_DBC, m_connection, SQL_COMMIT);
          SQLExecDirect(statement, Text("1 changed, 2 rows"), SQL_NTS);
          SQLMoreResults(statement);
          SQLFreeStmt(statement, SQL_CLOSE);
        }
        EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_STMT, own), SQL_SUCCESS);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(SQLEndTran(SQL_HANDLE_DBC, m_connection, SQL_COMMIT), SQL_SUCCESS);
}

// An application may free a buffer as soon as it has unbound it, even between two fetches.
TEST_F(StatementTest, FetchesDoNotWriteToUnboundBuffers) {
  SQLHANDLE ard = nullptr;
  EXPECT_EQ(SQLGetStmtAttr(m_statement, SQL_ATTR_APP_ROW_DESC, &ard, 0, nullptr), SQL_SUCCESS);
  // Copying this descriptor, which has no bindings, over the row descriptor removes the binding
  // without SQLBindCol or SQLFreeStmt.
  const SQLHANDLE empty = Allocate(SQL_HANDLE_DESC, m_connection);
  const struct {
    const char* name;
    std::function<SQLRETURN()> unbind;
  } cases[] = {
      {"SQLBindCol", [&] { return SQLBindCol(m_statement, 1, SQL_C_SLONG, nullptr, 0, nullptr); }},
      {"SQL_UNBIND", [&] { return SQLFreeStmt(m_statement, SQL_UNBIND); }},
      {"SQLCopyDesc", [&] { return SQLCopyDesc(empty, ard); }},
  };
  // Two rows for each of the three cases: the first is fetched with the column bound, the second
  // after it was unbound.
  EXPECT_EQ(ExecDirect("6 rows"), SQL_SUCCESS);
  for (const auto& [name, unbind] : cases) {
    SQLINTEGER value = 0;
    EXPECT_EQ(SQLBindCol(m_statement, 1, SQL_C_SLONG, &value, 0, nullptr), SQL_SUCCESS);
    EXPECT_EQ(SQLFetch(m_statement), SQL_SUCCESS);
    // Checks that the bound fetch wrote a row number, and sets the variable back to 0 so that a
    // write by the next fetch would show.
    EXPECT_GT(std::exchange(value, 0), 0);
    EXPECT_EQ(unbind(), SQL_SUCCESS) << name;
    EXPECT_EQ(SQLFetch(m_statement), SQL_SUCCESS);
    EXPECT_EQ(value, 0) << name;
  }
}

// Some applications free a statement that another thread is reading. Every call must still return.
TEST_F(StatementTest, MayBeFreedWhileOtherThreadsReadIt) {
  // The readers take the handle from here for each call, so they may use one that has just been
  // freed. Their results are not checked, only that the calls return.
  std::atomic<SQLHANDLE> shared = m_statement;
  std::atomic<bool> isDone = false;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      SQLINTEGER value = 0;
      SQLCHAR state[6];
      while (!isDone) {
        SQLFetch(shared);
        SQLGetData(shared, 1, SQL_C_SLONG, &value, 0, nullptr);
        SQLGetDiagRec(SQL_HANDLE_STMT, shared, 1, state, nullptr, nullptr, 0, nullptr);
      }
    });
  }
  for (int round = 0; round < 500; ++round) {
    SQLExecDirect(shared, Text("1000000 rows"), SQL_NTS);
    // Four rounds out of five free the statement alone. The fifth disconnects, which frees the
    // statement along with the connection, and connects again.
    if (round % 5 > 0) {
      EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_STMT, shared), SQL_SUCCESS);
    } else {
      EXPECT_EQ(SQLDisconnect(m_connection), SQL_SUCCESS);
      Connect();
    }
    EXPECT_EQ(ScriptedExecutor::s_count, 0) << "The statement's query must end before the call returns.";
    shared = Allocate(SQL_HANDLE_STMT, m_connection);
  }
  // Must be set before the join, because the readers loop until they see it.
  isDone = true;
  for (std::thread& thread : threads) thread.join();
}

// A program that hosts the driver can pause a thread at each of these steps.
TEST_F(StatementTest, ReportsTheStepsOfAQuery) {
  WatchedThread watched;
  std::thread thread([&] {
    // Attaching happens on the new thread itself, since that is the thread whose steps are
    // watched. It detaches only after the last call, so the steps of SQLFreeHandle are still
    // reported.
    watched.Attach();
    EXPECT_EQ(ExecDirect("1 rows"), SQL_SUCCESS);
    EXPECT_EQ(SQLCloseCursor(m_statement), SQL_SUCCESS);
    SQLFreeHandle(SQL_HANDLE_STMT, m_statement);
    watched.Detach();
  });
  // The steps must arrive in exactly this order. Only SQLExecDirect has a step between taking and
  // freeing the lock, the one at which it becomes cancelable.
  for (const char* step :
       {"GetConnectionLock_SQLExecDirect", "SetCancelable_SQLExecDirect", "FreeConnectionLock_SQLExecDirect",
        "GetConnectionLock_SQLCloseCursor", "FreeConnectionLock_SQLCloseCursor",
        "GetConnectionLock_SQLFreeHandle", "FreeConnectionLock_SQLFreeHandle"}) {
    EXPECT_EQ(watched.WaitForStep(), step);
    // Lets the thread go on to its next step. Without it the thread would stay paused and the join
    // would not return.
    watched.Continue();
  }
  thread.join();
}

}  // namespace
}  // namespace Kovra::ODBC
