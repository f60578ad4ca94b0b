#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "ODBC/ODBCTypes.h"
#include "Support/PlatformAbstraction/Threading/ThreadPool.h"

namespace Kovra::ODBC {

// An asynchronous call, from when the application makes it until it collects the result.
class PendingTask : public Support::ITask {
 public:
  // SQL_STILL_EXECUTING as long as a worker needs the task.
  SQLRETURN GetResult() const { return m_result.load(std::memory_order_acquire); }

 protected:
  // The last that the worker does with the task: the application's next call may delete it at that moment.
  void SetResult(SQLRETURN result) { m_result.store(result, std::memory_order_release); }

 private:
  std::atomic<SQLRETURN> m_result = SQL_STILL_EXECUTING;
};

// The base of Connection and Statement that lets DoTask run one call on the handle at a time.
//
// A synchronous call holds the call lock from start to finish, even while it waits for the connection and
// does not hold the statement lock yet. An asynchronous call holds the call lock only to post its task and to
// collect the result; in between, the pending task keeps other calls out. Functions that bypass DoTask (such
// as SQLCancel and SQLGetDiagRec) and the fetch functions never take the call lock.
class TaskHost {
 public:
  virtual ~TaskHost() = default;

  std::mutex& GetCallLock() { return m_callLock; }

  // SQL_ATTR_ASYNC_ENABLE of a statement.
  void SetAsyncEnabled(bool isEnabled) { m_isAsyncEnabled = isEnabled; }
  bool IsAsyncEnabled() const { return m_isAsyncEnabled; }

  // Whether there is an asynchronous call whose result the application hasn't collected. Anyone may ask.
  bool HasPendingTask() const { return m_hasPendingTask.load(std::memory_order_acquire); }

  // For who holds the call lock:
  PendingTask* GetPendingTask() const { return m_pendingTask.get(); }
  // Has a worker run the task. False if the handle is being freed; throws if no thread can be had.
  bool PostTask(std::unique_ptr<PendingTask> task);
  std::unique_ptr<PendingTask> TakePendingTask();

  // The task is posted, or its worker is through.
  virtual void OnTaskStarted() {}
  virtual void OnTaskFinished() {}

 protected:
  // The handle is being freed, and no worker shall begin to hold it any more.
  void RefuseTasks();

 private:
  std::mutex m_callLock;                       // the call lock
  std::unique_ptr<PendingTask> m_pendingTask;  // guarded by m_callLock
  std::atomic<bool> m_hasPendingTask = false;
  std::atomic<bool> m_isAsyncEnabled = false;

  // The post lock: keeps PostTask from overlapping with RefuseTasks.
  std::mutex m_postLock;
  bool m_refusesTasks = false;  // guarded by m_postLock
};

}  // namespace Kovra::ODBC
