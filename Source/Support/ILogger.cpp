#include "Support/ILogger.h"

#include <cstdarg>

#include "Support/Exceptions/ErrorException.h"
#include "Support/StringUtils.h"

namespace Kovra::Support {

void ILogger::Log(LogLevel level, const char* nameSpace, const char* className, const char* functionName,
                  const char* format, ...) {
  if (!IsOn(level)) return;
  va_list arguments;
  va_start(arguments, format);
  const std::string message = StringUtils::Format(format, arguments);
  va_end(arguments);
  Write(level, nameSpace, className, functionName, message);
}

void ILogger::LogException(const char* nameSpace, const char* className, const char* functionName,
                           const ErrorException& exception) {
  if (!IsOn(LogLevel::Error)) return;
  Write(LogLevel::Error, nameSpace, className, functionName, exception.ToString().GetAsUtf8());
}

}  // namespace Kovra::Support
