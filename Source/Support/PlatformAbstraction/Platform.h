#pragma once

#include <cstdint>
#include <optional>
#include <string>

// Facts about the process and the system. Texts from the system stay bytes, as file names need them.
namespace Kovra::Support::Platform {

std::string GetApplicationPath();  // the host program, not this library
std::string GetCurrentUserName();  // empty if the system doesn't know it
std::string GetProcessId();
std::uint32_t GetThreadId();
std::string GetDefaultLocaleLanguage();  // such as "en"

// The folder of this library, with "/" at the end.
std::string GetModuleFolder();
bool IsRelativePath(const std::string& path);

// Nothing if the variable isn't set, or if the process runs with more rights than its user has.
std::optional<std::string> GetEnvironmentVariable(const char* name);

// Writes a line to the trace, and to standard error too once that is on: for start-up, when there is no log
// yet.
void LogToStdErr(const std::string& line);
void SetLogToStdErr(bool isOn);

}  // namespace Kovra::Support::Platform
