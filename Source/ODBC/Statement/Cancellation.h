#pragma once

#include <atomic>
#include <mutex>
#include <stop_token>
#include <utility>

namespace Kovra::ODBC {

// Tracks what SQLCancel has to cancel on one statement. Every execution has its own std::stop_source, and the
// data source keeps the token for as long as the results can be read. A cancelable function registers itself
// with a Call or a Reading while it runs. The Statement owns this object, and any thread may call Cancel.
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
    // Records that the statement's results will come from this call's execution, so that canceling a later
    // fetch stops this execution.
    void Begin() const { m_owner.SetExecution(m_source); }
    // Ends the period in which SQLCancel can cancel this call. Returns false if the call has already been
    // canceled; its results are then invalid.
    bool Complete() const { return m_owner.CompleteCall(); }

   private:
    Cancellation& m_owner;
    const std::stop_source m_source;
  };

  // Registers, for its lifetime, a function that reads the results of the last execution. The caller must
  // hold the statement lock.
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

  // Makes an asynchronous call cancelable before a worker thread has started it. The call stays cancelable
  // until EndCall.
  void ExpectCall() { SetCall(std::stop_source()); }
  void EndCall() { SetCall(None()); }

  // Cancels the running function without waiting for it to return. Returns false if no function is running.
  bool Cancel() { return Stop(false); }
  // Like Cancel, but cancels the last execution even if no function is reading its results. A fetch that is
  // about to start therefore ends too. Called when the statement is being freed.
  void CancelForClose() { Stop(true); }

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
  bool Stop(bool includesIdleExecution) {
    std::unique_lock lock(m_lock);
    std::stop_source call = m_call, execution = includesIdleExecution || m_isReading ? m_execution : None();
    m_isCallCanceled = call.stop_possible();
    lock.unlock();  // request_stop runs the data source's callbacks, which must not run under the lock
    call.request_stop();
    execution.request_stop();
    return call.stop_possible() || execution.stop_possible();
  }

  std::mutex m_lock;                      // the cancellation lock; guards the next three members
  std::stop_source m_execution = None();  // the execution whose results the statement holds
  std::stop_source m_call = None();       // the registered Call, or the expected asynchronous call
  // True once m_call has been canceled. The state of m_call itself cannot be used, because it changes only
  // after Stop has released the lock.
  bool m_isCallCanceled = false;
  std::atomic<bool> m_isReading = false;
};

}  // namespace Kovra::ODBC
