#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "Support/EncodingType.h"

namespace Kovra::Support {

// Removes trailing blanks from encoded strings, because SQL ignores them when it compares character values.
// One thread at a time may use it.
class TrailingBlankTrimmer {
 public:
  explicit TrailingBlankTrimmer(EncodingType encoding);

  // Returns the string without its trailing spaces and tabs. The result points into `text`, or into an
  // internal buffer that stays valid until the next call.
  std::string_view Trim(std::string_view text);

 private:
  EncodingType m_encoding;
  std::size_t m_unitSize;
  bool m_canCompareBytes;  // True if blanks can be recognized without decoding the string.
  char m_space[4];
  char m_tab[4];
  std::string m_buffer;
};

}  // namespace Kovra::Support
