#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

#include "Support/EventHandler.h"

namespace Kovra::Support {

// Work for a thread of the pool. The pool doesn't own it.
class ITask {
 public:
  virtual ~ITask() = default;
  virtual void Run() = 0;  // lets no exception out
};

// Runs asynchronous calls. It starts as many threads as there are tasks at a time, and keeps them for later
// tasks until the last user leaves. Any thread may use it, but a task must not remove a user.
//
// The destructor joins the threads, which takes as long as their tasks do. So a pool must not be a static
// object: an application that exits in the middle of a query would hang. See NeverDestroyed.
class ThreadPool {
 public:
  ThreadPool() = default;
  ~ThreadPool() { StopAllWorkers(); }
  ThreadPool(const ThreadPool&) = delete;
  ThreadPool& operator=(const ThreadPool&) = delete;

  // Throws ProductException "ThreadCreationFailed" if no thread can be had; the task is not queued then.
  void PostTask(ITask* task);

  void AddUser();
  void RemoveUser();  // the last one stops all threads
  bool IsIdle() const;

  // Runs what is queued, then ends and joins every thread.
  void StopAllWorkers();

  // Each thread that starts from now on tells it so, and when it ends.
  void SetThreadCallback(EventHandler handler);
  EventHandler GetThreadCallback() const;

 private:
  void RunWorker();
  ITask* TakeNextTask();  // waits; null when the thread has to end

  std::mutex m_stopLock;  // taken before m_lock

  mutable std::mutex m_lock;  // guards everything below
  std::condition_variable m_changed;
  std::deque<ITask*> m_queue;
  std::vector<std::thread> m_workers;
  std::size_t m_idleCount = 0;  // threads without a task, never fewer than there are tasks in the queue
  std::size_t m_userCount = 0;
  bool m_isStopping = false;
  EventHandler m_eventHandler = nullptr;
};

}  // namespace Kovra::Support
