/*
 * Follows parameters from SQLBindParameter through execution and, for values sent at execution
 * time, through the loop of SQLParamData and SQLPutData. Results are turned into short strings, so
 * tables of cases can list the expected SQLSTATEs as text. The SQL text is a small script for the
 * test data source: each "?" is a parameter, and words such as "fail=2;", "strict" or "wait"
 * choose its behavior. Tests that replace the semantics or the connection class must stop the
 * driver, install the replacement and start again, after which all earlier handles are stale. The
 * last tests use a statement from several threads.
 */
#include <functional>
#include <thread>

#include "ConnectionFixture.h"
#include "DSI/Core/DSIProperties.h"
#include "ODBC/Driver/HandleMap.h"
#include "ODBC/Statement/Statement.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"

namespace Kovra::ODBC {
namespace {

// Tests parameters with calls that a driver manager would reject before they reach the driver, and with
// custom data sources. Tests/EndToEnd covers the rest through a driver manager.
class ParameterTest : public ConnectionFixture {
 protected:
  ParameterTest() {
    Connect();
    m_statement = Allocate(SQL_HANDLE_STMT, m_connection);
  }
  // In ODBC, disconnecting also drops the statements of the connection, so most tests do not free
  // m_statement.
  ~ParameterTest() override { SQLDisconnect(m_connection); }

  // Returns "OK", "data" (SQL_NEED_DATA), "none" (SQL_NO_DATA), or the SQLSTATEs of the diagnostic records.
  std::string Outcome(SQLRETURN result) const {
    // SQL_SUCCESS_WITH_INFO and SQL_ERROR both end in the list of records and look alike here. A
    // test that must tell them apart has to compare the SQLRETURN.
    if (result == SQL_SUCCESS) return "OK";
    if (result == SQL_NEED_DATA) return "data";
    return result == SQL_NO_DATA ? "none" : GetRecords(SQL_HANDLE_STMT, m_statement, false);
  }
  // The defaults describe an input parameter number 1 of size 10. The arguments are ordered by how
  // often tests change them and not as in SQLBindParameter.
  std::string Bind(SQLSMALLINT cType, SQLSMALLINT sqlType, void* value, SQLLEN* length, SQLULEN size = 10,
                   SQLSMALLINT digits = 0, SQLSMALLINT direction = SQL_PARAM_INPUT, SQLUSMALLINT number = 1,
                   SQLLEN capacity = 0) {
    return Outcome(SQLBindParameter(m_statement, number, direction, cType, sqlType, size, digits, value,
                                    capacity, length));
  }
  std::string Execute(const char* sql) { return Outcome(SQLExecDirect(m_statement, Text(sql), SQL_NTS)); }
  // Reads from the current m_statement, so a test that replaces the statement must fetch the old
  // descriptors first.
  SQLHDESC GetDescriptor(SQLINTEGER attribute) const {
    SQLHDESC descriptor = nullptr;
    EXPECT_EQ(SQLGetStmtAttr(m_statement, attribute, &descriptor, 0, nullptr), SQL_SUCCESS);
    return descriptor;
  }

  // The helpers above use this member, so assigning another handle redirects them all to that
  // statement.
  SQLHANDLE m_statement = nullptr;
};

TEST_F(ParameterTest, FollowsTheStateTableWhileWaitingForData) {
  const SQLHANDLE s = m_statement;
  SQLSMALLINT small;
  // The driver reads the length when it executes and not when it binds, so the variable must live
  // as long as the binding.
  SQLLEN length, atExecution = SQL_DATA_AT_EXEC;
  SQLULEN size;
  SQLPOINTER pointer;
  SQLCHAR text[100] = "x";
  EXPECT_EQ(Bind(SQL_C_CHAR, SQL_VARCHAR, text, &atExecution), "OK");
  // Each row is called once in each of the three states. A row without outcomes expects HY010, a
  // function sequence error, in all of them.
  const struct {
    const char* name;
    std::function<SQLRETURN()> call;
    const char* outcomes[3] = {"HY010", "HY010", "HY010"};  // in ODBC's states S8, S9 and S10
  } functions[] = {
      {"bind column", [&] { return SQLBindCol(s, 1, SQL_C_SLONG, text, 0, nullptr); }},
      {"bind", [&] { return SQLBindParameter(s, 1, 1, 1, 1, 1, 1, text, 0, nullptr); }},
      {"cancel", [&] { return SQLCancel(s); }, {"OK", "OK", "OK"}},
      {"close", [&] { return SQLCloseCursor(s); }},
      {"column", [&] { return SQLColAttribute(s, 0, SQL_DESC_COUNT, nullptr, 0, nullptr, &length); }},
      {"describe", [&] { return SQLDescribeCol(s, 1, text, 100, &small, &small, &size, &small, &small); }},
      {"describe parameter", [&] { return SQLDescribeParam(s, 1, &small, &size, &small, &small); }},
      {"execute", [&] { return SQLExecute(s); }},
      {"execute directly", [&] { return SQLExecDirect(s, Text("1 changed"), SQL_NTS); }},
      {"extended fetch", [&] { return SQLExtendedFetch(s, SQL_FETCH_NEXT, 0, &size, nullptr); }},
      {"fetch", [&] { return SQLFetch(s); }},
      {"scroll", [&] { return SQLFetchScroll(s, SQL_FETCH_NEXT, 0); }},
      {"free", [&] { return SQLFreeStmt(s, SQL_CLOSE); }},
      {"unbind", [&] { return SQLFreeStmt(s, SQL_RESET_PARAMS); }},
      {"data", [&] { return SQLGetData(s, 1, SQL_C_SLONG, text, 0, nullptr); }},
      {"attribute", [&] { return SQLGetStmtAttr(s, SQL_ATTR_QUERY_TIMEOUT, &size, 0, nullptr); }},
      {"more", [&] { return SQLMoreResults(s); }},
      {"parameters", [&] { return SQLNumParams(s, &small); }},
      {"columns", [&] { return SQLNumResultCols(s, &small); }},
      {"prepare", [&] { return SQLPrepare(s, Text("?"), SQL_NTS); }},
      {"row count", [&] { return SQLRowCount(s, &length); }},
      {"get name", [&] { return SQLGetCursorName(s, text, 100, &small); }, {"OK", "OK", "OK"}},
      {"name", [&] { return SQLSetCursorName(s, Text("c"), SQL_NTS); }},
      {"position", [&] { return SQLSetPos(s, 1, SQL_POSITION, SQL_LOCK_NO_CHANGE); }},
      {"cursor type",
       [&] { return SQLSetStmtAttr(s, SQL_ATTR_CURSOR_TYPE, nullptr, 0); },
       {"HY011", "HY011", "HY011"}},
      {"timeout", [&] { return SQLSetStmtAttr(s, SQL_ATTR_QUERY_TIMEOUT, nullptr, 0); }},
      {"tables", [&] { return SQLTables(s, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0); }},
      {"next value", [&] { return SQLParamData(s, &pointer); }, {"data", "HY010", "OK"}},
      {"put", [&] { return SQLPutData(s, text, 1); }, {"HY010", "OK", "OK"}},
  };
  for (const auto& [name, call, outcomes] : functions) {
    // State 0 is S8, reached by SQLExecute alone. State 1 is S9, after SQLParamData has asked for
    // the value. State 2 is S10, after SQLPutData has sent a part of it.
    for (int state = 0; state < 3; ++state) {
      SCOPED_TRACE(name + std::string(" in S") + std::to_string(state + 8));
      ASSERT_EQ(Outcome(SQLPrepare(s, Text("?"), SQL_NTS)), "OK");
      ASSERT_EQ(Outcome(SQLExecute(s)), "data");
      if (state > 0) {
        ASSERT_EQ(Outcome(SQLParamData(s, &pointer)), "data");
        // SQLParamData returns the pointer given to SQLBindParameter, by which an application
        // recognizes the parameter.
        EXPECT_EQ(pointer, text);
      }
      if (state > 1) {
        ASSERT_EQ(Outcome(SQLPutData(s, text, 1)), "OK");
      }
      EXPECT_EQ(Outcome(call()), outcomes[state]);
      // SQLEndTran fails as long as the statement is waiting for data.
      const bool isWaiting = outcomes[state] != std::string("OK") || name == std::string("get name") ||
                             name == std::string("put");
      // An outcome of "OK" means that the call ended the wait, as SQLCancel does, or SQLParamData
      // in S10 by completing the execution. Reading the cursor name and putting data succeed
      // without ending it. For example, "next value" gives "data" in S8, so SQLEndTran must fail,
      // but "OK" in S10, so it must succeed.
      EXPECT_EQ(SQLEndTran(SQL_HANDLE_DBC, m_connection, SQL_COMMIT), isWaiting ? SQL_ERROR : SQL_SUCCESS);
      EXPECT_EQ(SQLEndTran(SQL_HANDLE_ENV, m_environment, SQL_COMMIT), isWaiting ? SQL_ERROR : SQL_SUCCESS);
      // The order matters: SQLFreeStmt is itself refused while the statement waits, so the wait is
      // canceled first. Closing then removes the cursor of an execution that was completed.
      SQLCancel(s);
      SQLFreeStmt(s, SQL_CLOSE);
    }
  }
}

TEST_F(ParameterTest, RejectsInvalidBindingsAndValues) {
  char text[10] = "12";
  SQLLEN terminated = SQL_NTS, invalid = -7, null = SQL_NULL_DATA, useDefault = SQL_DEFAULT_PARAM, three = 3;
  EXPECT_EQ(Execute("?"), "07002");
  // Only parameter 2 is bound, so the gap at number 1 must be noticed although the highest number
  // matches the two markers.
  EXPECT_EQ(Bind(SQL_C_CHAR, SQL_VARCHAR, text, &terminated, 10, 0, SQL_PARAM_INPUT, 2), "OK");
  EXPECT_EQ(Execute("? ?"), "07002");
  // Each row is refused by SQLBindParameter itself, before anything is executed.
  const struct {
    SQLSMALLINT cType, sqlType;
    SQLULEN size;
    SQLSMALLINT digits;
    SQLSMALLINT direction;
    const char* outcome;
  } bindings[] = {{4711, SQL_VARCHAR, 1, 0, SQL_PARAM_INPUT, "HY003"},
                  {SQL_C_CHAR, 4711, 1, 0, SQL_PARAM_INPUT, "HY004"},
                  {SQL_C_GUID, SQL_INTEGER, 1, 0, SQL_PARAM_INPUT, "07006"},
                  {SQL_C_CHAR, SQL_VARCHAR, 1, 0, 77, "HY105"},
                  {SQL_C_CHAR, SQL_VARCHAR, 1, 0, SQL_PARAM_OUTPUT_STREAM, "HY105"},
                  {SQL_C_CHAR, SQL_DECIMAL, 65'541, 0, SQL_PARAM_INPUT, "HY104"},
                  {SQL_C_CHAR, SQL_DECIMAL, 5, -1, SQL_PARAM_INPUT, "HY104"},
                  {SQL_C_CHAR, SQL_TYPE_TIMESTAMP, 5, 10, SQL_PARAM_INPUT, "HY104"}};
  // This valid binding must survive the failing calls below. The text "12" converts to an integer,
  // so the execution after the loop succeeds only if the binding is intact.
  EXPECT_EQ(Bind(SQL_C_CHAR, SQL_INTEGER, text, &terminated), "OK");
  for (const auto& [cType, sqlType, size, digits, direction, outcome] : bindings)
    EXPECT_EQ(Bind(cType, sqlType, text, &terminated, size, digits, direction), outcome);
  EXPECT_EQ(Execute("?"), "OK") << "A failed SQLBindParameter must keep the previous binding.";
  SQLFreeStmt(m_statement, SQL_CLOSE);
  // An output parameter with a capacity but no buffer is refused.
  EXPECT_EQ(Bind(SQL_C_CHAR, SQL_VARCHAR, nullptr, &null, 1, 0, SQL_PARAM_OUTPUT, 1, 10), "HY009");
  // Parameter numbers start at 1.
  EXPECT_EQ(Bind(SQL_C_CHAR, SQL_VARCHAR, text, nullptr, 1, 0, SQL_PARAM_INPUT, 0), "07009");
  // A negative capacity is accepted for an input parameter.
  EXPECT_EQ(Bind(SQL_C_CHAR, SQL_VARCHAR, text, nullptr, 1, 0, SQL_PARAM_INPUT, 1, SQL_NTS), "OK");

  // These bindings are all accepted, and the errors appear only on execution, when the driver
  // reads the length and the value. SQL_DEFAULT_PARAM shows that the data source has a say: it is
  // accepted by default but refused by a "strict" script.
  const struct {
    SQLSMALLINT cType, sqlType;
    const char* value;
    SQLLEN* length;
    const char* outcome;
    const char* sql = "?";
  } values[] = {{SQL_C_CHAR, SQL_VARCHAR, "", &invalid, "HY090"},
                {SQL_C_CHAR, SQL_VARCHAR, nullptr, &terminated, "HY090"},
                {SQL_C_CHAR, SQL_VARCHAR, nullptr, &three, "HY090"},
                {SQL_C_SLONG, SQL_INTEGER, nullptr, nullptr, "07002"},
                {SQL_C_CHAR, SQL_VARCHAR, nullptr, &null, "OK"},
                {SQL_C_CHAR, SQL_VARCHAR, nullptr, &useDefault, "OK"},
                {SQL_C_CHAR, SQL_VARCHAR, nullptr, &useDefault, "07S01", "? strict"},
                {SQL_C_CHAR, SQL_VARCHAR, "abc", &terminated, "22001"},
                {SQL_C_CHAR, SQL_INTEGER, "99999999999", &terminated, "22003"},
                {SQL_C_CHAR, SQL_INTEGER, "x", &terminated, "22018"},
                {SQL_C_CHAR, SQL_TYPE_DATE, "2024-01-01 10:00:00", &terminated, "22008"},
                {SQL_C_CHAR, SQL_INTERVAL_DAY, "1000", &terminated, "22015"}};
  for (const auto& [cType, sqlType, value, length, outcome, sql] : values) {
    // The size is 2, so "abc" is too long for its column and gives 22001. "99999999999" fails for
    // another reason: it exceeds 2147483647, the largest 32-bit integer. The cast is needed
    // because SQLBindParameter takes a pointer to non-const data for input too.
    EXPECT_EQ(Bind(cType, sqlType, const_cast<char*>(value), length, 2), "OK");
    EXPECT_EQ(Execute(sql), outcome) << (value ? value : "null") << " to " << sqlType;
    SQLFreeStmt(m_statement, SQL_CLOSE);
  }
}

TEST_F(ParameterTest, PutDataRejectsInvalidParts) {
  SQLLEN length = SQL_DATA_AT_EXEC;
  char text[] = "12345678901";
  std::int32_t number = 7;
  // The outcome belongs to the last part of a row. The parts of 9 and 2 bytes add up to 11, one
  // more than the bound size of 10, so the second one gives 22001. Fixed-size C types accept a
  // single part whatever the SQL type is, and null or default values can't be combined with other
  // parts.
  const struct {
    SQLSMALLINT cType, sqlType;
    std::vector<std::pair<void*, SQLLEN>> parts;
    const char* outcome;
  } cases[] = {{SQL_C_SLONG, SQL_INTEGER, {{&number, 4}, {&number, 4}}, "HY019"},
               {SQL_C_SLONG, SQL_VARCHAR, {{&number, 4}, {&number, 4}}, "HY019"},
               {SQL_C_CHAR, SQL_VARCHAR, {{nullptr, SQL_NULL_DATA}, {text, 1}}, "HY020"},
               {SQL_C_CHAR, SQL_VARCHAR, {{text, 1}, {text, SQL_DEFAULT_PARAM}}, "HY020"},
               {SQL_C_CHAR, SQL_VARCHAR, {{text, 1}, {nullptr, 0}}, "HY020"},
               {SQL_C_CHAR, SQL_VARCHAR, {{text, -2}}, "HY090"},
               {SQL_C_CHAR, SQL_VARCHAR, {{nullptr, 5}}, "HY009"},
               {SQL_C_BINARY, SQL_VARBINARY, {{text, 9}, {text, 2}}, "22001"},
               {SQL_C_CHAR, SQL_INTEGER, {{text, 11}}, "22003"}};
  for (const auto& [cType, sqlType, parts, outcome] : cases) {
    SCOPED_TRACE(outcome);
    // The value pointer may be null, because it only identifies the parameter when the data is
    // sent later.
    EXPECT_EQ(Bind(cType, sqlType, nullptr, &length), "OK");
    EXPECT_EQ(Execute("?"), "data");
    EXPECT_EQ(Outcome(SQLParamData(m_statement, nullptr)), "data");
    std::string last;
    // Only the last result is kept, so an unexpected failure of an earlier part shows up only
    // through its effect on the last one.
    for (const auto& [data, size] : parts) last = Outcome(SQLPutData(m_statement, data, size));
    EXPECT_EQ(last, outcome);
    EXPECT_EQ(Outcome(SQLParamData(m_statement, nullptr)), "HY010") << "The error must end the execution.";
  }
  // The application changes the APD directly while the statement is waiting for data.
  const SQLHDESC apd = GetDescriptor(SQL_ATTR_APP_PARAM_DESC);
  EXPECT_EQ(Execute("?"), "data");
  // The change itself succeeds, but it ends the wait, so the next SQLParamData is out of sequence.
  EXPECT_EQ(SQLSetDescField(apd, 1, SQL_DESC_DATA_PTR, text, 0), SQL_SUCCESS);
  EXPECT_EQ(Outcome(SQLParamData(m_statement, nullptr)), "HY010");
  // A new execution can wait for data again, so the statement was not left unusable. Canceling it
  // keeps the statement from still waiting at the end of the test.
  EXPECT_EQ(Execute("?"), "data");
  SQLCancel(m_statement);
}

TEST_F(ParameterTest, DescriptorsOfParametersCanBeCopied) {
  char text[] = "1.25";
  EXPECT_EQ(Bind(SQL_C_CHAR, SQL_DECIMAL, text, nullptr, 5, 2), "OK");
  // Both descriptors belong to the first statement and are fetched before m_statement changes.
  const SQLHDESC ipd = GetDescriptor(SQL_ATTR_IMP_PARAM_DESC), apd = GetDescriptor(SQL_ATTR_APP_PARAM_DESC);
  EXPECT_EQ(SQLSetDescField(ipd, 1, SQL_DESC_NAME, Text("price"), SQL_NTS), SQL_SUCCESS);
  // The new statement becomes m_statement, while the old one must stay allocated until the last
  // copy below, because it owns ipd and apd.
  SQLHANDLE const other = std::exchange(m_statement, Allocate(SQL_HANDLE_STMT, m_connection));
  const SQLHDESC copy = GetDescriptor(SQL_ATTR_IMP_PARAM_DESC);
  EXPECT_EQ(SQLCopyDesc(ipd, copy), SQL_SUCCESS);
  EXPECT_EQ(SQLCopyDesc(apd, GetDescriptor(SQL_ATTR_APP_PARAM_DESC)), SQL_SUCCESS);
  SQLCHAR name[10] = "";
  SQLSMALLINT type = 0, precision = 0, scale = 0;
  // The size 5 and the 2 digits given to SQLBindParameter come back as precision and scale, and
  // the name set on the original was copied too.
  EXPECT_EQ(SQLGetDescRec(copy, 1, name, sizeof name, nullptr, &type, nullptr, nullptr, &precision, &scale,
                          nullptr),
            SQL_SUCCESS);
  EXPECT_STREQ(reinterpret_cast<char*>(name), "price");
  EXPECT_EQ((std::array{type, precision, scale}), (std::array<SQLSMALLINT, 3>{SQL_DECIMAL, 5, 2}));
  // The second statement has never been bound, so it can execute only with the copied descriptors:
  // the IPD gives the SQL type and the APD the buffer.
  EXPECT_EQ(Execute("?"), "OK");
  // An IPD can be copied to an APD if its type is also a C type: SQL_INTEGER is one, and SQL_VARCHAR isn't.
  EXPECT_EQ(SQLSetDescField(ipd, 1, SQL_DESC_CONCISE_TYPE, SQLPOINTER(SQL_INTEGER), 0), SQL_SUCCESS);
  EXPECT_EQ(SQLCopyDesc(ipd, apd), SQL_SUCCESS);
  EXPECT_EQ(SQLSetDescField(ipd, 1, SQL_DESC_CONCISE_TYPE, SQLPOINTER(SQL_VARCHAR), 0), SQL_SUCCESS);
  EXPECT_EQ(SQLCopyDesc(ipd, apd), SQL_ERROR);
  SQLFreeHandle(SQL_HANDLE_STMT, other);
}

// In ODBC 2, an execution can't succeed for only some of its parameter sets.
TEST_F(ParameterTest, OneFailedSetFailsAnOdbc2Execution) {
  SQLINTEGER numbers[3] = {1, 2, 3};
  // The version is set on this statement's diagnostics only. The environment keeps its own
  // version.
  HandleMap::Lookup<Statement>(m_statement)->GetDiagManager().SetODBCVersion(SQL_OV_ODBC2);
  SQLSetStmtAttr(m_statement, SQL_ATTR_PARAMSET_SIZE, SQLPOINTER(3), 0);
  EXPECT_EQ(Bind(SQL_C_SLONG, SQL_INTEGER, numbers, nullptr), "OK");
  // One of the three sets fails, which is enough to fail the execution. The next one needs no
  // SQLFreeStmt in between, since no cursor is open.
  EXPECT_EQ(Execute("? fail=2;"), "23000");
  EXPECT_EQ(Execute("?"), "OK");
}

TEST_F(ParameterTest, DataSourcesMayRelaxParameterCountAndFailureRules) {
  DSI::IConnection& connection = HandleMap::Lookup<Connection>(m_connection)->GetDSIConnection();
  SQLINTEGER numbers[2] = {1, 2};
  EXPECT_EQ(Bind(SQL_C_SLONG, SQL_INTEGER, numbers, nullptr), "OK");
  EXPECT_EQ(Execute("? ?"), "07002");
  constexpr std::uint32_t kMayBeFewer = 1;
  // The property takes effect on a connection that is already open, from the next execution on.
  connection.Set(DSI::DSI_CONN_ODBC_VALIDATE_PARAMETER_COUNT, kMayBeFewer);
  EXPECT_EQ(Execute("? ?"), "OK");
  SQLSMALLINT columns = 0;
  EXPECT_EQ(SQLNumResultCols(m_statement, &columns), SQL_SUCCESS);
  // There are two markers but only one bound parameter, and the result has one column.
  EXPECT_EQ(columns, 1);
  SQLFreeStmt(m_statement, SQL_CLOSE);

  // The flags decide whether an execution fails if no set succeeds.
  constexpr std::uint32_t kArrayMayFail = 2, kSingleSetMayFail = 4;
  // Each flag applies to its own number of sets only: kArrayMayFail does not help a single set,
  // and kSingleSetMayFail does not help an array. Without the matching flag the execution fails.
  const struct {
    std::uint32_t flags;
    SQLULEN sets;
    SQLRETURN result;
  } cases[] = {{0, 1, SQL_ERROR},
               {0, 2, SQL_ERROR},
               {kArrayMayFail, 1, SQL_ERROR},
               {kArrayMayFail, 2, SQL_SUCCESS_WITH_INFO},
               {kSingleSetMayFail, 1, SQL_SUCCESS_WITH_INFO},
               {kSingleSetMayFail, 2, SQL_ERROR}};
  for (const auto& [flags, sets, result] : cases) {
    connection.Set(DSI::DSI_CONN_PARAM_SET_FAILURE_FLAGS, flags);
    SQLSetStmtAttr(m_statement, SQL_ATTR_PARAMSET_SIZE, SQLPOINTER(sets), 0);
    // The script fails sets 1 and 2, so no set succeeds whether one or two are sent. The return
    // code is compared directly because Outcome does not separate a warning from an error.
    EXPECT_EQ(SQLExecDirect(m_statement, Text("? fail=1; fail=2;"), SQL_NTS), result)
        << flags << ", " << sets;
    // An execution that ended with a warning must be closed before the next case can execute.
    SQLFreeStmt(m_statement, SQL_CLOSE);
  }
}

TEST_F(ParameterTest, SemanticsHooksAreCalledForParameters) {
  // Static, because the members of a local class can't use the automatic variables of the function
  // around it.
  static std::string calls;
  struct Semantics : DSI::ODBCSemantics {
    // Runs before the types are resolved, so OnParameterBound already sees the type that is set
    // here.
    void AdjustBinding(DSI::IStatement&, DSI::ParameterBinding& binding) override {
      if (binding.sqlType == SQL_CHAR) binding.sqlType = SQL_VARCHAR;
    }
    void OnParameterBound(DSI::IStatement&, const DSI::ParameterBinding& binding,
                          const SqlTypeMetadata& sqlType, const SqlCTypeMetadata& cType) override {
      calls += std::to_string(binding.parameter) + ": " + std::to_string(cType.GetCType()) + " to " +
               std::to_string(sqlType.GetConciseType()) + "; ";
    }
    void OnUnknownParameterSize(DSI::IStatement&) override { calls += "no size"; }
    // Returning true keeps the driver from writing to the application's status array.
    bool ShouldSkipParameterStatuses(DSI::IQueryExecutor&, const std::uint16_t*, const std::uint16_t*,
                                     std::uint64_t) override {
      return true;
    }
  };
  // The driver must be stopped before the factory is replaced, so that the restarted one creates
  // its semantics with it. The connection and statement made by the fixture's constructor are then
  // gone and have to be made again.
  Stop();
  const auto createSemantics =
      std::exchange(DSI::TestDriver::s_createSemantics, [] { return std::make_unique<Semantics>(); });
  Start("");
  Connect();
  m_statement = Allocate(SQL_HANDLE_STMT, m_connection);
  char text[] = "a";
  // Any value that is not a parameter status would do: if it is unchanged after the execution,
  // nothing was written.
  SQLUSMALLINT status = 77;
  SQLSetStmtAttr(m_statement, SQL_ATTR_PARAM_STATUS_PTR, &status, 0);
  // Size 0 stands for an unknown size, which leads to the call of OnUnknownParameterSize.
  EXPECT_EQ(Bind(SQL_C_CHAR, SQL_CHAR, text, nullptr, 0), "OK");
  EXPECT_EQ(Outcome(SQLPrepare(m_statement, Text("?"), SQL_NTS)), "OK");
  SQLULEN size = 7;
  EXPECT_EQ(Outcome(SQLDescribeParam(m_statement, 1, nullptr, &size, nullptr, nullptr)), "OK");
  // SQL_C_CHAR is 1. The type was bound as SQL_CHAR, also 1, but AdjustBinding made it
  // SQL_VARCHAR, which is 12.
  EXPECT_EQ(calls, "1: 1 to 12; no size");
  EXPECT_EQ(Outcome(SQLExecute(m_statement)), "OK");
  EXPECT_EQ(status, 77);
  // The factory is static, so it is restored for the tests that follow. Failed expectations do not
  // end a test early, so this line is still reached.
  DSI::TestDriver::s_createSemantics = createSemantics;
}

// The data source converts SQL_C_CHAR to SQL_INTEGER itself: the number is the length of the string.
TEST_F(ParameterTest, DataSourcesMayReplaceConverters) {
  struct Converter : ICToSqlConverter {
    // Returning null reports a conversion without errors or warnings.
    const ConversionResult* Convert(const SqlCData& source, SqlData& target) override {
      target.SetNull(false);
      target.GetValue<std::int32_t>() = static_cast<std::int32_t>(source.GetLength());
      return nullptr;
    }
  };
  // Null for every other pair of types leaves the conversion to the driver's own converters.
  struct Factory : SqlConverterFactory {
    std::unique_ptr<ICToSqlConverter> CreateNewCustomCToSqlConverter(
        const SqlCTypeMetadata& source, const SqlTypeMetadata& target) const override {
      const bool isOwn = source.GetCType() == SQL_C_CHAR && target.GetConciseType() == SQL_INTEGER;
      return isOwn ? std::make_unique<Converter>() : nullptr;
    }
  };
  struct Types : TypeFactoryProvider {
    const SqlConverterFactory& GetSqlConverterFactory() const override { return factory; }
    Factory factory;
  };
  // The provider and its factory are returned by reference, so they are members and live as long
  // as the connection.
  struct Server : TestServer {
    using TestServer::TestServer;
    const TypeFactoryProvider& GetTypeFactoryProvider() const override { return types; }
    Types types;
  };
  Stop();
  // The driver is stopped at this point, so the connection made below is already a Server.
  DSI::TestEnvironment::s_createConnection = [](DSI::IEnvironment& environment) {
    return std::make_unique<Server>(environment);
  };
  Start("");
  Connect();
  m_statement = Allocate(SQL_HANDLE_STMT, m_connection);

  char text[] = "123";
  SQLLEN atExecution = SQL_DATA_AT_EXEC;
  // Parameter 1 uses the replaced converter with a bound string, and parameter 2 uses it with data
  // sent later. Parameter 3 has another SQL type and must still be converted as usual.
  EXPECT_EQ(Bind(SQL_C_CHAR, SQL_INTEGER, text, nullptr), "OK");
  EXPECT_EQ(Bind(SQL_C_CHAR, SQL_INTEGER, text, &atExecution, 0, 0, SQL_PARAM_INPUT, 2), "OK");
  EXPECT_EQ(Bind(SQL_C_CHAR, SQL_SMALLINT, text, nullptr, 0, 0, SQL_PARAM_INPUT, 3), "OK");
  EXPECT_EQ(Execute("? ? ?"), "data");
  EXPECT_EQ(Outcome(SQLParamData(m_statement, nullptr)), "data");
  // Only two of the three characters are sent, so the results of parameters 1 and 2 differ.
  EXPECT_EQ(Outcome(SQLPutData(m_statement, text, 2)), "OK");
  // No other parameter needs data, so this call completes the execution.
  EXPECT_EQ(Outcome(SQLParamData(m_statement, nullptr)), "OK");
  std::array<SQLINTEGER, 3> received{};
  for (SQLUSMALLINT i = 0; i < 3; ++i) SQLBindCol(m_statement, i + 1, SQL_C_SLONG, &received[i], 0, nullptr);
  EXPECT_EQ(Outcome(SQLFetch(m_statement)), "OK");
  // "123" has length 3, the part that was sent has length 2, and the third parameter is the number
  // 123 itself.
  EXPECT_EQ(received, (std::array<SQLINTEGER, 3>{3, 2, 123}));
}

TEST_F(ParameterTest, CancelEndsTheWaitForAnotherStatement) {
  SQLLEN length = SQL_DATA_AT_EXEC;
  EXPECT_EQ(Bind(SQL_C_CHAR, SQL_VARCHAR, nullptr, &length), "OK");
  EXPECT_EQ(Execute("?"), "data");
  SQLHANDLE const other = Allocate(SQL_HANDLE_STMT, m_connection);
  // The query runs on the same connection and stays active until it is canceled or times out. The
  // test goes on once the query is known to be waiting.
  std::thread query([&] { SQLExecDirect(other, Text("wait"), SQL_NTS); });
  while (ScriptedExecutor::s_waiting == 0) std::this_thread::yield();

  // SQLParamData would have to wait for the other query before it can finish its own execution.
  // Canceling must end that wait with HY008.
  std::thread sender([&] { EXPECT_EQ(Outcome(SQLParamData(m_statement, nullptr)), "HY008"); });
  // CancelRunningCall returns false as long as there is no call to cancel, so it is repeated until
  // the sender has got that far.
  const auto statement = HandleMap::Lookup<Statement>(m_statement);
  while (!statement->CancelRunningCall()) std::this_thread::yield();
  sender.join();
  // The other query must still be active. If it had ended, SQLParamData might have returned for
  // that reason and not because it was canceled.
  EXPECT_EQ(ScriptedExecutor::s_waiting, 1) << "SQLParamData waited until the other query timed out.";
  // The canceled call also gives up the execution, so the statement no longer expects data.
  EXPECT_FALSE(statement->IsInNeedDataState());
  // The query must be canceled before the join, which would otherwise last until the query times
  // out.
  SQLCancel(other);
  query.join();
}

// One thread executes and sends data, while a second cancels the statement and a third changes its APD.
TEST_F(ParameterTest, ThreadsMayCancelAndBind) {
  // An explicitly allocated descriptor becomes the APD, so that the third thread can change it
  // through a handle of its own. It is set before Bind, which therefore writes its record there.
  SQLHDESC const descriptor = Allocate(SQL_HANDLE_DESC, m_connection);
  SQLSetStmtAttr(m_statement, SQL_ATTR_APP_PARAM_DESC, descriptor, 0);
  static char text[] = "text";
  SQLLEN length = SQL_DATA_AT_EXEC;
  EXPECT_EQ(Bind(SQL_C_CHAR, SQL_VARCHAR, text, &length), "OK");
  std::atomic<bool> isDone = false;
  // The body is copied into the thread, but isDone is captured by reference, so every thread sees
  // the change that ends its loop.
  const auto repeat = [&](auto body) {
    return std::thread([&isDone, body] {
      while (!isDone) body();
    });
  };
  std::thread threads[] = {
      repeat([&] { SQLCancel(m_statement); }),
      repeat([&] { SQLSetDescField(descriptor, 1, SQL_DESC_DATA_PTR, text, 0); }),
  };
  // Alternates between the plain and the streaming script, so both ways of passing data meet the
  // other threads.
  for (int i = 0; i < 2'000; ++i) {
    SQLRETURN result = SQLExecDirect(m_statement, Text(i % 2 ? "?" : "? streaming"), SQL_NTS);
    // Only SQLParamData decides when the loop ends: either the execution is complete, or another
    // thread has ended the wait and the call fails. A failed SQLPutData does not end the loop by
    // itself, because result is still SQL_NEED_DATA and SQLParamData is simply asked again.
    while (result == SQL_NEED_DATA && (result = SQLParamData(m_statement, nullptr)) == SQL_NEED_DATA)
      if (SQLPutData(m_statement, text, 4) == SQL_SUCCESS) result = SQL_NEED_DATA;
    SQLFreeStmt(m_statement, SQL_CLOSE);
  }
  isDone = true;
  for (std::thread& thread : threads) thread.join();
  // Whatever state the threads left behind, the statement must still be able to execute and wait
  // for data as usual.
  SQLCancel(m_statement);
  EXPECT_EQ(Execute("?"), "data");
  SQLCancel(m_statement);
}

}  // namespace
}  // namespace Kovra::ODBC
