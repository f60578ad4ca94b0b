#pragma once

#include <atomic>
#include <mutex>
#include <stop_token>
#include <utility>

namespace Kovra::ODBC {

// What SQLCancel ends on a statement. Every execution has a std::stop_source of its own; the data source
// holds the token as long as somebody may read the results. A function that SQLCancel can end says so while
// it runs.
class Cancellation {
 public:
  // A function that executes, or goes on with the last execution. SQLCancel ends it from the beginning, also
  // while it still waits for others. One at a time: it has its turn on the statement.
  class Call {
   public:
    Call(Cancellation& owner, bool isNewExecution)
        : m_owner(owner), m_source(owner.BeginCall(isNewExecution)) {}
    ~Call() { m_owner.EndCall(); }
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

    std::stop_token GetToken() const { return m_source.get_token(); }
    // From now on the statement's results are those of this call.
    void Begin() const { m_owner.SetExecution(m_source); }

   private:
    Cancellation& m_owner;
    const std::stop_source m_source;
  };

  // A function that reads the results of the last execution, under the statement's lock.
  class Reading {
   public:
    explicit Reading(Cancellation& owner) : m_isReading(owner.m_isReading) {
      m_isReading.store(true, std::memory_order_relaxed);
    }
    ~Reading() { m_isReading.store(false, std::memory_order_relaxed); }
    Reading(const Reading&) = delete;
    Reading& operator=(const Reading&) = delete;

   private:
    std::atomic<bool>& m_isReading;
  };

  // For an asynchronous call, which SQLCancel ends from when the application makes it, before a thread begins
  // with it, until the thread is through.
  void ExpectCall() { SetCall(std::stop_source()); }
  void EndCall() { SetCall(kNothing); }

  // Ends what runs, without waiting for it. False if nothing does.
  bool Cancel() { return Stop(false); }
  // Ends also what only begins to read. For a statement that is being freed.
  void CancelForGood() { Stop(true); }

 private:
  inline static const std::stop_source kNothing{std::nostopstate};

  std::stop_source BeginCall(bool isNewExecution) {
    std::unique_lock lock(m_lock);
    const std::stop_source expected = m_call;
    m_call = !isNewExecution ? m_execution : expected.stop_possible() ? expected : std::stop_source();
    std::stop_source call = m_call;
    lock.unlock();
    if (expected.stop_requested()) call.request_stop();
    return call;
  }
  void SetExecution(const std::stop_source& source) {
    const std::lock_guard lock(m_lock);
    m_execution = source;
  }
  void SetCall(const std::stop_source& source) {
    const std::lock_guard lock(m_lock);
    m_call = source;
  }
  bool Stop(bool alsoIdle) {
    std::unique_lock lock(m_lock);
    std::stop_source call = m_call, execution = alsoIdle || m_isReading ? m_execution : kNothing;
    lock.unlock();  // the data source is told now
    call.request_stop();
    execution.request_stop();
    return call.stop_possible() || execution.stop_possible();
  }

  std::mutex m_lock;
  std::stop_source m_execution = kNothing;  // of the statement's results; guarded, as the next one
  std::stop_source m_call = kNothing;       // of the function that executes
  std::atomic<bool> m_isReading = false;
};

}  // namespace Kovra::ODBC
