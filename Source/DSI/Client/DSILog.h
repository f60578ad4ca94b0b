#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <string_view>

#include "Support/ILogger.h"

namespace Kovra::DSI {

// What the loggers have in common: level, namespace filter and locale from the driver's settings, read when
// the logger is made. Exceptions are written with their full message.
class DSILog : public Support::ILogger {
 public:
  DSILog();

  Support::LogLevel GetLogLevel() const override { return m_level; }
  void LogException(const char* nameSpace, const char* className, const char* functionName,
                    const Support::ErrorException& exception) override;

  // Understands names and digits, "LOG_" before them too; everything else is off.
  static Support::LogLevel ParseLogLevel(std::string_view text);

 protected:
  void Write(Support::LogLevel level, const char* nameSpace, const char* className, const char* functionName,
             const std::string& message) final;
  // Writes one line. Never throws.
  virtual void WriteLine(Support::LogLevel level, const char* className, const char* functionName,
                         const std::string& message) noexcept = 0;

 private:
  const Support::LogLevel m_level;
  const std::string m_namespaceFilter;
  const std::string m_locale;
};

// "user_4242_" if the setting UseLogPrefix asks for it, else empty: keeps the logs of processes apart.
std::string GetLogFileNamePrefix();

}  // namespace Kovra::DSI
