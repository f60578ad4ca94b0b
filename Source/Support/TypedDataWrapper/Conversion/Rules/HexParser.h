#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace Kovra::Support {

// Parses pairs of hexadecimal digits into bytes. The input may arrive in parts that end anywhere, even inside
// a pair or the prefix. An unpaired last digit is ignored.
class HexParser {
 public:
  // If `isFromApplication` is true, the input may start with "0x" and end with spaces.
  explicit HexParser(bool isFromApplication) : m_isFromApplication(isFromApplication) {}

  // Parses the next part and writes at most part.size() / 2 + 1 bytes. Returns the end of the output, or null
  // if the input isn't hexadecimal.
  std::byte* Parse(std::string_view part, std::byte* out);

 private:
  static constexpr std::uint8_t kNone = 16;

  bool m_isFromApplication;
  bool m_isAtStart = true;      // the "0x" prefix is still allowed
  bool m_isAtEnd = false;       // a space was seen, so only spaces may follow
  std::uint8_t m_high = kNone;  // the first digit of an incomplete pair
};

}  // namespace Kovra::Support
