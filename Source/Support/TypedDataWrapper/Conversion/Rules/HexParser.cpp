/*
 * Decodes hexadecimal text in one pass, with the pending first digit and the position flags kept
 * in members so that the next call resumes where the last part ended.
 */
#include "Support/TypedDataWrapper/Conversion/Rules/HexParser.h"

#include "Support/StringUtils.h"

namespace Kovra::Support {
namespace {

// Returns the value of a hexadecimal digit, or 255 for any other character.
constexpr std::uint8_t GetDigit(char c) {
  if (StringUtils::IsDigit(c)) return static_cast<std::uint8_t>(c - '0');
  const char lower = StringUtils::ToLower(c);
  return lower >= 'a' && lower <= 'f' ? static_cast<std::uint8_t>(lower - 'a' + 10) : 255;
}

}  // namespace

std::byte* HexParser::Parse(std::string_view part, std::byte* out) {
  for (const char c : part) {
    if (c == ' ' && m_isFromApplication) {
      m_isAtEnd = true;
      continue;
    }
    const std::uint8_t digit = GetDigit(c);
    // An x counts as a prefix only after a single leading 0, which is then dropped: 0x4A gives one
    // byte, while 00x is rejected.
    if (m_isFromApplication && m_isAtStart && m_high == 0 && (c == 'x' || c == 'X')) {
      m_high = kNone;
      m_isAtStart = false;
    } else if (digit >= kNone || m_isAtEnd) {
      return nullptr;
    } else if (m_high == kNone) {
      m_high = digit;
    } else {
      *out++ = static_cast<std::byte>(m_high << 4 | digit);
      m_high = kNone;
      m_isAtStart = false;
    }
  }
  return out;
}

}  // namespace Kovra::Support
