#pragma once

#include <string>

namespace Kovra::Support {

// Returns the system's description of an errno value, such as "No such file or directory".
std::string GetErrorText(int errorNumber);

// Returns the name of an errno value, such as "ENOENT". Returns "" for 0 and "Eunknown" for an unknown value.
const char* GetErrnoName(int errorNumber);

}  // namespace Kovra::Support
