/*
 * Exercises ODBC functions in asynchronous mode, where the first call hands its work to a worker
 * thread and returns SQL_STILL_EXECUTING, and the same call is repeated until it returns the
 * result. AsyncTest installs an event handler that attaches a WatchedThread to the next worker
 * that begins, so a test can hold the worker at a named step and meanwhile cancel it, free handles
 * or call other functions. A watcher is taken only when a thread begins, so tests restart the
 * driver before they watch another one. CallAsync goes through DoTask directly to run further
 * operations in the same way.
 */
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "ConnectionFixture.h"
#include "ODBC/Task/DoTask.h"
#include "ScriptedStatement.h"
#include "StepHost.h"

namespace Kovra::ODBC {
namespace {

// Repeats an asynchronous call until it has finished, and returns its result.
template <class Call>
SQLRETURN Collect(const Call& call) {
  // The call that returns something else has collected the result, so it must not be repeated:
  // another call would start a new execution.
  SQLRETURN result;
  while ((result = call()) == SQL_STILL_EXECUTING) std::this_thread::yield();
  return result;
}

// Tests asynchronous calls on one statement. A test can pause the worker thread at its step hooks.
class AsyncTest : public ConnectionFixture {
 protected:
  AsyncTest() {
    Stop();
    DSI::TestDriver::s_eventHandler = [](Event event, std::uintptr_t) {
      // The exchange hands the watcher to one worker only. Threads that begin later find null and
      // run unwatched, and other events leave s_worker alone.
      WatchedThread* const worker = event == Event::ThreadBegin ? s_worker.exchange(nullptr) : nullptr;
      if (worker) worker->Attach();
    };
    StartAndConnect();
  }
  // The handler is static and would otherwise stay in place for the tests that follow.
  ~AsyncTest() override { DSI::TestDriver::s_eventHandler = nullptr; }

  void StartAndConnect() {
    Start("");
    Connect();
    m_statement = Allocate(SQL_HANDLE_STMT, m_connection);
    SetAsync(true);
  }
  void SetAsync(bool isOn) {
    // The attribute value travels in the pointer itself: true becomes 1, which is
    // SQL_ASYNC_ENABLE_ON, and false becomes 0, which is SQL_ASYNC_ENABLE_OFF.
    EXPECT_EQ(SQLSetStmtAttr(m_statement, SQL_ATTR_ASYNC_ENABLE, SQLPOINTER(SQLULEN{isOn}), 0), SQL_SUCCESS);
  }

  SQLRETURN ExecDirect(const char* sql) const { return SQLExecDirect(m_statement, Text(sql), SQL_NTS); }
  // If a call is pending, this collects its result and the text given here is not executed. If
  // none is pending, the first repetition starts the statement, so this runs it from start to end.
  SQLRETURN Finish(const char* sql) const {
    return Collect([&] { return ExecDirect(sql); });
  }
  std::string GetStates() const { return GetRecords(SQL_HANDLE_STMT, m_statement, false); }

  // Starts an asynchronous SQLExecDirect and pauses its worker at the step hook kSteps[step].
  std::unique_ptr<WatchedThread> ExecuteUntilStep(const char* sql, int step) {
    auto worker = std::make_unique<WatchedThread>();
    // Must be set before the call, because the worker may begin, and look for its watcher, before
    // ExecDirect returns.
    s_worker = worker.get();
    EXPECT_EQ(ExecDirect(sql), SQL_STILL_EXECUTING);
    // Lets the worker pass the hooks before the wanted one. For step 2, it stops at hooks 0 and 1
    // and is released from each, then stays paused at hook 2 when this method returns.
    for (int i = 0; i < step; ++i) {
      worker->WaitForStep();
      worker->Continue();
    }
    // Listed in the order in which the worker reaches them, since the index is also the number of
    // hooks to pass.
    static constexpr const char* kSteps[] = {"GetConnectionLock_SQLExecDirect", "SetCancelable_SQLExecDirect",
                                             "FreeConnectionLock_SQLExecDirect"};
    EXPECT_EQ(worker->WaitForStep(), kSteps[step]);
    return worker;
  }

  inline static std::atomic<WatchedThread*> s_worker = nullptr;  // attached to the next worker that starts
  SQLHANDLE m_statement = nullptr;
};

TEST_F(AsyncTest, ReturnsTheSameResultsAsASynchronousCall) {
  for (const char* sql :
       {"3 rows, 5 changed", "5 changed", "0 changed", "syntax", "failure", "", "late 2 rows"}) {
    // Collects all that an application can observe into one string: return codes, diagnostics, the
    // row count and the number of rows. Both modes must produce the same string.
    const auto describe = [&](bool isAsync) {
      SetAsync(isAsync);
      std::string text = sql;
      SQLRETURN result = SQLExecDirect(m_statement, Text(text.c_str()), SQL_NTS);
      EXPECT_EQ(result == SQL_STILL_EXECUTING, isAsync) << sql;
      // Changes the text while the worker may still need it, so the test passes only if the first
      // call has kept its own copy. The collecting call then passes this new text, which must not
      // be executed.
      text = "overwritten";
      if (result == SQL_STILL_EXECUTING) result = Finish(text.c_str());
      std::string all = std::to_string(result) + GetRecords(SQL_HANDLE_STMT, m_statement, true);
      // Starts at 0 so that the string is the same in both modes if SQLRowCount fails and sets
      // nothing.
      SQLLEN rowCount = 0;
      all += std::to_string(SQLRowCount(m_statement, &rowCount)) + std::to_string(rowCount);
      while ((result = SQLFetch(m_statement)) == SQL_SUCCESS) all += " row";
      all += std::to_string(result) + GetRecords(SQL_HANDLE_STMT, m_statement, true);
      EXPECT_EQ(SQLFreeStmt(m_statement, SQL_CLOSE), SQL_SUCCESS);
      return all;
    };
    EXPECT_EQ(describe(true), describe(false)) << sql;
  }
}

// unixODBC rejects these calls itself, so they can be tested only by calling the driver directly.
TEST_F(AsyncTest, RefusesOtherFunctionsWithoutWaiting) {
  // An asynchronous SQLPrepare could start the worker before s_worker is set, and the watcher
  // would then miss it.
  SetAsync(false);
  ASSERT_EQ(SQLPrepare(m_statement, Text("2 rows"), SQL_NTS), SQL_SUCCESS);
  SetAsync(true);
  WatchedThread worker;
  s_worker = &worker;
  ASSERT_EQ(SQLExecute(m_statement), SQL_STILL_EXECUTING);
  worker.WaitForStep();
  worker.Continue();
  // The worker now holds the execution, connection and statement locks.
  ASSERT_EQ(worker.WaitForStep(), "SetCancelable_SQLExecute");

  SQLSMALLINT count;
  SQLLEN number;
  const struct {
    const char* name;
    std::function<SQLRETURN()> call;
    // If empty, only the SQL_ERROR result is checked.
    std::string states;
  } cases[] = {
      {"SQLFetch", [&] { return SQLFetch(m_statement); }, ""},
      {"SQLNumResultCols", [&] { return SQLNumResultCols(m_statement, &count); }, ""},
      {"SQLExecDirect", [&] { return ExecDirect("5 changed"); }, ""},
      {"SQLMoreResults", [&] { return SQLMoreResults(m_statement); }, ""},
      {"SQLSetStmtAttr", [&] { return SQLSetStmtAttr(m_statement, SQL_ATTR_ASYNC_ENABLE, nullptr, 0); },
       "HY010"},
      {"SQLSetStmtAttr for the cursor",
       [&] { return SQLSetStmtAttr(m_statement, SQL_ATTR_CURSOR_TYPE, nullptr, 0); }, "HY011"},
      {"SQLRowCount", [&] { return SQLRowCount(m_statement, &number); }, "HY010"},
      {"SQLBindCol", [&] { return SQLBindCol(m_statement, 1, SQL_C_SLONG, &number, 0, nullptr); }, "HY010"},
      {"SQLFreeStmt", [&] { return SQLFreeStmt(m_statement, SQL_CLOSE); }, "HY010"},
  };
  for (const auto& [name, call, states] : cases) {
    // The paused worker keeps its locks, so a call that waited for one of them would hang the test
    // here.
    EXPECT_EQ(call(), SQL_ERROR) << name;
    if (!states.empty()) {
      EXPECT_EQ(GetStates(), states) << name;
    }
    // The refused call must leave the pending execution as it was, neither ended nor replaced.
    EXPECT_EQ(SQLExecute(m_statement), SQL_STILL_EXECUTING);
  }
  const auto getConnectionStates = [&] { return GetRecords(SQL_HANDLE_DBC, m_connection, false); };
  // The connection must refuse these calls too, because one of its statements is still executing;
  // the diagnostics then belong to the connection handle.
  EXPECT_EQ(SQLSetConnectAttr(m_connection, SQL_ATTR_AUTOCOMMIT, nullptr, 0), SQL_ERROR);
  EXPECT_EQ(getConnectionStates(), "HY010");
  EXPECT_EQ(SQLSetConnectAttr(m_connection, SQL_ATTR_ASYNC_ENABLE, nullptr, 0), SQL_ERROR);
  EXPECT_EQ(getConnectionStates(), "HY010");
  EXPECT_EQ(SQLEndTran(SQL_HANDLE_DBC, m_connection, SQL_COMMIT), SQL_ERROR);
  EXPECT_EQ(getConnectionStates(), "HY010");

  worker.Close();
  EXPECT_EQ(Collect([&] { return SQLExecute(m_statement); }), SQL_SUCCESS);
  // The refused calls have left records of their own, which must not show up in the result of the
  // execution.
  EXPECT_EQ(GetStates(), "");
  EXPECT_EQ(SQLFetch(m_statement), SQL_SUCCESS);
  // Ends the worker thread while its watcher, a local variable, still exists.
  Stop();
  StartAndConnect();
}

TEST_F(AsyncTest, CanBeCanceledUntilTheExecutionIsComplete) {
  for (int step = 0; step < 3; ++step) {
    SCOPED_TRACE(step);
    const int executions = ScriptedExecutor::s_executions;
    const auto worker = ExecuteUntilStep("3 rows", step);
    // The worker is paused here, so SQLCancel must return without waiting for it. Whether the
    // cancel takes effect shows only in the collected result.
    EXPECT_EQ(SQLCancel(m_statement), SQL_SUCCESS);
    worker->Close();
    if (step < 2) {
      EXPECT_EQ(Finish("3 rows"), SQL_ERROR);
      EXPECT_EQ(GetStates(), "HY008");
    } else {  // The execution is complete, so its whole result can be read.
      EXPECT_EQ(Finish("3 rows"), SQL_SUCCESS);
      for (int row = 0; row < 3; ++row) EXPECT_EQ(SQLFetch(m_statement), SQL_SUCCESS);
    }
    // A cancel at step 0 arrives before the executor has run, so the count stays the same. At
    // steps 1 and 2 it goes up by one, although the call at step 1 still ends with HY008.
    EXPECT_EQ(ScriptedExecutor::s_executions, executions + (step > 0));
    EXPECT_EQ(SQLFreeStmt(m_statement, SQL_CLOSE), SQL_SUCCESS);
    // The earlier cancel must not carry over to the next execution.
    EXPECT_EQ(Finish("5 changed"), SQL_SUCCESS);
    Stop();  // also ends the watched worker thread
    StartAndConnect();
  }
}

TEST_F(AsyncTest, IgnoresACancelAfterTheWorkerHasFinished) {
  for (const SQLLEN version : {SQL_OV_ODBC3, SQL_OV_ODBC2}) {
    // ODBC allows the version to be set only while the environment has no connections, so the
    // connection is freed first and allocated anew.
    EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_DBC, m_connection), SQL_SUCCESS);
    SetVersion(version);
    m_connection = Allocate(SQL_HANDLE_DBC, m_environment);
    Connect();
    m_statement = Allocate(SQL_HANDLE_STMT, m_connection);
    SetAsync(true);
    ASSERT_EQ(ExecDirect("3 rows"), SQL_STILL_EXECUTING);
    // Looks at the task itself, because repeating the ODBC call would also collect the result.
    // After the loop, the worker has finished but the application has not yet been told.
    const auto statement = HandleMap::Lookup<Statement>(m_statement);
    while (statement->GetPendingTask()->GetResult() == SQL_STILL_EXECUTING) std::this_thread::yield();
    EXPECT_EQ(SQLCancel(m_statement), SQL_SUCCESS);
    // The empty text is not executed: this call collects the result of "3 rows", which the late
    // cancel has not touched.
    EXPECT_EQ(ExecDirect(""), SQL_SUCCESS);
    for (int row = 0; row < 3; ++row) EXPECT_EQ(SQLFetch(m_statement), SQL_SUCCESS);
    EXPECT_EQ(SQLFetch(m_statement), SQL_NO_DATA);

    // Fails on purpose, to leave a diagnostic record that the next SQLCancel could clear.
    EXPECT_EQ(SQLSetPos(m_statement, 1, SQL_POSITION, SQL_LOCK_NO_CHANGE), SQL_ERROR);
    const std::string states = GetStates();
    if (version == SQL_OV_ODBC2) continue;  // in ODBC 2, the next SQLCancel would close the cursor
    EXPECT_EQ(SQLCancel(m_statement), SQL_SUCCESS);
    EXPECT_EQ(GetStates(), states) << "SQLCancel keeps the diagnostics while SQL_ATTR_ASYNC_ENABLE is on.";
  }
}

// An execution that returns SQL_NEED_DATA is synchronous. The driver must not read the binding of parameter
// 2, which the query does not use and whose pointer is invalid.
TEST_F(AsyncTest, RunsDataAtExecutionSynchronously) {
  const auto bind = [&](SQLUSMALLINT number, SQLLEN* length) {
    // The address of m_statement is not read as text. For data at execution it is only a token,
    // which SQLParamData hands back to say which parameter needs data.
    EXPECT_EQ(SQLBindParameter(m_statement, number, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR, 10, 0,
                               &m_statement, 0, length),
              SQL_SUCCESS);
  };
  SQLLEN length = SQL_DATA_AT_EXEC;
  bind(1, &length);
  bind(2, reinterpret_cast<SQLLEN*>(8));
  SQLPOINTER token = nullptr;
  for (const bool isPrepared : {false, true}) {
    if (isPrepared) {
      const auto prepare = [&] { return SQLPrepare(m_statement, Text("?"), SQL_NTS); };
      EXPECT_EQ(prepare(), SQL_STILL_EXECUTING);
      EXPECT_EQ(Collect(prepare), SQL_SUCCESS);
    }
    // SQL_NEED_DATA must come back at once, without SQL_STILL_EXECUTING before it, although
    // asynchronous mode is on.
    EXPECT_EQ(isPrepared ? SQLExecute(m_statement) : ExecDirect("?"), SQL_NEED_DATA);
    EXPECT_EQ(SQLParamData(m_statement, &token), SQL_NEED_DATA);
    EXPECT_EQ(token, &m_statement);
    EXPECT_EQ(SQLPutData(m_statement, Text("abc"), SQL_NTS), SQL_SUCCESS);
    // The second SQLParamData finds the data complete and runs the statement, again in the calling
    // thread, so it returns the final result.
    EXPECT_EQ(SQLParamData(m_statement, &token), SQL_SUCCESS);
    EXPECT_EQ(SQLFreeStmt(m_statement, SQL_CLOSE), SQL_SUCCESS);
  }
  // A statement that needs no data runs asynchronously again, even with both parameters still
  // bound.
  EXPECT_EQ(ExecDirect("syntax"), SQL_STILL_EXECUTING);
  EXPECT_EQ(Finish("syntax"), SQL_ERROR);
}

// Freeing a handle must end the asynchronous call at whichever step the worker is paused, even if the worker
// then holds the last reference to the statement.
TEST_F(AsyncTest, AllowsFreeingAnyHandleDuringACall) {
  for (int step = 0; step < 3; ++step) {
    for (const SQLSMALLINT type : {SQL_HANDLE_STMT, SQL_HANDLE_DBC, SQL_HANDLE_ENV}) {
      SCOPED_TRACE(testing::Message() << "handle of type " << type << " at step " << step);
      // Step 2 comes after the execution is complete, so it needs a statement that ends by itself.
      // At the earlier steps "wait" can still be ahead of the worker, and freeing the handle has
      // to end it.
      const auto worker = ExecuteUntilStep(step == 2 ? "3 rows" : "wait", step);
      // The types count from 1 in the order environment, connection, statement, so type - 1 is the
      // index.
      SQLHANDLE const handle = std::array{m_environment, m_connection, m_statement}[type - 1];
      // Runs on a second thread because freeing may have to wait for the paused worker. Once the
      // handle is gone from HandleMap, freeing has begun, and only then is the worker released.
      std::thread thread([&] { EXPECT_EQ(SQLFreeHandle(type, handle), SQL_SUCCESS); });
      while (HandleMap::Lookup(type, handle)) std::this_thread::yield();
      worker->Close();
      thread.join();
      if (type != SQL_HANDLE_ENV) SQLFreeHandle(SQL_HANDLE_ENV, m_environment);
      // With the environment freed in each case, no counted object may be left, including a
      // statement that the worker was the last to hold.
      EXPECT_EQ(DSI::TestDriver::s_count, 0);
      StartAndConnect();
    }
  }
}

TEST_F(AsyncTest, DisconnectCancelsPendingCallsUnlessInATransaction) {
  std::vector<SQLHANDLE> statements(3);
  for (SQLHANDLE& statement : statements) {
    statement = Allocate(SQL_HANDLE_STMT, m_connection);
    SQLSetStmtAttr(statement, SQL_ATTR_ASYNC_ENABLE, SQLPOINTER(SQL_ASYNC_ENABLE_ON), 0);
    EXPECT_EQ(SQLExecDirect(statement, Text("wait"), SQL_NTS), SQL_STILL_EXECUTING);
  }
  EXPECT_EQ(SQLDisconnect(m_connection), SQL_SUCCESS);
  Connect();

  // SQLDisconnect has also freed the statements of the connection, so a new one is needed.
  m_statement = Allocate(SQL_HANDLE_STMT, m_connection);
  SetAsync(true);
  SQLSetConnectAttr(m_connection, SQL_ATTR_AUTOCOMMIT, SQLPOINTER(SQL_AUTOCOMMIT_OFF), 0);
  // The next line waits until the executor is really running, so that the disconnect meets an
  // active transaction.
  EXPECT_EQ(ExecDirect("wait"), SQL_STILL_EXECUTING);
  while (ScriptedExecutor::s_waiting == 0) std::this_thread::yield();
  EXPECT_EQ(SQLDisconnect(m_connection), SQL_ERROR);
  EXPECT_EQ(GetRecords(SQL_HANDLE_DBC, m_connection, false), "25000");
  // The refused disconnect must not have canceled the call, so it is still pending and has to be
  // canceled and collected before the rollback.
  EXPECT_EQ(ExecDirect("wait"), SQL_STILL_EXECUTING);
  EXPECT_EQ(SQLCancel(m_statement), SQL_SUCCESS);
  EXPECT_EQ(Finish("wait"), SQL_ERROR);
  EXPECT_EQ(SQLEndTran(SQL_HANDLE_DBC, m_connection, SQL_ROLLBACK), SQL_SUCCESS);
  EXPECT_EQ(SQLDisconnect(m_connection), SQL_SUCCESS);
}

// Runs any operation asynchronously, even one that the driver keeps synchronous because of unixODBC.
template <auto kOperation, class... Arguments>
SQLRETURN CallAsync(SQLHANDLE handle, const Arguments&... arguments) {
  // The name is the same for each operation; what runs is decided by kOperation alone, either a
  // member function or a function that takes the object.
  return DoTask<Task<kOperation, Mode::Asynchronous>>("SQLFetch", handle, arguments...);
}
template <auto kOperation, class... Arguments>
SQLRETURN CallAndCollect(SQLHANDLE handle, const Arguments&... arguments) {
  // The first call must not finish at once. The same arguments are then passed again, so the
  // targets they point to receive the outputs.
  EXPECT_EQ(CallAsync<kOperation>(handle, arguments...), SQL_STILL_EXECUTING);
  return Collect([&] { return CallAsync<kOperation>(handle, arguments...); });
}

// These methods require the statement lock.
SQLRETURN Fetch(Statement& statement) {
  // CallAsync runs this function on the worker, so the lock is taken there and held until the
  // method has returned.
  const std::lock_guard lock(statement.GetLock());
  return statement.SQLFetch();
}
SQLRETURN FetchPrior(Statement& statement) {
  const std::lock_guard lock(statement.GetLock());
  return statement.SQLFetchScroll(SQL_FETCH_PRIOR, 0);
}
SQLRETURN GetNumber(Statement& statement, SQLINTEGER* value, SQLLEN* length) {
  const std::lock_guard lock(statement.GetLock());
  return statement.SQLGetData(1, SQL_C_SLONG, value, 0, length);
}

TEST_F(AsyncTest, WorksForEveryFunction) {
  SQLINTEGER value = 0;
  SQLLEN length = 0;
  EXPECT_EQ(Finish("2 rows, 1 changed"), SQL_SUCCESS);
  EXPECT_EQ(CallAndCollect<&Fetch>(m_statement), SQL_SUCCESS);
  EXPECT_EQ((CallAndCollect<&GetNumber>(m_statement, &value, &length)), SQL_SUCCESS);
  EXPECT_EQ(value, 1);
  EXPECT_EQ(length, 4);
  EXPECT_EQ(CallAndCollect<&FetchPrior>(m_statement), SQL_ERROR);
  EXPECT_EQ(GetStates(), "HY106");
  // The script yields two results, rows and then a change count. The first call moves on to the
  // count, the second finds nothing more.
  EXPECT_EQ((CallAndCollect<&Statement::SQLMoreResults>(m_statement)), SQL_SUCCESS);
  EXPECT_EQ((CallAndCollect<&Statement::SQLMoreResults>(m_statement)), SQL_NO_DATA);
}

// Output strings and numbers go to the buffers of the call that collects the result.
TEST_F(AsyncTest, CopiesOutputsToTheCollectingCall) {
  EXPECT_EQ(Finish("2 rows typed"), SQL_SUCCESS);
  // Only the capacity of the collecting call decides the result. With 5 characters, "timestamp" is
  // cut to "time" and a terminator, even if the first call offered 20.
  const struct {
    SQLSMALLINT firstCapacity, capacity;
    SQLRETURN result;
    std::string name;
  } cases[] = {{20, 20, SQL_SUCCESS, "timestamp"},
               {20, 5, SQL_SUCCESS_WITH_INFO, "time"},
               {5, 20, SQL_SUCCESS, "timestamp"},
               {5, 5, SQL_SUCCESS_WITH_INFO, "time"},
               {0, 20, SQL_SUCCESS, "timestamp"}};
  for (const auto& [firstCapacity, capacity, result, expected] : cases) {
    SCOPED_TRACE(testing::Message() << firstCapacity << " then " << capacity);
    // The # characters and the number 77 mark what has not been written, so that any output to the
    // first call's targets shows.
    std::string first(20, '#'), name(20, '#');
    SQLSMALLINT firstNumber = 77, length = 0, type = 0, digits = 0, nullable = 77;
    SQLULEN size = 0;
    const auto describe = [&](std::string& buffer, SQLSMALLINT space, SQLSMALLINT* lengthTarget,
                              SQLSMALLINT* typeTarget) {
      return CallAsync<&Statement::SQLDescribeColW>(
          m_statement, SQLUSMALLINT{4}, TextOut(space ? Text(buffer.c_str()) : nullptr, space, lengthTarget),
          typeTarget, &size, &digits, &nullable);
    };
    EXPECT_EQ(describe(first, firstCapacity, &firstNumber, &firstNumber), SQL_STILL_EXECUTING);
    EXPECT_EQ(Collect([&] { return describe(name, capacity, &length, &type); }), result);
    EXPECT_EQ(first, std::string(20, '#'));
    EXPECT_EQ(firstNumber, 77);
    // Compares the text, its terminator and one character more, which must still be # because
    // nothing may be written after the terminator.
    EXPECT_EQ(name.substr(0, expected.size() + 2), expected + '\0' + '#');
    // The full length of "timestamp", also when only four of its characters fit.
    EXPECT_EQ(length, 9);
    EXPECT_EQ(type, SQL_TYPE_TIMESTAMP);
    EXPECT_EQ(size, 23u);
    EXPECT_EQ(GetStates(), result == SQL_SUCCESS ? "" : "01004");
  }
  // All outputs are optional, so null targets must be accepted when the result is copied.
  SQLSMALLINT* const nowhere = nullptr;
  EXPECT_EQ((CallAndCollect<&Statement::SQLDescribeColW>(
                m_statement, SQLUSMALLINT{4}, TextOut(Text(nullptr), SQLSMALLINT{0}, nowhere), nowhere,
                static_cast<SQLULEN*>(nullptr), nowhere, nowhere)),
            SQL_SUCCESS);

  SQLCHAR text[20] = "";
  SQLSMALLINT length = 0;
  SQLLEN number = 5;
  const auto getAttribute = [&](SQLUSMALLINT field) {
    return CallAndCollect<&Statement::SQLColAttributeW>(
        m_statement, SQLUSMALLINT{4}, field, ValueOut(TextForm::Ansi, text, SQLSMALLINT{20}, &length),
        &number);
  };
  EXPECT_EQ(getAttribute(SQL_DESC_NAME), SQL_SUCCESS);
  EXPECT_STREQ(reinterpret_cast<char*>(text), "timestamp");
  EXPECT_EQ(length, 9);
  // A text attribute leaves the number target alone, so it keeps the 5 set above; the numeric
  // attribute below overwrites it.
  EXPECT_EQ(number, 5);
  EXPECT_EQ(getAttribute(SQL_DESC_CONCISE_TYPE), SQL_SUCCESS);
  EXPECT_EQ(number, SQL_TYPE_TIMESTAMP);

  EXPECT_EQ(SQLDisconnect(m_connection), SQL_SUCCESS);
  // SetAsync covers only the statement, while SQLDriverConnectW runs on the connection, which
  // therefore needs its own setting.
  HandleMap::Lookup<Connection>(m_connection)->SetAsyncEnabled(true);
  std::string output(100, '#');
  const SQLHWND noWindow = nullptr;
  EXPECT_EQ((CallAndCollect<&Connection::SQLDriverConnectW>(
                m_connection, noWindow, TextIn(Text("DSN=Sample"), SQL_NTS),
                TextOut(Text(output.c_str()), SQLSMALLINT{100}, &length), SQLUSMALLINT{SQL_DRIVER_NOPROMPT})),
            SQL_SUCCESS);
  EXPECT_EQ(output.substr(0, 10), "DSN=Sample");
  EXPECT_EQ(output[length], '\0');
}

// The event handler is called on the worker thread.
TEST_F(AsyncTest, ReportsCallsToTheEventHandler) {
  Stop();
  // Static, so that the handler can use them without a capture. The worker adds the events, and
  // the test reads them only after Stop has ended that thread.
  static std::vector<std::pair<Event, std::uintptr_t>> s_events;
  static std::thread::id s_application;
  s_events.clear();
  s_application = std::this_thread::get_id();
  DSI::TestDriver::s_eventHandler = [](Event event, std::uintptr_t value) {
    if (std::this_thread::get_id() == s_application) return;
    s_events.emplace_back(event, value);
    // The first three events are the thread start and the two events of the first call. The fourth
    // is StatementUsed of the second call, so the exception makes that call fail with HY000.
    if (s_events.size() == 4) throw std::runtime_error("refused");  // fails the second call
  };
  StartAndConnect();
  EXPECT_EQ(Finish("5 changed"), SQL_SUCCESS);
  EXPECT_EQ(Finish("5 changed"), SQL_ERROR);
  EXPECT_EQ(GetStates(), "HY000");
  // Taken before Stop, which frees the statement; afterwards only the address is compared.
  const auto object =
      reinterpret_cast<std::uintptr_t>(&HandleMap::Lookup<Statement>(m_statement)->GetDSIStatement());
  Stop();
  // One ThreadBegin for two calls shows that the worker is reused. The second call has no CallEnd,
  // because the handler threw at its StatementUsed event.
  const decltype(s_events) expected = {{Event::ThreadBegin, 0},
                                       {Event::StatementUsed, object},
                                       {Event::CallEnd, SQL_API_SQLEXECDIRECT},
                                       {Event::StatementUsed, object},
                                       {Event::ThreadEnd, 0}};
  EXPECT_EQ(s_events, expected);
  DSI::TestDriver::s_eventHandler = nullptr;
  Start("");
}

}  // namespace
}  // namespace Kovra::ODBC
