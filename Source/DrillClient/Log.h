#pragma once

#include <string>

namespace Drill {

enum class LogLevel { Trace, Debug, Info, Warning, Error, Fatal };

/// The log of the process. Nothing is written before DrillClient::initLogging, and never a user property.
bool IsLogged(LogLevel level);
void Log(LogLevel level, const std::string& text);

}  // namespace Drill
