#include <algorithm>
#include <optional>

#include "RealServer.h"
#include "ServerProcess.h"

namespace Kovra {
namespace {

// Returns the bytes of an information value, which is a string or a number. Returns nullopt if SQLGetInfo
// fails.
std::optional<std::string> GetInfo(Application& application, SQLUSMALLINT type) {
  char buffer[4000] = "";
  SQLSMALLINT length = 0;
  if (SQLGetInfo(application.connection, type, buffer, sizeof buffer, &length) != SQL_SUCCESS) return {};
  return std::string(buffer, length);
}

TEST_F(RealServer, ReportsItsCapabilities) {
  const std::pair<SQLUSMALLINT, SQLUINTEGER> cases[] = {
      {SQL_IDENTIFIER_CASE, SQL_IC_MIXED},  // the server claims upper case
      {SQL_QUOTED_IDENTIFIER_CASE, SQL_IC_SENSITIVE},
      {SQL_NULL_COLLATION, SQL_NC_HIGH},
      {SQL_GROUP_BY, SQL_GB_NO_RELATION},
      {SQL_CORRELATION_NAME, SQL_CN_ANY},
      {SQL_MAX_TABLE_NAME_LEN, 1024},
      {SQL_OJ_CAPABILITIES, SQL_OJ_LEFT | SQL_OJ_RIGHT | SQL_OJ_FULL},
      {SQL_UNION, SQL_U_UNION | SQL_U_UNION_ALL},
      {SQL_SYSTEM_FUNCTIONS, SQL_FN_SYS_DBNAME | SQL_FN_SYS_IFNULL | SQL_FN_SYS_USERNAME},
      {SQL_CONVERT_TIME, SQL_CVT_TIME | SQL_CVT_CHAR | SQL_CVT_VARCHAR | SQL_CVT_WCHAR | SQL_CVT_WVARCHAR},
  };
  for (const auto& [type, expected] : cases) {
    SQLUINTEGER value = 0;
    EXPECT_EQ(SQLGetInfo(application.connection, type, &value, sizeof value, nullptr), SQL_SUCCESS) << type;
    EXPECT_EQ(value, expected) << type;
  }
}

TEST_F(RealServer, TheServerDoubleReturnsTheSameSQLGetInfoValues) {
  const ServerDouble server;
  Application imitation(MakeConnectionString("127.0.0.1:" + server.port));
  static constexpr SQLUSMALLINT kMayDiffer[] = {SQL_DRIVER_HDBC, SQL_DRIVER_HENV, SQL_DRIVER_HSTMT,
                                                SQL_DRIVER_HDESC, SQL_SERVER_NAME};
  int answers = 0;
  for (SQLUSMALLINT type = 0; type < 30000; ++type) {
    if (std::ranges::count(kMayDiffer, type) != 0) continue;
    const std::optional<std::string> answer = GetInfo(application, type);
    answers += answer.has_value();
    EXPECT_EQ(GetInfo(imitation, type), answer) << type;
  }
  EXPECT_GT(answers, 100);
}

TEST_F(RealServer, ListsTablesWithEveryIdentifierQuote) {
  for (const auto& [quote, table] : {std::pair("\"", "\"version\""), std::pair("[", "[version]")}) {
    for (const std::string path : {"GetMetadataWithQueries=0", "GetMetadataWithQueries=1"}) {
      Application quoting(
          RealServerConnectionString("AdvancedProperties={" + path + ";quoting_identifiers=" + quote + "}"));
      EXPECT_EQ(GetInfo(quoting, SQL_IDENTIFIER_QUOTE_CHAR), quote) << path;
      SQLSetStmtAttr(quoting.statement, SQL_ATTR_METADATA_ID, SQLPOINTER(SQL_TRUE), 0);
      ASSERT_EQ(SQLTables(quoting.statement, ToSql("DRILL"), SQL_NTS, ToSql("sys"), SQL_NTS, ToSql(table),
                          SQL_NTS, nullptr, 0),
                SQL_SUCCESS)
          << quoting.GetError();
      EXPECT_EQ(ReadTable(quoting).rows.size(), 1u) << table << ", " << path;
    }
  }
}

}  // namespace
}  // namespace Kovra
