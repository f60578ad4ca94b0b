#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <thread>
#include <vector>

#include "Application.h"
#include "TemporaryFolder.h"

namespace Kovra {
namespace {

using Name = const char*;  // null: left out

struct Call {
  enum Function { Tables, Columns } function;
  Name catalog, schema, table, last;  // the last is a list of table types or a column
  SQLULEN takesIdentifiers = SQL_FALSE;
  std::string expected;  // the names of the tables or columns
};

// Tables whose names have everything that is special in patterns and in SQL, in the schema "shop".
class Catalog : public SampleData {
 protected:
  static void SetUpTestSuite() {
    if (!kConfiguration.HasSampleData()) return;
    Application application;
    for (const char* sql : {
             "CREATE TABLE shop.a_b(id INTEGER NOT NULL, `a_b` CHARACTER VARYING(20), axb DECIMAL TEXT(9,2))",
             "CREATE TABLE shop.axb(`it's` DATE, `50%` `INTERVAL YEAR TO MONTH`, `a\\b` BINARY VARYING(5))",
             "CREATE TABLE shop.`it's`(anything)",
             "CREATE TABLE shop.`50%`(a NATIONAL CHARACTER VARYING(7))",
             "CREATE TABLE shop.`a\\b`(`Größe` DOUBLE, ` two words ` TIMESTAMP, `世🌍` BIGINT DEFAULT 1)",
             "CREATE TABLE shop.`Größe 世🌍`(a BOOLEAN)",
             "CREATE VIEW shop.aview AS SELECT id FROM shop.a_b",
         })
      application.Ask(sql);
  }

  static std::string GetConnectionString(const std::string& settings) {
    return "DSN=Drill Sample;AdvancedProperties={" + settings + "}";
  }
};

std::ostream& operator<<(std::ostream& stream, const Call& call) {
  for (const Name name : {call.catalog, call.schema, call.table, call.last})
    stream << (name ? name : "NULL") << " | ";
  return stream << (call.takesIdentifiers ? "identifiers" : "patterns");
}

SQLRETURN Execute(SQLHSTMT statement, const Call& call) {
  SQLSetStmtAttr(statement, SQL_ATTR_METADATA_ID, SQLPOINTER(call.takesIdentifiers), 0);
  const auto text = [](Name name) { return reinterpret_cast<SQLCHAR*>(const_cast<char*>(name)); };
  const auto function = call.function == Call::Tables ? SQLTables : SQLColumns;
  return function(statement, text(call.catalog), SQL_NTS, text(call.schema), SQL_NTS, text(call.table),
                  SQL_NTS, text(call.last), SQL_NTS);
}

using Row = std::vector<std::string>;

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

// The cells of one column, in order.
std::string List(const std::vector<Row>& rows, std::size_t column) {
  std::string list;
  for (const Row& row : rows) list += (list.empty() ? "" : ", ") + row.at(column);
  return list;
}

TEST_F(Catalog, IsTheSameOnBothRoads) {
  static constexpr char kAll[] = "50%, Größe 世🌍, a\\b, a_b, axb, it's, aview";
  const std::string tables = "50%, Größe 世🌍, a\\b, a_b, axb, it's";
  const Call calls[] = {
      // Each argument left out, empty, everything, a pattern, a pattern with escapes
      {Call::Tables, nullptr, "shop", nullptr, nullptr, SQL_FALSE, kAll},
      {Call::Tables, "", "shop", nullptr, nullptr, SQL_FALSE, ""},
      {Call::Tables, "%", "shop", nullptr, nullptr, SQL_FALSE, kAll},
      {Call::Tables, "D_ILL", "sh%", nullptr, nullptr, SQL_FALSE, kAll},
      {Call::Tables, "D\\_ILL", "shop", nullptr, nullptr, SQL_FALSE, ""},
      {Call::Tables, nullptr, nullptr, "a%b", nullptr, SQL_FALSE, "a\\b, a_b, axb"},
      {Call::Tables, nullptr, "", "a%b", nullptr, SQL_FALSE, ""},
      {Call::Tables, nullptr, "s\\_op", "a%b", nullptr, SQL_FALSE, ""},
      {Call::Tables, nullptr, "%", "a_b", nullptr, SQL_FALSE, "a\\b, a_b, axb"},
      {Call::Tables, nullptr, "%", "a\\_b", nullptr, SQL_FALSE, "a_b"},
      {Call::Tables, nullptr, "%", "a\\\\b", nullptr, SQL_FALSE, "a\\b"},
      {Call::Tables, nullptr, "%", "50\\%", nullptr, SQL_FALSE, "50%"},
      {Call::Tables, nullptr, "%", "it's", nullptr, SQL_FALSE, "it's"},
      {Call::Tables, nullptr, "%", "Gr__e __", nullptr, SQL_FALSE, "Größe 世🌍"},
      {Call::Tables, nullptr, "%", "", nullptr, SQL_FALSE, ""},
      // Table types
      {Call::Tables, nullptr, "shop", nullptr, "", SQL_FALSE, kAll},
      {Call::Tables, nullptr, "shop", nullptr, "%", SQL_FALSE, kAll},
      {Call::Tables, nullptr, "shop", nullptr, "TABLE, VIEW", SQL_FALSE, kAll},
      {Call::Tables, nullptr, "shop", nullptr, "'TABLE','VIEW'", SQL_FALSE, kAll},
      {Call::Tables, nullptr, "shop", nullptr, "TABLE,VIEW,", SQL_FALSE, kAll},
      {Call::Tables, nullptr, "shop", nullptr, "view", SQL_FALSE, "aview"},
      {Call::Tables, nullptr, "shop", nullptr, "SYNONYM, 'TABLE'", SQL_FALSE, tables},
      // Identifiers
      {Call::Tables, "DRILL", "shop", "a_b", nullptr, SQL_TRUE, "a_b"},
      {Call::Tables, "DRILL", "shop", "50%  ", nullptr, SQL_TRUE, "50%"},
      {Call::Tables, "`DRILL`", "`shop`", "`a\\b`", nullptr, SQL_TRUE, "a\\b"},
      {Call::Tables, "DRILL", "%", "a_b", nullptr, SQL_TRUE, ""},
      // The forms for lists
      {Call::Tables, "%", "", "", nullptr, SQL_FALSE, "NULL"},
      {Call::Tables, "", "%", "", nullptr, SQL_FALSE, "NULL, NULL, NULL, NULL, NULL"},
      {Call::Tables, "", "", "", "%", SQL_FALSE, "NULL, NULL, NULL, NULL"},
      {Call::Tables, nullptr, "%", "", nullptr, SQL_FALSE, ""},
      // Columns
      {Call::Columns, nullptr, "shop", "a_b", nullptr, SQL_FALSE,
       "Größe,  two words , 世🌍, id, a_b, axb, it's, 50%, a\\b"},
      {Call::Columns, "%", "shop", "a\\_b", "%", SQL_FALSE, "id, a_b, axb"},
      {Call::Columns, "", "shop", "a\\_b", "%", SQL_FALSE, ""},
      {Call::Columns, nullptr, "shop", "", nullptr, SQL_FALSE, ""},
      {Call::Columns, nullptr, "shop", nullptr, "", SQL_FALSE, ""},
      {Call::Columns, nullptr, nullptr, nullptr, "a_b", SQL_FALSE, "a_b, axb, a\\b"},
      {Call::Columns, nullptr, nullptr, nullptr, "a\\_b", SQL_FALSE, "a_b"},
      {Call::Columns, nullptr, nullptr, nullptr, "50\\%", SQL_FALSE, "50%"},
      {Call::Columns, nullptr, nullptr, nullptr, "it's", SQL_FALSE, "it's"},
      {Call::Columns, nullptr, nullptr, nullptr, " two%", SQL_FALSE, " two words "},
      {Call::Columns, nullptr, nullptr, nullptr, "Gr__e", SQL_FALSE, "Größe"},
      {Call::Columns, "DRILL", "shop", "a_b", "a_b", SQL_TRUE, "a_b"},
      {Call::Columns, "DRILL", "shop", "it's", "anything", SQL_TRUE, "anything"},
  };
  for (const SQLULEN version : {SQL_OV_ODBC3, SQL_OV_ODBC2}) {
    Application client(GetConnectionString(""), version),
        queries(GetConnectionString("GetMetadataWithQueries=1"), version);
    for (const Call& call : calls) {
      SCOPED_TRACE(testing::Message() << (call.function == Call::Tables ? "SQLTables" : "SQLColumns") << " "
                                      << call << ", ODBC " << version);
      ASSERT_EQ(Execute(client.statement, call), SQL_SUCCESS) << client.GetError();
      std::vector<Row> rows = FetchAll(client);
      EXPECT_EQ(List(rows, call.function == Call::Tables ? 2 : 3), call.expected);

      // Queries don't ask for defaults, and show columns that can hold anything as texts.
      if (call.function == Call::Columns) {
        for (Row& row : rows) {
          row[12] = "NULL";
          if (row[5] == "ANY") row[5] = "CHARACTER VARYING";
        }
      }
      ASSERT_EQ(Execute(queries.statement, call), SQL_SUCCESS) << queries.GetError();
      EXPECT_EQ(FetchAll(queries), rows);
    }
  }
}

TEST_F(Catalog, ColumnsCanBeReadAlone) {
  const Call call{Call::Columns, nullptr, "shop", nullptr, nullptr, SQL_FALSE, ""};
  for (const char* settings : {"", "GetMetadataWithQueries=1"}) {
    Application application(GetConnectionString(settings));
    ASSERT_EQ(Execute(application.statement, call), SQL_SUCCESS) << application.GetError();
    const std::vector<Row> rows = FetchAll(application);
    for (SQLUSMALLINT column = 1; column <= rows[0].size(); ++column) {
      char text[100];
      SQLLEN length = 0;
      SQLBindCol(application.statement, column, SQL_C_CHAR, text, sizeof text, &length);
      ASSERT_EQ(Execute(application.statement, call), SQL_SUCCESS) << application.GetError();
      for (const Row& row : rows) {
        ASSERT_EQ(SQLFetch(application.statement), SQL_SUCCESS) << application.GetError();
        EXPECT_EQ(length == SQL_NULL_DATA ? "NULL" : text, row[column - 1]) << "column " << column;
      }
      application.Close();
      SQLFreeStmt(application.statement, SQL_UNBIND);
    }
  }
}

// What SQLColumns says of a table has to be what its rows turn out to be.
TEST_F(SampleData, ColumnsAreListedAsResultsHaveThem) {
  for (const char* settings : {"", "GetMetadataWithQueries=1"}) {
    const std::string connection = std::string("DSN=Drill Sample;AdvancedProperties=") + settings;
    Application catalog(connection), result(connection);
    for (const char* table : {"cp.`employee.json`", "sample.types"}) {
      ASSERT_EQ(result.Execute(std::string("SELECT * FROM ") + table), SQL_SUCCESS) << result.GetError();
      ASSERT_EQ(SQLFetch(result.statement), SQL_SUCCESS);
      const bool isTypes = table[0] == 's';
      ASSERT_EQ(Execute(catalog.statement,
                        {Call::Columns, nullptr, isTypes ? "sample" : "cp", nullptr, nullptr, SQL_FALSE, ""}),
                SQL_SUCCESS);
      SQLUSMALLINT position = 0;
      for (const Row& row : FetchAll(catalog)) {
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
        // These have decimal digits here, and bits there.
        if (type != SQL_REAL && type != SQL_DOUBLE) {
          EXPECT_EQ(std::to_string(size), row[6]);
        }
        if (type != SQL_WVARCHAR) {
          EXPECT_EQ(std::to_string(bytes), row[7]);
        }
        EXPECT_EQ(std::to_string(digits), row[8] == "NULL" ? "0" : row[8]);
      }
      SQLSMALLINT count = 0;
      SQLNumResultCols(result.statement, &count);
      EXPECT_EQ(position, count);
      result.Close();
    }
  }
}

TEST_F(Catalog, SettingsAndOthersChangeWhatThereIs) {
  const auto list = [&](Application& application, const Call& call, std::size_t column) {
    EXPECT_EQ(Execute(application.statement, call), SQL_SUCCESS) << application.GetError();
    return List(FetchAll(application), column);
  };
  const Call schemas{Call::Tables, "", "%", "", nullptr, SQL_FALSE, ""};
  const Call tables{Call::Tables, nullptr, nullptr, "a%b", nullptr, SQL_FALSE, ""};
  Application all, some(GetConnectionString("IncludedSchemas=cp, shop")),
      others(GetConnectionString("ExcludedSchemas=shop,INFORMATION_SCHEMA"));
  EXPECT_EQ(list(all, schemas, 1), "INFORMATION_SCHEMA, cp, sample, shop, work");
  EXPECT_EQ(list(some, schemas, 1), "cp, shop");
  EXPECT_EQ(list(others, schemas, 1), "cp, sample, work");

  EXPECT_EQ(list(some, tables, 2), "a\\b, a_b, axb");
  all.Ask("CREATE TABLE shop.a9b(id INTEGER)");
  EXPECT_EQ(list(some, tables, 2), "a9b, a\\b, a_b, axb");
  EXPECT_EQ(list(others, tables, 2), "");
  all.Ask("DROP TABLE shop.a9b");
}

TEST_F(Catalog, ACatalogThatIsLeftOutIsTheCurrentOne) {
  Application application(GetConnectionString(""));
  const auto list = [&](Name catalog) {
    EXPECT_EQ(Execute(application.statement, {Call::Tables, catalog, nullptr, "a%b", nullptr, SQL_FALSE, ""}),
              SQL_SUCCESS);
    return List(FetchAll(application), 2);
  };
  ASSERT_EQ(SQLSetConnectAttr(application.connection, SQL_ATTR_CURRENT_CATALOG, ToSql("%"), SQL_NTS),
            SQL_SUCCESS)
      << GetDiagnostic(SQL_HANDLE_DBC, application.connection);
  EXPECT_EQ(list(nullptr), "");
  EXPECT_EQ(list(""), "");
  EXPECT_EQ(list("DRILL"), "a\\b, a_b, axb");
}

// A database that can't be opened.
TEST_F(Catalog, ErrorsOfTheServerAreItsOwn) {
  const TemporaryFolder folder;
  folder.Write("broken.db", std::string(5000, 'x'));
  for (const char* road : {"", ";GetMetadataWithQueries=1"}) {
    Application application(GetConnectionString("dataFolder=" + folder.GetPath("") + road));
    EXPECT_EQ(SQLTables(application.statement, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0), SQL_ERROR);
    EXPECT_THAT(application.GetError(), testing::StartsWith("HY000"));
    EXPECT_THAT(application.GetError(), testing::HasSubstr("broken.db: file is not a database"));
  }
}

TEST_F(Catalog, ErrorsComeFromTheCallAndSayWhy) {
  for (const char* road : {"", ";GetMetadataWithQueries=1"}) {
    SCOPED_TRACE(road);
    const Call tables{Call::Tables, nullptr, nullptr, "a%b", nullptr, SQL_FALSE, ""};
    const auto expectError = [&](const std::string& settings, const Call& call, const std::string& state,
                                 const std::string& text) {
      Application application(GetConnectionString(settings + road));
      EXPECT_EQ(Execute(application.statement, call), SQL_ERROR);
      EXPECT_THAT(application.GetError(), testing::StartsWith(state));
      EXPECT_THAT(application.GetError(), testing::HasSubstr(text));
      // The statement can be used again.
      EXPECT_EQ(SQLGetTypeInfo(application.statement, SQL_BIT), SQL_SUCCESS) << application.GetError();
      EXPECT_EQ(FetchAll(application).size(), 2u);
    };
    expectError("", {Call::Tables, nullptr, nullptr, "a\\b", nullptr, SQL_FALSE, ""}, "22025", "a\\b");
    expectError("HandshakeTimeout=60;delayMs=1500;QueryTimeout=1", tables, "HYT00", "1 seconds");

    Application application(GetConnectionString("HandshakeTimeout=60;delayMs=2000" + std::string(road)));
    std::atomic<bool> hasEnded = false;
    std::thread canceler([&] {
      while (!hasEnded) {
        SQLCancel(application.statement);
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
      }
    });
    EXPECT_EQ(Execute(application.statement, tables), SQL_ERROR);
    hasEnded = true;
    canceler.join();
    EXPECT_THAT(application.GetError(), testing::StartsWith("HY008"));
  }

  // Of patterns only the characters that they must match count.
  Application application(GetConnectionString("") + ";MaxTableNameLen=5");
  EXPECT_EQ(
      Execute(application.statement, {Call::Tables, nullptr, nullptr, "ab\\_cd%", nullptr, SQL_FALSE, ""}),
      SQL_SUCCESS)
      << application.GetError();
  application.Close();
  EXPECT_EQ(SQLPrimaryKeys(application.statement, nullptr, 0, nullptr, 0, ToSql("ab\\_cd%"), SQL_NTS),
            SQL_ERROR);
  EXPECT_THAT(application.GetError(), testing::StartsWith("HY090"));
}

TEST(InformationSchema, IsListedByEveryServer) {
  for (const char* road : {"0", "1"}) {
    Application application(std::string("DSN=Drill Sample;AdvancedProperties={GetMetadataWithQueries=") +
                            road + "}");
    const auto list = [&](const Call& call, std::size_t column) {
      EXPECT_EQ(Execute(application.statement, call), SQL_SUCCESS) << application.GetError();
      return List(FetchAll(application), column);
    };
    EXPECT_EQ(list({Call::Tables, nullptr, "INFORMATION\\_SCHEMA", "_ABLES", nullptr, SQL_FALSE, ""}, 2),
              "TABLES");
    EXPECT_EQ(list({Call::Columns, nullptr, "INFORMATION\\_SCHEMA", "SCHEMATA", nullptr, SQL_FALSE, ""}, 3),
              "CATALOG_NAME, SCHEMA_NAME, SCHEMA_OWNER, TYPE, IS_MUTABLE");
  }
}

// Another driver as witness for what ODBC calls the columns; ours has some more.
TEST(CatalogColumns, HaveTheNamesOfOdbc) {
  Application ours, theirs("Driver=libsqlite3odbc.so;Database=:memory:");
  const auto getNames = [](Application& application) {
    SQLSMALLINT count = 0;
    SQLNumResultCols(application.statement, &count);
    std::vector<std::string> names;
    for (SQLSMALLINT i = 1; i <= count; ++i) {
      char name[100];
      SQLDescribeCol(application.statement, i, reinterpret_cast<SQLCHAR*>(name), sizeof name, nullptr,
                     nullptr, nullptr, nullptr, nullptr);
      names.emplace_back(name);
    }
    application.Close();
    return names;
  };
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
    ASSERT_GE(first.size(), names.size());
    first.resize(names.size());
    EXPECT_EQ(first, names);
  }
}

}  // namespace
}  // namespace Kovra
