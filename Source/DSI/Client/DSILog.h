#pragma once

#include <mutex>
#include <string>

#include "Support/ILogger.h"

namespace Kovra::DSI {

// What the loggers have in common: level, namespace filter and locale, as the driver's settings have them
// when the logger is made, and as the program changes them later. An exception is written with its full
// message.
class DSILog : public Support::ILogger {
 public:
  DSILog();

  // Only what comes from namespaces that begin so is written.
  void SetLogNamespace(const std::string& prefix);
  std::string GetLocale() const;  // of messages
  void SetLocale(const std::string& locale);

  // Understands a name or a digit, also behind "LOG_"; for everything else logging is off.
  static Support::LogLevel ParseLogLevel(const std::string& text);

 protected:
  void Write(Support::LogLevel level, const char* nameSpace, const char* className, const char* functionName,
             const std::string& message) final;
  std::string Describe(const Support::ErrorException& exception) const final;
  // `place` is the class and the function that the message comes from.
  virtual void WriteLine(Support::LogLevel level, const std::string& place, const std::string& message) = 0;

  // The local time, such as "Dec 18 03:04:05.007".
  static std::string GetTimestamp(bool withMilliseconds);

 private:
  mutable std::mutex m_lock;  // guards both
  std::string m_namespaceFilter;
  std::string m_locale;
};

// "USER_PROCESS_" if the setting UseLogPrefix is on, so that the files of several processes are kept apart.
std::string GetLogFileNamePrefix();

}  // namespace Kovra::DSI
