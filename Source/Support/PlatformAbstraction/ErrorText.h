#pragma once

#include <string>

namespace Kovra::Support {

// What the system says about an errno, such as "No such file or directory".
std::string GetErrorText(int errorNumber);

// Its name, such as "ENOENT"; empty for 0, "Eunknown" for numbers that the system doesn't know.
const char* GetErrnoName(int errorNumber);

}  // namespace Kovra::Support
