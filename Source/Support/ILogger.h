#pragma once

#include <string>

namespace Kovra::Support {

class ErrorException;

enum class LogLevel { Off = 0, Fatal = 1, Error = 2, Warning = 3, Info = 4, Debug = 5, Trace = 6 };

// Where every layer writes what it does. A message is formatted only when its level is on, and once.
// Implementations must take messages from several threads.
class ILogger {
 public:
  virtual ~ILogger() = default;

  virtual LogLevel GetLogLevel() const = 0;
  bool IsOn(LogLevel level) const { return level <= GetLogLevel(); }

  [[gnu::format(printf, 6, 7)]] void Log(LogLevel level, const char* nameSpace, const char* className,
                                         const char* functionName, const char* format, ...);
  void LogFunctionEntrance(const char* nameSpace, const char* className, const char* functionName) {
    if (IsOn(LogLevel::Trace))
      Write(LogLevel::Trace, nameSpace, className, functionName, "+++++ enter +++++");
  }
  // For what every log begins with, such as versions: written whatever the level, unless that is off.
  void LogHeader(const char* nameSpace, const char* className, const char* functionName,
                 const std::string& message) {
    if (IsOn(LogLevel::Fatal)) Write(LogLevel::Info, nameSpace, className, functionName, message);
  }
  // Writes the exception's message as an error. Implementations that know the messages override it.
  virtual void LogException(const char* nameSpace, const char* className, const char* functionName,
                            const ErrorException& exception);

 protected:
  // Called only for levels that are on.
  virtual void Write(LogLevel level, const char* nameSpace, const char* className, const char* functionName,
                     const std::string& message) = 0;
};

}  // namespace Kovra::Support
