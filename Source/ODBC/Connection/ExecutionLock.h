#pragma once

#include <condition_variable>
#include <mutex>
#include <stop_token>

namespace Kovra::ODBC {

// Serializes the executions on one connection. An execution takes this lock before the connection lock,
// because SQLCancel can interrupt the wait for this lock but not the wait for a mutex. The Connection owns
// it, and any thread may take it.
class ExecutionLock {
 public:
  // Holds the lock for its lifetime, unless `stop` interrupts the wait for it.
  class Guard {
   public:
    Guard(ExecutionLock& lock, const std::stop_token& stop) : m_lock(lock), m_ownsLock(lock.Acquire(stop)) {}
    ~Guard() {
      if (m_ownsLock) m_lock.Release();
    }
    Guard(const Guard&) = delete;
    Guard& operator=(const Guard&) = delete;

    // Returns false if a stop was requested while another execution held the lock.
    explicit operator bool() const { return m_ownsLock; }

   private:
    ExecutionLock& m_lock;
    const bool m_ownsLock;
  };

 private:
  bool Acquire(const std::stop_token& stop) {
    std::unique_lock lock(m_mutex);
    if (m_isHeld && !m_released.wait(lock, stop, [this] { return !m_isHeld; })) return false;
    return m_isHeld = true;
  }
  void Release() {
    {
      const std::lock_guard lock(m_mutex);
      m_isHeld = false;
    }
    m_released.notify_one();
  }

  std::mutex m_mutex;
  std::condition_variable_any m_released;
  bool m_isHeld = false;  // guarded by m_mutex
};

}  // namespace Kovra::ODBC
