/*
 * Turns a log message into one line of text and hands it to the log file. DSILog filters the
 * message first and then calls WriteLine, which adds the time, level and thread id.
 */
#include "DSI/Client/DSIFileLogger.h"

#include <cstdio>

#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "Support/PlatformAbstraction/Platform.h"

namespace Kovra::DSI {
namespace {

constexpr std::uint32_t kDefaultFileSize = 20 * 1024 * 1024;
constexpr std::uint32_t kDefaultFileCount = 50;

}  // namespace

// The settings are read once, here, so a later change doesn't affect an existing logger.
DSIFileLogger::DSIFileLogger(const std::string& fileName)
    : m_file(Support::KovraSettingReader::GetLogPath() + fileName,
             Support::ConvertSizeStringToUInt32OrDefault(Support::KovraSettingReader::GetLogFileSize(),
                                                         kDefaultFileSize),
             Support::ConvertStringToUInt32OrDefault(Support::KovraSettingReader::GetLogFileCount(),
                                                     kDefaultFileCount)) {}

void DSIFileLogger::WriteLine(Support::LogLevel level, const std::string& origin,
                              const std::string& message) {
  // Indexed by LogLevel, so the order must match the enum. Padding to five characters keeps the
  // columns aligned.
  static constexpr const char* kLevels[] = {"OFF  ", "FATAL", "ERROR", "WARN ", "INFO ", "DEBUG", "TRACE"};
  const std::string line = GetTimestamp(true) + " " + kLevels[static_cast<int>(level)] + " " +
                           std::to_string(Support::Platform::GetThreadId()) + " " + origin + ": " + message;
  if (!m_file.WriteLine(line)) std::fprintf(stderr, "%s\n", line.c_str());
}

}  // namespace Kovra::DSI
