#include "ODBC/Task/TaskHost.h"

#include <utility>

#include "DSI/Core/SharedSingletonManager.h"

namespace Kovra::ODBC {

bool TaskHost::PostTask(std::unique_ptr<PendingTask> task) {
  const std::lock_guard lock(m_postLock);
  if (m_refusesTasks) return false;
  OnTaskStarted();  // This may throw. The task must not be pending then, because it would never finish.
  m_pendingTask = std::move(task);
  m_hasPendingTask = true;
  try {
    DSI::SharedSingletonManager::GetThreadPool().PostTask(m_pendingTask.get());
  } catch (...) {
    OnTaskFinished();
    TakePendingTask();
    throw;
  }
  return true;
}

std::unique_ptr<PendingTask> TaskHost::TakePendingTask() {
  m_hasPendingTask = false;
  return std::move(m_pendingTask);
}

void TaskHost::RefuseTasks() {
  const std::lock_guard lock(m_postLock);
  m_refusesTasks = true;
}

}  // namespace Kovra::ODBC
