#include <gtest/gtest.h>
#include <pthread.h>

#include <atomic>
#include <deque>
#include <functional>
#include <latch>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/PlatformAbstraction/Threading/Semaphore.h"
#include "Support/PlatformAbstraction/Threading/ThreadPool.h"
#include "Support/Tools/NeverDestroyed.h"

namespace Kovra::Support {
namespace {

struct Task : ITask {
  explicit Task(std::function<void()> body) : run(std::move(body)) {}
  void Run() override { run(); }
  std::function<void()> run;
};

TEST(ThreadPoolTest, RunsTasksConcurrently) {
  constexpr int kTasks = 8;
  ThreadPool pool;
  pool.AddUser();
  // No task can finish until all have started, so each needs its own thread.
  std::latch all(kTasks + 1);
  Task task([&] { all.arrive_and_wait(); });
  for (int i = 0; i < kTasks; ++i) pool.PostTask(&task);
  all.arrive_and_wait();
  pool.RemoveUser();
}

// A thread that was woken but hasn't dequeued its task yet must not count as idle when a second task is
// posted.
TEST(ThreadPoolTest, WaitingThreadTakesOneTaskOnly) {
  std::deque<std::latch> latches;  // The latches must outlive the pool, whose threads may still use them.
  std::deque<Task> tasks;
  ThreadPool pool;
  for (int round = 0; round < 200; ++round) {
    std::latch& both = latches.emplace_back(3);
    ITask& task = tasks.emplace_back([&both] { both.arrive_and_wait(); });
    pool.PostTask(&task);
    pool.PostTask(&task);
    both.arrive_and_wait();
  }
}

TEST(ThreadPoolTest, RemovingTheLastUserFinishesTasksAndStopsThreads) {
  static std::atomic<int> started, ended;
  started = ended = 0;
  ThreadPool pool;
  pool.SetThreadCallback(
      [](Event event, std::uintptr_t) { ++(event == Event::ThreadBegin ? started : ended); });
  for (int round = 1; round <= 3; ++round) {
    std::atomic<int> done = 0;
    Task task([&] { ++done; });
    pool.AddUser();
    pool.AddUser();
    for (int i = 0; i < 100; ++i) pool.PostTask(&task);
    pool.RemoveUser();
    EXPECT_FALSE(pool.IsIdle());
    pool.RemoveUser();
    EXPECT_TRUE(pool.IsIdle());
    EXPECT_EQ(done, 100);
    EXPECT_GE(started, round);
    EXPECT_EQ(started, ended);
  }
}

TEST(ThreadPoolTest, TaskIsNotQueuedIfThreadCreationFails) {
  std::atomic<int> done = 0;
  Task task([&] { ++done; });
  ThreadPool pool;
  pthread_attr_t original, hugeStack;
  pthread_getattr_default_np(&original);
  pthread_attr_init(&hugeStack);
  pthread_attr_setstacksize(&hugeStack, std::size_t{1} << 50);
  pthread_setattr_default_np(&hugeStack);
  EXPECT_THROW(pool.PostTask(&task), ProductException);
  pthread_setattr_default_np(&original);
  pool.PostTask(&task);
  pool.StopAllWorkers();
  EXPECT_EQ(done, 1);
}

// An application may forget to free its handles. The objects that running threads use must then survive the
// static destructors.
TEST(ThreadPoolTest, ProgramMayExitWhileThreadsWork) {
  const auto exitWhileWorking = [] {
    static NeverDestroyed<ThreadPool> pool;
    static std::latch begun(5);
    static NeverDestroyed<Task> task([] {
      KovraSettingReader::ReadSetting("LogLevel");
      begun.count_down();
      while (true)
        Platform::LogToStdErr(KovraSettingReader::ReadSetting("LogLevel") + Platform::GetModuleFolder());
    });
    for (int i = 0; i < 4; ++i) pool->PostTask(&*task);
    begun.arrive_and_wait();
    std::exit(0);
  };
  for (int i = 0; i < 5; ++i) EXPECT_EXIT(exitWhileWorking(), testing::ExitedWithCode(0), "^$");
}

TEST(SemaphoreTest, CountsAndRejectsOverflow) {
  Semaphore semaphore(1);
  semaphore.Wait();
  std::thread thread([&] { semaphore.Post(); });
  semaphore.Wait();
  thread.join();
  EXPECT_THROW(Semaphore(0x80000000u), SupportException);
  Semaphore full(0x7FFFFFFF);
  EXPECT_THROW(full.Post(), SupportException);
}

}  // namespace
}  // namespace Kovra::Support
