/*
 * Checks that two blocked calls on a connection don't hold up other calls, and that they end when
 * they should. The fixture starts both calls on their own threads and returns once
 * ScriptedExecutor::s_waiting reaches 2. Each test then makes its own calls and ends the blocked
 * ones through Unblock, a disconnect or a connection reset. Every test must join m_threads before
 * it returns, because destroying a joinable std::thread terminates the program.
 */
#include <chrono>
#include <functional>
#include <thread>
#include <vector>

#include "ConnectionFixture.h"
#include "ScriptedStatement.h"

namespace Kovra::ODBC {
namespace {

// Blocks two threads on one connection: one executes a query that never ends, and the other waits for the
// first row of a fetch. The tests check that other calls do not wait for them.
class Waiting : public ConnectionFixture {
 protected:
  Waiting() {
    Connect();
    for (SQLHANDLE* statement : {&m_executing, &m_fetching, &m_idle})
      *statement = Allocate(SQL_HANDLE_STMT, m_connection);
    m_descriptor = Allocate(SQL_HANDLE_DESC, m_connection);
    // The fetch uses an explicitly allocated descriptor, so a test can share, change or free it
    // while the fetch is blocked. The binding below is stored in it.
    EXPECT_EQ(SQLSetStmtAttr(m_fetching, SQL_ATTR_APP_ROW_DESC, m_descriptor, 0), SQL_SUCCESS);
    EXPECT_EQ(SQLBindCol(m_fetching, 1, SQL_C_SLONG, m_buffer, 0, nullptr), SQL_SUCCESS);
    EXPECT_EQ(SQLExecDirect(m_idle, Text("3 rows"), SQL_NTS), SQL_SUCCESS);
    EXPECT_EQ(SQLExecDirect(m_fetching, Text("3 rows held"), SQL_NTS), SQL_SUCCESS);
    // Set before the fetching thread starts, so that the fetch can't run ahead of the flag.
    ScriptedExecutor::s_isHeld = true;
    m_threads.emplace_back([this] { m_fetched = SQLFetch(m_fetching); });
    m_threads.emplace_back([this] { m_executed = SQLExecDirect(m_executing, Text("wait"), SQL_NTS); });
    while (ScriptedExecutor::s_waiting < 2) std::this_thread::yield();
  }
  ~Waiting() override { SQLDisconnect(m_connection); }

  // Ends both blocked calls and joins all threads, after which m_fetched, m_executed and m_buffer
  // can be read without a race. The flag is cleared before the notification, because a waiter that
  // still read true would go back to sleep. A thread that a test has added must be able to finish
  // before this is called.
  void Unblock() {
    ScriptedExecutor::s_isHeld = false;
    ScriptedExecutor::s_isHeld.notify_all();
    EXPECT_EQ(SQLCancel(m_executing), SQL_SUCCESS);
    for (std::thread& thread : m_threads) thread.join();
  }

  SQLHANDLE m_executing = nullptr, m_fetching = nullptr, m_idle = nullptr, m_descriptor = nullptr;
  SQLINTEGER m_buffer[10] = {};
  // Each starts with the opposite of the result that the tests expect, so a thread that never
  // stored its result is noticed.
  SQLRETURN m_fetched = SQL_ERROR, m_executed = SQL_SUCCESS;
  std::vector<std::thread> m_threads;
};

TEST_F(Waiting, UnrelatedCallsReturnAtOnce) {
  SQLCHAR text[100];
  SQLUSMALLINT isSupported;
  SQLULEN number = 0;
  SQLSMALLINT type;
  SQLINTEGER value;
  const SQLHANDLE unused = Allocate(SQL_HANDLE_DESC, m_connection);
  // The order matters. SQLFetch reads from m_idle before that statement shares m_descriptor.
  // SQLBindCol on m_idle then changes the shared descriptor, so column 1 of the blocked fetch
  // points to m_buffer[1] instead of m_buffer[0]. Freeing the descriptor comes last and returns
  // both statements to their implicit descriptors, which have no bindings.
  const struct {
    const char* name;
    std::function<SQLRETURN()> call;
  } cases[] = {
      {"SQLGetInfo", [&] { return SQLGetInfo(m_connection, SQL_DBMS_NAME, text, sizeof text, nullptr); }},
      {"SQLGetConnectAttr",
       [&] { return SQLGetConnectAttr(m_connection, SQL_ATTR_AUTOCOMMIT, &value, 0, nullptr); }},
      {"SQLGetFunctions", [&] { return SQLGetFunctions(m_connection, SQL_API_SQLTABLES, &isSupported); }},
      {"SQLNativeSql",
       [&] { return SQLNativeSql(m_connection, Text("a"), SQL_NTS, text, sizeof text, nullptr); }},
      {"SQLSetConnectAttr",
       [&] { return SQLSetConnectAttr(m_connection, SQL_ATTR_MAX_ROWS, SQLPOINTER{}, SQL_IS_UINTEGER); }},
      {"SQLAllocHandle",
       [&] {
         SQLHANDLE statement = nullptr;
         return SQLAllocHandle(SQL_HANDLE_STMT, m_connection, &statement);
       }},
      {"SQLFetch", [&] { return SQLFetch(m_idle); }},
      {"freeing an unused descriptor", [&] { return SQLFreeHandle(SQL_HANDLE_DESC, unused); }},
      {"sharing the descriptor of the fetch",
       [&] { return SQLSetStmtAttr(m_idle, SQL_ATTR_APP_ROW_DESC, m_descriptor, 0); }},
      {"SQLGetDescField",
       [&] { return SQLGetDescField(m_descriptor, 1, SQL_DESC_CONCISE_TYPE, &type, 0, nullptr); }},
      {"SQLGetStmtAttr",
       [&] { return SQLGetStmtAttr(m_idle, SQL_ATTR_ROW_ARRAY_SIZE, &number, 0, nullptr); }},
      {"SQLBindCol", [&] { return SQLBindCol(m_idle, 1, SQL_C_SLONG, &m_buffer[1], 0, nullptr); }},
      {"freeing the descriptor", [&] { return SQLFreeHandle(SQL_HANDLE_DESC, m_descriptor); }},
  };
  for (const auto& [name, call] : cases) {
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(call(), SQL_SUCCESS) << name;
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10)) << name;
    // Still 2, so the call didn't get through by ending one of the blocked calls.
    EXPECT_EQ(ScriptedExecutor::s_waiting, 2) << name;
  }
  Unblock();
  EXPECT_EQ(m_fetched, SQL_SUCCESS);
  // Both elements start at 0, and a row written through either binding would show up in the sum.
  EXPECT_EQ(m_buffer[0] + m_buffer[1], 0) << "The fetch must not write to the buffers of a freed descriptor.";
}

TEST_F(Waiting, CancelingAnotherStatementDoesNotEndTheBlockedCalls) {
  std::atomic<bool> isDone = false;
  // Keeps m_idle busy, so that cancellations arrive both during and between its calls.
  m_threads.emplace_back([&] {
    SQLSMALLINT count;
    while (!isDone) SQLNumResultCols(m_idle, &count);
  });
  for (int i = 0; i < 1000; ++i) EXPECT_EQ(SQLCancel(m_idle), SQL_SUCCESS);
  // Must come before Unblock, which joins the thread that loops on this flag.
  isDone = true;
  // The query on m_idle has three rows, so three successful fetches show that the cancellations
  // left its cursor intact.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(SQLFetch(m_idle), SQL_SUCCESS);
  EXPECT_EQ(ScriptedExecutor::s_waiting, 2);
  Unblock();
  EXPECT_EQ(m_fetched, SQL_SUCCESS);
  // Only the SQLCancel in Unblock ended this call.
  EXPECT_EQ(m_executed, SQL_ERROR);
  EXPECT_EQ(m_buffer[0], 1);
}

// The driver manager resets a connection when the application disconnects and the connection returns to the
// pool.
class WaitingAtTheEnd : public Waiting, public testing::WithParamInterface<bool> {};
// The parameter selects how the connection ends: true resets it, false disconnects it.
INSTANTIATE_TEST_SUITE_P(Pooling, WaitingAtTheEnd, testing::Bool());

TEST_P(WaitingAtTheEnd, DisconnectingCancelsTheBlockedCalls) {
  // This thread starts a new endless query whenever one is canceled and stops only when its handle
  // is invalid. Canceling just the calls that are blocked at one moment would therefore not be
  // enough.
  const SQLHANDLE repeating = Allocate(SQL_HANDLE_STMT, m_connection);
  m_threads.emplace_back([=] {
    while (SQLExecDirect(repeating, Text("wait"), SQL_NTS) != SQL_INVALID_HANDLE) continue;
  });
  ScriptedExecutor::s_isHeld = false;  // The test's data source can't cancel this fetch.
  ScriptedExecutor::s_isHeld.notify_all();
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(GetParam() ? SQLSetConnectAttr(m_connection, SQL_ATTR_RESET_CONNECTION,
                                           SQLPOINTER(SQL_RESET_CONNECTION_YES), 0)
                       : SQLDisconnect(m_connection),
            SQL_SUCCESS);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
  // Joined here and not through Unblock, whose SQLCancel expects m_executing to be a valid handle.
  for (std::thread& thread : m_threads) thread.join();
  EXPECT_EQ(m_executed, SQL_ERROR);
}

// Another thread is blocked while it frees an environment, so it holds the lifecycle lock.
TEST_F(Waiting, AnInvalidHandleIsRejectedAtOnce) {
  // Static, because the member function of the local class below can't use automatic variables of
  // the test. The value goes from 0 to 1 when Disconnect is entered, and to 2 when it may return.
  static std::atomic<int> s_step;
  s_step = 0;
  DSI::TestEnvironment::s_createConnection = [](DSI::IEnvironment& environment) {
    struct Slow : TestServer {
      using TestServer::TestServer;
      void Disconnect() override {
        s_step = 1;
        // Blocks as long as the value is 1.
        s_step.wait(1);
      }
    };
    return std::make_unique<Slow>(environment);
  };
  SQLHANDLE environment = nullptr;
  EXPECT_EQ(SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment), SQL_SUCCESS);
  SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
  EXPECT_EQ(DriverConnect(Allocate(SQL_HANDLE_DBC, environment), "DSN=Sample"), SQL_SUCCESS);
  m_threads.emplace_back([&] { SQLFreeHandle(SQL_HANDLE_ENV, environment); });
  while (s_step == 0) std::this_thread::yield();
  EXPECT_EQ(SQLFetch(SQLHANDLE{}), SQL_INVALID_HANDLE);
  // Still 1, so the other thread was inside Disconnect during the whole SQLFetch call.
  EXPECT_EQ(s_step, 1);
  // Released before Unblock, which also joins the thread that frees the environment.
  s_step = 2;
  s_step.notify_all();
  Unblock();
}

}  // namespace
}  // namespace Kovra::ODBC
