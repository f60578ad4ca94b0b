#pragma once

#include <atomic>
#include <cstdint>

namespace Kovra::Support {

// A std::shared_mutex for locks that are taken for every row or value that an application reads, and that
// hardly anybody contends for: then it costs a fifth of the instructions. Who must wait sleeps; a writer may
// wait long if readers come and go all the time.
class LightMutex {
 public:
  LightMutex() = default;
  LightMutex(const LightMutex&) = delete;
  LightMutex& operator=(const LightMutex&) = delete;

  [[gnu::always_inline]] void lock() {
    if (!try_lock()) [[unlikely]]
      Wait<&LightMutex::try_lock>(~kAwaited);
  }
  [[gnu::always_inline]] bool try_lock() {
    std::uint32_t state = 0;
    do {
      if (m_state.compare_exchange_strong(state, state | kWriter, std::memory_order_acquire)) return true;
    } while ((state & ~kAwaited) == 0);
    return false;
  }
  [[gnu::always_inline]] void unlock() {
    if (m_state.exchange(0, std::memory_order_release) & kAwaited) [[unlikely]]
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
    if (m_state.fetch_sub(1, std::memory_order_release) != (kAwaited | 1)) [[likely]]
      return;
    m_state.fetch_and(~kAwaited, std::memory_order_relaxed);
    m_state.notify_all();
  }

 private:
  // The other bits count the readers.
  static constexpr std::uint32_t kWriter = 1u << 30, kAwaited = 1u << 31;

  // Sleeps while one of the bits `held` is set; who clears the last one wakes it.
  template <bool (LightMutex::*kTry)()>
  [[gnu::noinline]] void Wait(std::uint32_t held) {
    while (!(this->*kTry)()) {
      std::uint32_t state = m_state.load(std::memory_order_relaxed);
      if ((state & held) != 0 && m_state.compare_exchange_strong(state, state | kAwaited))
        m_state.wait(state | kAwaited, std::memory_order_relaxed);
    }
  }

  std::atomic<std::uint32_t> m_state = 0;
};

}  // namespace Kovra::Support
