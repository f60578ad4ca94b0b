#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "Support/EncodingType.h"

namespace Kovra::Support {

// SQL compares character values without the blanks at their end. Belongs to one thread at a time.
class TrailingBlankTrimmer {
 public:
  explicit TrailingBlankTrimmer(EncodingType encoding);

  // The bytes of a text without the spaces and tabs at its end. The result lies in `text`, or in the trimmer
  // until its next call.
  std::string_view Trim(std::string_view text);

 private:
  EncodingType m_encoding;
  std::size_t m_unitSize;
  bool m_isFixed;  // blanks are told by their bytes, without decoding
  char m_space[4];
  char m_tab[4];
  std::string m_buffer;
};

}  // namespace Kovra::Support
