#include "Support/PlatformAbstraction/Threading/ThreadPool.h"

#include <unistd.h>

#include <condition_variable>
#include <deque>
#include <exception>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {

// The pool's threads and task queue in one process.
struct ThreadPool::Workers {
  ITask* TakeNextTask();  // Waits for a task. Returns null when the thread must exit.

  const pid_t process = getpid();
  std::mutex stopLock;  // Serializes StopAllWorkers. Taken before `lock`.

  std::mutex lock;  // Guards the members below.
  std::condition_variable changed;
  std::deque<ITask*> queue;
  std::vector<std::thread> threads;
  std::size_t idleCount = 0;  // The number of threads without a task; at least queue.size().
  bool isStopping = false;
};

ThreadPool::ThreadPool() : m_workers(new Workers) {}

ThreadPool::~ThreadPool() {
  StopAllWorkers();
  delete m_workers.load();
}

// After fork(), the child leaks the parent's Workers object: its threads can't be joined, and its locks may
// be held.
ThreadPool::Workers& ThreadPool::GetWorkers() const {
  Workers* current = m_workers;
  if (current->process == getpid()) return *current;
  auto fresh = std::make_unique<Workers>();
  return m_workers.compare_exchange_strong(current, fresh.get()) ? *fresh.release() : *current;
}

void ThreadPool::PostTask(ITask* task) {
  Workers& workers = GetWorkers();
  std::unique_lock lock(workers.lock);
  workers.queue.push_back(task);
  if (workers.queue.size() > workers.idleCount) {
    try {
      workers.threads.emplace_back([this, &workers] { RunWorker(workers); });
      ++workers.idleCount;
    } catch (const std::exception& error) {
      workers.queue.pop_back();
      KOVRA_TRACE(1, "Failed to start a thread: %s", error.what());
      KOVRA_THROW(ProductException(u"ThreadCreationFailed"));
    }
  }
  lock.unlock();  // Unlock first, so that the woken worker doesn't block on the lock.
  workers.changed.notify_one();
}

void ThreadPool::AddUser() { ++m_userCount; }

void ThreadPool::RemoveUser() {
  if (--m_userCount == 0) StopAllWorkers();
}

bool ThreadPool::IsIdle() const {
  Workers& workers = GetWorkers();
  const std::lock_guard lock(workers.lock);
  return m_userCount == 0 && !workers.isStopping;
}

void ThreadPool::StopAllWorkers() {
  Workers& workers = GetWorkers();
  const std::lock_guard stopGuard(workers.stopLock);
  std::vector<std::thread> threads;
  {
    const std::lock_guard lock(workers.lock);
    workers.isStopping = true;
    threads.swap(workers.threads);
  }
  workers.changed.notify_all();
  for (std::thread& thread : threads) thread.join();
  const std::lock_guard lock(workers.lock);
  workers.isStopping = false;
}

void ThreadPool::SetThreadCallback(EventHandler handler) { m_eventHandler = handler; }

EventHandler ThreadPool::GetThreadCallback() const { return m_eventHandler; }

void ThreadPool::RunWorker(Workers& workers) {
  const EventHandler handler = GetThreadCallback();
  if (handler) handler(Event::ThreadBegin, 0);
  while (ITask* task = workers.TakeNextTask()) {
    task->Run();
    const std::lock_guard lock(workers.lock);
    ++workers.idleCount;
  }
  if (handler) handler(Event::ThreadEnd, 0);
}

ITask* ThreadPool::Workers::TakeNextTask() {
  std::unique_lock guard(lock);
  changed.wait(guard, [this] { return !queue.empty() || isStopping; });
  --idleCount;
  if (queue.empty()) return nullptr;
  ITask* task = queue.front();
  queue.pop_front();
  return task;
}

}  // namespace Kovra::Support
