#include "Support/ILogger.h"

#include <cstdarg>
#include <cstdio>

#include "Support/Exceptions/ErrorException.h"

namespace Kovra::Support {

void ILogger::Log(LogLevel level, const char* nameSpace, const char* className, const char* functionName,
                  const char* format, ...) {
  if (!IsOn(level)) return;
  va_list arguments;
  va_start(arguments, format);
  char* message = nullptr;
  const int length = vasprintf(&message, format, arguments);
  va_end(arguments);
  if (length < 0) return;
  const std::string text(message, static_cast<std::size_t>(length));
  free(message);
  Write(level, nameSpace, className, functionName, text);
}

void ILogger::LogException(const char* nameSpace, const char* className, const char* functionName,
                           const ErrorException& exception) {
  if (!IsOn(LogLevel::Error)) return;
  Write(LogLevel::Error, nameSpace, className, functionName, exception.ToString().GetAsUtf8());
}

}  // namespace Kovra::Support
