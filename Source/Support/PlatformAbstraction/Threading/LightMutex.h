#pragma once

#include <atomic>
#include <cstdint>

namespace Kovra::Support {

// A replacement for std::shared_mutex, for rarely contended locks that are taken for every fetched row or
// value. Without contention it needs about a fifth as many instructions. Waiting threads sleep. The lock is
// not fair: a steady stream of readers can starve a writer.
class LightMutex {
 public:
  LightMutex() = default;
  LightMutex(const LightMutex&) = delete;
  LightMutex& operator=(const LightMutex&) = delete;

  [[gnu::always_inline]] void lock() {
    if (!try_lock()) [[unlikely]]
      Wait<&LightMutex::try_lock>(~kHasWaiters);
  }
  [[gnu::always_inline]] bool try_lock() {
    std::uint32_t state = 0;
    do {
      if (m_state.compare_exchange_strong(state, state | kWriter, std::memory_order_acquire)) return true;
    } while ((state & ~kHasWaiters) == 0);
    return false;
  }
  // notify_all wakes only the threads that it finds waiting. The change of m_state before it must therefore
  // be sequentially consistent, or a thread that is about to wait could miss both.
  [[gnu::always_inline]] void unlock() {
    if (m_state.exchange(0) & kHasWaiters) [[unlikely]]
      m_state.notify_all();
  }

  [[gnu::always_inline]] void lock_shared() {
    if (!try_lock_shared()) [[unlikely]]
      Wait<&LightMutex::try_lock_shared>(kWriter);
  }
  [[gnu::always_inline]] bool try_lock_shared() {
    std::uint32_t state = m_state.load(std::memory_order_relaxed);
    while ((state & kWriter) == 0) {
      if (m_state.compare_exchange_weak(state, state + 1, std::memory_order_acquire)) return true;
    }
    return false;
  }
  [[gnu::always_inline]] void unlock_shared() {
    if (m_state.fetch_sub(1, std::memory_order_release) != (kHasWaiters | 1)) [[likely]]
      return;
    m_state.fetch_and(~kHasWaiters);
    m_state.notify_all();
  }

 private:
  // The flags in m_state. Its lower bits count the readers.
  static constexpr std::uint32_t kWriter = 1u << 30, kHasWaiters = 1u << 31;

  // Retries `kTry` until it succeeds, and sleeps while any of the bits in `held` is set. kHasWaiters makes
  // the thread that releases the lock wake the sleepers.
  template <bool (LightMutex::*kTry)()>
  [[gnu::noinline]] void Wait(std::uint32_t held) {
    while (!(this->*kTry)()) {
      std::uint32_t state = m_state.load(std::memory_order_relaxed);
      if ((state & held) != 0 && m_state.compare_exchange_strong(state, state | kHasWaiters))
        m_state.wait(state | kHasWaiters, std::memory_order_relaxed);
    }
  }

  std::atomic<std::uint32_t> m_state = 0;
};

}  // namespace Kovra::Support
