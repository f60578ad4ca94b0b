#pragma once

#include <memory>
#include <mutex>
#include <typeinfo>

#include "ODBC/Task/ODBCTask.h"
#include "ODBC/Task/Tasks.h"

namespace Kovra::ODBC {

// Returns the result of the task's IsAsynchronous function, or true if the task has no such function.
template <class Task, class... Arguments>
bool IsAsynchronousNow(typename Task::Host& host, const Arguments&... arguments) {
  if constexpr (requires { Task::IsAsynchronous(host, Receive(arguments, host)...); })
    return Task::IsAsynchronous(host, Receive(arguments, host)...);
  return true;
}

// Posts the task to a worker thread. Returns SQL_STILL_EXECUTING, or SQL_INVALID_HANDLE if the handle is
// being freed.
template <class Task, class... Arguments>
SQLRETURN StartTask(const char* function, typename Task::Host& host, const Arguments&... arguments) {
  host.GetDiagManager().Clear();
  const bool isPosted =
      host.PostTask(std::make_unique<ODBCTask<Task, Arguments...>>(function, host, arguments...));
  return isPosted ? SQL_STILL_EXECUTING : SQL_INVALID_HANDLE;
}

// Handles a call that arrives while an asynchronous call is pending. The function that started the task gets
// SQL_STILL_EXECUTING until the result is ready, and then the result. Every other function gets SQL_ERROR.
template <class Task, class... Arguments>
SQLRETURN CollectTask(typename Task::Host& host, const Arguments&... arguments) {
  if constexpr (Task::kMode == Mode::Asynchronous) {
    using OwnTask = ODBCTask<Task, Arguments...>;
    const PendingTask& pending = *host.GetPendingTask();
    if (typeid(pending) != typeid(OwnTask)) return SQL_ERROR;
    if (pending.GetResult() == SQL_STILL_EXECUTING) return SQL_STILL_EXECUTING;
    const auto task = host.TakePendingTask();  // the call ends here, even if copying its results throws
    host.GetDiagManager().ClearTransientError();
    return static_cast<const OwnTask&>(*task).CopyBackResults(host, arguments...);
  }
  return SQL_ERROR;
}

// Runs an exported function as a task (see Tasks.h). Takes the handle's call lock, and then runs the task's
// operation on this thread or hands it to a worker thread.
template <class Task, class... Arguments>
SQLRETURN DoTask(const char* function, SQLHANDLE handle, const Arguments&... arguments) noexcept {
  return EnterHandle<typename Task::Host>(function, handle, [&](auto& host) -> SQLRETURN {
    std::unique_lock callLock(host.GetCallLock(), std::try_to_lock);
    if (!callLock) {
      KOVRA_TRACE(2, "Waiting for synchronous operation to finish...");
      callLock.lock();
    }
    if (host.HasPendingTask()) [[unlikely]]
      return CollectTask<Task>(host, arguments...);
    if constexpr (Task::kMode == Mode::Asynchronous) {
      if (host.IsAsyncEnabled() && IsAsynchronousNow<Task>(host, arguments...)) [[unlikely]]
        return StartTask<Task>(function, host, arguments...);
    }
    return Task::Run(host, Receive(arguments, host)...);
  });
}

// Does the work of DoFetch if another call is using the statement, or if the handle is invalid.
template <class Task, class... Arguments>
[[gnu::noinline]] SQLRETURN WaitAndFetch(const char* function, SQLHANDLE handle,
                                         Arguments... arguments) noexcept {
  return EnterHandle<Statement>(function, handle, [&](Statement& statement) -> SQLRETURN {
    if (statement.HasPendingTask()) return SQL_ERROR;  // instead of waiting for the asynchronous call
    const std::lock_guard lock(statement.GetLock());
    return Task::Run(statement, arguments...);
  });
}

// Runs the task of SQLFetch, SQLFetchScroll or SQLGetData. Applications call these functions for every row or
// value, so they take only the statement lock, which also keeps the statement alive (see HandleMap::Slot).
template <class Task, class... Arguments>
[[gnu::always_inline]] inline SQLRETURN DoFetch(const char* function, SQLHANDLE handle,
                                                Arguments... arguments) noexcept {
  Statement* const locked = HandleMap::TryLockStatement(handle);
  if (!locked) [[unlikely]]
    return WaitAndFetch<Task>(function, handle, arguments...);
  const std::lock_guard lock(locked->GetLock(), std::adopt_lock);
  return RunCall(function, *locked, [&](Statement& statement) -> SQLRETURN {
    return statement.HasPendingTask() ? SQL_ERROR : Task::Run(statement, arguments...);
  });
}

}  // namespace Kovra::ODBC
