#pragma once

#include <pthread.h>

#include <atomic>

// Lets a program that hosts the driver watch its threads at named places, and hold them there: for tests of
// what happens between two threads. Such a program exports (-rdynamic)
//
//   extern "C" pthread_key_t* Kovra_GetStepKey();
//
// and keeps, under that key of each thread that it wants to watch, the address of an int, a socket, and
// behind it a text, the prefix. At each step the driver sends the prefix and the name of the step, which a
// NUL ends, and waits for a byte 0. Anything else closes the socket, becomes -1 there, and the thread goes on
// unwatched.
namespace Kovra::Support::StepHook {

// Null in other programs, where a step costs one test.
extern constinit std::atomic<const pthread_key_t*> g_key;

void Initialize();  // looks for the program's function
void SendStep(const pthread_key_t& key, const char* name, const char* subject);

inline void ReportStep(const char* name, const char* subject = "") {
  if (const pthread_key_t* key = g_key.load(std::memory_order_relaxed)) [[unlikely]]
    SendStep(*key, name, subject);
}

// Reports that a function has the connection's lock, also where it can do without, and at the end that it
// gives it back.
class ConnectionLockSteps {
 public:
  explicit ConnectionLockSteps(const char* function) : m_function(function) {
    ReportStep("GetConnectionLock_", m_function);
  }
  ~ConnectionLockSteps() { ReportStep("FreeConnectionLock_", m_function); }
  ConnectionLockSteps(const ConnectionLockSteps&) = delete;
  ConnectionLockSteps& operator=(const ConnectionLockSteps&) = delete;

 private:
  const char* const m_function;
};

}  // namespace Kovra::Support::StepHook
