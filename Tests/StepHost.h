#pragma once

#include <pthread.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>
#include <string>

// Plays the program that hosts the driver and stops its threads at named steps, see StepHook.h. The test
// program has to export this function (ENABLE_EXPORTS).
extern "C" [[gnu::visibility("default"), gnu::used]] inline pthread_key_t* Kovra_GetStepKey() {
  static pthread_key_t key = [] {
    pthread_key_t made;
    pthread_key_create(&made, nullptr);
    return made;
  }();
  return &key;
}

namespace Kovra {

// Watches one thread. It must outlive what the thread does with the driver, or be detached before.
class WatchedThread {
 public:
  explicit WatchedThread(const std::string& prefix = "") {
    int sockets[2];
    if (socketpair(AF_UNIX, SOCK_STREAM, 0, sockets) != 0) std::perror("socketpair");
    m_client.socket = sockets[0];
    m_host = sockets[1];
    std::snprintf(m_client.prefix, sizeof m_client.prefix, "%s", prefix.c_str());
  }
  ~WatchedThread() {
    Close();
    CloseClient();
  }
  WatchedThread(const WatchedThread&) = delete;
  WatchedThread& operator=(const WatchedThread&) = delete;

  // On the thread itself.
  void Attach() { pthread_setspecific(*Kovra_GetStepKey(), &m_client); }
  void Detach() {
    pthread_setspecific(*Kovra_GetStepKey(), nullptr);
    CloseClient();
  }

  // Waits until the thread stands at its next step, and tells which. Empty when it is no longer watched.
  std::string WaitForStep() const {
    std::string name;
    for (char c; read(m_host, &c, 1) == 1 && c;) name += c;
    return name;
  }
  // Lets it go on. Another answer ends the watching, and so does this object's end.
  void Continue(char answer = 0) const { (void)!write(m_host, &answer, 1); }
  void Close() {
    if (m_host != -1) close(m_host);
    m_host = -1;
  }

 private:
  void CloseClient() {
    if (m_client.socket != -1) close(m_client.socket);
    m_client.socket = -1;
  }

  struct {
    int socket;
    char prefix[1100];
  } m_client;
  int m_host;
};

}  // namespace Kovra
