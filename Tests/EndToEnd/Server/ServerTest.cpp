#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <deque>
#include <future>
#include <memory>
#include <thread>
#include <utility>

#include "Connecting.h"

namespace Kovra {
namespace {

using namespace std::chrono_literals;

TEST(Server, ConnectsWithEveryAuthenticationAndTlsSetting) {
  const std::string tls = "SSL=1;TrustedCerts=" + GetCertificates().GetCaFile();
  const struct {
    Options server;
    std::string settings;
  } cases[] = {
      {{}, ""},
      {{}, "Host=localhost"},
      {{}, "Schema=nowhere"},  // Drill checks the schema only when a query needs it
      {{"--version", "1.8.0"}, "AuthenticationType=Username;UID=ada"},
      {{"--user", "ada:secret"}, kPlainLogin},
      {{"--user", "ada:secret", "--version", "1.9.0"}, kPlainLogin},
      {GetCertificates().Issue(), tls},
      {GetCertificates().Issue(), tls + ";Host=localhost"},
      {GetCertificates().Issue("DNS:elsewhere"), tls + ";DisableHostVerification=1"},
      {GetCertificates().Issue(), "SSL=1;DisableCertificateVerification=1"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(testing::PrintToString(test.server) + " " + test.settings);
    const ServerDouble server(test.server);
    Application application(LocalConnectionString(server.port, test.settings));
    EXPECT_EQ(application.QueryValue("SELECT COUNT(*) FROM cp.`employee.json`"), "1000");
  }
}

TEST(Server, AConnectionErrorExplainsWhatToChange) {
  const std::string tls = "SSL=1;TrustedCerts=" + GetCertificates().GetCaFile(),
                    impatient = ";AdvancedProperties={HandshakeTimeout=1}";
  const Certificates otherCa;
  const struct {
    Options server;
    std::string settings;
    const char *state, *partOfMessage;
  } cases[] = {
      {{}, "Port=1", "08S01", "can't be reached"},
      // No name server is asked for a host name that begins with a hyphen.
      {{}, "Host=-nowhere.invalid", "08S01", "'-nowhere.invalid' can't be found"},
      {{"--fault", "silence@0"}, impatient, "HYT00", "within 1 seconds"},
      {{"--fault", "silence@1"}, impatient, "HYT00", "within 1 seconds"},
      {{"--fault", "pings@1"}, impatient, "HYT00", "within 1 seconds"},
      {{"--fault", "endless@2"}, "", "08S01", "damaged"},
      {{"--fault", "close@1"}, "", "08S01", "check"},
      {{"--rpc-version", "6"}, "", "08S01", "different RPC protocol version"},
      {{"--user", "ada:other"}, kPlainLogin, "28000", "Check the user name, the password"},
      {{"--user", "ada:other", "--version", "1.9.0"},
       kPlainLogin,
       "28000",
       "Check the user name, the password"},
      {{"--user", "ada:other"}, kPlainLogin + ";DelegationUID=bob", "28000", "delegation to 'bob'"},
      {{},
       tls + ";TLSProtocol=TLSv1.3",
       "HY000",
       "can't be \"TLSv1.3\"; use one of tlsv1, tlsv11, tlsv12, tlsv13"},
      {{"--user", "ada:other"}, "", "28000", "authentication type"},
      {{"--user", "ada:other"}, "AuthenticationType=Kerberos", "28000", "PLAIN"},
      {{"--user", "ada:other"}, "AuthenticationType=Kerberos", "28000", "Check the ticket"},
      {{"--fault", "silence@0"}, tls + impatient, "HYT00", "within 1 seconds"},
      {{}, tls, "08S01", "TLS"},
      {GetCertificates().Issue(), "", "08S01", "SSL"},
      {GetCertificates().Issue(), "SSL=1;TrustedCerts=" + otherCa.GetCaFile(), "08S01", "not trusted"},
      {GetCertificates().Issue(), "SSL=1;TrustedCerts=/nowhere", "08S01", "could not be read"},
      {GetCertificates().Issue("DNS:elsewhere"), tls, "08S01", "issued for another host"},
      {GetCertificates().Issue(Certificates::kLocalHosts, Certificates::kExpired), tls, "08S01", "expired"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(testing::PrintToString(test.server) + " " + test.settings);
    const ServerDouble server(test.server);
    const auto start = std::chrono::steady_clock::now();
    const std::string error = TryConnect(LocalConnectionString(server.port, test.settings));
    EXPECT_LT(std::chrono::steady_clock::now() - start, 30s);
    EXPECT_EQ(error.substr(0, 5), test.state);
    EXPECT_THAT(error, testing::HasSubstr(test.partOfMessage));
    EXPECT_THAT(error, testing::Not(testing::HasSubstr("secret")));
  }
}

// This test uses OpenSSL's server, because the server double closes the connection without sending a TLS
// alert.
TEST(Server, ReportsATlsVersionMismatch) {
  const Options certificate = GetCertificates().Issue();
  ServerProcess server({"/usr/bin/timeout", "20", "openssl", "s_server", "-accept", "127.0.0.1:0", "-naccept",
                        "1", "-tls1_2", "-cert", certificate[1], "-key", certificate[2]});
  std::string address;
  for (int line = 0; line < 3 && !address.starts_with("ACCEPT"); ++line) address = server.ReadLine();
  EXPECT_THAT(TryConnect(LocalConnectionString(
                  address.substr(address.rfind(':') + 1),
                  "SSL=1;TLSProtocol=tlsv13;TrustedCerts=" + GetCertificates().GetCaFile())),
              testing::HasSubstr("Set TLSProtocol to a version"));
}

SQLUINTEGER IsDead(Application& application) {
  SQLUINTEGER isDead = 2;
  SQLGetConnectAttr(application.connection, SQL_ATTR_CONNECTION_DEAD, &isDead, 0, nullptr);
  return isDead;
}

// The server closes the connection before or in the middle of each message in turn, up to the message that
// completes the query. With the last fault, it ends only TLS, as a TLS proxy does.
TEST(Server, ReportsAConnectionLostAtAnyMessage) {
  const ServerDouble plain, encrypted(GetCertificates().Issue());
  const std::string tls = "SSL=1;TrustedCerts=" + GetCertificates().GetCaFile() + ";";
  const struct {
    const ServerDouble& server;
    std::string settings, fault;
  } cases[] = {{plain, "", "close"}, {plain, "", "half"}, {encrypted, tls, "alert"}};
  for (const auto& test : cases) {
    int message = 1;
    for (bool isLost = true; isLost; ++message) {
      const std::string fault = test.fault + "@" + std::to_string(message);
      SCOPED_TRACE(fault);
      const std::string connection = LocalConnectionString(
          test.server.port,
          test.settings +
              "AdvancedProperties={HeartBeatFreqSec=0;QueryTimeout=60;rowsPerBatch=200;fault=" + fault + "}");
      std::string error = TryConnect(connection);
      if (error == "connected") {
        Application application(connection);
        SQLRETURN result = application.Execute("SELECT full_name FROM cp.`employee.json`");
        while (result == SQL_SUCCESS) result = SQLFetch(application.statement);
        isLost = result != SQL_NO_DATA;
        error = application.GetError();
        EXPECT_EQ(IsDead(application), isLost ? SQL_CD_TRUE : SQL_CD_FALSE);
      }
      if (isLost) {
        EXPECT_THAT(error, testing::StartsWith("08S01"));
      }
    }
    EXPECT_GT(message, 10);
  }
}

TEST(Server, AQueryTimesOutIfTheServerIsSilent) {
  const ServerDouble server;
  const auto expectTimeout = [&](const std::string& settings, bool isSetByApplication) {
    Application application(LocalConnectionString(server.port, "AdvancedProperties={" + settings + "}"));
    if (isSetByApplication) SQLSetStmtAttr(application.statement, SQL_ATTR_QUERY_TIMEOUT, SQLPOINTER(1), 0);
    const auto start = std::chrono::steady_clock::now();
    SQLRETURN result = application.Execute("SELECT full_name FROM DRILL.cp.`employee.json`");
    while (result == SQL_SUCCESS) result = SQLFetch(application.statement);
    EXPECT_THAT(application.GetError(), testing::StartsWith("HYT00")) << settings;
    EXPECT_LT(std::chrono::steady_clock::now() - start, 30s);
  };
  std::vector<std::future<void>> queries;
  // The server stops sending at the catalog names, at the query id, or at a record batch.
  for (const std::string fault : {"fault=silence@3", "fault=silence@4", "fault=silence@6"}) {
    queries.push_back(std::async(std::launch::async, expectTimeout, "QueryTimeout=1;" + fault, false));
    queries.push_back(std::async(std::launch::async, expectTimeout, fault, true));
  }
}

// An old server doesn't support prepared statements, so its second message is the response with the query id.
// The pings fail the query once the driver's replies have filled the sockets' buffers, which takes a while if
// these are large.
TEST(Server, AHostileResponseFailsTheQueryImmediately) {
  const ServerDouble server({"--version", "1.8.0"});
  Options faults(20, "garble");  // This fault is repeated, because a missed wake-up depends on timing.
  faults.insert(faults.end(), {"misroute", "pings"});
  for (const std::string& fault : faults) {
    Application application(
        LocalConnectionString(server.port, "AdvancedProperties={QueryTimeout=300;fault=" + fault + "@2}"));
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(application.Execute("SELECT 1"), SQL_ERROR);
    ASSERT_THAT(application.GetError(), testing::StartsWith("08S01")) << fault;
    EXPECT_LT(std::chrono::steady_clock::now() - start, 120s) << fault;
  }
}

TEST(Server, RefusesMoreColumnsThanOdbcCanCount) {
  const ServerDouble server;
  Application application(LocalConnectionString(server.port));
  const std::string wide = "SELECT * FROM protocol.wide", renamed = "SELECT * FROM protocol.renamed";
  const auto isRefused = testing::HasSubstr("columns, but the driver can return at most 32767.");
  EXPECT_EQ(application.Execute(wide), SQL_ERROR);
  EXPECT_THAT(application.GetError(), testing::AllOf(isRefused, testing::HasSubstr("32768")));
  EXPECT_EQ(SQLPrepare(application.statement, ToSql(wide), SQL_NTS), SQL_ERROR);
  EXPECT_THAT(application.GetError(), isRefused);
  // The result has the columns of the prepared statement and, in addition, those of the first batch.
  ASSERT_EQ(SQLPrepare(application.statement, ToSql(renamed), SQL_NTS), SQL_SUCCESS)
      << application.GetError();
  EXPECT_EQ(SQLExecute(application.statement), SQL_ERROR);
  EXPECT_THAT(application.GetError(), testing::AllOf(isRefused, testing::HasSubstr("40000")));
  EXPECT_EQ(application.QueryValue("SELECT 1"), "1");
}

TEST(Server, ReadsUnionsOfOldAndNewServers) {
  for (const char* version : {"1.17.0", "1.18.0"}) {
    const ServerDouble server({"--version", version});
    Application application(LocalConnectionString(server.port));
    EXPECT_EQ(application.QueryValue("SELECT * FROM protocol.union"), "7") << version;
  }
}

// The columns of protocol.counters.
enum Counter : SQLUSMALLINT {
  FloodBatches = 1,
  CancelRequests = 4,
  RunningQueries = 5,
  OvertakenQueries = 6
};

int ReadCounter(Application& observer, Counter counter) {
  EXPECT_EQ(observer.Execute("SELECT * FROM protocol.counters"), SQL_SUCCESS) << observer.GetError();
  EXPECT_EQ(SQLFetch(observer.statement), SQL_SUCCESS) << observer.GetError();
  const int count = std::stoi(observer.GetText(counter));
  EXPECT_EQ(SQLFetch(observer.statement), SQL_NO_DATA);  // The observer itself cancels no query.
  observer.Close();
  return count;
}

// Expects the counter to reach a value. That may take a while on a busy machine.
void ExpectCounter(Application& observer, Counter counter, int value) {
  int last = ReadCounter(observer, counter);
  for (int i = 0; i < 3000 && last != value; ++i) {
    std::this_thread::sleep_for(10ms);
    last = ReadCounter(observer, counter);
  }
  EXPECT_EQ(last, value) << "counter " << counter;
}

// Executes the query and cancels it once the server runs that many queries, including the observer's own.
// With the property delayMs, this is usually before the query id arrives.
void ExecuteAndCancel(SQLHSTMT statement, const std::string& query, Application& observer, int running) {
  std::jthread canceler([&] {
    ExpectCounter(observer, RunningQueries, running);
    SQLCancel(statement);
  });
  SQLExecDirect(statement, ToSql(query), SQL_NTS);
  canceler.join();
  SQLFreeStmt(statement, SQL_CLOSE);
}

// Waits until the server stops sending batches of protocol.flood. Returns how many of the 200 it has sent.
int CountFloodBatches(Application& observer) {
  int sent = 0;
  for (int before = -1; sent != before; std::this_thread::sleep_for(500ms))
    before = std::exchange(sent, ReadCounter(observer, FloodBatches));
  return sent;
}

// The server never responds to a prepare request, never sends a query's id, or never ends a query.
TEST(Server, AnAbandonedRequestLeavesFlowControlOn) {
  const std::string stuck = "SELECT * FROM protocol.stuck", stalling = "SELECT * FROM protocol.stalling";
  for (const char* request : {"prepare", "execute", "fetch"}) {
    const ServerDouble server;
    Application application(LocalConnectionString(server.port)), observer(LocalConnectionString(server.port));
    if (request == std::string("fetch")) {
      EXPECT_EQ(application.Execute(stalling), SQL_SUCCESS) << application.GetError();
    } else {
      const std::jthread canceler = CancelAfter(application.statement, 300ms);
      EXPECT_EQ(request == std::string("prepare") ? SQLPrepare(application.statement, ToSql(stuck), SQL_NTS)
                                                  : application.Execute(stuck),
                SQL_ERROR);
    }
    application.Close();
    ASSERT_TRUE(SQL_SUCCEEDED(application.Execute("SELECT * FROM protocol.flood"))) << application.GetError();
    // Nothing is fetched, so the server must stall once the queues and the socket are full.
    EXPECT_LT(CountFloodBatches(observer), 100) << request;
  }
}

// A queue that counted only batches would hold 5 of them, which have 16 MB each. If the second execution took
// the queue for full, it would wait for ever.
TEST(Server, FewLargeBatchesAreReadAhead) {
  const ServerDouble server;
  Application application(LocalConnectionString(server.port)), observer(LocalConnectionString(server.port));
  SQLSetStmtAttr(application.statement, SQL_ATTR_QUERY_TIMEOUT, SQLPOINTER(60), 0);
  const std::string query = "SELECT * FROM protocol.flood_of_large_batches";
  ASSERT_EQ(SQLPrepare(application.statement, ToSql(query), SQL_NTS), SQL_SUCCESS) << application.GetError();
  for (int execution = 1; execution <= 2; ++execution) {
    ASSERT_EQ(SQLExecute(application.statement), SQL_SUCCESS) << application.GetError();
    EXPECT_LT(CountFloodBatches(observer), 8 * execution);
    application.Close();
  }
}

// A statement on an application's connection, in addition to the application's own.
struct SecondStatement {
  explicit SecondStatement(Application& application) {
    SQLAllocHandle(SQL_HANDLE_STMT, application.connection, &handle);
  }
  ~SecondStatement() { SQLFreeHandle(SQL_HANDLE_STMT, handle); }
  SQLHSTMT handle = nullptr;
};

// While the queues are full, the client library reads nothing from the server, not even responses to pings.
// It must go on reading when SQLTables waits for a response.
TEST(Server, AnApplicationMayPauseWithinALargeResult) {
  const ServerDouble server;
  const std::string settings = "AdvancedProperties={QueryTimeout=60;HeartBeatFreqSec=";
  Application withPings(LocalConnectionString(server.port, settings + "1}")),
      withoutPings(LocalConnectionString(server.port, settings + "0}"));
  for (Application* application : {&withPings, &withoutPings}) {
    ASSERT_EQ(application->Execute("SELECT * FROM protocol.flood"), SQL_SUCCESS) << application->GetError();
    ASSERT_EQ(SQLFetch(application->statement), SQL_SUCCESS) << application->GetError();
  }
  std::this_thread::sleep_for(5s);
  for (Application* application : {&withPings, &withoutPings}) {
    SecondStatement second(*application);
    EXPECT_EQ(SQLTables(second.handle, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0), SQL_SUCCESS)
        << GetDiagnostic(SQL_HANDLE_STMT, second.handle);
    int rows = 1;
    while (SQLFetch(application->statement) == SQL_SUCCESS) ++rows;
    EXPECT_EQ(rows, 200 * 20) << application->GetError();
  }
}

// While the queues are full, the driver's reader thread sleeps.
TEST(Server, ClosingACursorCancelsItsQuery) {
  const ServerDouble server;
  Application application(LocalConnectionString(server.port)), observer(LocalConnectionString(server.port));
  ASSERT_EQ(application.Execute("SELECT * FROM protocol.flood"), SQL_SUCCESS) << application.GetError();
  ASSERT_EQ(SQLFetch(application.statement), SQL_SUCCESS) << application.GetError();
  EXPECT_LT(CountFloodBatches(observer), 200);
  application.Close();
  ExpectCounter(observer, CancelRequests, 1);
  EXPECT_LT(CountFloodBatches(observer), 200);
}

// A half-read result keeps the driver from reading anything. The other query is first dropped half-read, and
// then canceled before its id arrives.
TEST(Server, ADroppedQueryEndsBesideAHalfReadResult) {
  const ServerDouble server;
  const std::string query = "SELECT * FROM protocol.flood";
  Application application(LocalConnectionString(server.port, "AdvancedProperties={delayMs=30}")),
      observer(LocalConnectionString(server.port));
  SecondStatement second(application);
  ASSERT_EQ(application.Execute(query), SQL_SUCCESS) << application.GetError();
  ASSERT_EQ(SQLExecDirect(second.handle, ToSql(query), SQL_NTS), SQL_SUCCESS);
  EXPECT_LT(CountFloodBatches(observer), 400);
  for (int dropped = 1; dropped <= 2; ++dropped) {
    if (dropped == 1) {
      SQLFreeStmt(second.handle, SQL_CLOSE);
    } else {
      ExecuteAndCancel(second.handle, query, observer, 3);
    }
    ExpectCounter(observer, CancelRequests, dropped);
    ExpectCounter(observer, RunningQueries, 2);  // the first query and the observer's own
  }
}

// Otherwise, a real server would never free some of the query's memory.
TEST(Server, ADroppedQueryEndsBeforeTheNextOneAndBeforeDisconnecting) {
  const ServerDouble server;
  Application observer(LocalConnectionString(server.port));
  {
    Application application(LocalConnectionString(server.port, "AdvancedProperties={delayMs=100}"));
    ExecuteAndCancel(application.statement, "SELECT * FROM protocol.flood", observer, 2);
    for (int i = 0; i < 2; ++i) {
      ASSERT_EQ(application.Execute("SELECT * FROM protocol.flood"), SQL_SUCCESS) << application.GetError();
      application.Close();
    }
  }
  EXPECT_EQ(ReadCounter(observer, CancelRequests), 3);
  EXPECT_EQ(ReadCounter(observer, OvertakenQueries), 0);
}

TEST(Server, TheApplicationsTimeoutEndsAFetchAndTheQueryOnTheServer) {
  const ServerDouble server;
  Application application(LocalConnectionString(server.port, "AdvancedProperties={QueryTimeout=1}")),
      observer(LocalConnectionString(server.port));
  SQLSetStmtAttr(application.statement, SQL_ATTR_QUERY_TIMEOUT, SQLPOINTER(2), 0);
  const auto isTimeout = testing::HasSubstr("SQL_ATTR_QUERY_TIMEOUT to 2 seconds");
  EXPECT_EQ(application.Execute(MakeEndlessQuery("COUNT(*)")), SQL_ERROR);
  EXPECT_THAT(application.GetError(), isTimeout);
  EXPECT_EQ(application.QueryValue("SELECT 42"), "42");
  ExpectCounter(observer, RunningQueries, 1);  // the observer's own

  // The application may set its limit after the execution. On a busy machine, QueryTimeout may pass before
  // that.
  std::string error;
  for (int i = 0; i < 5 && error.find("SQL_ATTR") == error.npos; ++i) {
    SecondStatement second(application);
    SQLExecDirect(second.handle, ToSql("SELECT * FROM protocol.stalling"), SQL_NTS);
    SQLSetStmtAttr(second.handle, SQL_ATTR_QUERY_TIMEOUT, SQLPOINTER(2), 0);
    while (SQLFetch(second.handle) == SQL_SUCCESS) continue;
    error = GetDiagnostic(SQL_HANDLE_STMT, second.handle);
  }
  EXPECT_THAT(error, isTimeout);
}

// The server has already sent many small batches of the half-read result. The driver must buffer them to
// receive the final state of the dropped query behind them.
TEST(Server, AHalfReadResultDoesNotDelayTheQueryAfterADroppedOne) {
  const ServerDouble server;
  Application application(LocalConnectionString(server.port, "AdvancedProperties={rowsPerBatch=1}"));
  SecondStatement second(application);
  const std::string query = MakeEndlessQuery("a.employee_id");
  ASSERT_EQ(application.Execute(query), SQL_SUCCESS) << application.GetError();
  std::this_thread::sleep_for(500ms);
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < 20; ++i) {
    ASSERT_EQ(SQLExecDirect(second.handle, ToSql(query), SQL_NTS), SQL_SUCCESS);
    SQLFreeStmt(second.handle, SQL_CLOSE);
  }
  EXPECT_LT(std::chrono::steady_clock::now() - start, 20s);  // A fault would delay each query by two seconds.
}

// The delay is two seconds in all, neither for each later query nor for each query that never ends.
TEST(Server, AQueryThatNeverEndsDelaysOthersOnlyBriefly) {
  const ServerDouble server;
  const std::string endless = "SELECT * FROM protocol.stalling";
  {
    Application application(LocalConnectionString(server.port));
    ASSERT_EQ(application.Execute(endless), SQL_SUCCESS) << application.GetError();
    application.Close();
    {
      const std::jthread canceler = CancelAfter(application.statement, 100ms);
      EXPECT_EQ(application.Execute("SELECT 42"), SQL_ERROR);
      EXPECT_THAT(application.GetError(), testing::StartsWith("HY008"));
    }
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < 15; ++i) EXPECT_EQ(application.QueryValue("SELECT 42"), "42");
    EXPECT_LT(std::chrono::steady_clock::now() - start, 20s);
  }
  auto application = std::make_unique<Application>(LocalConnectionString(server.port));
  std::deque<SecondStatement> statements;
  for (int i = 0; i < 15; ++i)
    ASSERT_EQ(SQLExecDirect(statements.emplace_back(*application).handle, ToSql(endless), SQL_NTS),
              SQL_SUCCESS);
  const auto start = std::chrono::steady_clock::now();
  statements.clear();
  application.reset();
  EXPECT_LT(std::chrono::steady_clock::now() - start, 20s);
}

// The application fetches the only row, but not the end of the result.
TEST(Server, AQueryThatIsAboutToEndIsNotCanceled) {
  const ServerDouble server;
  Application application(LocalConnectionString(server.port));
  for (int i = 0; i < 20; ++i) EXPECT_EQ(application.QueryValue("SELECT 42"), "42");
  EXPECT_LT(ReadCounter(application, CancelRequests), 15);  // On a busy machine, some end too late.
}

TEST(Server, ASilentKdcTimesOutAndDelaysNoOtherConnection) {
  const KerberosServer kerberos({"drill/localhost"});
  const ServerDouble server({"--mechanisms", "KERBEROS"}), healthy, silent({"--fault", "silence@0"});
  const TemporaryFolder folder;
  const std::string configuration =
      "[libdefaults]\ndefault_realm = TEST.EXAMPLE\nudp_preference_limit = 1\ndns_canonicalize_hostname = "
      "false\n"
      "[realms]\nTEST.EXAMPLE = {\nkdc = 127.0.0.1:" +
      silent.port + "\n}\n";
  setenv("KRB5_CONFIG", folder.Write("krb5.conf", configuration).c_str(), 1);
  std::future<std::string> stuck = std::async(
      std::launch::async, TryConnect,
      LocalConnectionString(
          server.port, "AuthenticationType=Kerberos;Host=localhost;AdvancedProperties={HandshakeTimeout=3}"));
  std::this_thread::sleep_for(500ms);
  EXPECT_EQ(TryConnect(LocalConnectionString(healthy.port)), "connected");
  EXPECT_EQ(stuck.wait_for(0s), std::future_status::timeout) << "The other connection was delayed.";
  EXPECT_THAT(stuck.get(), testing::AllOf(testing::StartsWith("HYT00"), testing::HasSubstr("KDC")));
}

TEST(Server, AuthenticatesWithKerberos) {
  const KerberosServer kerberos({"drill/localhost"});
  const std::string settings = "AuthenticationType=Kerberos;Host=localhost",
                    encrypted = settings + ";AdvancedProperties={EnforceSaslEncrypt=1}";
  const ServerDouble open({"--mechanisms", "PLAIN,KERBEROS"}),
      encrypting({"--mechanisms", "KERBEROS", "--encrypt"});
  for (const std::string& connectionString :
       {LocalConnectionString(open.port, settings), LocalConnectionString(encrypting.port, settings),
        LocalConnectionString(encrypting.port, encrypted),
        LocalConnectionString(encrypting.port, settings + ";Host=127.0.0.1;KrbServiceHost=localhost")}) {
    Application application(connectionString);
    EXPECT_EQ(application.QueryValue("SELECT COUNT(*) FROM cp.`employee.json`"), "1000") << connectionString;
  }
  EXPECT_THAT(TryConnect(LocalConnectionString(open.port, encrypted)), testing::HasSubstr("encrypt"));
  EXPECT_THAT(TryConnect(LocalConnectionString(open.port, settings + ";KrbServiceHost=elsewhere")),
              testing::StartsWith("28000"));
  const std::string tickets = std::getenv("KRB5CCNAME");
  setenv("KRB5CCNAME", "FILE:/nowhere", 1);
  EXPECT_THAT(TryConnect(LocalConnectionString(open.port, settings)), testing::StartsWith("28000"));

  // An application that serves several users chooses the credential cache for each thread.
  const auto chooseCache = reinterpret_cast<unsigned (*)(unsigned*, const char*, const char**)>(
      dlsym(dlopen("libgssapi_krb5.so.2", RTLD_LAZY), "gss_krb5_ccache_name"));
  unsigned status = 0;
  chooseCache(&status, tickets.c_str(), nullptr);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(TryConnect(LocalConnectionString(open.port, settings)), "connected");
  chooseCache(&status, nullptr, nullptr);
}

// MIT Kerberos 1.20 can crash when it searches such a cache. Whether it does depends on the process's earlier
// logins, so this test runs in a new process.
TEST(Server, AnUnreadableTicketCacheFailsTheLogin) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const ServerDouble server({"--mechanisms", "KERBEROS"});
  const auto connect = [&] {
    setenv("KRB5CCNAME", PROJECT_FOLDER "/README.md", 1);
    std::fputs(TryConnect(LocalConnectionString(server.port, "AuthenticationType=Kerberos")).c_str(), stderr);
    std::exit(0);
  };
  EXPECT_EXIT(connect(), testing::ExitedWithCode(0), "28000 .*Unsupported credentials cache format");
}

TEST(Server, IsFoundThroughZooKeeper) {
  const ServerDouble server;
  const std::string running = "127.0.0.1:" + server.port;
  const ZooKeeperServer zooKeeper({"/drill/drillbits1=" + running + ":1", "/drill/drillbits1=127.0.0.1:1:1",
                                   "/drill/drillbits1=127.0.0.1:2:3", "/own/root/id=" + running + ":",
                                   "/drill/resting=" + running + ":2"});
  const auto getConnectionString = [&](const std::string& cluster) {
    return zooKeeper.GetConnectionString(cluster, "ZKQuorum=127.0.0.1:1," + zooKeeper.GetAddress());
  };
  for (const char* cluster : {"drillbits1", "drillbits1", "drillbits1", "drillbits1", "/own/root/id"}) {
    Application application(getConnectionString(cluster));
    EXPECT_EQ(application.QueryValue("SELECT 42"), "42") << cluster;
  }
  for (const char* cluster : {"resting", "unknown"})
    EXPECT_THAT(TryConnect(getConnectionString(cluster)), testing::StartsWith("08S01 [Kovra][Drill] (40013)"))
        << cluster;
}

// The first server disconnects clients that announce heartbeats and are idle for four seconds. The second
// server exits.
TEST(Server, HeartbeatsKeepAConnectionAliveAndADeadOneIsReported) {
  const ServerDouble server({"--idle-timeout", "4"});
  auto exiting = std::make_unique<ServerDouble>();
  Application idle(LocalConnectionString(server.port, "AdvancedProperties={HeartBeatFreqSec=1}")),
      silent(LocalConnectionString(server.port, "AdvancedProperties={HeartBeatFreqSec=0}")),
      orphan(LocalConnectionString(exiting->port));
  EXPECT_EQ(IsDead(orphan), SQL_CD_FALSE);
  exiting.reset();
  std::this_thread::sleep_for(5s);
  EXPECT_EQ(IsDead(orphan), SQL_CD_TRUE);
  for (Application* application : {&idle, &silent}) {
    EXPECT_EQ(IsDead(*application), SQL_CD_FALSE);
    EXPECT_EQ(application->QueryValue("SELECT 42"), "42");
  }
}

}  // namespace
}  // namespace Kovra
