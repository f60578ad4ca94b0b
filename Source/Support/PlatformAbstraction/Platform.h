#pragma once

#include <cstdint>
#include <optional>
#include <string>

// Information about the process and the system. Strings are returned as raw bytes, because file names need
// not be valid UTF-8. Any thread may call these functions.
namespace Kovra::Support::Platform {

std::string GetApplicationPath();  // The path of the executable, not of this library.
std::string GetCurrentUserName();  // Empty if the user database has no entry for the user.
std::string GetProcessId();
std::uint32_t GetThreadId();
std::string GetDefaultLocaleLanguage();  // For example, "en".

// Returns the folder of this library, ending with "/".
std::string GetModuleFolder();
bool IsRelativePath(const std::string& path);

// Returns nullopt if the variable isn't set, or if the process has elevated privileges (setuid, for example).
std::optional<std::string> GetEnvironmentVariable(const char* name);

// Writes a line to the trace, and also to standard error after SetLogToStdErr(true). It is used during
// startup, before a log exists.
void LogToStdErr(const std::string& line);
void SetLogToStdErr(bool isOn);

}  // namespace Kovra::Support::Platform
