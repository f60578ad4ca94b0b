#pragma once

#include <csignal>
#include <thread>
#include <utility>

namespace Drill {

/// Threads of this library take no signals: those are for the threads of the application.
template <class Work>
std::thread StartThread(Work work) {
  struct WithoutSignals {
    WithoutSignals() {
      sigset_t all;
      sigfillset(&all);
      pthread_sigmask(SIG_SETMASK, &all, &before);
    }
    ~WithoutSignals() { pthread_sigmask(SIG_SETMASK, &before, nullptr); }
    sigset_t before;
  } const guard;
  return std::thread(std::move(work));
}

}  // namespace Drill
