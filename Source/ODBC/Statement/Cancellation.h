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
  // Registers, for its lifetime, a function that starts or continues an execution. SQLCancel can cancel the
  // function from the start, even while it waits for the execution lock. The call lock ensures that a
  // statement has only one Call at a time.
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
    // Returns false if the call was canceled, which also invalidates its results. Otherwise SQLCancel no
    // longer reaches this call.
    bool Complete() const { return m_owner.CompleteCall(); }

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
  void EndCall() { SetCall(None()); }

  // Ends what runs, without waiting for it. False if nothing does.
  bool Cancel() { return Stop(false); }
  // Ends also what only begins to read. For a statement that is being freed.
  void CancelForGood() { Stop(true); }

 private:
  static std::stop_source None() { return std::stop_source(std::nostopstate); }

  std::stop_source BeginCall(bool isNewExecution) {
    std::unique_lock lock(m_lock);
    m_call = !isNewExecution ? m_execution : m_call.stop_possible() ? m_call : std::stop_source();
    std::stop_source call = m_call;
    const bool isCanceled = m_isCallCanceled;
    lock.unlock();
    if (isCanceled) call.request_stop();
    return call;
  }
  bool CompleteCall() {
    const std::lock_guard lock(m_lock);
    if (!m_isCallCanceled) m_call = None();
    return !m_isCallCanceled;
  }
  void SetExecution(const std::stop_source& source) {
    const std::lock_guard lock(m_lock);
    m_execution = source;
  }
  void SetCall(const std::stop_source& source) {
    const std::lock_guard lock(m_lock);
    m_call = source;
    m_isCallCanceled = false;
  }
  bool Stop(bool alsoIdle) {
    std::unique_lock lock(m_lock);
    std::stop_source call = m_call, execution = alsoIdle || m_isReading ? m_execution : None();
    m_isCallCanceled = call.stop_possible();
    lock.unlock();  // the data source is told now
    call.request_stop();
    execution.request_stop();
    return call.stop_possible() || execution.stop_possible();
  }

  std::mutex m_lock;
  std::stop_source m_execution = None();  // of the statement's results; guarded, as the next one
  std::stop_source m_call = None();       // of the function that executes
  bool m_isCallCanceled = false;  // guarded by m_lock, unlike the token, which is stopped a moment later
  std::atomic<bool> m_isReading = false;
};

}  // namespace Kovra::ODBC
