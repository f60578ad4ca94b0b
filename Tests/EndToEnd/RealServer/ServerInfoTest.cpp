/*
 * Compares what SQLGetInfo, SQLGetTypeInfo and SQLTables report with what the server really does.
 * Bitmasks of functions and conversions are turned into SELECT statements, whose results show
 * whether a bit may be announced, and a bit without a case to test it fails too. Another test asks
 * the same questions of the real server and of a ServerDouble, and expects equal answers. Queries
 * on the fixture's connection share one statement, so a result has to be closed before the next
 * query.
 */
#include <algorithm>
#include <map>
#include <optional>
#include <set>

#include "RealServer.h"
#include "ServerProcess.h"

namespace Kovra {
namespace {

// Returns the bytes of an information value, which is a string or a number. Returns nullopt if SQLGetInfo
// fails.
std::optional<std::string> GetInfo(Application& application, SQLUSMALLINT type) {
  char buffer[4000] = "";
  SQLSMALLINT length = 0;
  // A value longer than the buffer gives SQL_SUCCESS_WITH_INFO and counts as a failure here. That
  // keeps `length`, which would then be the full length, from reaching past the buffer in the next
  // line.
  if (SQLGetInfo(application.connection, type, buffer, sizeof buffer, &length) != SQL_SUCCESS) return {};
  // Takes the reported length and doesn't stop at a zero byte, because numbers contain them: a
  // 32-bit 3 is the bytes 3, 0, 0, 0 on a little-endian machine.
  return std::string(buffer, length);
}

TEST_F(RealServer, ReportsItsCapabilities) {
  const std::pair<SQLUSMALLINT, SQLUINTEGER> cases[] = {
      {SQL_IDENTIFIER_CASE, SQL_IC_MIXED},  // the server claims upper case
      {SQL_QUOTED_IDENTIFIER_CASE, SQL_IC_SENSITIVE},
      {SQL_NULL_COLLATION, SQL_NC_HIGH},
      {SQL_GROUP_BY, SQL_GB_GROUP_BY_CONTAINS_SELECT},  // the server claims more
      {SQL_CORRELATION_NAME, SQL_CN_ANY},
      {SQL_MAX_TABLE_NAME_LEN, 1024},
      {SQL_OJ_CAPABILITIES, SQL_OJ_LEFT | SQL_OJ_RIGHT | SQL_OJ_FULL},
      {SQL_UNION, SQL_U_UNION | SQL_U_UNION_ALL},
      {SQL_SUBQUERIES,
       SQL_SQ_COMPARISON | SQL_SQ_EXISTS | SQL_SQ_IN | SQL_SQ_QUANTIFIED | SQL_SQ_CORRELATED_SUBQUERIES},
      {SQL_CONVERT_TIME, SQL_CVT_TIME | SQL_CVT_CHAR | SQL_CVT_VARCHAR | SQL_CVT_WCHAR | SQL_CVT_WVARCHAR},
      {SQL_CONVERT_SMALLINT, 0},  // the server claims many
      {SQL_CONVERT_DOUBLE, SQL_CVT_CHAR | SQL_CVT_VARCHAR | SQL_CVT_WCHAR | SQL_CVT_WVARCHAR |
                               SQL_CVT_INTEGER | SQL_CVT_BIGINT | SQL_CVT_FLOAT | SQL_CVT_DOUBLE |
                               SQL_CVT_DECIMAL},
  };
  for (const auto& [type, expected] : cases) {
    // Some of these types, such as SQL_IDENTIFIER_CASE, fill 16 bits and others 32. Starting at 0
    // keeps the upper half defined, so that one comparison serves both on a little-endian machine.
    SQLUINTEGER value = 0;
    EXPECT_EQ(SQLGetInfo(application.connection, type, &value, sizeof value, nullptr), SQL_SUCCESS) << type;
    EXPECT_EQ(value, expected) << type;
  }
}

// A function that SQLGetInfo may announce, with a call and the result that ODBC defines. The calls read
// columns, because Drill computes some constant expressions in another way.
constexpr struct {
  // Entries may share a type. The test below joins their bits into the complete mask that it
  // expects for that type.
  SQLUSMALLINT type;
  SQLUINTEGER bit;
  // `call` is an item of a SELECT list over the record of the test below, in which n is -7, x is
  // 0.5 and t is 2021-03-14 13:45:56.789. So MOD(n, 4) is -3, with the sign of n, and DAYOFYEAR(t)
  // is 31 + 28 + 14 = 73. SQL_TSI_FRAC_SECOND counts billionths of a second, so 1000000 of them
  // turn .789 into .790. Where the value itself isn't fixed, as with RAND, the call is a
  // comparison that yields 1.
  const char *call, *result;
} kFunctions[] = {
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_ABS, "{fn ABS(n)}", "7"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_ACOS, "{fn ACOS(x)}", "1.0471975511966"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_ASIN, "{fn ASIN(x)}", "0.523598775598299"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_ATAN, "{fn ATAN(x)}", "0.463647609000806"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_CEILING, "{fn CEILING(x)}", "1"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_COS, "{fn COS(x)}", "0.877582561890373"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_COT, "{fn COT(x)}", "1.83048772171245"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_DEGREES, "{fn DEGREES(x)}", "28.6478897565412"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_EXP, "{fn EXP(x)}", "1.64872127070013"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_FLOOR, "{fn FLOOR(x)}", "0"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_LOG10, "{fn LOG10(x)}", "-0.301029995663981"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_MOD, "{fn MOD(n, 4)}", "-3"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_PI, "{fn PI()}", "3.14159265358979"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_POWER, "{fn POWER(n, 2)}", "49"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_RADIANS, "{fn RADIANS(x)}", "0.00872664625997165"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_RAND, "{fn RAND()} BETWEEN 0 AND 1", "1"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_ROUND, "{fn ROUND(n, -1)}", "-10"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_SIGN, "{fn SIGN(n)}", "-1"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_SIN, "{fn SIN(x)}", "0.479425538604203"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_SQRT, "{fn SQRT(x)}", "0.707106781186548"},
    {SQL_NUMERIC_FUNCTIONS, SQL_FN_NUM_TAN, "{fn TAN(x)}", "0.54630248984379"},
    {SQL_STRING_FUNCTIONS, SQL_FN_STR_ASCII, "{fn ASCII(s)}", "65"},
    {SQL_STRING_FUNCTIONS, SQL_FN_STR_CONCAT, "{fn CONCAT(s, CAST(NULL AS VARCHAR))}", "NULL"},
    {SQL_STRING_FUNCTIONS, SQL_FN_STR_LCASE, "{fn LCASE(s)}", "abcb"},
    {SQL_STRING_FUNCTIONS, SQL_FN_STR_LEFT, "{fn LEFT(s, 3)}", "Abc"},
    {SQL_STRING_FUNCTIONS, SQL_FN_STR_LENGTH, "{fn LENGTH(s)}", "4"},
    {SQL_STRING_FUNCTIONS, SQL_FN_STR_LOCATE_2, "{fn LOCATE('b', s)}", "2"},
    {SQL_STRING_FUNCTIONS, SQL_FN_STR_LTRIM, "{fn LTRIM(blanks)}", "x "},
    {SQL_STRING_FUNCTIONS, SQL_FN_STR_REPEAT, "{fn REPEAT(s, 2)}", "AbcbAbcb"},
    {SQL_STRING_FUNCTIONS, SQL_FN_STR_REPLACE, "{fn REPLACE(s, 'b', 'xy')}", "Axycxy"},
    {SQL_STRING_FUNCTIONS, SQL_FN_STR_RIGHT, "{fn RIGHT(s, 3)}", "bcb"},
    {SQL_STRING_FUNCTIONS, SQL_FN_STR_RTRIM, "{fn RTRIM(blanks)}", " x"},
    {SQL_STRING_FUNCTIONS, SQL_FN_STR_SUBSTRING, "{fn SUBSTRING(s, 2, 2)}", "bc"},
    {SQL_STRING_FUNCTIONS, SQL_FN_STR_UCASE, "{fn UCASE(s)}", "ABCB"},
    {SQL_SYSTEM_FUNCTIONS, SQL_FN_SYS_IFNULL, "{fn IFNULL(CAST(NULL AS VARCHAR), s)}", "Abcb"},
    {SQL_TIMEDATE_FUNCTIONS, SQL_FN_TD_CURDATE, "{fn CURDATE()} = CURRENT_DATE", "1"},
    {SQL_TIMEDATE_FUNCTIONS, SQL_FN_TD_CURTIME, "{fn CURTIME()} = CURRENT_TIME", "1"},
    {SQL_TIMEDATE_FUNCTIONS, SQL_FN_TD_DAYOFMONTH, "{fn DAYOFMONTH(t)}", "14"},
    {SQL_TIMEDATE_FUNCTIONS, SQL_FN_TD_DAYOFYEAR, "{fn DAYOFYEAR(t)}", "73"},
    {SQL_TIMEDATE_FUNCTIONS, SQL_FN_TD_HOUR, "{fn HOUR(t)}", "13"},
    {SQL_TIMEDATE_FUNCTIONS, SQL_FN_TD_MINUTE, "{fn MINUTE(t)}", "45"},
    {SQL_TIMEDATE_FUNCTIONS, SQL_FN_TD_MONTH, "{fn MONTH(t)}", "3"},
    {SQL_TIMEDATE_FUNCTIONS, SQL_FN_TD_NOW, "{fn NOW()} = CURRENT_TIMESTAMP", "1"},
    {SQL_TIMEDATE_FUNCTIONS, SQL_FN_TD_QUARTER, "{fn QUARTER(t)}", "1"},
    {SQL_TIMEDATE_FUNCTIONS, SQL_FN_TD_TIMESTAMPADD, "{fn TIMESTAMPADD(SQL_TSI_WEEK, -1, t)}",
     "2021-03-07 13:45:56.789"},
    {SQL_TIMEDATE_FUNCTIONS, SQL_FN_TD_WEEK, "{fn WEEK(t)}", "10"},
    {SQL_TIMEDATE_FUNCTIONS, SQL_FN_TD_YEAR, "{fn YEAR(t)}", "2021"},
    {SQL_TIMEDATE_ADD_INTERVALS, SQL_FN_TSI_FRAC_SECOND, "{fn TIMESTAMPADD(SQL_TSI_FRAC_SECOND, 1000000, t)}",
     "2021-03-14 13:45:56.790"},
    {SQL_TIMEDATE_ADD_INTERVALS, SQL_FN_TSI_SECOND, "{fn TIMESTAMPADD(SQL_TSI_SECOND, 1, t)}",
     "2021-03-14 13:45:57.789"},
    {SQL_TIMEDATE_ADD_INTERVALS, SQL_FN_TSI_MINUTE, "{fn TIMESTAMPADD(SQL_TSI_MINUTE, 1, t)}",
     "2021-03-14 13:46:56.789"},
    {SQL_TIMEDATE_ADD_INTERVALS, SQL_FN_TSI_HOUR, "{fn TIMESTAMPADD(SQL_TSI_HOUR, 1, t)}",
     "2021-03-14 14:45:56.789"},
    {SQL_TIMEDATE_ADD_INTERVALS, SQL_FN_TSI_DAY, "{fn TIMESTAMPADD(SQL_TSI_DAY, 1, t)}",
     "2021-03-15 13:45:56.789"},
    {SQL_TIMEDATE_ADD_INTERVALS, SQL_FN_TSI_MONTH, "{fn TIMESTAMPADD(SQL_TSI_MONTH, 1, t)}",
     "2021-04-14 13:45:56.789"},
    {SQL_TIMEDATE_ADD_INTERVALS, SQL_FN_TSI_YEAR, "{fn TIMESTAMPADD(SQL_TSI_YEAR, 1, t)}",
     "2022-03-14 13:45:56.789"},
    {SQL_SQL92_STRING_FUNCTIONS, SQL_SSF_LOWER, "LOWER(s)", "abcb"},
    {SQL_SQL92_STRING_FUNCTIONS, SQL_SSF_UPPER, "UPPER(s)", "ABCB"},
    {SQL_SQL92_STRING_FUNCTIONS, SQL_SSF_SUBSTRING, "SUBSTRING(s FROM 2 FOR 2)", "bc"},
    {SQL_SQL92_STRING_FUNCTIONS, SQL_SSF_TRIM_BOTH, "TRIM(BOTH ' ' FROM blanks)", "x"},
    {SQL_SQL92_STRING_FUNCTIONS, SQL_SSF_TRIM_LEADING, "TRIM(LEADING ' ' FROM blanks)", "x "},
    {SQL_SQL92_STRING_FUNCTIONS, SQL_SSF_TRIM_TRAILING, "TRIM(TRAILING ' ' FROM blanks)", " x"},
    {SQL_SQL92_NUMERIC_VALUE_FUNCTIONS, SQL_SNVF_BIT_LENGTH, "BIT_LENGTH(s)", "32"},
    {SQL_SQL92_NUMERIC_VALUE_FUNCTIONS, SQL_SNVF_CHAR_LENGTH, "CHAR_LENGTH(s)", "4"},
    {SQL_SQL92_NUMERIC_VALUE_FUNCTIONS, SQL_SNVF_EXTRACT, "EXTRACT(YEAR FROM t)", "2021"},
    {SQL_SQL92_NUMERIC_VALUE_FUNCTIONS, SQL_SNVF_OCTET_LENGTH, "OCTET_LENGTH(s)", "4"},
    {SQL_SQL92_NUMERIC_VALUE_FUNCTIONS, SQL_SNVF_POSITION, "POSITION('b' IN s)", "2"},
};

TEST_F(RealServer, AnnouncesOnlyFunctionsThatReturnWhatOdbcDefines) {
  WriteFile("t.json", R"({"s": "Abcb", "blanks": " x ", "n": -7, "x": 0.5, "t": "2021-03-14 13:45:56.789"})");
  std::string calls;
  Row results;
  // The type for TIMESTAMPDIFF starts with no bits and has no entry in kFunctions, so the checks
  // below demand that no interval is announced for it.
  std::map<SQLUSMALLINT, SQLUINTEGER> tested{{SQL_TIMEDATE_DIFF_INTERVALS, 0}};
  for (const auto& [type, bit, call, result] : kFunctions) {
    // One query computes the whole table, so `results` has to be filled in the order of the calls.
    calls += (calls.empty() ? "SELECT " : ", ") + std::string(call);
    results.push_back(result);
    tested[type] |= bit;
  }
  const std::string from =
      " FROM (SELECT s, blanks, n, x, CAST(t AS TIMESTAMP) AS t FROM " + GetTable("t.json") + ")";
  Application rewriting(RealServerConnectionString("AdvancedProperties={ConvertToCast=1}"));
  // Both connections must compute the whole table, even the functions that the first one doesn't
  // announce.
  for (Application* client : {&application, &rewriting})
    for (const Execution execution : kExecutions)
      EXPECT_EQ(Query(*client, calls + from, execution).rows, Rows{results}) << execution;

  Application withDefaults(RealServerConnectionString("AdvancedProperties={GetMetadataWithQueries=1}"));
  for (const auto& [type, bits] : tested) {
    SQLUINTEGER announced = 0, byDefault = 0, withRewriting = 0;
    SQLGetInfo(rewriting.connection, type, &withRewriting, sizeof withRewriting, nullptr);
    SQLGetInfo(application.connection, type, &announced, sizeof announced, nullptr);
    SQLGetInfo(withDefaults.connection, type, &byDefault, sizeof byDefault, nullptr);
    // Equality works in both directions: a function that is announced but missing from kFunctions
    // fails, and so does an entry that isn't announced. A new function therefore needs both.
    EXPECT_EQ(withRewriting, bits) << type;
    // Drill computes these two functions of some strings wrongly, or not at all.
    const SQLUINTEGER omitted = type == SQL_STRING_FUNCTIONS ? SQL_FN_STR_SUBSTRING | SQL_FN_STR_REPEAT : 0;
    EXPECT_EQ(announced, bits & ~omitted) << type;
    // This connection may announce fewer functions than were tested, but none beyond them.
    EXPECT_EQ(byDefault & ~bits, 0u) << type;
  }
}

// Drill reports some conversions that it refuses, and some that return an empty string. The values are read
// from a file, because Drill accepts more conversions if it knows the type while it plans the query.
TEST_F(RealServer, AnnouncesOnlyConversionsThatReturnAValue) {
  // The expression becomes the column v of a table and fixes the type from which the casts start:
  // 5 is an INTEGER, and 5.25 a DECIMAL.
  const std::pair<SQLUSMALLINT, const char*> sources[] = {
      {SQL_CONVERT_BIT, "true"},
      {SQL_CONVERT_INTEGER, "5"},
      {SQL_CONVERT_BIGINT, "CAST(5 AS BIGINT)"},
      {SQL_CONVERT_FLOAT, "CAST(5 AS FLOAT)"},
      {SQL_CONVERT_DOUBLE, "CAST(5 AS DOUBLE)"},
      {SQL_CONVERT_DECIMAL, "5.25"},
      {SQL_CONVERT_DATE, "DATE '2021-03-14'"},
      {SQL_CONVERT_TIME, "TIME '13:45:56'"},
      {SQL_CONVERT_TIMESTAMP, "TIMESTAMP '2021-03-14 13:45:56'"},
      {SQL_CONVERT_INTERVAL_YEAR_MONTH, "INTERVAL '1' YEAR"},
      {SQL_CONVERT_INTERVAL_DAY_TIME, "INTERVAL '1' DAY"},
  };
  // Pairs a bit with the type name to cast to. The wide character types share the names of the
  // narrow ones, so the same cast may be in the query twice.
  const std::pair<SQLUINTEGER, const char*> targets[] = {
      {SQL_CVT_CHAR, "CHAR(30)"},
      {SQL_CVT_VARCHAR, "VARCHAR"},
      {SQL_CVT_WCHAR, "CHAR(30)"},
      {SQL_CVT_WVARCHAR, "VARCHAR"},
      {SQL_CVT_BINARY, "BINARY(30)"},
      {SQL_CVT_VARBINARY, "VARBINARY"},
      {SQL_CVT_BIT, "BOOLEAN"},
      {SQL_CVT_INTEGER, "INTEGER"},
      {SQL_CVT_BIGINT, "BIGINT"},
      {SQL_CVT_FLOAT, "FLOAT"},
      {SQL_CVT_DOUBLE, "DOUBLE"},
      {SQL_CVT_DECIMAL, "DECIMAL(20, 2)"},
      {SQL_CVT_DATE, "DATE"},
      {SQL_CVT_TIME, "TIME"},
      {SQL_CVT_TIMESTAMP, "TIMESTAMP"},
      {SQL_CVT_INTERVAL_YEAR_MONTH, "INTERVAL YEAR TO MONTH"},
      {SQL_CVT_INTERVAL_DAY_TIME, "INTERVAL DAY TO SECOND"},
  };
  for (const auto& [type, value] : sources) {
    SQLUINTEGER announced = 0;
    SQLGetInfo(application.connection, type, &announced, sizeof announced, nullptr);
    std::string casts;
    for (const auto& [bit, name] : targets) {
      // If CHAR and BIGINT are announced, `casts` becomes "CAST(v AS CHAR(30)), CAST(v AS
      // BIGINT)".
      if (announced & bit) casts += (casts.empty() ? "CAST(v AS " : ", CAST(v AS ") + std::string(name) + ")";
      // Clears the handled bit, so that whatever is left after the loop has no entry in `targets`
      // and fails the check.
      announced &= ~bit;
    }
    EXPECT_EQ(announced, 0u) << type;
    const std::string file = std::to_string(type);
    // Parquet stores the type of v, which a plain JSON file would lose for dates and intervals,
    // for example.
    WriteParquet(file, std::string("SELECT ") + value + " AS v");
    const Table table = Query(application, "SELECT " + casts + " FROM " + GetTable(file));
    // The next line reads the row by its index, so the test stops here if the query gave none.
    ASSERT_EQ(table.rows.size(), 1u) << casts;
    EXPECT_THAT(table.rows[0], testing::Each(testing::Not(testing::AnyOf("", "NULL")))) << casts;
  }
}

// Applications take the first name that SQLGetTypeInfo lists for a type, and its quotes, to write a literal.
TEST_F(RealServer, AcceptsTheNamesAndLiteralsOfItsTypes) {
  // Has one value per ODBC type, without quotes. If the driver lists a further type, apart from
  // the two that are skipped below, values.at() throws and the test fails.
  const std::map<int, std::string> values = {
      {SQL_VARCHAR, "ab"},
      {SQL_CHAR, "ab"},
      {SQL_WVARCHAR, "ab"},
      {SQL_WCHAR, "ab"},
      {SQL_VARBINARY, "ab"},
      {SQL_BINARY, "ab"},
      {SQL_BIT, "true"},
      {SQL_INTEGER, "5"},
      {SQL_BIGINT, "5"},
      {SQL_REAL, "2.5"},
      {SQL_DOUBLE, "2.5"},
      {SQL_DECIMAL, "999.99"},
      {SQL_TYPE_DATE, "2021-03-14"},
      {SQL_TYPE_TIME, "13:45:56"},
      {SQL_TYPE_TIMESTAMP, "2021-03-14 13:45:56"},
      {SQL_INTERVAL_YEAR_TO_MONTH, "P1Y2M"},
      {SQL_INTERVAL_DAY_TO_SECOND, "P1DT2H"},
  };
  // Reads from the open result, so it has to be called before Close().
  const auto getAttribute = [&](SQLUSMALLINT field) {
    char text[50] = "";
    SQLColAttribute(application.statement, 1, field, text, sizeof text, nullptr, nullptr);
    return std::string(text);
  };
  SQLGetTypeInfo(application.statement, SQL_ALL_TYPES);
  std::set<int> tested = {SQL_TINYINT, SQL_SMALLINT};  // Drill has such columns, but no CAST to these types
  // ReadTable has closed the cursor, so the loop can use the same statement for its own queries.
  // The temporary Table lives until the loop ends, because the range refers to its member.
  for (const Row& row : ReadTable(application).rows) {
    // The columns have the order of SQLGetTypeInfo: 0 is the type name, 1 the ODBC type, 3 the
    // literal prefix and 5 the parameters for creating the type.
    const std::string& name = row[0];
    const int type = std::stoi(row[1]);
    // insert() reports false for a type that is already in the set, so later names of a type are
    // skipped along with the two types above.
    if (!tested.insert(type).second) continue;
    const std::string quote = row[3] == "NULL" ? "" : row[3];
    const std::string literal = quote + values.at(type) + quote;
    // 999.99 has five digits, two of them decimals, so (5, 2) is just enough.
    const std::string parameters = row[5] == "precision,scale" ? "(5, 2)" : "";
    const std::string sql = "SELECT CAST(" + literal + " AS " + name + parameters + ") AS v";
    ASSERT_EQ(application.Execute(sql), SQL_SUCCESS) << application.GetError();
    EXPECT_EQ(getAttribute(SQL_DESC_LITERAL_PREFIX), quote) << name;
    EXPECT_EQ(getAttribute(SQL_DESC_LITERAL_SUFFIX), quote) << name;
    const std::string columnType = getAttribute(SQL_DESC_TYPE_NAME);
    application.Close();
    // The value must equal its own literal, and the type name that the driver reports for the
    // column must be usable in a CAST. Then both items yield 1.
    const std::string use =
        "SELECT v = " + literal + ", CAST(v AS " + columnType + ") IS NOT NULL FROM (" + sql + ")";
    EXPECT_EQ(Query(application, use).rows, (Rows{{"1", "1"}})) << use;
  }
  // The 2 stands for the types that were skipped. With the 17 of `values`, the set must have 19,
  // so a type that SQLGetTypeInfo doesn't list is noticed here.
  EXPECT_EQ(tested.size(), values.size() + 2);
}

TEST_F(RealServer, TheServerDoubleReturnsTheSameSQLGetInfoValues) {
  const ServerDouble server;
  Application imitation(MakeConnectionString("127.0.0.1:" + server.port));
  // Handles and the server name depend on the connection, so the two sides can't be expected to
  // agree on them.
  static constexpr SQLUSMALLINT kMayDiffer[] = {SQL_DRIVER_HDBC, SQL_DRIVER_HENV, SQL_DRIVER_HSTMT,
                                                SQL_DRIVER_HDESC, SQL_SERVER_NAME};
  int answers = 0;
  for (SQLUSMALLINT type = 0; type < 30000; ++type) {
    if (std::ranges::count(kMayDiffer, type) != 0) continue;
    const std::optional<std::string> answer = GetInfo(application, type);
    answers += answer.has_value();
    // nullopt equals nullopt, so a type has to fail on both sides or on neither.
    EXPECT_EQ(GetInfo(imitation, type), answer) << type;
  }
  // Without this check, two connections that answer nothing would count as equal.
  EXPECT_GT(answers, 100);
}

TEST_F(RealServer, ListsTablesWithEveryIdentifierQuote) {
  // The quote is the opening character alone. For "[", the closing one is "]".
  for (const auto& [quote, table] : {std::pair("\"", "\"version\""), std::pair("[", "[version]")}) {
    for (const std::string path : {"GetMetadataWithQueries=0", "GetMetadataWithQueries=1"}) {
      Application quoting(
          RealServerConnectionString("AdvancedProperties={" + path + ";quoting_identifiers=" + quote + "}"));
      EXPECT_EQ(GetInfo(quoting, SQL_IDENTIFIER_QUOTE_CHAR), quote) << path;
      // With this attribute, the arguments of SQLTables are identifiers and not search patterns,
      // so the quotes around the table's name must be understood as quotes and not as part of it.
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
