#pragma once

#include <functional>
#include <mutex>
#include <utility>

namespace Kovra::Halvo {

// Lets other threads end what a statement waits for.
class Cancellation {
 public:
  // Lives while somebody waits, and says how to end that. `end` itself must not wait.
  class Wait {
   public:
    Wait(Cancellation& cancellation, std::function<void()> end) : m_cancellation(cancellation) {
      m_cancellation.SetEnd(std::move(end));
    }
    ~Wait() { m_cancellation.SetEnd(nullptr); }
    Wait(const Wait&) = delete;
    Wait& operator=(const Wait&) = delete;

   private:
    Cancellation& m_cancellation;
  };

  // Ends the wait, and those that begin before the next Clear.
  void Cancel() {
    const std::lock_guard lock(m_lock);
    m_isCanceled = true;
    if (m_end) m_end();
  }
  void Clear() {
    const std::lock_guard lock(m_lock);
    m_isCanceled = false;
  }

 private:
  void SetEnd(std::function<void()> end) {
    const std::lock_guard lock(m_lock);
    m_end = std::move(end);
    if (m_end && m_isCanceled) m_end();
  }

  std::mutex m_lock;
  std::function<void()> m_end;  // null while nobody waits
  bool m_isCanceled = false;
};

}  // namespace Kovra::Halvo
