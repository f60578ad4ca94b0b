#pragma once

#include <string>

namespace Drill {

enum class LogLevel { Trace, Debug, Info, Warning, Error, Fatal };

/// The log of the process. Nothing is written before DrillClient::initLogging, and never a user property.
bool IsLogged(LogLevel level);
void WriteLog(LogLevel level, const std::string& text);

template <class... Parts>
void Log(LogLevel level, const Parts&... parts) {
  if (IsLogged(level)) WriteLog(level, (std::string() + ... + parts));
}

}  // namespace Drill
