#include "Support/PlatformAbstraction/StepHook.h"

#include <dlfcn.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <string>

#include "Support/Tools/Trace.h"

namespace Kovra::Support::StepHook {

namespace {

constexpr std::size_t kLongestMessage = 1000;  // Includes the terminator.

// Sends the whole message and its terminator. If only a part were sent, the driver and the test program would
// wait for each other forever. MSG_NOSIGNAL keeps a closed socket from killing the process with SIGPIPE.
bool Send(int socket, const std::string& message) {
  for (std::size_t sent = 0; sent < message.size() + 1;) {
    const ssize_t count = send(socket, message.c_str() + sent, message.size() + 1 - sent, MSG_NOSIGNAL);
    if (count < 0 && errno != EINTR) return false;
    if (count > 0) sent += count;
  }
  return true;
}

bool ReceiveAnswer(int socket) {
  char answer = 1;
  ssize_t count;
  while ((count = recv(socket, &answer, 1, 0)) < 0 && errno == EINTR) {
  }
  return count == 1 && answer == 0;
}

}  // namespace

constinit std::atomic<const pthread_key_t*> g_key = nullptr;

void Initialize() {
  const auto getKey = reinterpret_cast<pthread_key_t* (*)()>(dlsym(RTLD_DEFAULT, "Kovra_GetStepKey"));
  if (getKey) g_key = getKey();
}

void SendStep(const pthread_key_t& key, const char* name, const char* subject) {
  int* const socket = static_cast<int*>(pthread_getspecific(key));
  if (!socket || *socket == -1) return;
  const std::string message = reinterpret_cast<const char*>(socket + 1) + std::string(name) + subject;
  KOVRA_TRACE(3, "socket %d: %s", *socket, message.c_str());
  if (message.size() < kLongestMessage && Send(*socket, message) && ReceiveAnswer(*socket)) return;
  KOVRA_TRACE(1, "Stopped reporting steps to socket %d", *socket);
  close(*socket);
  *socket = -1;
}

}  // namespace Kovra::Support::StepHook
