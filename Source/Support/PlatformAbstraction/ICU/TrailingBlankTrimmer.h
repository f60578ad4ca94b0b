#pragma once

#include <string>
#include <string_view>

#include "Support/EncodingType.h"

namespace Kovra::Support {

// SQL compares character values without the blanks at their end. Belongs to one thread at a time.
class TrailingBlankTrimmer {
 public:
  explicit TrailingBlankTrimmer(EncodingType encoding) : m_encoding(encoding) {}

  // The bytes of a text without the spaces and tabs at its end. The result lies in `text`, or in the trimmer
  // until its next call.
  std::string_view Trim(std::string_view text);

 private:
  EncodingType m_encoding;
  std::string m_buffer;
};

}  // namespace Kovra::Support
