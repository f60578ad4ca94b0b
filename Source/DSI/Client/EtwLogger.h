#pragma once

#include <mutex>

#include "DSI/Client/DSILog.h"

namespace Kovra::DSI {

// A destination for log events, normally syslog. Implementations must be thread-safe.
class IEventProvider {
 public:
  virtual ~IEventProvider() = default;
  // Writes an event with a syslog priority. Returns false if the event can't be delivered.
  virtual bool WriteEvent(int priority, const std::string& text) = 0;
};

IEventProvider& GetSyslogProvider();

// A logger that writes to the system's event log (LogType=ETW), which is syslog on Linux. Each event starts
// with the current activity id. Events that can't be delivered go to standard error. Any thread may use it,
// and the provider must outlive it.
class EtwLogger : public DSILog {
 public:
  explicit EtwLogger(IEventProvider& provider = GetSyslogProvider()) : m_provider(provider) {}

  // An empty id restores the initial one, which consists of zeros.
  void SetActivityId(const std::string& activityId);

 protected:
  void WriteLine(Support::LogLevel level, const std::string& origin, const std::string& message) override;

 private:
  static constexpr char kNoActivity[] = "00000000-0000-0000-0000-000000000000";

  IEventProvider& m_provider;
  std::mutex m_lock;
  std::string m_activityId = kNoActivity;  // guarded by m_lock
};

}  // namespace Kovra::DSI
