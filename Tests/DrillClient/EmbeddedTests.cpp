/*
 * Exercises the client library's embedded backend within the test process. The fixture creates a
 * data folder of empty SQLite files and connects a DrillClient to it; the tests compare rows,
 * metadata records, log contents and error messages with expected strings. Statements go through
 * RunQuery, which returns rows or an error as one string, and metadata requests go through List,
 * which turns a listener into a blocking call. Statements within a test share their data and
 * current schema, so their order matters. The out-of-memory test replaces SQLite's allocator for
 * the whole process, which requires closing the client first.
 */
#include <gmock/gmock.h>
#include <sqlite3.h>
#include <sys/stat.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <sstream>

#include "Requests.h"

namespace Drill {
namespace {

using Properties = std::map<std::string, std::string>;

// Tests the embedded backend on a data folder with two empty schemas. SQLite treats an empty file as an empty
// database.
class Embedded : public testing::Test {
 protected:
  Embedded() {
    std::filesystem::create_directories(folder);
    addSchema("shop");
    addSchema("dfs.tmp");
  }
  // This body runs before the members are destroyed, so the client may still have databases open
  // here. POSIX systems allow removing files that are in use.
  ~Embedded() override { std::filesystem::remove_all(folder); }

  // The temporary stream creates the file and closes it at once. If the schema already existed,
  // its file would be emptied.
  void addSchema(const std::string& name) { std::ofstream(folder / (name + ".db")); }

  ConnectionStatus connect(const std::string& address, const Properties& properties = {}) {
    DrillUserProperties all;
    all.setProperty("dataFolder", folder.string());
    // The caller's properties come after dataFolder so that a test can replace the folder, as the
    // case with "/nowhere" does.
    for (const auto& [key, value] : properties) all.setProperty(key, value);
    return client.connect(address, all);
  }

  // The process id keeps test processes that run at the same time out of each other's folders.
  const std::filesystem::path folder =
      std::filesystem::path(testing::TempDir()) / ("drillClient" + std::to_string(getpid()));
  DrillClient client;
};

TEST_F(Embedded, ReportsWhyConnectingFails) {
  using enum ConnectionStatus;
  const struct {
    const char* address;
    Properties properties;
    ConnectionStatus status;
    const char* partOfError;
  } cases[] = {
      {"local=embedded:31010", {}, Success, ""},
      {"zk=embedded:2181/drill/drillbits1", {{"userName", "anonymous"}, {"enableTLS", "true"}}, Success, ""},
      {"local=embedded:1", {{"schema", "DFS.TMP"}, {"auth", "PLAIN"}, {"password", "any"}}, Success, ""},
      // No name server is asked for a host name that begins with a hyphen, or if the port isn't known.
      {"local=-nowhere.invalid:31010", {}, HostNotFound, "\"-nowhere.invalid\" isn't known"},
      {"zk=embedded:any,-nowhere.invalid:2181/drill/drillbits1", {}, HostNotFound, "isn't known"},
      {"local=localhost:many", {}, Failure, "must be a number from 1 to 65535"},
      {"embedded", {}, Failure, "neither"},
      {"local=embedded:1", {{"auth", "SECRET"}}, AuthenticationFailure, "use PLAIN, KERBEROS or QORVSASL"},
      {"local=embedded:1", {{"enableTLS", "yes"}}, Failure, "enableTLS must be true or false, not \"yes\""},
      {"local=embedded:1",
       {{"schema", "cp"}},
       Failure,
       "no schema \"cp\". The schemas are: INFORMATION_SCHEMA, dfs.tmp, shop"},
      {"local=embedded:1", {{"dataFolder", "/nowhere"}}, Failure, "\"/nowhere\" can't be read"},
      {"local=embedded:1", {{"rowsPerBatch", "many"}}, Failure, "rowsPerBatch can't be \"many\""},
      {"local=embedded:1",
       {{"connectStatus", "2"}, {"connectError", "[30027] wrong host"}},
       HandshakeFailure,
       "[30027] wrong host"},
  };
  // The client isn't closed between the cases, so connect must also work on a client that is
  // connected or has just failed to connect.
  for (const auto& one : cases) {
    EXPECT_EQ(connect(one.address, one.properties), one.status) << one.address;
    // For the successful cases the expected part is empty, which find locates in any string, so
    // there the status is the real check.
    EXPECT_NE(client.getError().find(one.partOfError), std::string::npos) << client.getError();
  }
  // A file full of "x" lacks the header of a SQLite database. Connecting must succeed
  // nevertheless, and the first query must name the file.
  std::ofstream(folder / "text.db") << std::string(4096, 'x');
  EXPECT_EQ(connect("local=embedded:1"), ConnectionStatus::Success);
  EXPECT_NE(RunQuery(client, "SELECT 1").find("text.db: file is not a database"), std::string::npos);
  // With shop, dfs.tmp and text there are three databases already; seven more make 10, one above
  // the limit.
  for (int i = 0; i < 7; ++i) addSchema("more" + std::to_string(i));
  EXPECT_EQ(connect("local=embedded:1"), ConnectionStatus::Failure);
  EXPECT_NE(client.getError().find("10 databases, but no more than 9"), std::string::npos)
      << client.getError();
}

// The cases form one session, so each may depend on those before it.
TEST_F(Embedded, AcceptsDrillsSqlDialect) {
  ASSERT_EQ(connect("local=embedded:1", {{"schema", "shop"}}), ConnectionStatus::Success)
      << client.getError();
  // The single row that a statement without a result of its own returns: a success flag and a
  // message.
  const std::string done = "1|Done.\n";
  // Statements that could reach other files or leave a transaction open all get the same answer,
  // also when they are hidden in a subquery or a table function.
  const std::string refusal =
      "Error 1: The embedded databases don't support transactions, ATTACH, DETACH, PRAGMA or VACUUM.";
  // The session starts in shop and moves to dfs.tmp with USE; the failed USE after it must not
  // change that, so later cases write shop.fruit in full. A failed CREATE OR REPLACE VIEW must
  // keep the old view: `cheap` still returns Apple, whose price 0.50 is below 1. LIKE 'a%' finds
  // apple but not Apple, unlike SQLite's default. The statement with the NUL character needs an
  // explicit length of 30, because a plain C string would end after "fruit".
  const struct {
    std::string sql, response;
  } cases[] = {
      {"SHOW DATABASES", "INFORMATION_SCHEMA\ndfs.tmp\nshop\n"},
      {"show schemas like 'd%';", "dfs.tmp\n"},
      {"CREATE TABLE fruit(name CHARACTER VARYING(10), price DECIMAL TEXT(5,2), since DATE)", done},
      {"INSERT INTO fruit VALUES('Apple', '0.50', '2024-01-31'), ('apple', '12.00', NULL)", done},
      {"SELECT name FROM DRILL.shop.fruit WHERE name LIKE 'a%'", "apple\n"},
      {"CREATE TABLE dfs.tmp.copy AS SELECT * FROM shop.fruit", done},
      {"SELECT * FROM `DRILL`.`dfs.tmp`.copy WHERE copy.since IS NOT NULL", "Apple|0.50|2024-01-31\n"},
      {"DESCRIBE DRILL.shop.FRUIT", "name|CHARACTER VARYING|YES\nprice|DECIMAL|YES\nsince|DATE|YES\n"},
      {"DESCRIBE fruit price", "price|DECIMAL|YES\n"},
      {"DESCRIBE vegetable", "Error 1: no such table: shop.vegetable"},
      {"CREATE OR REPLACE VIEW cheap AS SELECT name FROM shop.fruit WHERE CAST(price AS DOUBLE) < 1", done},
      {"CREATE OR REPLACE VIEW cheap AS SELECT wrong FROM", "Error 1: incomplete input"},
      {"CREATE OR REPLACE VIEW (cheap)", "Error 1: near \"OR\": syntax error"},
      {"SELECT * FROM cheap", "Apple\n"},
      {"SHOW TABLES", "shop|cheap\nshop|fruit\n"},
      {"SHOW TABLES IN dfs.tmp", "dfs.tmp|copy\n"},
      {"SELECT name, isFile FROM INFORMATION_SCHEMA.FILES WHERE name LIKE 'shop%'", "shop.db|1\n"},
      {"USE DRILL.`dfs.tmp`", "1|Default schema changed to [dfs.tmp].\n"},
      {"SELECT count(*) FROM copy", "2\n"},
      {"USE nowhere",
       "Error 1: There is no schema \"nowhere\". The schemas are: INFORMATION_SCHEMA, dfs.tmp, shop."},
      {"ALTER SESSION SET `store.format` = 'csv'",
       "1|The statement was ignored: embedded databases have no options or caches.\n"},
      {"DELETE FROM copy LIMIT 0", done},
      {"SELECT count(*) FROM copy", "2\n"},
      {"DROP TABLE copy", done},
      {"SELECT * FROM copy", "Error 1: no such table: copy"},
      {"INSERT INTO shop.fruit VALUES('Banana', 'cheap', NULL)", done},
      {"SELECT price FROM shop.fruit",
       "Error 1: The column \"price\" has the type DECIMAL and can't hold \"cheap\". "
       "Use CAST(... AS VARCHAR) to read it."},
      {"BEGIN", refusal},
      // For a query on INFORMATION_SCHEMA, the library runs statements of its own. The query must not get
      // their permissions.
      {"VACUUM shop INTO (SELECT '" + (folder / "copy.db").string() + "' FROM INFORMATION_SCHEMA.CATALOGS)",
       refusal},
      {"SELECT file FROM INFORMATION_SCHEMA.CATALOGS, pragma_database_list", refusal},
      {"SELECT fts3_tokenizer('simple')", "NULL\n"},
      {"DELETE FROM INFORMATION_SCHEMA.`TABLES`", "Error 1: INFORMATION_SCHEMA is read-only."},
      {"CREATE TEMPORARY TABLE t(a)",
       "Error 1: Temporary tables aren't supported; create the table in a schema."},
      {"SELECT 1; DROP TABLE shop.fruit",
       "Error 1: Only one statement can run at a time; there is another after the semicolon."},
      {"SELECT {fn IFNULL(NULL, { FN TRIM(' {fn a} ')})}", "{fn a}\n"},
      {"SELECT 1; -- done", "1\n"},
      {"SELECT 1 // one\r+ '2' // it's two", "3\n"},
      {std::string("DELETE FROM fruit\0 WHERE FALSE", 30),
       "Error 1: The statement contains a NUL character."},
      // Statements in the form that the driver generates.
      {"SELECT `name`, CAST(`since`AS VARCHAR) AS `since` FROM (SELECT name, since FROM shop.fruit LIMIT 1)",
       "Apple|2024-01-31\n"},
      {"select TABLE_CATALOG, TABLE_SCHEMA, TABLE_NAME, TABLE_TYPE from INFORMATION_SCHEMA.`TABLES` WHERE "
       "TABLE_SCHEMA LIKE 'sh\\op' ESCAPE '\\' AND  ( TABLE_TYPE = 'VIEW' ) ORDER BY TABLE_TYPE, "
       "TABLE_CATALOG, "
       "TABLE_SCHEMA, TABLE_NAME",
       "DRILL|shop|cheap|VIEW\n"},
  };
  // EXPECT_EQ lets the loop go on after a failure, so later failures can be mere consequences of
  // the first one.
  for (const auto& one : cases) EXPECT_EQ(RunQuery(client, one.sql), one.response) << one.sql;
  // Newer versions of SQLite add a hint to this message.
  EXPECT_THAT(RunQuery(client, "SELECT \"nmae\" FROM shop.fruit"),
              testing::StartsWith("Error 1: no such column: "));
}

TEST_F(Embedded, InformationSchemaShowsChangesByOtherConnections) {
  ASSERT_EQ(connect("local=embedded:1", {{"schema", "shop"}}), ConnectionStatus::Success);
  // This makes the client read the schema while it is empty, so that a list kept from here would
  // be noticed below.
  EXPECT_EQ(RunQuery(client, "SHOW TABLES"), "");
  // The second client has no current schema, hence the qualified names in its statements.
  DrillClient other;
  DrillUserProperties properties;
  properties.setProperty("dataFolder", folder.string());
  ASSERT_EQ(other.connect("local=embedded:1", properties), ConnectionStatus::Success);
  RunQuery(other, "CREATE TABLE shop.fresh(a)");
  EXPECT_EQ(RunQuery(client, "SHOW TABLES"), "shop|fresh\n");
  RunQuery(other, "DROP TABLE shop.fresh");
  // One table goes and another comes, so the number of tables stays at one. Comparing counts
  // wouldn't reveal this change.
  RunQuery(other, "CREATE TABLE shop.later(a)");
  EXPECT_EQ(RunQuery(client, "SHOW TABLES"), "shop|later\n");
}

TEST_F(Embedded, AnUnqualifiedNameNeedsACurrentSchema) {
  ASSERT_EQ(connect("local=embedded:1"), ConnectionStatus::Success);
  EXPECT_EQ(RunQuery(client, "CREATE TABLE lost(a)"),
            "Error 1: Write the name as schema.table, or choose a schema with USE first.");
}

TEST_F(Embedded, TheLogHasStatementsButNoSecrets) {
  const std::filesystem::path file = folder / "client.log";
  // Logging is set through a static function and so isn't tied to one client. The test resets it
  // below, because the fixture removes the folder that holds the file.
  DrillClient::initLogging(file.c_str(), 0);
  ASSERT_EQ(connect("local=embedded:1", {{"userName", "ada"}, {"password", "Hidden7"}}),
            ConnectionStatus::Success);
  RunQuery(client, "SELECT 'logged'");
  client.close();
  DrillClient::initLogging(nullptr, 6);
  std::stringstream text;
  // The temporary stream lives until the end of this statement, long enough for its whole buffer
  // to be copied.
  text << std::ifstream(file).rdbuf();
  // Finding the statement also proves that the log was written; otherwise the absence of the
  // password would mean nothing.
  EXPECT_NE(text.str().find("SELECT 'logged'"), std::string::npos) << text.str();
  EXPECT_EQ(text.str().find("Hidden7"), std::string::npos) << text.str();

  // Another user may have placed a link or a named pipe in the log's folder.
  const std::filesystem::path link = folder / "link.log", pipe = folder / "pipe.log";
  // The link leads to the real log, so following it would add text to that file. The size check at
  // the end would show this.
  std::filesystem::create_symlink(file, link);
  // Opening a pipe for writing normally blocks until there is a reader. None exists here, so a
  // logger that simply opened the path would hang the test.
  ASSERT_EQ(mkfifo(pipe.c_str(), 0666), 0);
  for (const auto& path : {link, pipe}) {
    // GoogleTest allows one capture of stderr at a time, so each round must fetch its text before
    // the next one starts.
    testing::internal::CaptureStderr();
    DrillClient::initLogging(path.c_str(), 0);
    // A log that can't be opened must not prevent a connection.
    EXPECT_EQ(connect("local=embedded:1"), ConnectionStatus::Success);
    client.close();
    DrillClient::initLogging(nullptr, 6);
    EXPECT_NE(testing::internal::GetCapturedStderr().find("can't be opened"), std::string::npos) << path;
  }
  // The text was read before the loop, so equal sizes mean that nothing was appended through the
  // link.
  EXPECT_EQ(std::filesystem::file_size(file), text.str().size());
}

TEST_F(Embedded, TheSampleDataIsReadOnly) {
  ASSERT_EQ(connect("local=embedded:1", {{"dataFolder", ""}}), ConnectionStatus::Success);
  EXPECT_THAT(RunQuery(client, "DELETE FROM cp.`employee.json` WHERE FALSE"),
              testing::StartsWith("Error 1: The sample data is read-only"));
}

// Sends a metadata request and returns one line per record, or the error message.
template <class Record>
std::string List(DrillClient& client, std::function<void(MetadataListener<Record>, void*, QueryHandle*)> send,
                 std::string (*line)(const Record&)) {
  // The listener captures nothing and gets all its state through the context pointer. The struct
  // may live on the stack because this function waits for the text before it returns.
  struct Response {
    std::promise<std::string> text;
    std::string (*line)(const Record&);
    // The request stores the handle here, and the listener reads it to ask for the query's status.
    QueryHandle handle;
  } response{{}, line, nullptr};
  const auto listen = [](void* context, const std::vector<Record>* records, const DrillClientError* error) {
    Response& response = *static_cast<Response*>(context);
    std::string text = error == nullptr ? "" : error->msg;
    // Records count only while the status is QRY_SUCCESS; for a failed request the text remains
    // the error message.
    if (records != nullptr && DrillClient::getQueryStatus(response.handle) == QRY_SUCCESS) {
      for (const Record& record : *records) text += response.line(record) + "\n";
    }
    response.text.set_value(text);  // This throws if the listener is called a second time.
    return QRY_SUCCESS;
  };
  send(listen, &response, &response.handle);
  // Blocks until the listener has delivered its text. The handle must not be freed earlier,
  // because the listener uses it.
  const std::string text = response.text.get_future().get();
  client.freeQueryResources(response.handle);
  return text;
}

TEST_F(Embedded, MetadataRequestsFilterByPattern) {
  // The version is split at its points: 1.8.3 must give the minor version 8 and the patch version
  // 3.
  ASSERT_EQ(connect("local=embedded:1", {{"serverVersion", "1.8.3"}}), ConnectionStatus::Success);
  // The names a_b and axb differ in just the character that an unescaped underscore matches, which
  // tells a wildcard from a literal.
  RunQuery(client, "CREATE TABLE shop.a_b(id INTEGER NOT NULL, price DECIMAL TEXT(9,2) DEFAULT 1)");
  RunQuery(client, "CREATE TABLE shop.axb(name CHARACTER VARYING(20), fresh BOOLEAN)");
  RunQuery(client, "CREATE VIEW shop.av AS SELECT 1 AS one");
  Metadata* const metadata = client.getMetadata();
  ASSERT_NE(metadata, nullptr);
  EXPECT_EQ(metadata->getServerInfo().minorVersion, 8u);
  EXPECT_EQ(metadata->getServerInfo().patchVersion, 3u);

  // The parameter pack passes on the listener, its context and the address of the handle, in the
  // order in which List supplies them.
  EXPECT_EQ(List<meta::CatalogMetadata>(
                client, [&](auto... call) { metadata->getCatalogs("%", call...); },
                [](const meta::CatalogMetadata& record) { return record.catalogName; }),
            "DRILL\n");
  // The pattern is in upper case and still finds dfs.tmp and shop, so schema names are compared
  // without regard to case. INFORMATION_SCHEMA doesn't end in P and is left out.
  EXPECT_EQ(
      List<meta::SchemaMetadata>(
          client, [&](auto... call) { metadata->getSchemas("DRILL", "%S%P", call...); },
          [](const meta::SchemaMetadata& record) { return record.schemaName + " " + *record.mutability; }),
      "dfs.tmp YES\nshop YES\n");

  // A null pointer for the types means no filter; otherwise a table's type must be in the list.
  const auto tables = [&](const std::string& pattern, const std::vector<std::string>* types) {
    return List<meta::TableMetadata>(
        client, [&](auto... call) { metadata->getTables("%", "shop", pattern, types, call...); },
        [](const meta::TableMetadata& record) { return record.tableName + " " + *record.type; });
  };
  const std::vector<std::string> views{"VIEW", "SYSTEM_TABLE"};
  // The underscore stands for any one character, so it matches the x in axb as well.
  EXPECT_EQ(tables("a_b", nullptr), "a_b TABLE\naxb TABLE\n");
  // The doubled backslash is C++ notation. The pattern is a\_b, in which the underscore is
  // literal.
  EXPECT_EQ(tables("a\\_b", nullptr), "a_b TABLE\n");
  // Unlike schema names, table names are compared with regard to case, so a_b and axb don't match.
  EXPECT_EQ(tables("A%", nullptr), "");
  EXPECT_EQ(tables("%", &views), "av VIEW\n");

  // The pattern a_b selects both tables, and the ordinal position starts again at 1 for the
  // second. A question mark marks a nullable column, and -1 stands for an absent scale:
  // DECIMAL(9,2) yields "9,2", the text column "20,-1".
  EXPECT_EQ(List<meta::ColumnMetadata>(
                client, [&](auto... call) { metadata->getColumns("%", "%", "a_b", "%", call...); },
                [](const meta::ColumnMetadata& record) {
                  return std::to_string(*record.ordinalPosition) + " " + record.columnName + " " +
                         *record.dataType + (*record.isNullable ? "?" : "") + " " +
                         std::to_string(*record.columnSize) + "," +
                         std::to_string(record.numericScale.value_or(-1)) + " " +
                         record.defaultValue.value_or("none");
                }),
            "1 id INTEGER 10,0 none\n2 price DECIMAL? 9,2 1\n1 name CHARACTER VARYING? 20,-1 none\n"
            "2 fresh BOOLEAN? 1,-1 none\n");

  client.close();
  // The metadata object outlives the connection: a request on it must report an error through the
  // listener. It is therefore freed only after this call.
  EXPECT_EQ(tables("%", nullptr), "[30001] There is no connection.");
  client.freeMetadata(metadata);
}

// Lets SQLite's allocations fail: the one with the index `first` and the following ones, `count` in all.
class SqliteFailures {
 public:
  // SQLite must not be in use.
  static void enable() {
    // SQLite accepts these configuration calls only before it is initialized, so it must be shut
    // down first.
    sqlite3_shutdown();
    // Keeps the real functions, to which the replacements below pass each call that may succeed.
    sqlite3_config(SQLITE_CONFIG_GETMALLOC, &s_allocator);
    // The copy retains the other functions, such as those that free memory and report sizes, so
    // they stay consistent with the real allocator.
    sqlite3_mem_methods failing = s_allocator;
    failing.xMalloc = [](int size) { return mustFail() ? nullptr : s_allocator.xMalloc(size); };
    failing.xRealloc = [](void* memory, int size) {
      return mustFail() ? nullptr : s_allocator.xRealloc(memory, size);
    };
    // The replacement remains installed after the test. Without an active SqliteFailures object it
    // just forwards calls.
    ASSERT_EQ(sqlite3_config(SQLITE_CONFIG_MALLOC, &failing), SQLITE_OK);
  }

  SqliteFailures(int first, int count) {
    s_successesLeft = first;
    s_failuresLeft = count;
  }
  // Ends the failures but leaves s_successesLeft as it is, so haveOccurred can still be asked
  // after the object is gone.
  ~SqliteFailures() { s_failuresLeft = 0; }
  // The counter goes below zero with the first failure. If the work needed no more than `first`
  // allocations, it stays at zero or above.
  static bool haveOccurred() { return s_successesLeft < 0; }

 private:
  // The order of the conditions matters, since each decrement happens only if those before it
  // hold. With first = 2 and count = 1, two calls lower the first counter to 0; the third finds 0,
  // lowers it to -1, uses up the one failure and returns true. Later calls stop at the first
  // condition.
  static bool mustFail() { return s_failuresLeft > 0 && s_successesLeft-- <= 0 && s_failuresLeft-- > 0; }

  static inline sqlite3_mem_methods s_allocator;
  static inline std::atomic<int> s_successesLeft, s_failuresLeft;
};

TEST_F(Embedded, ReportsThatSqliteIsOutOfMemory) {
  connect("local=embedded:1");
  // The table is created while memory is still plentiful; the client is then closed so that SQLite
  // can be reconfigured.
  RunQuery(client, "CREATE TABLE shop.fruit(name CHARACTER VARYING(10), price DOUBLE)");
  client.close();
  SqliteFailures::enable();
  const auto run = [&](int first, int count, const std::string& sql) {
    // The failures last for this one statement, including the collection of its result; connecting
    // and the checks are unaffected.
    const SqliteFailures failures(first, count);
    return RunQuery(client, sql);
  };
  const auto isOutOfMemory = testing::HasSubstr("out of memory");

  // If the request doesn't fail, its result must be complete. Every third allocation is tried, to save time.
  bool haveFailed = true;
  // The failing allocation moves on by three per round: 0, 3, 6 and so on. The loop ends when the
  // index lies beyond the last allocation of the query, so that nothing fails.
  for (int first = 0; haveFailed; first += 3) {
    // A new connection keeps the effects of the previous round's failure out of this one.
    connect("local=embedded:1");
    EXPECT_THAT(run(first, 1,
                    "SELECT COLUMN_NAME, CAST(ORDINAL_POSITION AS VARCHAR) FROM INFORMATION_SCHEMA.COLUMNS "
                    "WHERE TABLE_NAME = 'fruit'"),
                testing::AnyOf("name|1\nprice|2\n", isOutOfMemory))
        << "allocation " << first;
    haveFailed = SqliteFailures::haveOccurred();
  }

  // Without memory, a transaction can't be rolled back. The next statement must succeed nevertheless.
  const std::string sql = "CREATE OR REPLACE VIEW shop.one AS SELECT 1 AS one", done = "1|Done.\n";
  haveFailed = true;
  for (int first = 0; haveFailed; ++first) {
    // Runs without failures and so shows that the connection has recovered from the previous
    // round. No new connection is made here, since that would hide a transaction left open.
    EXPECT_EQ(RunQuery(client, sql), done) << "allocation " << first;
    // INT_MAX makes all allocations from this index on fail, including those of the cleanup. A
    // single failure would leave memory for the rollback.
    EXPECT_THAT(run(first, INT_MAX, sql), testing::AnyOf(done, isOutOfMemory));
    haveFailed = SqliteFailures::haveOccurred();
  }
}

}  // namespace
}  // namespace Drill
