#include "Support/ILogger.h"

#include <cstdarg>

#include "Support/Exceptions/ErrorException.h"
#include "Support/StringUtils.h"

namespace Kovra::Support {

namespace {

void WriteToTrace(std::int32_t level, const char* nameSpace, const char* className, const char* functionName,
                  const std::string& message) {
  if (g_traceWord == 0) return;
  const std::string place = std::string(className) + "::" + functionName;
  kovra_trace(level, place.c_str(), nameSpace, 0, "%s", message.c_str());
}

// Writes a line and ignores any exception. Every public function of ILogger writes through this function.
template <class Writer>
void TryToWrite(Writer write) noexcept {
  try {
    write();
  } catch (...) {
  }
}

}  // namespace

void ILogger::Log(LogLevel level, const char* nameSpace, const char* className, const char* functionName,
                  const char* format, ...) noexcept {
  if (!IsWanted(level)) return;
  va_list arguments;
  va_start(arguments, format);
  TryToWrite([&] {
    const std::string message = StringUtils::Format(format, arguments);
    // The trace level for each LogLevel, from Off to Trace.
    static constexpr std::int32_t kTraceLevels[] = {1, 1, 1, 2, 3, 3, 4};
    WriteToTrace(kTraceLevels[static_cast<int>(level)], nameSpace, className, functionName, message);
    if (IsOn(level)) Write(level, nameSpace, className, functionName, message);
  });
  va_end(arguments);
}

void ILogger::WriteEntrance(const char* nameSpace, const char* className, const char* functionName) noexcept {
  TryToWrite([&] {
    WriteToTrace(4, nameSpace, className, functionName, "Entering function");
    if (IsOn(LogLevel::Trace))
      Write(LogLevel::Trace, nameSpace, className, functionName, "+++++ enter +++++");
  });
}

void ILogger::LogHeader(const char* nameSpace, const char* className, const char* functionName,
                        const std::string& message) noexcept {
  if (!IsOn(LogLevel::Fatal)) return;
  TryToWrite([&] { Write(LogLevel::Info, nameSpace, className, functionName, message); });
}

void ILogger::LogException(const char* nameSpace, const char* className, const char* functionName,
                           const ErrorException& exception) noexcept {
  if (!IsWanted(LogLevel::Error)) return;
  TryToWrite([&] {
    WriteToTrace(1, nameSpace, className, functionName, "Exception: " + exception.ToString().GetAsUtf8());
    if (IsOn(LogLevel::Error))
      Write(LogLevel::Error, nameSpace, className, functionName, Describe(exception));
  });
}

std::string ILogger::Describe(const ErrorException& exception) const {
  return exception.ToString().GetAsUtf8();
}

}  // namespace Kovra::Support
