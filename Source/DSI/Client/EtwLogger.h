#pragma once

#include <mutex>

#include "DSI/Client/DSILog.h"

namespace Kovra::DSI {

// Where the system collects events.
class IEventProvider {
 public:
  virtual ~IEventProvider() = default;
  // `priority` is one of syslog's. False if the event is not taken.
  virtual bool WriteEvent(int priority, const std::string& text) = 0;
};

IEventProvider& GetSyslogProvider();

// Writes the log as events, each behind the identifier of the activity that it belongs to. What the provider
// doesn't take goes to standard error.
class EtwLogger : public DSILog {
 public:
  explicit EtwLogger(IEventProvider& provider = GetSyslogProvider()) : m_provider(provider) {}

  void SetActivityId(const std::string& activityId);

 protected:
  void WriteLine(Support::LogLevel level, const std::string& place, const std::string& message) override;

 private:
  IEventProvider& m_provider;
  std::mutex m_lock;
  std::string m_activityId = "00000000-0000-0000-0000-000000000000";  // guarded by m_lock
};

}  // namespace Kovra::DSI
