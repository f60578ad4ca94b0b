#pragma once

#include <atomic>
#include <string>

#include "Support/Tools/Trace.h"

namespace Kovra::Support {

class ErrorException;

enum class LogLevel { Off = 0, Fatal = 1, Error = 2, Warning = 3, Info = 4, Debug = 5, Trace = 6 };

// The log that all layers write to. Each line also goes to the trace (see Trace.h) if tracing is on. A line
// is formatted only if the log or the trace needs it. Logging never throws, so clean-up code may log: a line
// that fails, for example because memory has run out, is dropped. Any thread may log, so implementations must
// be thread-safe.
class ILogger {
 public:
  virtual ~ILogger() = default;

  LogLevel GetLogLevel() const { return m_level.load(std::memory_order_relaxed); }
  void SetLogLevel(LogLevel level) { m_level = level; }
  bool IsOn(LogLevel level) const { return level <= GetLogLevel(); }
  // Returns whether the log or the trace may need a line of this level.
  bool IsWanted(LogLevel level) const { return IsTraceOn() || IsOn(level); }

  // Logs a printf-style message. Use KOVRA_LOG if the arguments are expensive to compute.
  [[gnu::format(printf, 6, 7)]] void Log(LogLevel level, const char* nameSpace, const char* className,
                                         const char* functionName, const char* format, ...) noexcept;
  void LogFunctionEntrance(const char* nameSpace, const char* className, const char* functionName) noexcept {
    if (IsWanted(LogLevel::Trace)) WriteEntrance(nameSpace, className, functionName);
  }
  // Logs an introductory line, such as a version number. The line is written at every level except Off.
  void LogHeader(const char* nameSpace, const char* className, const char* functionName,
                 const std::string& message) noexcept;
  // Logs the exception at the level Error.
  void LogException(const char* nameSpace, const char* className, const char* functionName,
                    const ErrorException& exception) noexcept;

 protected:
  explicit ILogger(LogLevel level) : m_level(level) {}

  // Writes one line. The caller has already checked the log level.
  virtual void Write(LogLevel level, const char* nameSpace, const char* className, const char* functionName,
                     const std::string& message) = 0;
  // Returns the log text for an exception. A logger that can look up message texts overrides this.
  virtual std::string Describe(const ErrorException& exception) const;

 private:
  void WriteEntrance(const char* nameSpace, const char* className, const char* functionName) noexcept;

  std::atomic<LogLevel> m_level;
};

}  // namespace Kovra::Support

// Calls ILogger::Log, but evaluates the message's arguments only if the log or the trace needs the line.
#define KOVRA_LOG(log, level, ...) ((log).IsWanted(level) ? (log).Log(level, __VA_ARGS__) : void())
