#pragma once

#include <mutex>

#include "ODBC/CInterface/EntryFrame.h"

namespace Kovra::ODBC {

// For the functions that take turns on their handle: waits for the call in progress, then runs the task's
// operation. See Tasks.h for the tasks.
template <class Task, class... Arguments>
SQLRETURN DoTask(const char* function, SQLHANDLE handle, const Arguments&... arguments) noexcept {
  return EnterHandle<typename Task::Host>(function, handle, [&](auto& host) {
    std::unique_lock<std::mutex> turn;
    if constexpr (Task::kTakesTurn) {
      turn = std::unique_lock(host.GetCallLock(), std::try_to_lock);
      if (!turn) {
        KOVRA_TRACE(2, "Waiting for synchronous operation to finish...");
        turn.lock();
      }
    }
    return Task::Run(host, Receive(arguments, host)...);
  });
}

}  // namespace Kovra::ODBC
