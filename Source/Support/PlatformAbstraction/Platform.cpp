#include "Support/PlatformAbstraction/Platform.h"

#include <dlfcn.h>
#include <pwd.h>
#include <unicode/locid.h>
#include <unistd.h>

#include <atomic>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string_view>
#include <vector>

#include "Support/PlatformAbstraction/ErrorText.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support::Platform {

namespace {

std::atomic<bool> g_logToStdErr = false;

// The absolute path of this library. It is resolved only once, because the application may change its working
// directory. A plain array has no destructor, so threads can still read it while the process exits.
struct ModulePath {
  char text[PATH_MAX] = "";

  ModulePath() {
    Dl_info module{};
    if (!dladdr(&g_logToStdErr, &module) || !realpath(module.dli_fname, text)) text[0] = 0;
  }
};

}  // namespace

std::string GetApplicationPath() {
  std::error_code error;
  return std::filesystem::read_symlink("/proc/self/exe", error);
}

std::string GetCurrentUserName() {
  std::vector<char> buffer(1024);
  passwd entry{};
  passwd* found = nullptr;
  int error = 0;
  while ((error = getpwuid_r(geteuid(), &entry, buffer.data(), buffer.size(), &found)) == ERANGE)
    buffer.resize(buffer.size() * 2);
  if (found) return found->pw_name;
  KOVRA_TRACE(1, "Failed to retrieve username (Error: %s); using empty string instead",
              GetErrorText(error).c_str());
  return {};
}

std::string GetProcessId() { return std::to_string(getpid()); }

std::uint32_t GetThreadId() { return static_cast<std::uint32_t>(gettid()); }

std::string GetDefaultLocaleLanguage() { return icu::Locale::getDefault().getLanguage(); }

std::string GetModuleFolder() {
  static const ModulePath path;
  const std::string_view text = path.text;
  return std::string(text.substr(0, text.rfind('/') + 1));
}

bool IsRelativePath(const std::string& path) { return path.empty() || path.front() != '/'; }

std::optional<std::string> GetEnvironmentVariable(const char* name) {
  const char* value = secure_getenv(name);
  KOVRA_TRACE(2, "\"%s\" -> %s", name, value ? value : "(unset)");
  return value ? std::optional<std::string>(value) : std::nullopt;
}

void LogToStdErr(const std::string& line) {
  KOVRA_TRACE(1, "%s", line.c_str());
  if (g_logToStdErr) std::fprintf(stderr, "%s\n", line.c_str());
}

void SetLogToStdErr(bool isOn) { g_logToStdErr = isOn; }

}  // namespace Kovra::Support::Platform
