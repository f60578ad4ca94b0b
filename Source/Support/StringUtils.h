#pragma once

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>

// What std::string doesn't offer. White space and letters are ASCII's, whatever the locale.
namespace Kovra::Support::StringUtils {

constexpr std::string_view TrimLeft(std::string_view text, std::string_view blanks = " \t\n\v\f\r") {
  text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
  return text;
}
constexpr std::string_view TrimRight(std::string_view text, std::string_view blanks = " \t\n\v\f\r") {
  return text.substr(0, text.find_last_not_of(blanks) + 1);
}
constexpr std::string_view Trim(std::string_view text, std::string_view blanks = " \t\n\v\f\r") {
  return TrimLeft(TrimRight(text, blanks), blanks);
}

constexpr bool IsDigit(char c) { return c >= '0' && c <= '9'; }
// Takes the digits off the front of the text.
constexpr std::string_view TakeDigits(std::string_view& text) {
  const std::string_view digits(text.begin(), std::ranges::find_if_not(text, IsDigit));
  text.remove_prefix(digits.size());
  return digits;
}

constexpr char ToLower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c; }
inline std::string ToLower(std::string_view text) {
  std::string lower(text);
  for (char& c : lower) c = ToLower(c);
  return lower;
}
constexpr bool EqualsIgnoringCase(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, [](char x, char y) { return ToLower(x) == ToLower(y); });
}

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

// What vprintf would print.
[[gnu::format(printf, 1, 0)]] inline std::string Format(const char* format, std::va_list arguments) {
  char* text = nullptr;
  const int length = vasprintf(&text, format, arguments);
  if (length < 0) return {};
  const std::unique_ptr<char, decltype(&std::free)> owner(text, &std::free);
  return {text, static_cast<std::size_t>(length)};
}

}  // namespace Kovra::Support::StringUtils
