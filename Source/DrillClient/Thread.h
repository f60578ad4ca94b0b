#pragma once

#include <csignal>
#include <system_error>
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
  try {
    return std::thread(std::move(work));
  } catch (const std::system_error& error) {
    throw std::system_error(error.code(), "A thread couldn't be started");
  }
}

}  // namespace Drill
