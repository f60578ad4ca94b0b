#pragma once

#include <atomic>
#include <cstddef>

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
//
// After fork(), the child's pool starts threads of its own. The parent's tasks don't run there.
class ThreadPool {
 public:
  ThreadPool();
  ~ThreadPool();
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
  struct Workers;
  Workers& GetWorkers() const;
  void RunWorker(Workers& workers);

  mutable std::atomic<Workers*> m_workers;  // owned
  std::atomic<std::size_t> m_userCount = 0;
  std::atomic<EventHandler> m_eventHandler = nullptr;
};

}  // namespace Kovra::Support
