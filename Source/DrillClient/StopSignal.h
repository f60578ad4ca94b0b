#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <stop_token>
#include <utility>

namespace Drill {

/// Tells a request to end: because it was cancelled, or because its next rows take too long.
class StopSignal {
 public:
  explicit StopSignal(std::chrono::seconds timeout) : m_timeout(timeout) { restart(); }

  void cancel() { m_cancelled.request_stop(); }
  void restart() { m_start = std::chrono::steady_clock::now(); }  ///< the wait for the next rows begins
  bool isSet() const;
  void check() const;  ///< throws what a request ends with that has to end
  void sleep(std::chrono::milliseconds duration) const;

  /// Waits until `isDone`, which the lock protects, or throws as check().
  template <class Predicate>
  void wait(std::unique_lock<std::mutex>& lock, std::condition_variable_any& changed,
            Predicate isDone) const {
    const std::stop_token cancelled = m_cancelled.get_token();
    const bool done = m_timeout.count() > 0
                          ? changed.wait_until(lock, cancelled, m_start + m_timeout, std::move(isDone))
                          : changed.wait(lock, cancelled, std::move(isDone));
    if (!done) check();
  }

 private:
  std::stop_source m_cancelled;
  std::chrono::seconds m_timeout;
  std::chrono::steady_clock::time_point m_start;
};

}  // namespace Drill
