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

enum Ending { kReturn, kThrowError, kThrowNoMemory, kThrowStandard, kThrowAnything };

int s_runningCount;

// An operation that notices when it isn't alone.
SQLRETURN Work(Connection& connection, Ending ending) {
  EXPECT_EQ(++s_runningCount, 1);
  std::this_thread::yield();
  EXPECT_EQ(--s_runningCount, 0);
  connection.GetDiagManager().PostWarning(kErrors.textCut);
  switch (ending) {
    case kReturn:
      return SQL_NO_DATA;
    case kThrowError:
      throw ErrorException(DIAG_22003, COMPONENT_ODBC, u"ArithmeticOverflow");
    case kThrowNoMemory:
      throw std::bad_alloc();
    case kThrowStandard:
      throw std::out_of_range("beyond the edge");
    case kThrowAnything:
      throw 5;
  }
  return SQL_ERROR;
}
using WorkTask = Task<&Work, 0, Mode::Synchronous>;

using TaskTest = ConnectionFixture;

TEST_F(TaskTest, TakeTurnsOnAHandle) {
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

// Whatever leaves an operation becomes the one diagnostic of the call.
TEST_F(TaskTest, ReportWhatIsThrown) {
  const struct {
    Ending ending;
    std::string state, text;
  } cases[] = {{kThrowError, "22003", ""},
               {kThrowNoMemory, "HY001", ""},
               {kThrowStandard, "HY000", "beyond the edge"},
               {kThrowAnything, "HY000", "Unknown exception."}};
  for (const auto& [ending, state, text] : cases) {
    EXPECT_EQ(DoTask<WorkTask>("Work", m_connection, ending), SQL_ERROR);
    EXPECT_EQ(GetStates(), state);
    EXPECT_THAT(GetRecords(), testing::HasSubstr(text));
  }
}

}  // namespace
}  // namespace Kovra::ODBC
