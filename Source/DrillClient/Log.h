#pragma once

#include <new>
#include <string>

namespace Drill {

enum class LogLevel { Trace, Debug, Info, Warning, Error, Fatal };

/// Returns true if the process-wide log records this level. Logging is off until DrillClient::initLogging is
/// called.
bool IsLogged(LogLevel level);
void WriteLog(LogLevel level, const std::string& text);

/// Logs the concatenated strings, or nothing if memory has run out. Never pass the value of a user property,
/// which may be a secret.
template <class... Parts>
void Log(LogLevel level, const Parts&... parts) noexcept {
  if (!IsLogged(level)) return;
  try {
    WriteLog(level, (std::string() + ... + parts));
  } catch (const std::bad_alloc&) {
  }
}

}  // namespace Drill
