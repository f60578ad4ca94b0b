/*
 * Checks how the driver's catalog functions treat their arguments: missing, overlong and
 * unsupported names, the effect on a prepared query, and the special forms of SQLTables. The
 * fixture class connects and allocates one statement, which the calls within a test share, so
 * cursors, attributes and connection properties carry over from one call to the next. GetOutcome
 * turns a call's result into a short string and closes the cursor after a success, which lets a
 * test run one call after another. The last test goes below the ODBC functions and inspects the
 * call that MakeCatalogCall builds from a list of arguments.
 */
#include <functional>

#include "ConnectionFixture.h"
#include "ODBC/CatalogFunctions/CatalogCalls.h"
#include "ODBC/Driver/HandleMap.h"
#include "ODBC/Statement/Statement.h"

namespace Kovra::ODBC {
namespace {

// These tests call the driver directly, because unixODBC rejects some of the calls itself.
class CatalogTest : public ConnectionFixture {
 protected:
  CatalogTest() {
    Connect();
    m_statement = Allocate(SQL_HANDLE_STMT, m_connection);
  }
  // This runs before the base destructor frees the environment, so the connection is still valid
  // here. Disconnecting also frees the connection's statements, so m_statement has no free call of
  // its own.
  ~CatalogTest() override { SQLDisconnect(m_connection); }

  // The value reaches AttributeData with exactly the type T, so callers spell out the width:
  // std::uint16_t{5} stays 16 bits wide, whereas a bare 5 would arrive as an int.
  template <class T>
  void SetProperty(std::int32_t id, T value) {
    HandleMap::Lookup<Connection>(m_connection)->GetDSIConnection().SetProperty(id, AttributeData(value));
  }
  void SetMetadataId(bool argumentsAreIdentifiers) {
    SQLSetStmtAttr(m_statement, SQL_ATTR_METADATA_ID, SQLPOINTER(SQLULEN{argumentsAreIdentifiers}), 0);
  }
  // Returns "OK" and closes the cursor if the call succeeded. Otherwise returns the SQLSTATEs.
  std::string GetOutcome(SQLRETURN result) {
    if (result != SQL_SUCCESS) return GetRecords(SQL_HANDLE_STMT, m_statement, false);
    // An open cursor would make the next catalog call fail with 24000.
    SQLFreeStmt(m_statement, SQL_CLOSE);
    return "OK";
  }

  SQLHANDLE m_statement = nullptr;
};

TEST_F(CatalogTest, RejectsMissingRequiredNames) {
  SQLCHAR* const n = Text("n");
  const SQLHANDLE s = m_statement;
  const struct {
    const char* name;
    std::function<SQLRETURN()> call;
    // Expected outcomes with SQL_ATTR_METADATA_ID off and on. SQLTables without a table name, for
    // example, is accepted as a pattern search but yields HY009 once the arguments are
    // identifiers.
    const char *asPatterns, *asIdentifiers;
  } cases[] = {
      {"SQLTables with all names", [&] { return SQLTables(s, n, 1, n, 1, n, 1, nullptr, 0); }, "OK", "OK"},
      {"SQLTables without catalog", [&] { return SQLTables(s, nullptr, 0, n, 1, n, 1, nullptr, 0); }, "OK",
       "HY009"},
      {"SQLTables without schema", [&] { return SQLTables(s, n, 1, nullptr, 0, n, 1, nullptr, 0); }, "OK",
       "HY009"},
      {"SQLTables without table", [&] { return SQLTables(s, n, 1, n, 1, nullptr, 0, nullptr, 0); }, "OK",
       "HY009"},
      {"SQLTablePrivileges without table", [&] { return SQLTablePrivileges(s, n, 1, n, 1, nullptr, 0); },
       "OK", "HY009"},
      {"SQLColumns without column", [&] { return SQLColumns(s, n, 1, n, 1, n, 1, nullptr, 0); }, "OK",
       "HY009"},
      {"SQLColumns without table", [&] { return SQLColumns(s, n, 1, n, 1, nullptr, 0, n, 1); }, "OK",
       "HY009"},
      {"SQLColumnPrivileges without table",
       [&] { return SQLColumnPrivileges(s, n, 1, n, 1, nullptr, 0, n, 1); }, "HY009", "HY009"},
      {"SQLColumnPrivileges without column",
       [&] { return SQLColumnPrivileges(s, n, 1, n, 1, n, 1, nullptr, 0); }, "OK", "HY009"},
      {"SQLForeignKeys with one table",
       [&] { return SQLForeignKeys(s, n, 1, n, 1, n, 1, n, 1, n, 1, nullptr, 0); }, "OK", "HY009"},
      {"SQLForeignKeys without tables",
       [&] { return SQLForeignKeys(s, n, 1, n, 1, nullptr, 0, n, 1, n, 1, nullptr, 0); }, "HY009", "HY009"},
      {"SQLPrimaryKeys without table", [&] { return SQLPrimaryKeys(s, n, 1, n, 1, nullptr, 0); }, "HY009",
       "HY009"},
      {"SQLSpecialColumns without table",
       [&] { return SQLSpecialColumns(s, 1, n, 1, n, 1, nullptr, 0, 0, 0); }, "HY009", "HY009"},
      {"SQLStatistics without table", [&] { return SQLStatistics(s, n, 1, n, 1, nullptr, 0, 0, 0); }, "HY009",
       "HY009"},
      {"SQLProcedures without procedure", [&] { return SQLProcedures(s, n, 1, n, 1, nullptr, 0); }, "OK",
       "HY009"},
      {"SQLProcedureColumns without column",
       [&] { return SQLProcedureColumns(s, n, 1, n, 1, n, 1, nullptr, 0); }, "OK", "HY009"},
  };
  for (const auto& testCase : cases) {
    // Set for every case, because the previous one leaves the attribute on.
    SetMetadataId(false);
    EXPECT_EQ(GetOutcome(testCase.call()), testCase.asPatterns) << testCase.name;
    SetMetadataId(true);
    EXPECT_EQ(GetOutcome(testCase.call()), testCase.asIdentifiers) << testCase.name;
  }
}

TEST_F(CatalogTest, RejectsNamesThatAreTooLongOrUnsupported) {
  SetProperty(DSI::DSI_CONN_MAX_CATALOG_NAME_LEN, std::uint16_t{5});
  SetProperty(DSI::DSI_CONN_MAX_COLUMN_NAME_LEN, std::uint16_t{5});
  SetProperty(DSI::DSI_CONN_MAX_TABLE_NAME_LEN, std::uint16_t{5});
  const auto columns = [&](const char* catalog, const char* schema, const char* table, const char* column) {
    return GetOutcome(SQLColumns(m_statement, Text(catalog), SQL_NTS, Text(schema), SQL_NTS, Text(table),
                                 SQL_NTS, Text(column), SQL_NTS));
  };
  EXPECT_EQ(columns("123456", "s", "t", "c"), "HY090");
  EXPECT_EQ(columns("c", "s", "t", "123456"), "HY090");
  EXPECT_EQ(columns("c", "s", "123456", "c"), "HY090");
  // A pattern's length is that of its shortest match, unless the argument is an identifier.
  EXPECT_EQ(columns("c", "s", "ab\\_cd%", "c"), "OK");
  // The pattern ab\_cd% can match ab_cd, which has 5 characters and fits the limit. As an
  // identifier, all 7 characters count.
  SetMetadataId(true);
  EXPECT_EQ(columns("c", "s", "ab\\_cd%", "c"), "HY090");
  SetMetadataId(false);
  SetProperty(DSI::DSI_CONN_SEARCH_PATTERN_ESCAPE, kovra_wstring(u""));
  EXPECT_EQ(columns("c", "s", "ab_d%", "c"), "OK");
  // The literal holds two backslashes. The call yields 22019 even though the pattern itself
  // contains no backslash.
  SetProperty(DSI::DSI_CONN_SEARCH_PATTERN_ESCAPE, kovra_wstring(u"\\\\"));
  EXPECT_EQ(columns("c", "s", "ab_d%", "c"), "22019");

  SetProperty(DSI::DSI_CONN_SEARCH_PATTERN_ESCAPE, kovra_wstring(u"\\"));
  // Without catalogs, a real catalog name yields HYC00, but "%" restricts nothing and still
  // passes. The schema checks below follow the same rule.
  SetProperty(DSI::DSI_CONN_CATALOG_NAME, kovra_wstring(u"N"));
  EXPECT_EQ(columns("c", "s", "t", "c"), "HYC00");
  EXPECT_EQ(columns("%", "s", "t", "c"), "OK");
  SetProperty(DSI::DSI_CONN_SCHEMA_USAGE, std::uint32_t{0});
  EXPECT_EQ(columns("", "s", "t", "c"), "HYC00");
  EXPECT_EQ(columns("", "%", "t", "c"), "OK");
}

TEST_F(CatalogTest, KeepsAPreparedQueryIfTheArgumentsAreInvalid) {
  const auto prepare = [&] { EXPECT_EQ(SQLPrepare(m_statement, Text("2 rows"), SQL_NTS), SQL_SUCCESS); };
  prepare();
  EXPECT_EQ(GetOutcome(SQLPrimaryKeys(m_statement, nullptr, 0, nullptr, 0, nullptr, 0)), "HY009");
  EXPECT_EQ(GetOutcome(SQLExecute(m_statement)), "OK");
  // A catalog call whose arguments pass replaces the prepared query, so the next SQLExecute finds
  // nothing to run.
  EXPECT_EQ(GetOutcome(SQLGetTypeInfo(m_statement, SQL_ALL_TYPES)), "OK");
  EXPECT_EQ(GetOutcome(SQLExecute(m_statement)), "HY010");

  // In state S4, even a call with invalid arguments discards the prepared query.
  EXPECT_EQ(SQLPrepare(m_statement, Text("2 changed"), SQL_NTS), SQL_SUCCESS);
  EXPECT_EQ(SQLExecute(m_statement), SQL_SUCCESS);
  EXPECT_EQ(GetOutcome(SQLPrimaryKeys(m_statement, nullptr, 0, nullptr, 0, nullptr, 0)), "HY009");
  EXPECT_EQ(GetOutcome(SQLExecute(m_statement)), "HY010");

  EXPECT_EQ(SQLExecDirect(m_statement, Text("2 rows"), SQL_NTS), SQL_SUCCESS);
  // The result set of "2 rows" is still open here, since that call did not go through GetOutcome.
  EXPECT_EQ(GetOutcome(SQLGetTypeInfo(m_statement, SQL_ALL_TYPES)), "24000");
}

TEST_F(CatalogTest, SQLTablesHasSpecialForms) {
  SetProperty(DSI::DSI_CONN_CURRENT_CATALOG, kovra_wstring(u"a_b"));
  // A default-constructed string marks a missing argument, as opposed to an empty one. With "%" as
  // catalog, an empty schema makes the call list catalogs, while a missing schema leaves it a
  // table search.
  const Variant null = kovra_wstring();
  using enum DSI::CatalogFunction;
  const struct {
    std::vector<Variant> arguments;
    DSI::CatalogFunction expected;
    // Expected first argument. A missing catalog becomes the current one, a_b, and in a table
    // search its underscore is escaped to a\_b so that it matches literally.
    const char16_t* catalog;
    bool argumentsAreIdentifiers = false;
  } cases[] = {
      {{u"%", u"", u"", null}, Catalogs, u"%"},     {{u"", u"%", u"", u"TABLE"}, Schemas, u"a_b"},
      {{u"", u"", u"", u"%"}, TableTypes, u""},     {{u"%", u"", u"", null}, Tables, u"%", true},
      {{u"%", null, u"", null}, Tables, u"%"},      {{null, u"%", u"", null}, Tables, u"a\\_b"},
      {{null, null, null, null}, Tables, u"a\\_b"},
  };
  const auto statement = HandleMap::Lookup<Statement>(m_statement);
  for (const auto& testCase : cases) {
    const DSI::CatalogCall call =
        MakeCatalogCall(statement->GetDSIStatement(), statement->GetDriver().GetSemantics(), Tables,
                        testCase.arguments, testCase.argumentsAreIdentifiers);
    EXPECT_EQ(call.function, testCase.expected) << &testCase - cases;
    EXPECT_EQ(call.arguments[0].GetWStringValue(), testCase.catalog) << &testCase - cases;
  }
}

}  // namespace
}  // namespace Kovra::ODBC
