#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <stop_token>
#include <utility>

namespace Drill {

/// Signals that a request must end, because it was canceled or has timed out. Any thread may call cancel()
/// and removeTimeout(); only the request's thread calls the other functions.
class StopSignal {
 public:
  explicit StopSignal(std::chrono::seconds timeout) : m_timeout(timeout) { restart(); }

  void cancel() { m_canceled.request_stop(); }
  void removeTimeout() { m_timeout = std::chrono::seconds(0); }
  /// Restarts the timeout, for the wait for the next batch.
  void restart() { m_start = std::chrono::steady_clock::now(); }
  bool isSet() const;
  /// Throws a DrillClientError with QRY_CANCELED or QRY_TIMEOUT if the signal is set.
  void check() const;
  /// Sleeps for the duration, but throws like check() as soon as the signal is set.
  void sleep(std::chrono::milliseconds duration) const;

  /// Waits until `isDone` returns true, or throws like check() if the signal is set first. `lock` must guard
  /// the state that `isDone` reads.
  template <class Predicate>
  void wait(std::unique_lock<std::mutex>& lock, std::condition_variable_any& changed,
            Predicate isDone) const {
    const std::stop_token canceled = m_canceled.get_token();
    const auto waitOnce = [&] {
      const std::chrono::seconds timeout = m_timeout;
      return timeout.count() > 0 ? changed.wait_until(lock, canceled, m_start + timeout, isDone)
                                 : changed.wait(lock, canceled, isDone);
    };
    while (!waitOnce()) check();  // doesn't throw if the timeout was removed during the wait
  }
  /// Waits until `isDone` returns true or the deadline passes. Throws like check() if the request is canceled
  /// first; the timeout has no effect.
  template <class Predicate>
  void waitUntil(std::chrono::steady_clock::time_point deadline, std::unique_lock<std::mutex>& lock,
                 std::condition_variable_any& changed, Predicate isDone) const {
    changed.wait_until(lock, m_canceled.get_token(), deadline, std::move(isDone));
    if (m_canceled.stop_requested()) check();
  }

 private:
  std::stop_source m_canceled;
  std::atomic<std::chrono::seconds> m_timeout;
  std::chrono::steady_clock::time_point m_start;
};

}  // namespace Drill
