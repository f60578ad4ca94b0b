#pragma once

#include <mutex>

#include "DSI/Client/DSILog.h"

namespace Kovra::DSI {

// Where the system collects events. The one in use is syslog; tests bring their own.
class IEventProvider {
 public:
  virtual ~IEventProvider() = default;
  // `priority` is one of syslog's. False if the event was not taken.
  virtual bool WriteEvent(int priority, const std::string& text) = 0;
};
IEventProvider& GetSyslogProvider();

// Writes the log to the system's event log, each line behind the identifier of the activity it belongs to.
// What the provider doesn't take goes to standard error.
class EtwLogger : public DSILog {
 public:
  explicit EtwLogger(IEventProvider& provider = GetSyslogProvider());

  void SetActivityId(const std::string& activityId);

 protected:
  void WriteLine(Support::LogLevel level, const char* className, const char* functionName,
                 const std::string& message) noexcept override;

 private:
  IEventProvider& m_provider;
  std::mutex m_lock;
  std::string m_activityId;  // guarded by m_lock
};

}  // namespace Kovra::DSI
