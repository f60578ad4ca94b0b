/*
 * Does the work that the loggers share: it parses the configured level, filters messages by
 * namespace, and formats exceptions and timestamps. Write checks the filter and then passes the
 * message to the subclass through WriteLine. A mutex covers the filter and the locale, which can
 * change while other threads are logging.
 */
#include "DSI/Client/DSILog.h"

#include <algorithm>
#include <array>

#include "DSI/Core/IDriver.h"
#include "DSI/Core/SharedSingletonManager.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/NumberConverter.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/StringUtils.h"

using Kovra::Support::LogLevel;

namespace Kovra::DSI {
namespace KovraSettingReader = Support::KovraSettingReader;

DSILog::DSILog()
    : ILogger(ParseLogLevel(KovraSettingReader::GetLogLevel())),
      m_namespaceFilter(KovraSettingReader::GetLogNamespace()),
      m_locale(KovraSettingReader::GetDriverLocale()) {}

LogLevel DSILog::ParseLogLevel(const std::string& text) {
  static constexpr std::array<std::string_view, 7> kNames = {"off",  "fatal", "error", "warning",
                                                             "info", "debug", "trace"};
  if (text.empty()) return LogLevel::Off;  // the common case, which avoids the exception below
  const std::string lower = Support::StringUtils::ToLower(text);
  // `name` is a view into `lower`, which must therefore outlive it. "LOG_DEBUG" becomes
  // "log_debug" and then "debug", found at index 5, which is LogLevel::Debug.
  const std::string_view name = std::string_view(lower).substr(lower.starts_with("log_") ? 4 : 0);
  if (const auto found = std::ranges::find(kNames, name); found != kNames.end())
    return static_cast<LogLevel>(found - kNames.begin());
  try {
    const auto level = Support::NumberConverter::ConvertStringToInteger<std::int32_t>(name, true);
    // For example, "9" becomes Trace and "-3" becomes Off.
    return static_cast<LogLevel>(std::clamp(level, 0, static_cast<int>(LogLevel::Trace)));
  } catch (const Support::NumberConversionException&) {
    return LogLevel::Off;
  }
}

void DSILog::SetLogNamespace(const std::string& prefix) {
  const std::lock_guard lock(m_lock);
  m_namespaceFilter = prefix;
}

std::string DSILog::GetLocale() const {
  const std::lock_guard lock(m_lock);
  return m_locale;
}

void DSILog::SetLocale(const std::string& locale) {
  const std::lock_guard lock(m_lock);
  m_locale = locale;
}

void DSILog::Write(LogLevel level, const char* nameSpace, const char* className, const char* functionName,
                   const std::string& message) {
  {
    const std::lock_guard lock(m_lock);
    // An empty filter matches every namespace. The lock ends with this block, so slow output in
    // WriteLine doesn't hold up other threads here.
    if (!std::string_view(nameSpace).starts_with(m_namespaceFilter)) return;
  }
  WriteLine(level, std::string(className) + "::" + functionName, message);
}

std::string DSILog::Describe(const Support::ErrorException& exception) const {
  IDriver* driver = GetCurrentDriver();
  // Without a current driver there is no message source to ask, so the base class describes the
  // exception.
  if (!driver) return ILogger::Describe(exception);
  return Support::ErrorException(exception)
      .GetMessageText(&driver->GetMessageSource(), GetLocale())
      .GetAsUtf8();
}

std::string DSILog::GetTimestamp(bool withMilliseconds) {
  static constexpr const char* kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                            "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
  timespec now{};
  clock_gettime(CLOCK_REALTIME, &now);
  tm time{};
  localtime_r(&now.tv_sec, &time);
  // The longest result, such as "Dec 18 03:04:05.007", has 19 characters, so it fits with its
  // terminator.
  char text[32];
  int length = std::snprintf(text, sizeof text, "%s %02d %02d:%02d:%02d", kMonths[time.tm_mon], time.tm_mday,
                             time.tm_hour, time.tm_min, time.tm_sec);
  // Appending at `length` overwrites the first terminator. Integer division drops the rest of the
  // millisecond: 7,900,000 ns gives ".007".
  if (withMilliseconds)
    length +=
        std::snprintf(text + length, sizeof text - length, ".%03d", static_cast<int>(now.tv_nsec / 1000000));
  return {text, static_cast<std::size_t>(length)};
}

std::string GetLogFileNamePrefix() {
  if (!KovraSettingReader::GetUseLogPrefix()) return {};
  return Support::Platform::GetCurrentUserName() + "_" + Support::Platform::GetProcessId() + "_";
}

}  // namespace Kovra::DSI
