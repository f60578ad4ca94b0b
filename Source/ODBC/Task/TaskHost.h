#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "ODBC/ODBCTypes.h"
#include "Support/PlatformAbstraction/Threading/ThreadPool.h"

namespace Kovra::ODBC {

// An asynchronous call, from the application's first call until the application collects the result.
class PendingTask : public Support::ITask {
 public:
  // Returns the result of the call, or SQL_STILL_EXECUTING while the worker is still using the task.
  SQLRETURN GetResult() const { return m_result.load(std::memory_order_acquire); }

 protected:
  // Publishes the result. The worker must not touch the task afterwards, because the application's next call
  // may delete it at once.
  void SetResult(SQLRETURN result) { m_result.store(result, std::memory_order_release); }

 private:
  std::atomic<SQLRETURN> m_result = SQL_STILL_EXECUTING;
};

// A base class of Connection and Statement. It lets DoTask run one call on the handle at a time.
//
// A synchronous call holds the call lock from start to finish, including the time in which it waits for the
// execution lock or the connection lock. An asynchronous call holds the call lock only to post its task and
// to collect the result; in between, the pending task keeps other calls out. Functions that bypass DoTask
// (such as SQLCancel and SQLGetDiagRec) and the fetch functions never take the call lock.
class TaskHost {
 public:
  virtual ~TaskHost() = default;

  std::mutex& GetCallLock() { return m_callLock; }

  // Sets the statement's SQL_ATTR_ASYNC_ENABLE.
  void SetAsyncEnabled(bool isEnabled) { m_isAsyncEnabled = isEnabled; }
  bool IsAsyncEnabled() const { return m_isAsyncEnabled; }

  // Returns true if the application has not yet collected the result of an asynchronous call. Any thread may
  // call this.
  bool HasPendingTask() const { return m_hasPendingTask.load(std::memory_order_acquire); }

  // The next three functions require the call lock.
  PendingTask* GetPendingTask() const { return m_pendingTask.get(); }
  // Hands the task to a worker thread. Returns false if the handle is being freed, and throws if no thread
  // can be started.
  bool PostTask(std::unique_ptr<PendingTask> task);
  std::unique_ptr<PendingTask> TakePendingTask();

  // Called just before a task is posted, and after its operation has finished or posting it has failed.
  virtual void OnTaskStarted() {}
  virtual void OnTaskFinished() {}

 protected:
  // Makes every later PostTask return false. Called when the handle is being freed.
  void RefuseTasks();

 private:
  std::mutex m_callLock;
  std::unique_ptr<PendingTask> m_pendingTask;  // guarded by m_callLock
  std::atomic<bool> m_hasPendingTask = false;
  std::atomic<bool> m_isAsyncEnabled = false;

  // The post lock: keeps PostTask from overlapping with RefuseTasks.
  std::mutex m_postLock;
  bool m_refusesTasks = false;  // guarded by m_postLock
};

}  // namespace Kovra::ODBC
