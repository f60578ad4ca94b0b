#include "DrillClient/Log.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <mutex>

#include "DrillClient/DrillClient.h"

namespace Drill {
namespace {

constexpr const char* kLevelNames[] = {"TRACE", "DEBUG", "INFO", "WARNING", "ERROR", "FATAL"};

std::atomic<int> g_level = static_cast<int>(std::size(kLevelNames));
std::mutex g_logMutex;
std::FILE* g_file = nullptr;  // not closed at exit, because other threads may still log

// The log contains SQL statements, so only the user may read it. A link, or a file of another user, is
// refused, because somebody else may have placed it there. A named pipe must not make the caller wait.
std::FILE* OpenFile(const char* path) {
  const int file = open(path, O_WRONLY | O_CREAT | O_APPEND | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0600);
  struct stat status {};
  if (file >= 0 && fstat(file, &status) == 0 && status.st_uid == geteuid()) return fdopen(file, "a");
  std::fprintf(stderr, "The log \"%s\" can't be opened: %s\n", path, std::strerror(file < 0 ? errno : EPERM));
  if (file >= 0) close(file);
  return nullptr;
}

}  // namespace

void DrillClient::initLogging(const char* file, std::int32_t level) {
  const std::lock_guard lock(g_logMutex);
  if (g_file != nullptr) std::fclose(g_file);
  g_file = file == nullptr ? nullptr : OpenFile(file);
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
