#pragma once

#include <random>
#include <string>

#include "Support/EncodingType.h"

namespace Kovra::Support {

// Encodings that have no name in EncodingType.
inline constexpr EncodingType kSjis{18}, kIso2022Jp{24};

// Generates reproducible random strings. They consist of runs of characters from one Unicode range each,
// which exercises both the fast and the slow paths of a converter.
class RandomText {
 public:
  // Returns a string of at least `length` code units.
  std::u16string Make(std::size_t length, bool withUnpairedSurrogates) {
    std::u16string text;
    while (text.size() < length) {
      const int kind = Pick(withUnpairedSurrogates ? 6 : 5);
      for (int run = Pick(24); run > 0; --run) Append(text, kind);
    }
    return text;
  }

  std::string MakeBytes(std::size_t length) {
    std::string bytes;
    while (bytes.size() < length) bytes += static_cast<char>(Pick(256));
    return bytes;
  }

  // Returns a number from 0 to count - 1.
  int Pick(int count) { return std::uniform_int_distribution<>(0, count - 1)(m_random); }

 private:
  void Append(std::u16string& text, int kind) {
    static constexpr struct {
      char32_t first, last;
    } kKinds[] = {{0x01, 0x7F},    {0x80, 0x7FF},       {0x2013, 0x2122},
                  {0x800, 0xD7FF}, {0x10000, 0x10FFFF}, {0xD800, 0xDFFF}};
    const char32_t c = kKinds[kind].first + Pick(kKinds[kind].last - kKinds[kind].first + 1);
    if (c >= 0x10000) text += static_cast<char16_t>(0xD7C0 + (c >> 10));
    text += static_cast<char16_t>(c >= 0x10000 ? 0xDC00 | (c & 0x3FF) : c);
  }

  std::mt19937 m_random{20260301};
};

}  // namespace Kovra::Support
