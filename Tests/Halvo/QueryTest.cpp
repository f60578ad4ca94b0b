/*
 * Runs statements on the embedded databases and checks rows, column descriptions, errors and
 * cancellation. Session turns results and errors into strings, so most expectations are plain
 * text. Several tests repeat their work for two purposes or with GetMetadataWithQueries on and
 * off, and expect the same outcome. Tests that create tables use a temporary database, and the
 * last ones stop running queries from a second thread.
 */
#include <gmock/gmock.h>

#include <thread>

#include "Halvo/DataEngine/Metadata/CatalogQuery.h"
#include "Session.h"

namespace Kovra::Halvo {
namespace {

using Purpose = Session::Purpose;
using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

TEST(Query, ReadsEveryType) {
  // Fields are separated by | and rows by line breaks. Row 2 holds lowest values such as -128 and
  // ends in empty strings, which print as nothing, while row 4 prints NULL for all columns but the
  // id.
  constexpr char kRows[] =
      "1|1|1|2|3|4|1.5|2.25|12.5000000000|2024-02-29|10:20:30.500|2024-02-29 10:20:30.500|"
      "1970-01-01 08:20:30.500|2024-02-29 08:20:30.500|1-02|3 10:20:30.500000|429 10:20:30.500000|"
      "plain text|Grüße, 世界 🌍|00017F80FF\n"
      "2|0|-128|-32768|-2147483648|-9223372036854775808|-3.402823e+038|-1.79769313486232e+308|"
      "-9999999999999999999999999999.9999999999|0001-01-01|00:00:00|0001-01-01 00:00:00|"
      "1970-01-01 12:00:00|0001-01-02 00:00:00|-999999999-11|-999999999 23:59:59.999000|"
      "0 00:00:00.000000|||\n"
      "4|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL\n";
  Session session("AdvancedProperties=TimestampTZDisplayTimezone=utc");
  for (const Purpose purpose : {Purpose::Prepare, Purpose::DirectExecute})
    EXPECT_EQ(session.Run(u"SELECT * FROM sample.types WHERE id <> 3", purpose), kRows);
}

// The catalog functions read numbers of any integer type.
TEST(Query, GivesCatalogFunctionsIntegersOfEverySize) {
  Session session;
  CatalogQuery rows(session.GetStatement(),
                    u"SELECT a_tinyint, a_smallint, an_integer, a_bigint FROM sample.types WHERE id = 2", {});
  ASSERT_TRUE(rows.Move());
  EXPECT_EQ(rows.GetNumber(0), -128);
  EXPECT_EQ(rows.GetNumber(1), -32768);
  EXPECT_EQ(rows.GetNumber(2), INT32_MIN);
  // The row's a_bigint is -9223372036854775808, which gives no value rather than a shortened
  // number. The INTEGER minimum above still fits.
  EXPECT_EQ(rows.GetNumber(3), std::nullopt);
}

// Drill returns a result set for every statement, and ExecuteBatch doesn't allow result sets.
TEST(Query, FailsInExecuteBatch) {
  Session session;
  const DSI::BatchResult result = session.GetStatement().ExecuteBatch({u"SELECT 1", u"DROP TABLE nothing"});
  // An assertion, because the lines below index both entries. The second statement has its own
  // entry although the first one failed.
  ASSERT_EQ(result.size(), 2u);
  EXPECT_EQ(result[0].errors.at(0).GetMessageKey(), u"ExecuteBatchResultSet");
  EXPECT_FALSE(result[1].errors.empty());
}

TEST(Query, IsDescribedBeforeExecution) {
  // The second statement has ;-- inside a string and an apostrophe inside a comment, so a scanner
  // that confuses strings with comments would split it in the wrong place. The INSERT has no
  // description before it runs.
  constexpr struct {
    const char16_t* sql;
    const char* columns;
  } kCases[] = {
      {u"SELECT id, a_varchar FROM sample.types; -- all", "id SINTEGER(10), a_varchar VARCHAR(100)"},
      {u" /* ; */ -- which ones?\r\nselect ';--' AS x /* that's */ ;;", "x VARCHAR(65536)"},
      {u"(SELECT id FROM sample.types)", "id SINTEGER(10)"},
      {u"SHOW /* all */ TABLES", "TABLE_SCHEMA VARCHAR(65536), TABLE_NAME VARCHAR(65536)"},
      {u"DROP TABLE nothing", "ok BIT(1) NOT NULL, summary VARCHAR(65536)"},
      {u"EXPLAIN QUERY PLAN SELECT 1",
       "id SBIGINT(19), parent SBIGINT(19), notused SBIGINT(19), detail VARCHAR(65536)"},
      {u"INSERT INTO sample.types(id) VALUES (5)", "unknown"},
  };
  for (const char* settings : {"", "AdvancedProperties=GetMetadataWithQueries=1"}) {
    Session session(settings);
    for (const auto& [sql, columns] : kCases) {
      EXPECT_EQ(session.Describe([&] {
        return Session::DescribeColumns(session.Prepare(sql)->GetPrepareMetadata().get());
      }),
                columns)
          << settings;
    }
  }
}

// An empty embedded database named "work" in a temporary folder.
class WritableSchema {
 public:
  WritableSchema() { m_folder.Write("work.db", ""); }
  // Ends inside the value of AdvancedProperties: callers add ;name=value to extend that value, or
  // | to start another setting.
  std::string GetSettings() const {
    return "Schema=work|AdvancedProperties=dataFolder=" + m_folder.GetPath("");
  }

 private:
  TemporaryFolder m_folder;
};

TEST(Query, RunsOnceForEachExecuteAndNeverForPrepare) {
  // Inserts the number of rows already present, so the table counts its own executions: three runs
  // leave 0, 1 and 2. A hidden extra run, for example during Prepare, would show up as another
  // row.
  constexpr char16_t kInsert[] = u"INSERT INTO numbers SELECT count(*) FROM numbers";
  const WritableSchema schema;
  for (const char* more : {"", ";GetMetadataWithQueries=1"}) {
    Session session(schema.GetSettings() + more + "|CastIntervalToVarchar=1");
    EXPECT_EQ(session.Run(u"CREATE TABLE numbers(n INTEGER)"), "1|Done.\n");
    EXPECT_EQ(session.Run(kInsert, Purpose::DirectExecute), "1|Done.\n");
    EXPECT_EQ(session.Run(u"SELECT n FROM numbers"), "0\n");
    const auto insert = session.Prepare(kInsert);
    EXPECT_EQ(session.Run(u"SELECT n FROM numbers"), "0\n");
    EXPECT_EQ(session.Execute(*insert), "1|Done.\n");
    EXPECT_EQ(session.Execute(*insert), "1|Done.\n");
    EXPECT_EQ(session.Run(u"SELECT n FROM numbers"), "0\n1\n2\n");
    // The next pass uses the same folder and creates the table again.
    EXPECT_EQ(session.Run(u"DROP TABLE numbers"), "1|Done.\n");
  }
}

TEST(Query, ReturnsIntervalsAsStringsIfConfigured) {
  const WritableSchema schema;
  for (const char* more : {"", ";GetMetadataWithQueries=1"}) {
    Session session(schema.GetSettings() + more + "|CastIntervalToVarchar=1");
    // The column is named a`b; the backtick is doubled only inside the quotes, and the description
    // below shows it once.
    session.Run(u"CREATE TABLE times(`a``b` \"INTERVAL YEAR TO MONTH\", n INTEGER)");
    session.Run(u"INSERT INTO times VALUES ('1-2', 3)");
    // Putting this text into a subquery as it stands would fail, because the comment would swallow
    // the closing parenthesis.
    constexpr char16_t kQuery[] = u"SELECT `a``b`, n FROM times; -- all";
    EXPECT_EQ(session.Run(kQuery), "1-2|3\n");
    const auto query = session.Prepare(kQuery);
    // The setting changes only the interval column's description; n stays an integer.
    EXPECT_EQ(Session::DescribeColumns(query->GetPrepareMetadata().get()),
              "a`b VARCHAR(65536), n SINTEGER(10)");
    EXPECT_EQ(session.Execute(*query), "1-2|3\n");
    EXPECT_EQ(session.Execute(*query), "1-2|3\n");
    session.Run(u"DROP TABLE times");
  }
}

// A query that returns the numbers from 1 to 3,000.
constexpr char16_t kRows[] =
    u"WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 3000) SELECT i FROM n";

TEST(Query, ReportsTheSqlStateAndReasonOfAFailure) {
  const struct {
    const char* settings;
    const char16_t* sql;
    const char* error;
    const char* part;
  } cases[] = {
      {"", u"SELECT nothing", "HY000", "\"nothing\""},
      // The message contains the code of a lost connection, but doesn't begin with it.
      {"", u"S30001", "HY000", "near \"S30001\""},
      {"failAfterBatches=0", kRows, "08S01", "[30014]"},
      {"failAfterBatches=2", kRows, "08S01", "[30014]"},
      {"serverVersion=1.8;failAfterBatches=0", kRows, "08S01", "[30014]"},
      {"QueryTimeout=1;delayMs=1500", kRows, "HYT00", "1 seconds"},
  };
  for (const auto& [settings, sql, error, part] : cases) {
    // With 1,000 rows per batch, kRows fills three batches, so failAfterBatches=2 fails after rows
    // have arrived and failAfterBatches=0 before any do. The timeout case waits 1.5 seconds
    // against a limit of one.
    Session session(std::string("AdvancedProperties=rowsPerBatch=1000;") + settings);
    for (const Purpose purpose : {Purpose::Prepare, Purpose::DirectExecute}) {
      // The text must begin with the SQLSTATE, so rows read before the failure don't appear in it.
      EXPECT_THAT(session.Run(sql, purpose), AllOf(StartsWith(error), HasSubstr(part))) << settings;
    }
  }
}

TEST(Query, CanBeClosedAndExecutedAgainAtAnyPoint) {
  // Small batches and a single prefetch buffer mean that a close after a few rows comes while most
  // of the result is unread.
  Session session("AdvancedProperties=rowsPerBatch=10;NumberOfPrefetchBuffers=1");
  const auto query = session.Prepare(kRows);
  query->Execute({});
  // This reference is kept across the executions below, so they must reuse the same result object.
  DSI::IResult& result = *query->GetResults().GetCurrentResult();
  // The counts lie around the first batch's end at 10 and the result's end at 3,000; 3,001 asks
  // for a row that doesn't exist.
  for (const std::size_t rows : {0, 1, 10, 11, 2999, 3000, 3001}) {
    EXPECT_THAT(Session::Fetch(result, rows), StartsWith(rows == 0 ? "" : "1\n")) << rows;
    // Even counts close the cursor first, while odd counts execute again with it still open.
    if (rows % 2 == 0) result.CloseCursor();
    query->Execute({});
  }
  EXPECT_THAT(Session::Fetch(result), EndsWith("\n3000\n"));
  // Move must keep returning false after the last row and after the cursor is closed.
  EXPECT_FALSE(result.Move());
  result.CloseCursor();
  EXPECT_FALSE(result.Move());
}

// Has no upper limit, so the tests rely on cancellation to end it.
constexpr char16_t kEndless[] =
    u"WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT i FROM n";

TEST(Query, CanBeCanceledFromAnotherThread) {
  // The first query keeps producing rows. The second counts an endless query and so never has a
  // row to return, which makes the stop arrive during a wait.
  const struct {
    const char* where;
    const char16_t* sql;
  } cases[] = {
      {"while the application fetches", kEndless},
      {"while it waits for the first rows",
       u"SELECT count(*) FROM (WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT i FROM "
       u"n)"},
  };
  Session session;
  for (const auto& [where, sql] : cases) {
    const auto query = session.Prepare(sql, Purpose::DirectExecute);
    for (const int milliseconds : {0, 1, 20}) {
      // A stop request can't be withdrawn, so each execution needs a new source.
      std::stop_source execution;
      std::thread other([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
        execution.request_stop();
      });
      EXPECT_THAT(session.Describe([&] {
        query->Execute(execution.get_token());
        while (query->GetResults().GetCurrentResult()->Move()) {
        }
        // Reached only if the rows run out without an error, which would mean that the
        // cancellation was lost.
        return "It ended.";
      }),
                  StartsWith("HY008"))
          << where;
      // The thread refers to execution and must be joined before either is destroyed; destroying a
      // joinable thread ends the program.
      other.join();
    }
  }
}

TEST(Query, SurvivesCancellationAtAnyMoment) {
  Session session("AdvancedProperties=rowsPerBatch=10;NumberOfPrefetchBuffers=1");
  const auto query = session.Prepare(kRows);
  DSI::IResult& result = *query->GetResults().GetCurrentResult();
  // One counter varies three things: the delay grows from 0 to 1,495 microseconds, the rows to
  // fetch from 0 to 299, and every third pass closes the cursor.
  for (std::size_t i = 0; i < 300; ++i) {
    std::stop_source execution;
    std::thread other([&] {
      std::this_thread::sleep_for(std::chrono::microseconds(i * 5));
      execution.request_stop();
    });
    const std::string output = session.Describe([&] {
      query->Execute(execution.get_token());
      return Session::Fetch(result, i);
    });
    // The stop races with the fetch, so rows and HY008 are both valid. Empty output comes from
    // fetching no rows.
    EXPECT_TRUE(output.empty() || output.starts_with("1\n") || output.starts_with("HY008")) << output;
    // Closing comes before the join, so a late stop request can arrive during or after it. The
    // other passes leave the cursor to the next Execute.
    if (i % 3 == 0) result.CloseCursor();
    other.join();
  }
  // After 300 disturbed runs, the same prepared query must still deliver its result to the last
  // row.
  EXPECT_THAT(session.Execute(*query), EndsWith("\n3000\n"));
}

}  // namespace
}  // namespace Kovra::Halvo
