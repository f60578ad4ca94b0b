#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "Support/kovra_wstring.h"

namespace Kovra::Support {

// Looks up the localized text of a diagnostic message by its key, and inserts the parameters. Any thread may
// call it.
class IMessageSource {
 public:
  struct Message {
    kovra_wstring text;
    std::int32_t nativeErrorCode = 0;
  };

  virtual ~IMessageSource() = default;
  virtual Message LoadMessage(const std::string& locale, const kovra_wstring& key, std::int32_t componentId,
                              const std::vector<kovra_wstring>& parameters) = 0;
};

}  // namespace Kovra::Support
