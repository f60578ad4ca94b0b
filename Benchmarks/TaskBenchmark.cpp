// What an asynchronous call costs beside what it does: handing it to a worker, asking for it, and collecting
// it.

#include <benchmark/benchmark.h>
#include <sched.h>

#include <condition_variable>
#include <mutex>
#include <thread>

#include "ODBC/Task/DoTask.h"

namespace Kovra::ODBC {
namespace {

class Handles {
 public:
  Handles() {
    SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &m_environment);
    SQLSetEnvAttr(m_environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
    SQLAllocHandle(SQL_HANDLE_DBC, m_environment, &m_connection);
    HandleMap::Lookup<Connection>(m_connection)->SetAsyncEnabled(true);
  }
  ~Handles() { SQLFreeHandle(SQL_HANDLE_ENV, m_environment); }

  SQLHENV m_environment;
  SQLHDBC m_connection;
};

// The same by hand: a thread that waits for work, and another that waits until it is done.
void HandOver(benchmark::State& state) {
  std::mutex lock;
  std::condition_variable changed;
  enum { Idle, Wanted, Done, Over } work = Idle;
  std::thread worker([&] {
    std::unique_lock guard(lock);
    while (true) {
      changed.wait(guard, [&] { return work == Wanted || work == Over; });
      if (work == Over) return;
      work = Done;
      changed.notify_all();
    }
  });
  const auto change = [&](auto value) {
    std::unique_lock guard(lock);
    work = value;
    changed.notify_all();
    return guard;
  };
  for (auto _ : state) {
    auto guard = change(Wanted);
    changed.wait(guard, [&] { return work == Done; });
  }
  change(Over);
  worker.join();
}
BENCHMARK(HandOver)->UseRealTime();

SQLRETURN DoNothing(Connection&) { return SQL_SUCCESS; }

void StartAndCollect(benchmark::State& state) {
  const Handles handles;
  for (auto _ : state) {
    while (DoTask<Task<&DoNothing, Mode::Asynchronous>>("SQLExecute", handles.m_connection) ==
           SQL_STILL_EXECUTING)
      ;
  }
}
BENCHMARK(StartAndCollect)->UseRealTime();

std::mutex s_held;

SQLRETURN Wait(Connection&) {
  const std::lock_guard lock(s_held);
  return SQL_SUCCESS;
}

// Beside it: EndTran of EntryBenchmark, which takes its turn and has nothing to do, either.
void AskWhileItRuns(benchmark::State& state) {
  const Handles handles;  // freeing them waits for the worker, which goes on when the lock is free
  const std::lock_guard lock(s_held);
  for (auto _ : state) {
    if (DoTask<Task<&Wait, Mode::Asynchronous>>("SQLExecute", handles.m_connection) != SQL_STILL_EXECUTING)
      state.SkipWithError("it ended");
  }
}
BENCHMARK(AskWhileItRuns);

}  // namespace
}  // namespace Kovra::ODBC
