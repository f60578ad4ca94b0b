#pragma once

#include <algorithm>
#include <string>
#include <string_view>

// Case folding of the letters A to Z. Unlike the functions of <cctype>, these don't depend on the
// application's locale.

namespace Drill {

constexpr char ToUpperAscii(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; }

inline std::string ToUpper(std::string_view text) {
  std::string result(text);
  std::ranges::transform(result, result.begin(), ToUpperAscii);
  return result;
}

inline bool EqualsIgnoreCase(std::string_view left, std::string_view right) {
  return std::ranges::equal(left, right, {}, ToUpperAscii, ToUpperAscii);
}

}  // namespace Drill
