/*
 * Exercises the client layer below the ODBC functions: queries with listeners, rewriting of SQL,
 * parallel connections, the choice of SASL plug-ins and the shortening of error messages. The
 * connection tests create a Product, then an environment and then a connection, and depend on that
 * order of lifetimes. Query results arrive through RowCounter, whose semaphore tells the test when
 * its counters may be read.
 */
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "Halvo/Core/HVAuthentication.h"
#include "Halvo/Core/HVStatement.h"
#include "Halvo/Core/HVUtils.h"
#include "Product.h"
#include "Support/PlatformAbstraction/Threading/Semaphore.h"

namespace Kovra::Halvo {
namespace {

using testing::HasSubstr;

// Counts the rows of a query, and cancels it once `wantedRows` have arrived.
class RowCounter : public IQueryListener {
 public:
  explicit RowCounter(std::size_t wantedRows = SIZE_MAX) : m_wantedRows(wantedRows) {}

  // A null batch marks the end of the query, with or without an error. Returning false asks for
  // cancellation. The semaphore is posted after the counters are updated, so read them only after
  // WaitForTheEnd.
  bool Update(Drill::QueryHandle, RecordBatchPtr batch, const Drill::DrillClientError* error) override {
    if (batch) rows += batch->getNumRecords();
    if (error) errorText = error->msg;
    const bool isEnough = rows >= m_wantedRows;
    if (!batch || isEnough) m_end.Post();
    return !isEnough;
  }
  void WaitForTheEnd() { m_end.Wait(); }

  std::size_t rows = 0;
  std::string errorText;

 private:
  const std::size_t m_wantedRows;
  Support::Semaphore m_end;
};

// The recursion starts at 1 and stops once i reaches 3000, which gives exactly 3000 rows.
constexpr char16_t kNumbers[] =
    u"WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 3000) SELECT i FROM n";

TEST(Client, RunsQueries) {
  Product product;
  const auto environment = product.CreateEnvironment();
  TestConnection connection(*environment);
  ASSERT_EQ(connection.TryToConnect(kSample), "");
  const auto statement = connection.CreateStatement();
  HalvoClient& client = static_cast<HVStatement&>(*statement).GetClient();

  // Declared before the request, so that it is destroyed after it: the request refers to the
  // listener.
  RowCounter all;
  const DrillRequest query = client.ExecuteStatementDirect(kNumbers, all);
  all.WaitForTheEnd();
  EXPECT_EQ(all.rows, 3000u);

  // One row is enough, but whole batches are counted, so the total may be higher. Staying below
  // 3000 shows that the cancellation took effect.
  RowCounter some(1);
  {
    const auto prepared = client.PrepareQuery(kNumbers, {});
    ASSERT_TRUE(prepared);
    EXPECT_EQ((*prepared).columns.at(0).name, "i");
    // The block ends this request before the counter is checked and before the listener is
    // destroyed.
    const DrillRequest first = client.ExecutePreparedStatement(*prepared, some);
    some.WaitForTheEnd();
  }
  EXPECT_LT(some.rows, 3000u);

  // A failed preparation returns its error directly, whereas direct execution of the same query
  // reports it to the listener.
  const auto rejected = client.PrepareQuery(u"SELECT nothing", {});
  EXPECT_FALSE(rejected);
  EXPECT_EQ(rejected.GetStatus(), Drill::QRY_FAILURE);
  EXPECT_THAT(rejected.GetErrorText(), HasSubstr("nothing"));
  RowCounter failed;
  const DrillRequest failing = client.ExecuteStatementDirect(u"SELECT nothing", failed);
  failed.WaitForTheEnd();
  EXPECT_THAT(failed.errorText, HasSubstr("nothing"));
}

TEST(Client, RemovesCatalogNamesFromQueries) {
  Product product;
  const auto environment = product.CreateEnvironment();
  TestConnection connection(*environment);
  ASSERT_EQ(connection.TryToConnect(kSample), "");
  // Only the catalog of the connection is removed, which is drill unless Catalog names another
  // one. RemoveQryCatalog=0 leaves the query as it is.
  EXPECT_EQ(connection.ToNativeSQL(u"SELECT * FROM drill.cp.t, other.cp.t", nullptr, {}),
            u"SELECT * FROM cp.t, other.cp.t");
  ASSERT_EQ(connection.TryToConnect(std::string(kSample) + "Catalog=other"), "");
  EXPECT_EQ(connection.ToNativeSQL(u"SELECT * FROM drill.cp.t, other.cp.t", nullptr, {}),
            u"SELECT * FROM drill.cp.t, cp.t");
  ASSERT_EQ(connection.TryToConnect(std::string(kSample) + "AdvancedProperties=RemoveQryCatalog=0"), "");
  EXPECT_EQ(connection.ToNativeSQL(u"SELECT * FROM DRILL.cp.t", nullptr, {}), u"SELECT * FROM DRILL.cp.t");
}

TEST(Client, ConnectsFromManyThreads) {
  Product product;
  const auto shared = product.CreateEnvironment();
  std::vector<std::thread> threads;
  std::atomic<int> connected = 0;
  for (int i = 0; i < 16; ++i) {
    threads.emplace_back([&, i] {
      const auto own = product.CreateEnvironment();
      // Odd threads share one environment and even ones use their own, so both ways of connecting
      // run at the same time.
      TestConnection connection(i % 2 ? *shared : *own);
      for (int round = 0; round < 10; ++round) {
        // Gives timeouts from 10 to 13, so four threads each use the same settings while others
        // differ.
        const std::string timeout = std::to_string(i / 4 + 10);
        connected +=
            connection.TryToConnect(std::string(kSample) + "AdvancedProperties=QueryTimeout=" + timeout)
                .empty();
        connection.ToNativeSQL(u"SELECT * FROM drill.cp.t", nullptr, {});
        connection.Commit();
        connection.Disconnect();
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // 16 threads with 10 rounds each, all of which have to connect.
  EXPECT_EQ(connected, 160);
}

// Each case runs in its own process, because the first connection chooses the plug-ins for the whole process.
TEST(SaslPluginsDeathTest, AreChosenByTheFirstConnection) {
  // In this style the child process starts the test program anew instead of continuing a fork of
  // it, so no earlier connection has chosen the plug-ins.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto connectTwice = [](const char* first, const char* second) {
    {
      Product product;
      const auto environment = product.CreateEnvironment();
      TestConnection connection(*environment);
      const std::string kerberos = std::string(kDirect) + "AuthenticationType=Kerberos|UseOnlySSPI=";
      std::cerr << connection.TryToConnect(kerberos + first) << connection.GetSettings().saslPluginDir;
      std::cerr << '|' << connection.TryToConnect(kerberos + second)
                << connection.GetSettings().saslPluginDir;
    }
    // std::exit doesn't destroy local objects, so the block above ends first to shut down the
    // connection and the product.
    std::exit(0);
  };
  // A successful attempt prints only its plug-in folders, with "|" between the attempts. After
  // SSPI, asking for less keeps the folders. In the reverse order the second attempt fails,
  // because the plug-ins can't be exchanged any more.
  EXPECT_EXIT(connectTwice("1", "0"), testing::ExitedWithCode(0),
              "^/.*/saslSSPI:/.*/sasl2\\|/.*/saslSSPI:/.*/sasl2$");
  EXPECT_EXIT(connectTwice("0", "1"), testing::ExitedWithCode(0),
              "^/.*/saslGSSAPI:/.*/sasl2\\|28000 .*\\(40005\\)");
}

TEST(TruncateErrorMessage, KeepsWholeCharactersAndTheMarker) {
  struct Case {
    std::string message;
    std::uint32_t size;
    std::string expected;
  };
  // The marker has 12 bytes, so a size of 16 leaves four for the text. In "012é" the fourth byte
  // is the first half of é, so the cut moves back to "012". Below 12 the marker is still written
  // whole, even though it exceeds the size.
  const Case cases[] = {
      {"0123456789abcdefg", 17, "0123456789abcdefg"}, {"0123456789abcdefg", 16, "0123...[see log]"},
      {"012é456789abcdefg", 16, "012...[see log]"},   {"0123456789abcdefg", 12, "...[see log]"},
      {"0123456789abcdefg", 3, "...[see log]"},       {"", 0, ""},
  };
  Product product;
  HVConnectionSettings settings;
  // Copied, because the call changes the message in place.
  for (Case row : cases) {
    settings.forceErrorTruncation = true;
    settings.exceptionBufferSize = row.size;
    HVUtils::TruncateErrorMessage(row.message, settings, DSI::GetCurrentDriver()->GetDriverLog());
    EXPECT_EQ(row.message, row.expected);
  }
  // The size is still 0 from the last case, so only the switch keeps the message whole.
  settings.forceErrorTruncation = false;
  std::string message = "0123";
  HVUtils::TruncateErrorMessage(message, settings, DSI::GetCurrentDriver()->GetDriverLog());
  EXPECT_EQ(message, "0123");
}

}  // namespace
}  // namespace Kovra::Halvo
