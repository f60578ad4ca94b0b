#include "DSI/Client/EtwLogger.h"

#include <syslog.h>

#include <cstdio>

#include "Support/PlatformAbstraction/Platform.h"
#include "Support/Tools/NeverDestroyed.h"

namespace Kovra::DSI {
namespace {

class SyslogProvider : public IEventProvider {
 public:
  // Without openlog, which belongs to the host program.
  bool WriteEvent(int priority, const std::string& text) override {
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
  m_activityId = activityId;
}

void EtwLogger::WriteLine(Support::LogLevel level, const std::string& place, const std::string& message) {
  static constexpr int kPriorities[] = {LOG_INFO, LOG_CRIT, LOG_ERR, LOG_WARNING,
                                        LOG_INFO, LOG_INFO, LOG_INFO};
  std::string event;
  {
    const std::lock_guard lock(m_lock);
    event = m_activityId + ":";
  }
  event += GetTimestamp(false) + " " + std::to_string(Support::Platform::GetThreadId()) + " " + place + " " +
           message;
  if (!m_provider.WriteEvent(kPriorities[static_cast<int>(level)], event))
    std::fprintf(stderr, "%s\n", event.c_str());
}

}  // namespace Kovra::DSI
