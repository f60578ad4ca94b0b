#include "DrillClient/Log.h"

#include <fcntl.h>

#include <atomic>
#include <cstdio>
#include <ctime>
#include <mutex>

#include "DrillClient/DrillClient.h"

namespace Drill {
namespace {

constexpr const char* kLevelNames[] = {"TRACE", "DEBUG", "INFO", "WARNING", "ERROR", "FATAL"};

std::atomic<int> g_level = static_cast<int>(std::size(kLevelNames));
std::mutex g_logMutex;
std::FILE* g_file = nullptr;  // not closed at exit, because other threads may still log

}  // namespace

void DrillClient::initLogging(const char* file, std::int32_t level) {
  const std::lock_guard lock(g_logMutex);
  if (g_file != nullptr) std::fclose(g_file);
  // The log contains SQL statements, so only the user may read it.
  const int descriptor = file == nullptr ? -1 : open(file, O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
  g_file = descriptor < 0 ? nullptr : fdopen(descriptor, "a");
  g_level = level;
}

bool IsLogged(LogLevel level) { return static_cast<int>(level) >= g_level; }

void WriteLog(LogLevel level, const std::string& text) {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  char time[32];
  std::strftime(time, sizeof(time), "%Y-%m-%d %H:%M:%S", localtime_r(&now, &local));
  const std::lock_guard lock(g_logMutex);
  std::FILE* const file = g_file != nullptr ? g_file : stderr;
  std::fprintf(file, "%s %s %s\n", time, kLevelNames[static_cast<int>(level)], text.c_str());
  std::fflush(file);
}

}  // namespace Drill
