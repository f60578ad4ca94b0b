/*
 * Runs operations through DoTask on a connection handle and checks what surrounds them: calls on
 * one handle take turns, and exceptions end as SQL_ERROR with a diagnostic record. Work is the
 * operation under test; its Outcome argument selects how it ends, and a shared counter reveals
 * overlapping calls. The last test records driver events in a shared list and compares the whole
 * sequence.
 */
#include <gmock/gmock.h>

#include <new>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "ConnectionFixture.h"
#include "ODBC/Task/DoTask.h"
#include "ODBC/Task/Tasks.h"

namespace Kovra::ODBC {
namespace {

enum Outcome { kReturn, kThrowError, kThrowNoMemory, kThrowStandard, kThrowInteger };

// Not atomic, so it depends on the serialization that it checks. A second call inside Work would
// see 2 after its increment.
int s_runningCount;

// An operation that fails the test if it overlaps with another call of itself.
SQLRETURN Work(Connection& connection, Outcome outcome) {
  EXPECT_EQ(++s_runningCount, 1);
  // Gives other threads a chance to enter between the two counts.
  std::this_thread::yield();
  EXPECT_EQ(--s_runningCount, 0);
  // Posted before the outcome is chosen, so a call that throws already has a record that must not
  // survive.
  connection.GetDiagManager().PostWarning(kErrors.stringTruncated);
  switch (outcome) {
    case kReturn:
      return SQL_NO_DATA;
    case kThrowError:
      throw ErrorException(DIAG_22003, COMPONENT_ODBC, u"ArithmeticOverflow");
    case kThrowNoMemory:
      throw std::bad_alloc();
    case kThrowStandard:
      throw std::out_of_range("index out of range");
    case kThrowInteger:
      throw 5;
  }
  return SQL_ERROR;
}
using WorkTask = Task<&Work>;

using TaskTest = ConnectionFixture;

// Thread 0 throws on each of its 200 calls while three threads return SQL_NO_DATA. The handle must
// therefore be released after an exception too, or the other threads would never finish.
TEST_F(TaskTest, SerializesCallsOnAHandle) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&, i] {
      for (int call = 0; call < 200; ++call)
        EXPECT_EQ(DoTask<WorkTask>("Work", m_connection, i ? kReturn : kThrowStandard),
                  i ? SQL_NO_DATA : SQL_ERROR);
    });
  }
  for (std::thread& thread : threads) thread.join();
}

// Any exception from an operation becomes the only diagnostic record of the call.
TEST_F(TaskTest, TurnsExceptionsIntoDiagnostics) {
  const struct {
    Outcome outcome;
    std::string state, text;
  } cases[] = {{kThrowError, "22003", ""},
               {kThrowNoMemory, "HY001", ""},
               {kThrowStandard, "HY000", "index out of range"},
               {kThrowInteger, "HY000", "Unknown exception."}};
  for (const auto& [outcome, state, text] : cases) {
    EXPECT_EQ(DoTask<WorkTask>("Work", m_connection, outcome), SQL_ERROR);
    // A single state is expected, so the warning that Work posted before it threw must be gone.
    EXPECT_EQ(GetStates(), state);
    EXPECT_THAT(GetRecords(), testing::HasSubstr(text));
  }
}

std::vector<std::pair<Event, std::uintptr_t>> s_events;

// Functions that bypass DoTask are reported to the event handler. SQLEndTran and SQLFetch, which run
// synchronously through DoTask, are not.
TEST_F(TaskTest, ReportsOnlyDirectCallsToTheEventHandler) {
  Stop();
  // The event is stored before the exception is thrown, so the end of SQLRowCount still appears in
  // the list, and the calls after it must still be reported.
  DSI::TestDriver::s_eventHandler = [](Event event, std::uintptr_t value) {
    s_events.emplace_back(event, value);
    if (value == SQL_API_SQLROWCOUNT) throw std::runtime_error("ignored at the end of a call");
  };
  Start("");
  Connect();
  const SQLHANDLE statement = Allocate(SQL_HANDLE_STMT, m_connection);
  SQLHANDLE descriptor = nullptr;
  SQLGetStmtAttr(statement, SQL_ATTR_APP_ROW_DESC, &descriptor, 0, nullptr);
  const auto getObject = [](auto& object) { return reinterpret_cast<std::uintptr_t>(&object); };
  // The objects are looked up first because the expected list is built after SQLFreeHandle has
  // ended the statement's handle.
  const auto environment = HandleMap::Lookup<Environment>(m_environment);
  const auto connection = HandleMap::Lookup<Connection>(m_connection);
  const auto statementObject = HandleMap::Lookup<Statement>(statement);

  // Drops the events of the setup calls above.
  s_events.clear();
  SQLSetEnvAttr(m_environment, SQL_ATTR_OUTPUT_NTS, SQLPOINTER(SQL_TRUE), 0);
  SQLGetInfoW(m_connection, SQL_DBMS_NAME, nullptr, 0, nullptr);
  EXPECT_EQ(SQLRowCount(statement, nullptr), SQL_ERROR);  // no query has been executed
  SQLSetDescField(descriptor, 0, SQL_DESC_ARRAY_SIZE, SQLPOINTER(1), 0);
  SQLEndTran(SQL_HANDLE_DBC, m_connection, SQL_COMMIT);
  SQLFetch(statement);
  SQLFreeHandle(SQL_HANDLE_STMT, statement);
  // Each reported call gives a pair: the object used, then the function's number. A descriptor
  // call counts as use of its connection.
  const decltype(s_events) expected = {
      {Event::EnvironmentUsed, getObject(environment->GetDSIEnvironment())},
      {Event::CallEnd, SQL_API_SQLSETENVATTR},
      {Event::ConnectionUsed, getObject(connection->GetDSIConnection())},
      {Event::CallEnd, SQL_API_SQLGETINFO},
      {Event::StatementUsed, getObject(statementObject->GetDSIStatement())},
      {Event::CallEnd, SQL_API_SQLROWCOUNT},
      {Event::ConnectionUsed, getObject(connection->GetDSIConnection())},
      {Event::CallEnd, SQL_API_SQLSETDESCFIELD},
      {Event::StatementUsed, getObject(statementObject->GetDSIStatement())},
      {Event::CallEnd, SQL_API_SQLFREEHANDLE},
  };
  EXPECT_EQ(s_events, expected);
  DSI::TestDriver::s_eventHandler = nullptr;
}

}  // namespace
}  // namespace Kovra::ODBC
