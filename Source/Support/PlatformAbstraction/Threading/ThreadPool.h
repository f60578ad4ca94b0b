#pragma once

#include <atomic>
#include <cstddef>

#include "Support/EventHandler.h"

namespace Kovra::Support {

// A unit of work for a ThreadPool. The pool doesn't own the task, which must stay alive until Run returns.
class ITask {
 public:
  virtual ~ITask() = default;
  virtual void Run() = 0;  // Must not throw.
};

// Runs asynchronous ODBC calls. The pool starts a new thread whenever no idle one is available, and keeps its
// threads until StopAllWorkers is called or its last user calls RemoveUser. Any thread may call it, but a
// task must not call RemoveUser or StopAllWorkers.
//
// The destructor waits for the running tasks. A static pool must therefore be wrapped in NeverDestroyed, or
// an application that exits during a query would hang.
//
// After fork(), the child process starts its own threads and doesn't run the parent's tasks.
class ThreadPool {
 public:
  ThreadPool();
  ~ThreadPool();
  ThreadPool(const ThreadPool&) = delete;
  ThreadPool& operator=(const ThreadPool&) = delete;

  // Queues a task. If a new thread is needed but can't be started, throws ProductException
  // "ThreadCreationFailed" and doesn't queue the task.
  void PostTask(ITask* task);

  void AddUser();
  void RemoveUser();    // Removing the last user stops all threads.
  bool IsIdle() const;  // True if the pool has no users and is not stopping its threads.

  // Lets the queued tasks finish, and then stops and joins all threads.
  void StopAllWorkers();

  // Sets the handler that receives Event::ThreadBegin and Event::ThreadEnd from threads that start later.
  void SetThreadCallback(EventHandler handler);
  EventHandler GetThreadCallback() const;

 private:
  struct Workers;
  Workers& GetWorkers() const;
  void RunWorker(Workers& workers);

  mutable std::atomic<Workers*> m_workers;  // Owned by the pool.
  std::atomic<std::size_t> m_userCount = 0;
  std::atomic<EventHandler> m_eventHandler = nullptr;
};

}  // namespace Kovra::Support
