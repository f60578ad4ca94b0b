#include <gtest/gtest.h>

#include <new>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "DSI/TestDataSource.h"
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
  connection.GetDiagManager().PostWarning(DIAG_01004, u"StrRightTruncWarn");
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

class TaskTest : public testing::Test {
 protected:
  TaskTest() {
    SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &m_environment);
    SQLSetEnvAttr(m_environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
    SQLAllocHandle(SQL_HANDLE_DBC, m_environment, &m_connection);
  }
  ~TaskTest() override {
    SQLFreeHandle(SQL_HANDLE_DBC, m_connection);
    SQLFreeHandle(SQL_HANDLE_ENV, m_environment);
  }

  SQLHENV m_environment;
  SQLHDBC m_connection;
};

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
  } cases[] = {{kThrowError, "22003", "ArithmeticOverflow"},
               {kThrowNoMemory, "HY001", "MemAllocErr"},
               {kThrowStandard, "HY000", "beyond the edge"},
               {kThrowAnything, "HY000", "Unknown exception."}};
  for (const auto& [ending, state, text] : cases) {
    EXPECT_EQ(DoTask<WorkTask>("Work", m_connection, ending), SQL_ERROR);
    SQLCHAR actualState[6], actualText[500];
    EXPECT_EQ(SQLGetDiagRec(SQL_HANDLE_DBC, m_connection, 1, actualState, nullptr, actualText,
                            sizeof actualText, nullptr),
              SQL_SUCCESS);
    EXPECT_EQ(reinterpret_cast<char*>(actualState), state);
    EXPECT_NE(std::string(reinterpret_cast<char*>(actualText)).find(text), std::string::npos) << actualText;
    EXPECT_EQ(SQLGetDiagRec(SQL_HANDLE_DBC, m_connection, 2, nullptr, nullptr, nullptr, 0, nullptr),
              SQL_NO_DATA);
  }
}

}  // namespace
}  // namespace Kovra::ODBC
