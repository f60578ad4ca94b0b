#include "Support/PlatformAbstraction/ChildProcess.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>

namespace Kovra::Support {
namespace {

// Returns an in-memory file that holds `text`, or -1 on failure. A pipe isn't used, because writing to it
// could block until the child reads.
int MakeInput(const std::string& text) {
  const int file = memfd_create("input", MFD_CLOEXEC);
  if (file < 0) return -1;
  if (write(file, text.data(), text.size()) == static_cast<ssize_t>(text.size()) &&
      lseek(file, 0, SEEK_SET) == 0)
    return file;
  close(file);
  return -1;
}

int Spawn(const char* path, int input) {
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, input, STDIN_FILENO);
  // The child must not inherit the application's open files.
  posix_spawn_file_actions_addclosefrom_np(&actions, 3);

  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  sigset_t signals;
  sigemptyset(&signals);
  posix_spawnattr_setsigmask(&attributes, &signals);
  sigaddset(&signals, SIGPIPE);
  posix_spawnattr_setsigdefault(&attributes, &signals);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

  char* const arguments[] = {const_cast<char*>(path), nullptr};
  pid_t id = -1;
  if (posix_spawn(&id, path, &actions, &attributes, arguments, environ) != 0) id = -1;
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&actions);
  return id;
}

}  // namespace

std::optional<ChildProcess> ChildProcess::Start(const std::string& path, const std::string& input) {
  const int file = MakeInput(input);
  if (file < 0) return std::nullopt;
  const int id = Spawn(path.c_str(), file);
  close(file);
  if (id < 0) return std::nullopt;
  const int descriptor = static_cast<int>(syscall(SYS_pidfd_open, id, 0));
  if (descriptor >= 0) return ChildProcess(id, descriptor);
  // The caller is told that the start failed, so the child must not keep running. ESRCH means that it has
  // already been reaped, and its id may belong to another process.
  if (errno != ESRCH && kill(id, SIGKILL) == 0) waitpid(id, nullptr, 0);
  return std::nullopt;
}

ChildProcess::~ChildProcess() {
  if (m_descriptor >= 0) close(m_descriptor);
}

bool ChildProcess::IsRunning() const {
  pollfd end = {m_descriptor, POLLIN, 0};
  if (poll(&end, 1, 0) == 0) return true;
  siginfo_t info;
  // Reap the child. This fails harmlessly if the application has already reaped it.
  waitid(P_PIDFD, static_cast<id_t>(m_descriptor), &info, WEXITED | WNOHANG);
  return false;
}

}  // namespace Kovra::Support
