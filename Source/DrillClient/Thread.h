#pragma once

#include <csignal>
#include <thread>
#include <utility>

namespace Drill {

/// Starts a thread with all signals blocked, so that signals are delivered only to the application's threads.
/// Throws std::system_error if the thread can't be created.
template <class Work>
std::thread StartThread(Work work) {
  struct SignalBlocker {
    SignalBlocker() {
      sigset_t all;
      sigfillset(&all);
      pthread_sigmask(SIG_SETMASK, &all, &before);
    }
    ~SignalBlocker() { pthread_sigmask(SIG_SETMASK, &before, nullptr); }
    sigset_t before;
  } const guard;
  return std::thread(std::move(work));
}

}  // namespace Drill
