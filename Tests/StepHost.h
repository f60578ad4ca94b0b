#pragma once

#include <pthread.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>
#include <string>

// Lets a test program pause the driver's threads at named steps; StepHook.h describes the protocol. The
// program must export this function (ENABLE_EXPORTS in CMake).
extern "C" [[gnu::visibility("default"), gnu::used]] inline pthread_key_t* Kovra_GetStepKey() {
  static pthread_key_t key = [] {
    pthread_key_t created;
    pthread_key_create(&created, nullptr);
    return created;
  }();
  return &key;
}

namespace Kovra {

// Pauses one thread at each step that the driver reports. The object must outlive the thread's calls of the
// driver, unless the thread calls Detach first.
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

  // The watched thread itself must call Attach and Detach.
  void Attach() { pthread_setspecific(*Kovra_GetStepKey(), &m_client); }
  void Detach() {
    pthread_setspecific(*Kovra_GetStepKey(), nullptr);
    CloseClient();
  }

  // Waits until the thread pauses at its next step, and returns the step's name. Returns an empty string if
  // the thread is no longer watched.
  std::string WaitForStep() const {
    std::string name;
    for (char c; read(m_host, &c, 1) == 1 && c;) name += c;
    return name;
  }
  // Resumes the thread. With a nonzero `answer`, the thread is no longer watched, as after Close.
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
