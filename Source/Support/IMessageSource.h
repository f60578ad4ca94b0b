#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "Support/kovra_wstring.h"

namespace Kovra::Support {

// Turns a message key into the text that a user reads.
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
