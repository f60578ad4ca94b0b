/*
 * Checks what a forked child can do with the connections that it inherits from its parent, and
 * that the parent can go on using its own. RunInChild runs a body in a copy of the process, so
 * objects that the body resets or closes there stay intact in the parent. The exit status is all
 * that the parent learns about the child's expectations.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <functional>
#include <optional>
#include <thread>

#include "Connecting.h"

namespace Kovra {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

// Runs `body` in a child process, and expects it to end in time without a failed expectation.
void RunInChild(const std::function<void()>& body) {
  // Output that is still buffered would be copied into the child and printed twice.
  std::fflush(stdout);
  const pid_t child = fork();
  if (child == 0) {
    // If the body hangs, SIGALRM ends the child, and the nonzero status below reports it.
    alarm(60);
    body();
    std::fflush(stdout);
    // _exit skips the exit handlers and static destructors that the child shares with its parent.
    // It doesn't flush stdout either, so that happens first.
    _exit(testing::Test::HasFailure());
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

// The iterator itself has a descriptor open while it counts, so the difference between two counts
// is what matters.
std::ptrdiff_t CountDescriptors() {
  return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

std::size_t FetchAll(Application& application) {
  std::size_t rows = 0;
  while (SQLFetch(application.statement) == SQL_SUCCESS) ++rows;
  return rows;
}

TEST(Fork, AChildCanOnlyDropAnInheritedConnectionAndTheParentKeepsIt) {
  const ServerDouble server({"--rowsPerBatch", "10"});
  const std::string query = "SELECT full_name FROM cp.`employee.json`";
  const auto isInherited = AllOf(StartsWith("08S01"), HasSubstr("parent process"));
  for (const bool hasOpenCursor : {false, true}) {
    SCOPED_TRACE(hasOpenCursor);
    std::optional<Application> application(std::in_place, LocalConnectionString(server.port));
    if (hasOpenCursor) {
      ASSERT_EQ(application->Execute(query), SQL_SUCCESS);
    }
    std::this_thread::sleep_for(200ms);  // Let the driver's threads become idle.

    RunInChild([&] {
      const std::ptrdiff_t before = CountDescriptors();
      application.reset();
      EXPECT_EQ(CountDescriptors(), before - 2);  // the socket and the reader's eventfd
    });
    RunInChild([&] {
      if (hasOpenCursor) {
        FetchAll(*application);
        EXPECT_THAT(application->GetError(), isInherited);
        application->Close();
      }
      EXPECT_EQ(application->Execute(query), SQL_ERROR);
      EXPECT_THAT(application->GetError(), isInherited);
      EXPECT_EQ(SQLTables(application->statement, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0), SQL_ERROR);
      EXPECT_THAT(application->GetError(), isInherited);
      application.reset();
    });

    // The children have dropped their copies by now. The parent must still get every row, from the
    // cursor opened before the forks or from a new query.
    if (!hasOpenCursor) {
      ASSERT_EQ(application->Execute(query), SQL_SUCCESS) << application->GetError();
    }
    EXPECT_EQ(FetchAll(*application), 1000u);
  }
}

SQLRETURN ExecuteAsynchronously(Application& application) {
  SQLSetStmtAttr(application.statement, SQL_ATTR_ASYNC_ENABLE, SQLPOINTER(SQL_ASYNC_ENABLE_ON), 0);
  SQLRETURN result = application.Execute("SELECT 42");
  EXPECT_EQ(result, SQL_STILL_EXECUTING);
  // ODBC expects the same call to be repeated until it returns something other than
  // SQL_STILL_EXECUTING.
  for (; result == SQL_STILL_EXECUTING; result = application.Execute("SELECT 42"))
    std::this_thread::sleep_for(1ms);
  return result;
}

TEST(Fork, AChildRunsAsynchronousCallsOnItsOwnConnection) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "ThreadSanitizer can't start threads in the child of a process that has several.";
#endif
  const ServerDouble server;
  std::optional<Application> inherited(std::in_place, LocalConnectionString(server.port));
  ASSERT_EQ(ExecuteAsynchronously(*inherited), SQL_SUCCESS);
  std::this_thread::sleep_for(100ms);  // Let the worker thread become idle.
  // A fork copies just the calling thread, so the parent's worker doesn't exist in the child.
  RunInChild([&] {
    Application own(LocalConnectionString(server.port));
    EXPECT_EQ(ExecuteAsynchronously(own), SQL_SUCCESS) << own.GetError();
    inherited.reset();
  });
}

}  // namespace
}  // namespace Kovra
