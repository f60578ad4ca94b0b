#pragma once

#include <atomic>
#include <string>

#include "Support/Tools/Trace.h"

namespace Kovra::Support {

class ErrorException;

enum class LogLevel { Off = 0, Fatal = 1, Error = 2, Warning = 3, Info = 4, Debug = 5, Trace = 6 };

// Where every layer writes what it does. The same lines go to the trace, if that is on. A line is formatted
// only when one of the two wants it, and once. Implementations must take lines from several threads.
class ILogger {
 public:
  virtual ~ILogger() = default;

  LogLevel GetLogLevel() const { return m_level.load(std::memory_order_relaxed); }
  void SetLogLevel(LogLevel level) { m_level = level; }
  bool IsOn(LogLevel level) const { return level <= GetLogLevel(); }
  // By the log or by the trace.
  bool IsWanted(LogLevel level) const { return IsTraceOn() || IsOn(level); }

  // See KOVRA_LOG for lines whose arguments take time to make.
  [[gnu::format(printf, 6, 7)]] void Log(LogLevel level, const char* nameSpace, const char* className,
                                         const char* functionName, const char* format, ...);
  void LogFunctionEntrance(const char* nameSpace, const char* className, const char* functionName) {
    if (IsWanted(LogLevel::Trace)) WriteEntrance(nameSpace, className, functionName);
  }
  // For what every log begins with, such as versions: written whatever the level, unless that is off.
  void LogHeader(const char* nameSpace, const char* className, const char* functionName,
                 const std::string& message) {
    if (IsOn(LogLevel::Fatal)) Write(LogLevel::Info, nameSpace, className, functionName, message);
  }
  // As an error.
  void LogException(const char* nameSpace, const char* className, const char* functionName,
                    const ErrorException& exception);

 protected:
  explicit ILogger(LogLevel level) : m_level(level) {}

  // Called only for levels that are on.
  virtual void Write(LogLevel level, const char* nameSpace, const char* className, const char* functionName,
                     const std::string& message) = 0;
  // What the log says of an exception. Implementations that know the messages override it.
  virtual std::string Describe(const ErrorException& exception) const;

 private:
  void WriteEntrance(const char* nameSpace, const char* className, const char* functionName);

  std::atomic<LogLevel> m_level;
};

}  // namespace Kovra::Support

// ILogger::Log, but makes its arguments only if the line is wanted.
#define KOVRA_LOG(log, level, ...) ((log).IsWanted(level) ? (log).Log(level, __VA_ARGS__) : void())
