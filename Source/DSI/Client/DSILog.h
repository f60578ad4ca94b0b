#pragma once

#include <mutex>
#include <string>

#include "Support/ILogger.h"

namespace Kovra::DSI {

// The base class of the loggers. It holds the log level, the namespace filter and the locale, which start
// from the driver-wide settings and can be changed later. Exceptions are logged with their full message. Any
// thread may use a logger.
class DSILog : public Support::ILogger {
 public:
  DSILog();

  // Restricts the log to namespaces that start with `prefix`.
  void SetLogNamespace(const std::string& prefix);
  // Returns the locale in which exception messages are logged.
  std::string GetLocale() const;
  void SetLocale(const std::string& locale);

  // Parses a level given as a name or a number, optionally prefixed with "LOG_". Numbers are clamped to the
  // valid range. Returns LogLevel::Off for any other string.
  static Support::LogLevel ParseLogLevel(const std::string& text);

 protected:
  void Write(Support::LogLevel level, const char* nameSpace, const char* className, const char* functionName,
             const std::string& message) final;
  std::string Describe(const Support::ErrorException& exception) const final;
  // Writes one message that has passed the filters. `origin` is "Class::Function". It may be called
  // concurrently.
  virtual void WriteLine(Support::LogLevel level, const std::string& origin, const std::string& message) = 0;

  // Returns the local time, such as "Dec 18 03:04:05.007".
  static std::string GetTimestamp(bool withMilliseconds);

 private:
  mutable std::mutex m_lock;  // guards m_namespaceFilter and m_locale
  std::string m_namespaceFilter;
  std::string m_locale;
};

// Returns "<user name>_<process id>_" if the UseLogPrefix setting is on, so that processes write separate
// files. Otherwise returns an empty string.
std::string GetLogFileNamePrefix();

}  // namespace Kovra::DSI
