#pragma once

#include <condition_variable>
#include <mutex>
#include <stop_token>

namespace Kovra::ODBC {

// Lets the executions of a connection run one after the other. An execution takes its turn before it takes
// the connection's lock, as SQLCancel can end the waiting for a turn, but not that for a lock.
class ExecutionTurns {
 public:
  class Turn {
   public:
    Turn(ExecutionTurns& turns, const std::stop_token& stop) : m_turns(turns), m_isTaken(turns.Take(stop)) {}
    ~Turn() {
      if (m_isTaken) m_turns.GiveBack();
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

    // False if somebody asked to stop while another execution ran.
    explicit operator bool() const { return m_isTaken; }

   private:
    ExecutionTurns& m_turns;
    const bool m_isTaken;
  };

 private:
  bool Take(const std::stop_token& stop) {
    std::unique_lock lock(m_lock);
    if (m_isRunning && !m_end.wait(lock, stop, [this] { return !m_isRunning; })) return false;
    return m_isRunning = true;
  }
  void GiveBack() {
    {
      const std::lock_guard lock(m_lock);
      m_isRunning = false;
    }
    m_end.notify_one();
  }

  std::mutex m_lock;
  std::condition_variable_any m_end;
  bool m_isRunning = false;
};

}  // namespace Kovra::ODBC
