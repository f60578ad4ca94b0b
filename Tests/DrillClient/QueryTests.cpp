/*
 * Runs SQL through a real DrillClient against an embedded server address and compares the rows,
 * column metadata, final status and error text that come back. The tests hand a Result to the
 * client as the listener's context: the request's thread fills it with batches while the test's
 * thread takes them out with next(). Most tests finish with expectEnd(), which reads the rest,
 * checks the status and frees the query. Connection properties such as rowsPerBatch force batch
 * boundaries, failures and waits that would otherwise depend on the size of the data.
 */
#include <gtest/gtest.h>

#include <thread>

#include "Requests.h"

namespace Drill {
namespace {

constexpr char kMillion[] =
    "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1000000) SELECT i, 'row ' || i "
    "FROM n";

class Queries : public testing::Test {
 protected:
  void connect(const std::map<std::string, std::string>& properties = {}) {
    DrillUserProperties all;
    for (const auto& [key, value] : properties) all.setProperty(key, value);
    ASSERT_EQ(client.connect("local=embedded:31010", all), ConnectionStatus::Success) << client.getError();
  }
  // `result` is both the listener's context and the place where the client stores the handle, so
  // it must stay alive until the query has ended or has been freed.
  void submit(const std::string& sql, Result& result) {
    client.submitQuery(QueryType::SQL, sql, Result::listen, &result, &result.handle);
  }
  // Drains the result first, because the listener's last call sets `status` and `error`. The last
  // calls are counted after the query is freed, so a surplus one that arrived by then is noticed
  // as well.
  void expectEnd(Result& result, status_t status, const std::string& partOfError = "") {
    while (result.next()) {
    }
    EXPECT_EQ(result.status, status);
    EXPECT_NE(result.error.find(partOfError), std::string::npos) << result.error;
    // An empty `partOfError` is found in every string, so this line is the one that demands an
    // empty error from a successful query.
    EXPECT_EQ(result.error.empty(), partOfError.empty()) << result.error;
    client.freeQueryResources(result.handle);
    EXPECT_EQ(result.countLastCalls(), 1);
  }

  DrillClient client;
};

TEST_F(Queries, EveryTypeKeepsItsValues) {
  connect({{"schema", "sample"}});
  // Row 2 holds the lowest values and empty ones. Its two blank fields are empty strings, since a
  // null would read "NULL", and the lone "x" is a binary value without bytes. Row 4 checks that a
  // null is recognized for every type.
  EXPECT_EQ(
      RunQuery(client, "SELECT * FROM types WHERE id <> 3"),
      "1|1|1|2|3|4|1.5|2.25|12.5000000000|2024-02-29|10:20:30.500|2024-02-29 10:20:30.500|"
      "1970-01-01 08:20:30.500 UTC2|2024-02-29 08:20:30.500 UTC2|1-2|3 10:20:30.500|1-2-3 10:20:30.500|"
      "plain text|Grüße, 世界 🌍|x00017F80FF\n"
      "2|0|-128|-32768|-2147483648|-9223372036854775808|-3.40282347e+38|-1.7976931348623157e+308|"
      "-9999999999999999999999999999.9999999999|0001-01-01|00:00:00.000|0001-01-01 00:00:00.000|"
      "1970-01-01 12:00:00.000 UTC-12|0001-01-02 00:00:00.000 UTC0|-999999999-11|-999999999 23:59:59.999|"
      "0-0-0 00:00:00.000|||x\n"
      "4|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL\n");
}

TEST_F(Queries, AMillionRowsArriveInOrder) {
  connect();
  Result result;
  submit(kMillion, result);
  // Wrong rows are counted rather than reported one by one, so that a single shift doesn't print a
  // million failures. `expected` is raised before the comparison: the first row must hold 1 and
  // "row 1".
  std::int64_t expected = 0, wrong = 0;
  while (const Batch batch = result.next()) {
    for (std::size_t row = 0; row < batch->getNumRecords(); ++row) {
      ++expected;
      wrong += batch->getVector(0).get<std::int64_t>(row) != expected ||
               batch->getVector(1).getValue(row) != "row " + std::to_string(expected);
    }
  }
  EXPECT_EQ(expected, 1'000'000);
  EXPECT_EQ(wrong, 0);
  expectEnd(result, QRY_COMPLETED);
}

TEST_F(Queries, AResultWithoutRowsHasItsColumns) {
  connect();
  for (const char* sql :
       {"SELECT full_name, salary, 1 AS one FROM cp.`employee.json` WHERE FALSE",
        "SELECT * FROM (SELECT full_name, salary, 'x' AS one FROM cp.`employee.json`) T LIMIT 0"}) {
    Result result;
    submit(sql, result);
    const Batch batch = result.next();
    // Even without rows, one batch must arrive, since it carries the column definitions.
    ASSERT_TRUE(batch);
    EXPECT_EQ(batch->getNumRecords(), 0u);
    ASSERT_EQ(batch->getNumFields(), 3u);
    EXPECT_EQ(batch->getFieldMetadata(0).name, "full_name");
    EXPECT_EQ(batch->getFieldMetadata(0).precision, 60);
    EXPECT_EQ(batch->getFieldMetadata(1).minorType, MinorType::FLOAT8);
    // The third column is the number 1 in one query and the text 'x' in the other. Both become
    // VARCHAR, because without rows there is no value to take a type from.
    EXPECT_EQ(batch->getFieldMetadata(2).minorType, MinorType::VARCHAR);
    expectEnd(result, QRY_COMPLETED);
  }
}

// Only the values in the first batch determine the type of an expression.
TEST_F(Queries, ExpressionsTakeTheTypeOfTheirValues) {
  // With three rows per batch, the fourth value of a case falls into the second batch. Three nulls
  // therefore make a VARCHAR column that returns 4 as text, and 1, 2, 3 make a BIGINT column that
  // can't take the 4.5 that follows.
  connect({{"rowsPerBatch", "3"}});
  const struct {
    const char* values;
    MinorType type;
    const char* response;
  } cases[] = {
      {"(1)", MinorType::BIGINT, "1\n"},
      {"(NULL), (2.5)", MinorType::FLOAT8, "NULL\n2.5\n"},
      {"(NULL), (0), (2.5), (7)", MinorType::FLOAT8, "NULL\n0\n2.5\n7\n"},
      {"(x'00'), (NULL)", MinorType::VARBINARY, "x00\nNULL\n"},
      {"(NULL), (NULL), (NULL), (4)", MinorType::VARCHAR, "NULL\nNULL\nNULL\n4\n"},
      {"(1), (2), (3), (4.5)", MinorType::BIGINT,
       "Error 1: The column \"column1\" has the type BIGINT and can't hold \"4.5\". "
       "Use CAST(... AS VARCHAR) to read it."},
  };
  for (const auto& one : cases) {
    const std::string sql = std::string("VALUES ") + one.values;
    Result result;
    submit(sql, result);
    // The first run looks only at the type, which is known even in the case that fails in its
    // second batch. RunQuery() then repeats the query to compare all rows or the error.
    EXPECT_EQ(result.next()->getFieldMetadata(0).minorType, one.type) << sql;
    result.close();
    client.freeQueryResources(result.handle);
    EXPECT_EQ(RunQuery(client, sql), one.response);
  }
}

TEST_F(Queries, FailuresReachTheListener) {
  // The connection fails after one batch. The first query is refused before it has any batch, so
  // it still gets its own error, while the second delivers its 10 rows and then loses the
  // connection.
  connect({{"failAfterBatches", "1"}, {"rowsPerBatch", "10"}});
  Result wrong;
  submit("SELECT missing FROM nowhere", wrong);
  expectEnd(wrong, QRY_FAILURE, "no such table: nowhere");
  Result lost;
  submit(kMillion, lost);
  EXPECT_EQ(lost.next()->getNumRecords(), 10u);
  expectEnd(lost, QRY_COMM_ERROR, "[30014]");
}

TEST_F(Queries, CancelEndsARunningQuery) {
  connect();
  Result endless;
  // The sum needs all rows of an endless recursion, so this query is canceled before it can return
  // a batch.
  submit("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT sum(i) FROM n", endless);
  client.cancelQuery(endless.handle);
  expectEnd(endless, QRY_CANCELED);

  // With room for a single batch, the listener can block in take() while nobody reads. This
  // cancels a query that waits for its reader, not for the server.
  Result waiting(1);
  submit(kMillion, waiting);
  ASSERT_TRUE(waiting.next());
  client.cancelQuery(waiting.handle);
  expectEnd(waiting, QRY_CANCELED);
}

TEST_F(Queries, ATimeoutEndsASlowQueryButNotASlowReader) {
  // The timeout is a global setting that connect() picks up, so it has to be set before the
  // connection is made.
  DrillClientConfig::setQueryTimeout(1);
  connect({{"rowsPerBatch", "1"}});
  DrillClientConfig::setQueryTimeout(0);  // Restore the default for later connections.
  Result slow, slowlyRead(1);
  submit("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT sum(i) FROM n", slow);
  // Three batches of one row meet a queue with room for one. They lie unread for the whole second
  // that `slow` takes to time out, and for 200 ms more, yet this query must complete.
  submit("VALUES (1), (2), (3)", slowlyRead);
  expectEnd(slow, QRY_TIMEOUT, "no response for 1 s");
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  expectEnd(slowlyRead, QRY_COMPLETED);
}

// `result` is destroyed right after the query is freed, so the sanitizers would detect a late call to the
// listener.
TEST_F(Queries, FreeingARunningQueryStopsTheListenerCalls) {
  connect();
  Result result;
  submit(kMillion, result);
  ASSERT_TRUE(result.next());
  // Nobody calls next() any more, so a listener that waits for room in the queue would stay
  // blocked. close() wakes it before the query is freed.
  result.close();
  client.freeQueryResources(result.handle);
}

TEST_F(Queries, AnUnreadResultDoesNotBlockOtherQueries) {
  connect();
  Result unread(1);
  // Waiting for the first queued batch makes sure that this query is really occupying the
  // connection when the second one is sent.
  submit(kMillion, unread);
  while (unread.countQueued() == 0) std::this_thread::yield();
  EXPECT_EQ(RunQuery(client, "SELECT count(*) FROM cp.`employee.json`"), "1000\n");
  unread.close();
  client.freeQueryResources(unread.handle);
}

TEST_F(Queries, ABatchOutlivesItsClient) {
  Batch batch;
  {
    DrillClient shortLived;
    shortLived.connect("zk=embedded:2181/drill/drillbits1", {});
    Result result;
    shortLived.submitQuery(QueryType::SQL, "SELECT 'still here'", Result::listen, &result, &result.handle);
    batch = result.next();
    // Reading to the end ensures that the listener's last call has recorded its status before
    // `result` is destroyed.
    while (result.next()) {
    }
  }
  ASSERT_TRUE(batch);
  EXPECT_EQ(batch->getVector(0).getValue(0), "still here");
}

TEST_F(Queries, PreparedStatementsDescribeTheirColumnsAndExecute) {
  connect();
  struct Prepared {
    std::mutex mutex;
    std::condition_variable changed;
    int calls = 0;
    status_t status = QRY_UNKNOWN_QUERY;
    const PreparedStatement* statement = nullptr;
    QueryHandle handle = nullptr;
  };
  const auto prepare = [&](Prepared& prepared, const char* sql) {
    // The lambda captures nothing and reaches its state only through `context`. On success there
    // is no error object, so the status comes from the handle, which must already be stored by
    // then.
    const auto listen = [](void* context, const PreparedStatement* statement, const DrillClientError* error) {
      Prepared& response = *static_cast<Prepared*>(context);
      const std::lock_guard lock(response.mutex);
      response.status = error == nullptr ? DrillClient::getQueryStatus(response.handle) : error->status;
      response.statement = statement;
      ++response.calls;
      response.changed.notify_all();
      return response.status;
    };
    client.prepareQuery(sql, listen, &prepared, &prepared.handle);
    std::unique_lock lock(prepared.mutex);
    // The condition tests `calls`, so an answer that arrives before the wait begins isn't missed.
    prepared.changed.wait(lock, [&] { return prepared.calls != 0; });
  };

  Prepared good;
  prepare(good, "SELECT a_decimal, a_varchar AS name, NULL AS missing FROM sample.types");
  ASSERT_EQ(good.status, QRY_SUCCESS);
  ASSERT_EQ(good.statement->columns.size(), 3u);
  const PreparedColumn& number = good.statement->columns[0];
  EXPECT_EQ(number.dataType, "DECIMAL");
  EXPECT_EQ(number.precision, 38);
  EXPECT_EQ(number.scale, 10);
  EXPECT_TRUE(number.isSigned);
  const PreparedColumn& text = good.statement->columns[1];
  // The alias changes only the label. The catalog, schema and table still name the column's
  // origin.
  EXPECT_EQ(text.catalogName + "." + text.schemaName + "." + text.tableName, "DRILL.sample.types");
  EXPECT_EQ(text.label, "name");
  EXPECT_EQ(text.precision, 100);

  Result result;
  // The statement belongs to the prepared handle, so that handle is freed only at the end of the
  // test.
  client.executeQuery(*good.statement, Result::listen, &result, &result.handle);
  EXPECT_EQ(FormatValue(*result.next(), 1, 0), "plain text");
  expectEnd(result, QRY_COMPLETED);

  Prepared bad, harmless;
  prepare(bad, "SELECT missing");
  EXPECT_EQ(bad.status, QRY_FAILURE);
  EXPECT_EQ(bad.statement, nullptr);
  // Preparing must describe the two result columns without creating the table. SHOW TABLES then
  // completes without rows, which RunQuery() returns as an empty string.
  prepare(harmless, "CREATE TABLE sample.never AS SELECT 1");
  EXPECT_EQ(harmless.statement->columns.size(), 2u);
  EXPECT_EQ(RunQuery(client, "SHOW TABLES IN sample LIKE 'never'"), "");
  // After close(), the listener must still be called once with an error, or prepare() would wait
  // forever.
  client.close();
  Prepared late;
  prepare(late, "SELECT 1");
  EXPECT_EQ(late.status, QRY_COMM_ERROR);
  for (const Prepared* one : {&good, &bad, &harmless, &late}) {
    client.freeQueryResources(one->handle);
    EXPECT_EQ(one->calls, 1);
  }
}

}  // namespace
}  // namespace Drill
