#pragma once

#include <string>
#include <string_view>
#include <type_traits>

// What std::string doesn't offer. White space is ASCII white space, whatever the locale.
namespace Kovra::Support::StringUtils {

void TrimLeft(std::string& text);
void TrimRight(std::string& text);

// Goes on behind what it inserted, so `to` may contain `from`. Also for UTF-16.
template <class Char>
void ReplaceAll(std::basic_string<Char>& text, std::type_identity_t<std::basic_string_view<Char>> from,
                std::type_identity_t<std::basic_string_view<Char>> to) {
  std::size_t found = from.empty() ? text.npos : text.find(from);
  if (found == text.npos) return;
  std::basic_string<Char> result;
  std::size_t start = 0;
  for (; found != text.npos; found = text.find(from, start)) {
    result.append(text, start, found - start).append(to);
    start = found + from.size();
  }
  text = result.append(text, start);
}

void ToUpper(std::string& text);  // ASCII letters

}  // namespace Kovra::Support::StringUtils
