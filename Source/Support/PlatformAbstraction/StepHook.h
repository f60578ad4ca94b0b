#pragma once

#include <pthread.h>

#include <atomic>

// Lets a test program observe the driver's threads at named steps and pause them there, in order to reproduce
// races. The program must export this function (link it with -rdynamic):
//
//   extern "C" pthread_key_t* Kovra_GetStepKey();
//
// For each thread that it wants to observe, the program stores a pointer under that key. The pointer refers
// to a socket descriptor (an int) that is directly followed by a null-terminated prefix. At each step, the
// driver sends the prefix and the step's name as one null-terminated string, and waits for a zero byte. After
// any other answer or an error, the driver closes the socket, sets the descriptor to -1 and lets the thread
// run unobserved.
namespace Kovra::Support::StepHook {

// The program's key, or null if the program exports none. Without a key, a step costs only one comparison.
extern constinit std::atomic<const pthread_key_t*> g_key;

void Initialize();  // Looks up Kovra_GetStepKey in the program.
void SendStep(const pthread_key_t& key, const char* name, const char* subject);

inline void ReportStep(const char* name, const char* subject = "") {
  if (const pthread_key_t* key = g_key.load(std::memory_order_relaxed)) [[unlikely]]
    SendStep(*key, name, subject);
}

// Reports the step "GetConnectionLock_<function>" on construction and "FreeConnectionLock_<function>" on
// destruction. The steps are reported even if the function doesn't need to take the connection's lock.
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
