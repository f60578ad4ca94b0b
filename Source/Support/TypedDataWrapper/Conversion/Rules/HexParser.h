#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace Kovra::Support {

// Reads bytes written as pairs of hexadecimal digits. The text may come in pieces that end anywhere: half a
// pair or half a prefix waits for the next one. Blanks may only stand at the end, and an odd last digit
// doesn't count.
class HexParser {
 public:
  // An application may begin the text with 0x and end it with blanks.
  explicit HexParser(bool isFromApplication) : m_isFromApplication(isFromApplication) {}

  // Writes the bytes of the next piece, at most half as many as it has characters and one more. Returns their
  // end, or null if the text isn't hexadecimal.
  std::byte* Parse(std::string_view piece, std::byte* out);

 private:
  static constexpr std::uint8_t kNone = 16;

  bool m_isFromApplication;
  bool m_isAtStart = true;  // a prefix may still come
  bool m_isAtEnd = false;   // only blanks may
  std::uint8_t m_high = kNone;
};

}  // namespace Kovra::Support
