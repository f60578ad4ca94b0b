#include "Support/PlatformAbstraction/ErrorText.h"

#include <cstring>
#include <system_error>

namespace Kovra::Support {

std::string GetErrorText(int errorNumber) { return std::system_category().message(errorNumber); }

const char* GetErrnoName(int errorNumber) {
  if (errorNumber == 0) return "";
  const char* name = strerrorname_np(errorNumber);
  return name ? name : "Eunknown";
}

}  // namespace Kovra::Support
