/*
 * Checks the ODBC catalog functions, chiefly SQLTables, SQLColumns and SQLGetTypeInfo, against
 * expected rows. The driver can read the catalog on two paths, and many tests loop over kPaths to
 * demand the same answer from both. A Call holds the arguments; Execute passes them to the driver,
 * and GetRows also fetches the result and closes the cursor, so that a statement can serve one
 * call after another. The tests of the Catalog fixture share tables that are created once, and
 * they compare complete lists of names, so a test that adds a table must drop it again.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <regex>
#include <thread>
#include <vector>

#include "Application.h"
#include "TemporaryFolder.h"

namespace Kovra {
namespace {

using Name = const char*;  // null for an omitted argument

// The values of SQL_ATTR_METADATA_ID.
constexpr SQLULEN kPatterns = SQL_FALSE, kIdentifiers = SQL_TRUE;

// A call of SQLTables or SQLColumns, with its expected result.
struct Call {
  enum Function { Tables, Columns } function;
  Name catalog, schema, table, last;  // `last` is the list of table types, or the column name.
  // Calls that leave out the last two members treat their arguments as patterns and expect nothing
  // by themselves.
  SQLULEN argumentsAreIdentifiers = kPatterns;
  std::string expected = {};  // the names of the tables or columns
};

// The schema of the tests' tables. A real server lists no files, so there the tables are views.
const std::string kSchema = IsRealServer() ? "dfs.tmp" : "shop";
const std::string kUpperCaseSchema = IsRealServer() ? "DFS.TMP" : "SHOP";

// One table in two spellings: Create uses `columns` on the test server and `selectList` on a real
// one. Both must yield the same column names in the same order, because the expected results are
// shared.
struct TestTable {
  std::string name;
  std::string columns;     // for CREATE TABLE
  std::string selectList;  // for a real server's view with the same columns
};

// The names contain every character that is special in patterns and in SQL.
const TestTable kTables[] = {
    {"a_b", "id INTEGER NOT NULL, `a_b` CHARACTER VARYING(20), axb DECIMAL TEXT(9,2)",
     "1 id, CAST(x AS VARCHAR(20)) a_b, CAST(x AS DECIMAL(9,2)) axb"},
    {"axb", "`it's` DATE, `50%` `INTERVAL YEAR TO MONTH`, `a\\b` BINARY VARYING(5)",
     "CAST(x AS DATE) `it's`, CAST(x AS INTERVAL MONTH) `50%`, CAST(x AS VARBINARY(5)) `a\\b`"},
    {"a\\b", "`Größe` DOUBLE, ` two words ` TIMESTAMP, `世🌍` BIGINT",
     "CAST(x AS DOUBLE) `Größe`, CAST(x AS TIMESTAMP) ` two words `, CAST(x AS BIGINT) `世🌍`"},
    {"it's", "anything", "x anything"},
    {"50%", "a NATIONAL CHARACTER VARYING(7)", "CAST(x AS CHAR(7)) a"},
    {"Größe 世🌍", "a BOOLEAN DEFAULT 1", "CAST(x AS BOOLEAN) a"},
    {"q`b`c", "a TIME", "CAST(x AS TIME) a"},
};

// A backtick within a quoted name is written twice, so q`b`c becomes shop.`q``b``c` on the test
// server.
std::string Qualify(const std::string& table) {
  return kSchema + ".`" + std::regex_replace(table, std::regex("`"), "``") + '`';
}

void Create(Application& application, const TestTable& table) {
  application.QueryValue(IsRealServer() ? "CREATE OR REPLACE VIEW " + Qualify(table.name) + " AS SELECT " +
                                              table.selectList + " FROM cp.`employee.json`"
                                        : "CREATE TABLE " + Qualify(table.name) + '(' + table.columns + ')');
}

void Drop(Application& application, const std::string& table) {
  application.QueryValue((IsRealServer() ? "DROP VIEW " : "DROP TABLE ") + Qualify(table));
}

// The driver reads the catalog on one of two paths: with metadata requests, or with queries on
// INFORMATION_SCHEMA.
constexpr const char* kPaths[] = {"GetMetadataWithQueries=0", "GetMetadataWithQueries=1;CastAnyToVarchar=1"};

// The braces keep the semicolons between the properties from ending the attribute, so
// "GetMetadataWithQueries=1;CastAnyToVarchar=1" arrives as one value.
std::string GetConnectionString(const std::string& advancedProperties) {
  return "DSN=Drill Sample;AdvancedProperties={" + advancedProperties + "}";
}

// The tables are created before the first test of the suite and dropped after the last. The view
// selects from a_b, so it is created after the tables and dropped before them.
class Catalog : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    Application application;
    for (const TestTable& table : kTables) Create(application, table);
    application.QueryValue("CREATE VIEW " + Qualify("view") + " AS SELECT id FROM " + Qualify("a_b"));
  }
  static void TearDownTestSuite() {
    Application application;
    application.QueryValue("DROP VIEW " + Qualify("view"));
    for (const TestTable& table : kTables) Drop(application, table.name);
  }
};

// Null names need their own text, because streaming a null char pointer is undefined behavior.
std::ostream& operator<<(std::ostream& stream, const Call& call) {
  for (const Name name : {call.catalog, call.schema, call.table, call.last})
    stream << (name ? name : "NULL") << " | ";
  return stream << (call.argumentsAreIdentifiers ? "identifiers" : "patterns");
}

SQLRETURN Execute(SQLHSTMT statement, const Call& call) {
  // The attribute stays set on the statement, so it is written before each call. Otherwise a call
  // with patterns would inherit the identifier mode of the call before it.
  SQLSetStmtAttr(statement, SQL_ATTR_METADATA_ID, SQLPOINTER(call.argumentsAreIdentifiers), 0);
  // A null name stays a null pointer, which ODBC takes as an omitted argument; "" is a different
  // case with results of its own. The cast is needed because the ODBC functions take pointers to
  // non-const text.
  const auto text = [](Name name) { return reinterpret_cast<SQLCHAR*>(const_cast<char*>(name)); };
  const auto function = call.function == Call::Tables ? SQLTables : SQLColumns;
  return function(statement, text(call.catalog), SQL_NTS, text(call.schema), SQL_NTS, text(call.table),
                  SQL_NTS, text(call.last), SQL_NTS);
}

using Row = std::vector<std::string>;

Row GetColumnNames(Application& application) {
  SQLSMALLINT count = 0;
  SQLNumResultCols(application.statement, &count);
  Row names;
  for (SQLSMALLINT i = 1; i <= count; ++i) {
    char name[100] = "";
    SQLColAttribute(application.statement, i, SQL_DESC_NAME, name, sizeof name, nullptr, nullptr);
    names.emplace_back(name);
  }
  return names;
}

// Reads the open result to its end and closes the cursor, so column names must be fetched before
// this call. An error during fetching also ends the loop, and shows up as missing rows in the
// caller's comparison.
std::vector<Row> FetchAll(Application& application) {
  SQLSMALLINT count = 0;
  SQLNumResultCols(application.statement, &count);
  std::vector<Row> rows;
  while (SQLFetch(application.statement) == SQL_SUCCESS) {
    Row& row = rows.emplace_back();
    for (SQLSMALLINT i = 1; i <= count; ++i) row.push_back(application.GetText(i));
  }
  application.Close();
  return rows;
}

// Returns the values of one column as a comma-separated list.
std::string JoinColumn(const std::vector<Row>& rows, std::size_t column) {
  std::string list;
  for (const Row& row : rows) list += (list.empty() ? "" : ", ") + row.at(column);
  return list;
}

std::vector<Row> GetRows(Application& application, const Call& call) {
  EXPECT_EQ(Execute(application.statement, call), SQL_SUCCESS) << call << '\n' << application.GetError();
  return FetchAll(application);
}

TEST_F(Catalog, IsTheSameOnBothPaths) {
  const std::string tables = "50%, Größe 世🌍, a\\b, a_b, axb, it's, q`b`c", all = tables + ", view";
  // The pattern is "sh%" on the test server and "df%" on a real one.
  const std::string quotedSchema = '`' + kSchema + '`', schemaPattern = kSchema.substr(0, 2) + '%';
  const Name schema = kSchema.c_str();
  // In a pattern, "_" matches one character, "%" matches any text, and a backslash makes the next
  // character literal. So "a_b" finds a\b, a_b and axb, while "a\_b" finds a_b alone. As
  // identifiers, names match literally, apart from enclosing backticks and trailing spaces: "50%
  // " finds 50%, and the schema "%" finds nothing. The expected names also fix the order of the
  // rows: the backslash sorts before "_", which sorts before "x". The schema pointers refer to the
  // strings declared above, which must outlive this array.
  const Call calls[] = {
      // Each argument is omitted, empty, "%", a pattern, or a pattern with escapes.
      {Call::Tables, nullptr, schema, nullptr, nullptr, kPatterns, all},
      {Call::Tables, "", schema, nullptr, nullptr, kPatterns, ""},
      {Call::Tables, "%", schema, nullptr, nullptr, kPatterns, all},
      {Call::Tables, "D_ILL", schemaPattern.c_str(), nullptr, nullptr, kPatterns, all},
      {Call::Tables, "D\\_ILL", schema, nullptr, nullptr, kPatterns, ""},
      {Call::Tables, nullptr, nullptr, "a%b", nullptr, kPatterns, "a\\b, a_b, axb"},
      {Call::Tables, nullptr, "", "a%b", nullptr, kPatterns, ""},
      {Call::Tables, nullptr, "s\\_op", "a%b", nullptr, kPatterns, ""},
      {Call::Tables, nullptr, "%", "a_b", nullptr, kPatterns, "a\\b, a_b, axb"},
      {Call::Tables, nullptr, "%", "a\\_b", nullptr, kPatterns, "a_b"},
      {Call::Tables, nullptr, "%", "a\\\\b", nullptr, kPatterns, "a\\b"},
      {Call::Tables, nullptr, "%", "50\\%", nullptr, kPatterns, "50%"},
      {Call::Tables, nullptr, "%", "it's", nullptr, kPatterns, "it's"},
      {Call::Tables, nullptr, "%", "Gr__e __", nullptr, kPatterns, "Größe 世🌍"},
      {Call::Tables, nullptr, "%", "", nullptr, kPatterns, ""},
      // Table types
      {Call::Tables, nullptr, schema, nullptr, "", kPatterns, all},
      {Call::Tables, nullptr, schema, nullptr, "%", kPatterns, all},
      {Call::Tables, nullptr, schema, nullptr, "TABLE, VIEW", kPatterns, all},
      {Call::Tables, nullptr, schema, nullptr, "'TABLE','VIEW'", kPatterns, all},
      {Call::Tables, nullptr, schema, nullptr, "TABLE,VIEW,", kPatterns, all},
      {Call::Tables, nullptr, schema, nullptr, "view", kPatterns, IsRealServer() ? all : "view"},
      {Call::Tables, nullptr, schema, nullptr, "SYNONYM, 'TABLE'", kPatterns, IsRealServer() ? "" : tables},
      // Identifiers
      {Call::Tables, "DRILL", schema, "a_b", nullptr, kIdentifiers, "a_b"},
      {Call::Tables, "DRILL", schema, "50%  ", nullptr, kIdentifiers, "50%"},
      {Call::Tables, "`DRILL`", quotedSchema.c_str(), "`a\\b`", nullptr, kIdentifiers, "a\\b"},
      {Call::Tables, "DRILL", "%", "a_b", nullptr, kIdentifiers, ""},
      {Call::Tables, "DRILL", schema, "q`b`c", nullptr, kIdentifiers, "q`b`c"},
      {Call::Tables, "DRILL", schema, "`q``b``c`", nullptr, kIdentifiers, "q`b`c"},
      // The names of catalogs and schemas are case-insensitive.
      {Call::Tables, "drill", kUpperCaseSchema.c_str(), nullptr, nullptr, kPatterns, all},
      {Call::Tables, "Drill", kUpperCaseSchema.c_str(), "axb", nullptr, kIdentifiers, "axb"},
      {Call::Columns, "drill", kUpperCaseSchema.c_str(), "it's", nullptr, kPatterns, "anything"},
      // The special forms that enumerate catalogs, table types and schemas
      {Call::Tables, "%", "", "", nullptr, kPatterns, "NULL"},
      {Call::Tables, "", "", "", "%", kPatterns, "NULL, NULL, NULL, NULL"},
      {Call::Tables, nullptr, "%", "", nullptr, kPatterns, ""},
      // Columns
      {Call::Columns, nullptr, schema, "a_b", nullptr, kPatterns,
       "Größe,  two words , 世🌍, id, a_b, axb, it's, 50%, a\\b"},
      {Call::Columns, "%", schema, "a\\_b", "%", kPatterns, "id, a_b, axb"},
      {Call::Columns, "", schema, "a\\_b", "%", kPatterns, ""},
      {Call::Columns, nullptr, schema, "", nullptr, kPatterns, ""},
      {Call::Columns, nullptr, schema, nullptr, "", kPatterns, ""},
      {Call::Columns, nullptr, nullptr, nullptr, "a_b", kPatterns, "a_b, axb, a\\b"},
      {Call::Columns, nullptr, nullptr, nullptr, "a\\_b", kPatterns, "a_b"},
      {Call::Columns, nullptr, nullptr, nullptr, "50\\%", kPatterns, "50%"},
      {Call::Columns, nullptr, nullptr, nullptr, "it's", kPatterns, "it's"},
      {Call::Columns, nullptr, nullptr, nullptr, " two%", kPatterns, " two words "},
      {Call::Columns, nullptr, nullptr, nullptr, "Gr__e", kPatterns, "Größe"},
      {Call::Columns, "DRILL", schema, "a_b", "a_b", kIdentifiers, "a_b"},
      {Call::Columns, "DRILL", schema, "it's", "anything", kIdentifiers, "anything"},
  };
  // Both ODBC versions run, because the version an application asks for changes some of the names
  // and type codes it receives.
  for (const SQLULEN version : {SQL_OV_ODBC3, SQL_OV_ODBC2}) {
    Application client(GetConnectionString(kPaths[0]), version),
        queries(GetConnectionString(kPaths[1]), version);
    for (const Call& call : calls) {
      SCOPED_TRACE(testing::Message() << (call.function == Call::Tables ? "SQLTables" : "SQLColumns") << " "
                                      << call << ", ODBC " << version);
      std::vector<Row> rows = GetRows(client, call);
      // The expected names are checked on the metadata path alone. The other path is then compared
      // with these rows cell by cell, which covers its names as well.
      EXPECT_EQ(JoinColumn(rows, call.function == Call::Tables ? 2 : 3), call.expected);

      // The path with queries returns no COLUMN_DEF, and reports the type ANY as CHARACTER VARYING.
      if (call.function == Call::Columns) {
        // Cell 12 is COLUMN_DEF and cell 5 is TYPE_NAME. The known differences are evened out
        // here, after the check of the names, so a difference in another cell still fails the
        // test.
        for (Row& row : rows) {
          row[12] = "NULL";
          if (row[5] == "ANY") row[5] = "CHARACTER VARYING";
        }
      }
      EXPECT_EQ(GetRows(queries, call), rows);
    }
  }
}

// Returns the open result as lines: the column names, then each row.
std::vector<std::string> FetchLines(Application& application) {
  // The names must be read first, since FetchAll closes the cursor.
  std::vector<Row> rows{GetColumnNames(application)};
  std::ranges::move(FetchAll(application), std::back_inserter(rows));
  std::vector<std::string> lines;
  for (const Row& row : rows) {
    std::string& line = lines.emplace_back();
    // The schema's name differs between the two kinds of server, so it is replaced by "S". The
    // cells DRILL, shop, a_b become "DRILL|S|a_b".
    for (const std::string& cell : row) line += (line.empty() ? "" : "|") + (cell == kSchema ? "S" : cell);
  }
  return lines;
}

// The pattern "a_b" selects three tables with nine columns, whose rows are compared in full. Some
// numbers are derived from the declared type: CHARACTER VARYING(20) has a size of 20 and a buffer
// of 80 bytes, four for each character, and DECIMAL(9,2) needs 11 bytes for nine digits, a sign
// and a point. BINARY VARYING(5) is reported with 65536, not with its declared length.
TEST_F(Catalog, ColumnsHaveTheValuesThatOdbcDefines) {
  for (const SQLULEN version : {SQL_OV_ODBC3, SQL_OV_ODBC2}) {
    // ODBC 2 applications get the older column names and the older codes for date and time types,
    // such as 9 instead of 91 for DATE.
    const auto pick = [&](std::string odbc3, std::string odbc2) {
      return version == SQL_OV_ODBC3 ? odbc3 : odbc2;
    };
    // clang-format off
    const std::vector<std::string> expected = {
        pick("TABLE_CAT|TABLE_SCHEM|TABLE_NAME|COLUMN_NAME|DATA_TYPE|TYPE_NAME|COLUMN_SIZE|BUFFER_LENGTH|DECIMAL_DIGITS|NUM_PREC_RADIX|",
             "TABLE_QUALIFIER|TABLE_OWNER|TABLE_NAME|COLUMN_NAME|DATA_TYPE|TYPE_NAME|PRECISION|LENGTH|SCALE|RADIX|") +
            "NULLABLE|REMARKS|COLUMN_DEF|SQL_DATA_TYPE|SQL_DATETIME_SUB|CHAR_OCTET_LENGTH|" +
            pick("ORDINAL_POSITION", "SEQ_IN_INDEX") + "|IS_NULLABLE|USER_DATA_TYPE",
        "DRILL|S|a\\b|Größe|8|DOUBLE|15|8|NULL|10|1|NULL|NULL|8|NULL|NULL|1|YES|0",
        "DRILL|S|a\\b| two words |" + pick("93", "11") + "|TIMESTAMP|23|16|3|NULL|1|NULL|NULL|9|3|NULL|2|YES|0",
        "DRILL|S|a\\b|世🌍|-5|BIGINT|19|20|0|10|1|NULL|NULL|-5|NULL|NULL|3|YES|0",
        "DRILL|S|a_b|id|4|INTEGER|10|4|0|10|0|NULL|NULL|4|NULL|NULL|1|NO|0",
        "DRILL|S|a_b|a_b|12|CHARACTER VARYING|20|80|NULL|NULL|1|NULL|NULL|12|NULL|80|2|YES|0",
        "DRILL|S|a_b|axb|3|DECIMAL|9|11|2|10|1|NULL|NULL|3|NULL|NULL|3|YES|0",
        "DRILL|S|axb|it's|" + pick("91", "9") + "|DATE|10|6|NULL|NULL|1|NULL|NULL|9|1|NULL|1|YES|0",
        "DRILL|S|axb|50%|107|INTERVAL YEAR TO MONTH|12|34|0|NULL|1|NULL|NULL|10|7|NULL|2|YES|0",
        "DRILL|S|axb|a\\b|-3|BINARY VARYING|65536|65536|NULL|NULL|1|NULL|NULL|-3|NULL|65536|3|YES|0",
    };
    // clang-format on
    for (const char* path : kPaths) {
      Application application(GetConnectionString(path), version);
      Execute(application.statement, {Call::Columns, nullptr, kSchema.c_str(), "a_b", nullptr});
      EXPECT_EQ(FetchLines(application), expected) << path << ", ODBC " << version;
    }
  }
}

TEST(TypeInfo, HasTheValuesThatOdbcDefines) {
  for (const SQLULEN version : {SQL_OV_ODBC3, SQL_OV_ODBC2}) {
    const auto pick = [&](std::string odbc3, std::string odbc2) {
      return version == SQL_OV_ODBC3 ? odbc3 : odbc2;
    };
    // clang-format off
    const std::string names =
        "TYPE_NAME|DATA_TYPE|" + pick("COLUMN_SIZE", "PRECISION") +
        "|LITERAL_PREFIX|LITERAL_SUFFIX|CREATE_PARAMS|NULLABLE|CASE_SENSITIVE|SEARCHABLE|UNSIGNED_ATTRIBUTE|" +
        pick("FIXED_PREC_SCALE|AUTO_UNIQUE_VALUE", "MONEY|AUTO_INCREMENT") +
        "|LOCAL_TYPE_NAME|MINIMUM_SCALE|MAXIMUM_SCALE|SQL_DATA_TYPE|SQL_DATETIME_SUB|" +
        pick("NUM_PREC_RADIX", "RADIX") + "|INTERVAL_PRECISION|USER_DATA_TYPE";
    // Each pair names the type to ask for and the first row that must come back. SQL_TYPE_TIME is
    // requested in both versions, but an ODBC 2 application must see the code 10 in the row, not
    // 92.
    const std::pair<SQLSMALLINT, std::string> firstRows[] = {
        {SQL_VARCHAR, "CHARACTER VARYING|12|2147483647|'|'|max length|1|1|3|NULL|0|NULL|VARCHAR|NULL|NULL|12|NULL|NULL|NULL|0"},
        {SQL_INTEGER, "INTEGER|4|10|NULL|NULL|NULL|1|0|2|0|0|NULL|INTEGER|NULL|NULL|4|NULL|10|NULL|0"},
        {SQL_DOUBLE, "DOUBLE|8|53|NULL|NULL|NULL|1|0|2|0|0|NULL|DOUBLE|0|0|8|NULL|2|NULL|0"},
        {SQL_DECIMAL, "DECIMAL|3|38|NULL|NULL|precision,scale|1|0|2|0|0|NULL|DECIMAL|0|38|3|NULL|10|NULL|0"},
        {SQL_TYPE_TIME, "TIME|" + pick("92", "10") + "|12|'|'|NULL|1|0|2|NULL|0|NULL|" + pick("TYPE_TIME", "TIME") + "|0|3|9|2|NULL|NULL|0"},
    };
    // clang-format on
    Application application("DSN=Drill Sample", version);
    for (const auto& [type, row] : firstRows) {
      SQLGetTypeInfo(application.statement, type);
      std::vector<std::string> lines = FetchLines(application);
      // This keeps the line of names and the first row. If no row came back, an empty line is
      // added, so the comparison fails instead of reading past the end.
      lines.resize(2);
      EXPECT_THAT(lines, testing::ElementsAre(names, row)) << "ODBC " << version;
    }
  }
}

// SQLite accepts any numbers in the declaration of a type.
TEST_F(SampleData, AbsurdColumnSizesDontOverflow) {
  Application owner;
  Create(owner, {"absurd",
                 "a CHARACTER VARYING(2147483647), b CHARACTER VARYING(-2147483648), "
                 "c DECIMAL TEXT(2147483647,65537), d INTERVAL(2147483647)",
                 ""});
  for (const char* path : kPaths) {
    Application application(GetConnectionString(path));
    const std::vector<Row> rows = GetRows(application, {Call::Columns, nullptr, nullptr, "absurd", nullptr});
    // Column b has a negative length and is reported with 65536. The scale of c doesn't fit into
    // 16 bits, where 65537 would turn into 1, and its size and buffer length are NULL.
    EXPECT_EQ(JoinColumn(rows, 6), "2147483647, 65536, NULL, 25") << path;
    // Four bytes for each of 2147483647 characters would overflow a 32-bit integer, so the length
    // stops at 2147483644, the largest multiple of 4 that fits. For b, 65536 times 4 gives 262144.
    EXPECT_EQ(JoinColumn(rows, 7), "2147483644, 262144, NULL, 34") << path;
    EXPECT_EQ(JoinColumn(rows, 8), "NULL, NULL, 10, 6") << path;
  }
  Drop(owner, "absurd");
}

// The rows are first read in full, then the same call is repeated once per column with just that
// column bound. Each value must be the same without its neighbors being read.
TEST_F(Catalog, ColumnsCanBeReadAlone) {
  const Call call{Call::Columns, nullptr, kSchema.c_str(), nullptr, nullptr};
  for (const char* path : kPaths) {
    Application application(GetConnectionString(path));
    const std::vector<Row> rows = GetRows(application, call);
    // The loop below takes the number of columns from the first row, so there must be one.
    ASSERT_FALSE(rows.empty());
    for (SQLUSMALLINT column = 1; column <= rows[0].size(); ++column) {
      char text[100];
      SQLLEN length = 0;
      SQLBindCol(application.statement, column, SQL_C_CHAR, text, sizeof text, &length);
      ASSERT_EQ(Execute(application.statement, call), SQL_SUCCESS) << application.GetError();
      for (const Row& row : rows) {
        ASSERT_EQ(SQLFetch(application.statement), SQL_SUCCESS) << application.GetError();
        // The cells from FetchAll hold the text "NULL" for a null value, so a null indicator is
        // mapped to the same text.
        EXPECT_EQ(length == SQL_NULL_DATA ? "NULL" : text, row[column - 1]) << "column " << column;
      }
      application.Close();
      // The buffers live for one pass of the loop. Without unbinding, the next fetch would write
      // to variables that no longer exist.
      SQLFreeStmt(application.statement, SQL_UNBIND);
    }
  }
}

// SQLColumns must describe a table's columns as the result of a query on that table does.
TEST(CatalogColumns, MatchTheColumnsOfAResult) {
  Application result;
  std::vector<std::pair<Name, Name>> tables = {{"cp", "employee.json"}, {"sample", "types"}};
  // The sample tables are replaced by a view on a real server. It has one column per type, each
  // made by a cast, and is dropped at the end of the test.
  if (IsRealServer()) {
    tables = {{kSchema.c_str(), "types"}};
    std::string selectList = "CAST(x AS BOOLEAN)";
    for (const char* type :
         {"INTEGER", "BIGINT", "FLOAT", "DOUBLE", "DECIMAL(20,3)", "VARCHAR(7)", "VARBINARY(65536)", "DATE",
          "TIME", "TIMESTAMP", "INTERVAL YEAR", "INTERVAL DAY(3) TO HOUR"})
      selectList += std::string(", CAST(x AS ") + type + ')';
    Create(result, {"types", "", selectList});
  }
  for (const char* path : kPaths) {
    Application catalog(GetConnectionString(path));
    for (const auto& [schema, table] : tables) {
      ASSERT_EQ(result.Execute(std::string("SELECT * FROM ") + schema + ".`" + table + '`'), SQL_SUCCESS)
          << result.GetError();
      ASSERT_EQ(SQLFetch(result.statement), SQL_SUCCESS);
      SQLUSMALLINT position = 0;
      // The rows of SQLColumns are paired with the columns of the result by position, so both must
      // follow the order of the table's columns. Comparing the names exposes a shift.
      for (const Row& row : GetRows(catalog, {Call::Columns, nullptr, schema, table, nullptr})) {
        SCOPED_TRACE(row[3] + " " + row[5]);
        char name[100];
        SQLSMALLINT type, digits, nullable;
        SQLULEN size;
        SQLLEN bytes;
        ASSERT_EQ(SQLDescribeCol(result.statement, ++position, reinterpret_cast<SQLCHAR*>(name), sizeof name,
                                 nullptr, &type, &size, &digits, &nullable),
                  SQL_SUCCESS);
        SQLColAttribute(result.statement, position, SQL_DESC_OCTET_LENGTH, nullptr, 0, nullptr, &bytes);
        EXPECT_EQ(name, row[3]);
        EXPECT_EQ(std::to_string(type), row[4]);
        // For floating-point types, SQLColumns counts decimal digits and SQLDescribeCol counts bits.
        if (type != SQL_REAL && type != SQL_DOUBLE) {
          EXPECT_EQ(std::to_string(size), row[6]);
        }
        if (type != SQL_WVARCHAR) {
          EXPECT_EQ(std::to_string(bytes), row[7]);
        }
        // SQLDescribeCol has no null value for the digits and reports 0 where SQLColumns returns
        // NULL.
        EXPECT_EQ(std::to_string(digits), row[8] == "NULL" ? "0" : row[8]);
      }
      SQLSMALLINT count = 0;
      SQLNumResultCols(result.statement, &count);
      // The loop visits just the columns that SQLColumns returned. Equal counts show that the
      // result has no others.
      EXPECT_EQ(position, count);
      result.Close();
    }
  }
  if (IsRealServer()) Drop(result, "types");
}

TEST_F(Catalog, SettingsIncludeAndExcludeSchemasInAnyCase) {
  // With an empty catalog and table, the schema "%" makes SQLTables enumerate the schemas. The
  // second call checks that the settings filter the tables too.
  const Call schemas{Call::Tables, "", "%", "", nullptr},
      tables{Call::Tables, nullptr, nullptr, "a%b", nullptr};
  // The names are written in a different case than the server's, and with a space after the comma,
  // and must still match.
  const std::string list = kUpperCaseSchema + ", Information_Schema";
  Application all, some(GetConnectionString("IncludedSchemas=" + list)),
      others(GetConnectionString("ExcludedSchemas=" + list));
  std::vector<Row> included, excluded;
  // The unfiltered list is split by the same rule that the settings should apply. The order of the
  // rows is kept, so each half can be compared directly with a filtered connection.
  for (const Row& row : GetRows(all, schemas)) {
    const bool isListed = row[1] == kSchema || strcasecmp(row[1].c_str(), "information_schema") == 0;
    (isListed ? included : excluded).push_back(row);
  }
  EXPECT_EQ(included.size(), 2u);
  EXPECT_EQ(GetRows(some, schemas), included);
  EXPECT_EQ(GetRows(others, schemas), excluded);

  EXPECT_EQ(JoinColumn(GetRows(some, tables), 2), "a\\b, a_b, axb");
  // The new table is created on another connection after `some` has already listed its tables, so
  // a stale list would be noticed. It comes first because "9" sorts before the backslash.
  Create(all, {"a9b", "id INTEGER", "1 id"});
  EXPECT_EQ(JoinColumn(GetRows(some, tables), 2), "a9b, a\\b, a_b, axb");
  EXPECT_EQ(JoinColumn(GetRows(others, tables), 2), "");
  Drop(all, "a9b");
}

TEST_F(Catalog, AnOmittedCatalogIsTheCurrentOne) {
  for (const char* path : kPaths) {
    Application application(GetConnectionString(path) + ";Catalog=drill");
    const auto list = [&](Name catalog) {
      return JoinColumn(GetRows(application, {Call::Tables, catalog, nullptr, "a%b", nullptr}), 2);
    };
    EXPECT_EQ(list(nullptr), "a\\b, a_b, axb");
    // The current catalog is a name, not a pattern. If "%" were matched as a pattern, the next
    // call would find the tables of DRILL.
    ASSERT_EQ(SQLSetConnectAttr(application.connection, SQL_ATTR_CURRENT_CATALOG, ToSql("%"), SQL_NTS),
              SQL_SUCCESS)
        << GetDiagnostic(SQL_HANDLE_DBC, application.connection);
    EXPECT_EQ(list(nullptr), "");
    // An empty catalog asks for tables that have none, whatever the current catalog is, and an
    // explicit name also takes precedence over the current one.
    EXPECT_EQ(list(""), "");
    EXPECT_EQ(list("DRILL"), "a\\b, a_b, axb");
  }
}

// The error comes from a database file that can't be opened.
TEST_F(SampleData, CatalogFunctionsReportTheServersErrors) {
  const TemporaryFolder folder;
  folder.Write("broken.db", std::string(5000, 'x'));
  for (const char* path : kPaths) {
    Application application(GetConnectionString("dataFolder=" + folder.GetPath("") + ';' + path));
    EXPECT_EQ(SQLTables(application.statement, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0), SQL_ERROR);
    EXPECT_THAT(application.GetError(), testing::StartsWith("HY000"));
    EXPECT_THAT(application.GetError(), testing::HasSubstr("broken.db: file is not a database"));
  }
}

// Opens a connection of its own, expects the call to fail with the given SQLSTATE and text, and
// then runs another function on the same statement. The error must be read before that, because
// the next call clears it.
void ExpectError(const std::string& advancedProperties, const Call& call, const std::string& state,
                 const std::string& text) {
  Application application(GetConnectionString(advancedProperties));
  EXPECT_EQ(Execute(application.statement, call), SQL_ERROR) << advancedProperties;
  EXPECT_THAT(application.GetError(), testing::AllOf(testing::StartsWith(state), testing::HasSubstr(text)));
  // The statement can be used again.
  EXPECT_EQ(SQLGetTypeInfo(application.statement, SQL_BIT), SQL_SUCCESS) << application.GetError();
  // SQLGetTypeInfo lists two rows for SQL_BIT, so the count shows a complete result after the
  // failure.
  EXPECT_EQ(FetchAll(application).size(), 2u);
}

TEST_F(SampleData, CatalogFunctionsTimeOutAndCanBeCanceled) {
  for (const std::string path : kPaths) {
    SCOPED_TRACE(path);
    const Call tables{Call::Tables, nullptr, nullptr, "a%b", nullptr};
    // The server's delay of 1500 ms exceeds the query timeout of one second. The handshake timeout
    // is set far higher, so that it can't be the one that expires.
    ExpectError(path + ";HandshakeTimeout=60;delayMs=1500;QueryTimeout=1", tables, "HYT00", "1 seconds");

    Application application(GetConnectionString(path + ";HandshakeTimeout=60;delayMs=2000"));
    // The cancellation comes after 300 ms, well within the delay of 2000 ms, so the call is still
    // waiting for the server.
    std::jthread canceler = CancelAfter(application.statement, std::chrono::milliseconds(300));
    EXPECT_EQ(Execute(application.statement, tables), SQL_ERROR);
    // The thread must be finished before the error is read, so that SQLCancel isn't still working
    // on the statement.
    canceler.join();
    EXPECT_THAT(application.GetError(), testing::StartsWith("HY008"));
  }
}

TEST(CatalogArguments, AreChecked) {
  // A backslash may escape "_", "%" or another backslash. Before a "b" it is an invalid escape,
  // which ODBC reports as 22025; the table a\b has to be written with two backslashes in a
  // pattern.
  for (const char* path : kPaths)
    ExpectError(path, {Call::Tables, nullptr, nullptr, "a\\b", nullptr}, "22025", "a\\b");

  // The length limit counts only the characters that a pattern must match, without escapes and "%".
  Application application(GetConnectionString("") + ";MaxTableNameLen=5");
  // The pattern has seven characters, but the escaping backslash and the "%" don't count. That
  // leaves "ab_cd" with five, exactly the limit.
  EXPECT_EQ(
      Execute(application.statement, {Call::Tables, nullptr, nullptr, "ab\\_cd%", nullptr, kPatterns, ""}),
      SQL_SUCCESS)
      << application.GetError();
  application.Close();
  // SQLPrimaryKeys takes a plain name instead of a pattern, so all seven characters of the same
  // text count, and the limit of five is exceeded.
  EXPECT_EQ(SQLPrimaryKeys(application.statement, nullptr, 0, nullptr, 0, ToSql("ab\\_cd%"), SQL_NTS),
            SQL_ERROR);
  EXPECT_THAT(application.GetError(), testing::StartsWith("HY090"));
}

TEST(InformationSchema, IsListedByEveryServer) {
  const Name schema = "INFORMATION\\_SCHEMA";
  for (const char* path : kPaths) {
    SCOPED_TRACE(path);
    Application application(GetConnectionString(path));
    // An empty catalog, schema and table with the type "%" enumerate the table types, which are in
    // cell 3.
    EXPECT_EQ(JoinColumn(GetRows(application, {Call::Tables, "", "", "", "%"}), 3),
              "SYSTEM TABLE, SYSTEM VIEW, TABLE, VIEW");
    // The type may be given as "%", by its exact name, or quoted in lower case with an underscore
    // for the space. Each form must find the one table that matches "_ABLES".
    for (const Name types : {"%", "SYSTEM TABLE", "'system_table'"}) {
      const std::vector<Row> rows = GetRows(application, {Call::Tables, nullptr, schema, "_ABLES", types});
      EXPECT_EQ(JoinColumn(rows, 2) + ": " + JoinColumn(rows, 3), "TABLES: SYSTEM TABLE") << types;
    }
    EXPECT_EQ(JoinColumn(GetRows(application, {Call::Columns, nullptr, schema, "SCHEMATA", nullptr}), 3),
              "CATALOG_NAME, SCHEMA_NAME, SCHEMA_OWNER, TYPE, IS_MUTABLE");
  }
}

// SQLite's ODBC driver serves as a reference for the column names. The Drill driver may append further
// columns.
TEST(CatalogColumns, HaveTheNamesThatOdbcDefines) {
  Application ours, theirs("Driver=libsqlite3odbc.so;Database=:memory:");
  // The cursor is closed after the names are read, because the same statement runs the next
  // function.
  const auto getNames = [](Application& application) {
    const Row names = GetColumnNames(application);
    application.Close();
    return names;
  };
  // The text is kept in a variable that outlives the calls below, since they all use the pointer
  // made from it.
  const std::string name = "t";
  SQLCHAR* const table = ToSql(name);
  const std::function<SQLRETURN(SQLHSTMT)> calls[] = {
      [&](SQLHSTMT statement) { return SQLTables(statement, nullptr, 0, nullptr, 0, table, 1, nullptr, 0); },
      [&](SQLHSTMT statement) { return SQLTablePrivileges(statement, nullptr, 0, nullptr, 0, table, 1); },
      [&](SQLHSTMT statement) { return SQLColumns(statement, nullptr, 0, nullptr, 0, table, 1, nullptr, 0); },
      [&](SQLHSTMT statement) {
        return SQLForeignKeys(statement, nullptr, 0, nullptr, 0, table, 1, nullptr, 0, nullptr, 0, nullptr,
                              0);
      },
      [&](SQLHSTMT statement) { return SQLPrimaryKeys(statement, nullptr, 0, nullptr, 0, table, 1); },
      [&](SQLHSTMT statement) {
        return SQLStatistics(statement, nullptr, 0, nullptr, 0, table, 1, SQL_INDEX_ALL, SQL_QUICK);
      },
      [&](SQLHSTMT statement) { return SQLProcedures(statement, nullptr, 0, nullptr, 0, nullptr, 0); },
      [&](SQLHSTMT statement) {
        return SQLProcedureColumns(statement, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0);
      },
      [&](SQLHSTMT statement) { return SQLGetTypeInfo(statement, SQL_ALL_TYPES); },
  };
  for (const auto& call : calls) {
    ASSERT_EQ(call(ours.statement), SQL_SUCCESS) << ours.GetError();
    ASSERT_EQ(call(theirs.statement), SQL_SUCCESS) << theirs.GetError();
    const std::vector<std::string> names = getNames(theirs);
    std::vector<std::string> first = getNames(ours);
    // The check comes before resize, which would fill a list that is too short with empty names.
    ASSERT_GE(first.size(), names.size());
    first.resize(names.size());
    EXPECT_EQ(first, names);
  }
}

}  // namespace
}  // namespace Kovra
