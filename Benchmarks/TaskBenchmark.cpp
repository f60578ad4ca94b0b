// Measures the overhead of an asynchronous call: handing it to a worker thread, polling it and collecting its
// result.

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

// The baseline: hands empty work to a waiting thread and waits for it, with a condition variable.
void HandOver(benchmark::State& state) {
  std::mutex lock;
  std::condition_variable changed;
  enum { Idle, Requested, Done, Stopped } work = Idle;
  std::thread worker([&] {
    std::unique_lock guard(lock);
    while (true) {
      changed.wait(guard, [&] { return work == Requested || work == Stopped; });
      if (work == Stopped) return;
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
    auto guard = change(Requested);
    changed.wait(guard, [&] { return work == Done; });
  }
  change(Stopped);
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

// Measures polling a pending call. EndTran in EntryBenchmark.cpp is a comparable synchronous call.
void PollPendingCall(benchmark::State& state) {
  // The lock must be released before the handles are freed, because freeing them waits for the worker, and
  // the worker waits for the lock.
  const Handles handles;
  const std::lock_guard lock(s_held);
  for (auto _ : state) {
    if (DoTask<Task<&Wait, Mode::Asynchronous>>("SQLExecute", handles.m_connection) != SQL_STILL_EXECUTING)
      state.SkipWithError("The call completed unexpectedly");
  }
}
BENCHMARK(PollPendingCall);

}  // namespace
}  // namespace Kovra::ODBC
