#include "DSI/Client/EtwLogger.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <syslog.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "Support/PlatformAbstraction/Platform.h"
#include "Support/Tools/NeverDestroyed.h"

namespace Kovra::DSI {
namespace {

// syslog() reports no error when no daemon is listening, so this function probes the socket.
bool HasSyslogDaemon() {
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = _PATH_LOG};
  const int probe = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  // EPROTOTYPE means that a daemon is listening on a stream socket.
  const bool isListening =
      connect(probe, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 || errno == EPROTOTYPE;
  close(probe);
  return isListening;
}

class SyslogProvider : public IEventProvider {
 public:
  // openlog is not called, because its settings belong to the application.
  bool WriteEvent(int priority, const std::string& text) override {
    if (!HasSyslogDaemon()) return false;
    syslog(LOG_USER | priority, "%s", text.c_str());
    return true;
  }
};

}  // namespace

IEventProvider& GetSyslogProvider() {
  static Support::NeverDestroyed<SyslogProvider> provider;
  return *provider;
}

void EtwLogger::SetActivityId(const std::string& activityId) {
  const std::lock_guard lock(m_lock);
  m_activityId = activityId.empty() ? kNoActivity : activityId;
}

void EtwLogger::WriteLine(Support::LogLevel level, const std::string& origin, const std::string& message) {
  static constexpr int kPriorities[] = {LOG_INFO, LOG_CRIT, LOG_ERR, LOG_WARNING,
                                        LOG_INFO, LOG_INFO, LOG_INFO};
  std::string event;
  {
    const std::lock_guard lock(m_lock);
    event = m_activityId + ":";
  }
  event += GetTimestamp(false) + " " + std::to_string(Support::Platform::GetThreadId()) + " " + origin + " " +
           message;
  if (!m_provider.WriteEvent(kPriorities[static_cast<int>(level)], event))
    std::fprintf(stderr, "%s\n", event.c_str());
}

}  // namespace Kovra::DSI
