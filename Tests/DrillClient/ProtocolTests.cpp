/*
 * Runs the client library against a separate server over a loopback connection and checks what it
 * does with extreme values, unusual message orders, damaged data, cancellation, concurrency and
 * dead connections. The suite shares one server, while connection properties tell it how to behave
 * for a particular connection, for example which message to damage. Results arrive through
 * Result::listen; a test takes the batches with next until there are none, checks the final
 * status, and then frees the handle. Timeouts and the heartbeat are settings of the whole process,
 * so tests that change them restore them afterwards.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <thread>

#include "Requests.h"
#include "ServerProcess.h"

namespace Drill {
namespace {

using Kovra::ServerDouble;
using testing::HasSubstr;
using Properties = std::map<std::string, std::string>;

// Tests the client library over the network, against the server double in Tests/DrillServer.
class Protocol : public testing::Test {
 protected:
  // The server is started once for the suite, because its tests differ only in the properties they
  // send when connecting.
  static void SetUpTestSuite() {
    DrillClientConfig::setHandshakeTimeout(60);  // The machine may be busy.
    s_server = std::make_unique<ServerDouble>();
  }
  static void TearDownTestSuite() { s_server.reset(); }

  // Takes the client as an argument and is static, so tests can connect further clients, also from
  // threads that don't capture the fixture.
  static ConnectionStatus connect(DrillClient& client, const Properties& properties = {}) {
    DrillUserProperties all;
    for (const auto& [key, value] : properties) all.setProperty(key, value);
    return client.connect("local=127.0.0.1:" + s_server->port, all);
  }

  static inline std::unique_ptr<ServerDouble> s_server;
  DrillClient client;
};

std::string Describe(const RecordBatch& batch, std::size_t column) {
  return batch.getFieldMetadata(column).name + " " +
         std::to_string(static_cast<int>(batch.getFieldMetadata(column).minorType));
}

// The columns come in groups of three: a nullable column whose last row is NULL, a required column with the
// same values, and the expected strings.
TEST_F(Protocol, ExtremeValuesOfEveryTypeArriveIntact) {
  ASSERT_EQ(connect(client), ConnectionStatus::Success) << client.getError();
  for (const char* table : {"limits", "decimals", "bits"}) {
    Result result;
    // The address of `result` goes to the listener, so the object must exist until the query has
    // ended and its handle is freed.
    client.submitQuery(QueryType::SQL, std::string("SELECT * FROM protocol.") + table, Result::listen,
                       &result, &result.handle);
    std::size_t columns = 0;
    while (const Batch batch = result.next()) {
      columns += batch->getNumFields();
      // Steps from group to group; the condition leaves out an incomplete group at the end.
      for (std::size_t column = 0; column + 2 < batch->getNumFields(); column += 3) {
        const std::size_t last = batch->getNumRecords() - 1;
        for (std::size_t row = 0; row <= last; ++row) {
          const std::string expected = FormatValue(*batch, column + 2, row);
          EXPECT_EQ(FormatValue(*batch, column + 1, row), expected) << Describe(*batch, column + 1);
          // Only the nullable column differs from the expected text, and only in the last row.
          EXPECT_EQ(FormatValue(*batch, column, row), row == last ? "NULL" : expected)
              << Describe(*batch, column);
        }
      }
    }
    // Without any batch, the loops above would compare nothing and the test would pass.
    EXPECT_GT(columns, 0u) << table;
    EXPECT_EQ(result.status, QRY_COMPLETED) << result.error;
    client.freeQueryResources(result.handle);
  }
}

TEST_F(Protocol, AResultWithoutRowsHasItsColumns) {
  ASSERT_EQ(connect(client), ConnectionStatus::Success) << client.getError();
  Result result;
  client.submitQuery(QueryType::SQL, "SELECT * FROM protocol.no_rows", Result::listen, &result,
                     &result.handle);
  // Even without rows, one batch must arrive, since it alone carries the names and types of the
  // columns.
  const Batch batch = result.next();
  ASSERT_TRUE(batch);
  EXPECT_EQ(batch->getNumRecords(), 0u);
  ASSERT_EQ(batch->getNumFields(), 60u);
  EXPECT_EQ(Describe(*batch, 0), "TINYINT 3");
  // The final status is checked after the end of the result, so remaining batches are taken first.
  while (result.next()) {
  }
  EXPECT_EQ(result.status, QRY_COMPLETED);
  client.freeQueryResources(result.handle);
  EXPECT_EQ(RunQuery(client, "SELECT * FROM protocol.nothing"), "");
}

TEST_F(Protocol, ColumnsMayChangeTypeAndComplexColumnsAreNull) {
  ASSERT_EQ(connect(client, {{"support_complex_types", "true"}}), ConnectionStatus::Success)
      << client.getError();
  // The first column changes from numbers to text and back within one result. The fifth line
  // begins with an empty string, which must stay distinct from the NULL in the second.
  EXPECT_EQ(RunQuery(client, "SELECT * FROM protocol.changing"),
            "1|0\nNULL|1\n1099511627776|0\ntext|0\n|1\n2.5|0\n-1|0\n1|0\n");
  EXPECT_EQ(RunQuery(client, "SELECT * FROM protocol.nested"),
            "1|NULL|3|NULL|3|NULL|3|NULL|3|NULL|3|NULL|4\n"
            "2|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|5\n");
  EXPECT_THAT(RunQuery(client, "SELECT * FROM protocol.old_decimals"), HasSubstr("VARCHAR"));
}

TEST_F(Protocol, BatchesMayArriveBeforeTheQueryId) {
  ASSERT_EQ(connect(client, {{"queryIdLast", "1"}}), ConnectionStatus::Success) << client.getError();
  // Repeating the query on one connection shows that it remains usable after batches have waited
  // for their id.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(RunQuery(client, "SELECT 42"), "42\n");
  // They wait in memory, which must not grow without a limit.
  EXPECT_THAT(RunQuery(client, "SELECT * FROM protocol.flood"),
              HasSubstr("too much data for unknown queries"));
  // Fields that the client doesn't know take memory, too.
  ASSERT_EQ(connect(client, {{"queryIdLast", "1"}, {"rowsPerBatch", "1"}, {"padding", "1000000"}}),
            ConnectionStatus::Success)
      << client.getError();
  // Each row travels in its own batch and brings the padding along, 100 times 1,000,000 in all,
  // although the rows themselves are tiny.
  EXPECT_THAT(RunQuery(client, "SELECT 1 FROM cp.`employee.json` LIMIT 100"),
              HasSubstr("too much data for unknown queries"));
}

// A corrupted byte may cause a wrong value, an error, or a wait for bytes that never come. The test passes if
// no request crashes or hangs.
TEST_F(Protocol, DamagedMessagesCauseNoCrashOrHang) {
  // Short timeouts end the wait for bytes that never come. They are set before the threads start
  // and restored after all have ended, because they apply to every client.
  DrillClientConfig::setHandshakeTimeout(1);
  DrillClientConfig::setQueryTimeout(1);
  std::vector<std::thread> threads;
  for (int seed = 0; seed < 60; ++seed) {
    threads.emplace_back([seed] {
      DrillClient damaged;
      // The seeds are spread over messages 1 to 6, ten seeds for each; seed 7, for instance,
      // damages message 2.
      const std::string message = std::to_string(seed % 6 + 1);
      if (connect(damaged, {{"fault", "damage@" + message}, {"seed", std::to_string(seed)}}) ==
          ConnectionStatus::Success)
        RunQuery(damaged, "SELECT * FROM protocol.limits");
    });
  }
  // A request that hangs would keep its thread from ending, and the test would stop here.
  for (std::thread& thread : threads) thread.join();
  DrillClientConfig::setHandshakeTimeout(60);
  DrillClientConfig::setQueryTimeout(0);
}

// The cases cancel a query before its id arrives, while the server computes, and while batches arrive or are
// queued.
TEST_F(Protocol, CancelEndsAQueryInEveryPhase) {
  // The recursion has no end. Selecting i yields rows without limit, whereas sum(i) never yields
  // any, so the server is still computing when the query is canceled.
  const std::string endless = "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT ";
  const struct {
    Properties properties;
    std::string selection;
    bool waitsForRows;
  } cases[] = {
      {{{"delayMs", "20000"}}, "i FROM n", false},
      {{{"queryIdLast", "1"}}, "sum(i) FROM n", false},
      {{}, "sum(i) FROM n", false},
      {{}, "i FROM n", true},
  };
  for (const auto& one : cases) {
    DrillClient busy;
    ASSERT_EQ(connect(busy, one.properties), ConnectionStatus::Success) << busy.getError();
    Result result(1);
    busy.submitQuery(QueryType::SQL, endless + one.selection, Result::listen, &result, &result.handle);
    if (one.waitsForRows) {
      // Taking one batch first makes sure that rows are flowing when the query is canceled.
      EXPECT_TRUE(result.next());
    }
    const auto start = std::chrono::steady_clock::now();
    busy.cancelQuery(result.handle);
    // The result must still come to an end after the cancellation; the status is valid only then.
    while (result.next()) {
    }
    EXPECT_EQ(result.status, QRY_CANCELED) << result.error;
    // The limit lies below the delay of 20 seconds in the first case, so a cancellation that
    // waited for the delayed answer would fail.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(15));
    busy.freeQueryResources(result.handle);
  }
}

TEST_F(Protocol, QueriesRunConcurrentlyOnOneOrManyConnections) {
  constexpr int kQueries = 10;
  for (const int connections : {1, kQueries}) {
    std::vector<DrillClient> clients(connections);
    // All connections are made before the first thread starts. ASSERT_EQ returns from the test,
    // and destroying a running thread object would terminate the process.
    for (DrillClient& one : clients) ASSERT_EQ(connect(one), ConnectionStatus::Success) << one.getError();
    std::vector<std::thread> threads;
    for (int i = 0; i < kQueries; ++i) {
      // `i` is captured by value because the loop changes it while the threads run.
      threads.emplace_back([&, i] {
        const std::string condition =
            " FROM cp.`employee.json` WHERE employee_id % 10 = " + std::to_string(i);
        // With one connection the index is always 0, so ten threads share a client; with ten, each
        // has its own.
        EXPECT_EQ(RunQuery(clients[i % connections], "SELECT count(*)" + condition), "100\n");
        const std::string names = RunQuery(clients[i % connections], "SELECT full_name" + condition);
        EXPECT_EQ(std::ranges::count(names, '\n'), 100) << names;
      });
    }
    for (std::thread& thread : threads) thread.join();
  }
}

// A damaged batch closes the connection while another query's batches are still arriving. With the padding,
// the client can't receive all of them at once.
TEST_F(Protocol, AResultIsNotTruncatedSilentlyWhenTheConnectionCloses) {
  // One row per batch turns the 100 rows of the second query into 100 batches, which makes a loss
  // in the middle visible.
  ASSERT_EQ(connect(client, {{"rowsPerBatch", "1"}, {"padding", "1000"}}), ConnectionStatus::Success)
      << client.getError();
  Result damaged(1), other(1);
  client.submitQuery(QueryType::SQL, "SELECT * FROM protocol.damaged", Result::listen, &damaged,
                     &damaged.handle);
  while (damaged.countQueued() == 0) std::this_thread::yield();
  client.submitQuery(QueryType::SQL, "SELECT 1 FROM cp.`employee.json` LIMIT 100", Result::listen, &other,
                     &other.handle);
  // Meanwhile, the server sends both results.
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  // Taking these batches leads to the damaged one, which costs both queries their connection.
  while (damaged.next()) {
  }
  EXPECT_THAT(damaged.error, HasSubstr("was lost"));
  // Meanwhile, the client receives the end of the other one.
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  int batches = 0;
  while (other.next()) ++batches;
  // A complete result would have 100 batches. Since some are missing, the status must be an error
  // and not QRY_COMPLETED.
  EXPECT_LT(batches, 100);
  EXPECT_EQ(other.status, QRY_COMM_ERROR) << other.error;
  client.freeQueryResources(damaged.handle);
  client.freeQueryResources(other.handle);
}

// One server exits. The other stops responding, which only the pings can detect.
TEST_F(Protocol, ADeadConnectionIsDetected) {
  DrillClientConfig::setHeartbeatFrequency(1);
  // This client connects while the frequency is 1; the normal value is restored before the other
  // one connects.
  ASSERT_EQ(connect(client, {{"fault", "silence@3"}}), ConnectionStatus::Success) << client.getError();
  DrillClientConfig::setHeartbeatFrequency(15);
  // A second server is needed because the suite's own must keep running for other tests.
  auto exitingServer = std::make_unique<ServerDouble>();
  DrillClient disconnected;
  ASSERT_EQ(disconnected.connect("local=127.0.0.1:" + exitingServer->port, {}), ConnectionStatus::Success);
  EXPECT_TRUE(disconnected.isConnected());
  exitingServer.reset();
  // Both clients share this start time, so together they have 30 seconds to notice.
  const auto start = std::chrono::steady_clock::now();
  for (DrillClient* dead : {&disconnected, &client}) {
    while (dead->isConnected() && std::chrono::steady_clock::now() - start < std::chrono::seconds(30))
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_FALSE(dead->isConnected());
  }
}

}  // namespace
}  // namespace Drill
