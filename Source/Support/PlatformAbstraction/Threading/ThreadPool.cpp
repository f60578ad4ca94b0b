#include "Support/PlatformAbstraction/Threading/ThreadPool.h"

#include <exception>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {

void ThreadPool::PostTask(ITask* task) {
  std::unique_lock lock(m_lock);
  m_queue.push_back(task);
  if (m_queue.size() > m_idleCount) {
    try {
      m_workers.emplace_back(&ThreadPool::RunWorker, this);
      ++m_idleCount;
    } catch (const std::exception& error) {
      m_queue.pop_back();
      KOVRA_TRACE(1, "No new thread: %s", error.what());
      KOVRA_THROW(ProductException(u"ThreadCreationFailed"));
    }
  }
  lock.unlock();  // the worker needs it
  m_changed.notify_one();
}

void ThreadPool::AddUser() {
  const std::lock_guard lock(m_lock);
  ++m_userCount;
}

void ThreadPool::RemoveUser() {
  {
    const std::lock_guard lock(m_lock);
    if (--m_userCount > 0) return;
  }
  StopAllWorkers();
}

bool ThreadPool::IsIdle() const {
  const std::lock_guard lock(m_lock);
  return m_userCount == 0 && !m_isStopping;
}

void ThreadPool::StopAllWorkers() {
  const std::lock_guard oneAtATime(m_stopLock);
  std::vector<std::thread> workers;
  {
    const std::lock_guard lock(m_lock);
    m_isStopping = true;
    workers.swap(m_workers);
  }
  m_changed.notify_all();
  for (std::thread& worker : workers) worker.join();
  const std::lock_guard lock(m_lock);
  m_isStopping = false;
}

void ThreadPool::SetThreadCallback(EventHandler handler) {
  const std::lock_guard lock(m_lock);
  m_eventHandler = handler;
}

EventHandler ThreadPool::GetThreadCallback() const {
  const std::lock_guard lock(m_lock);
  return m_eventHandler;
}

void ThreadPool::RunWorker() {
  const EventHandler handler = GetThreadCallback();
  if (handler) handler(Event::ThreadBegin, 0);
  while (ITask* task = TakeNextTask()) {
    task->Run();
    const std::lock_guard lock(m_lock);
    ++m_idleCount;
  }
  if (handler) handler(Event::ThreadEnd, 0);
}

ITask* ThreadPool::TakeNextTask() {
  std::unique_lock lock(m_lock);
  m_changed.wait(lock, [this] { return !m_queue.empty() || m_isStopping; });
  --m_idleCount;
  if (m_queue.empty()) return nullptr;
  ITask* task = m_queue.front();
  m_queue.pop_front();
  return task;
}

}  // namespace Kovra::Support
