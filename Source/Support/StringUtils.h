#pragma once

#include <algorithm>
#include <concepts>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>

// String helpers that the standard library lacks. Only ASCII characters count as white space, digits or
// letters, in every locale.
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
// Removes the leading digits from `text` and returns them.
constexpr std::string_view TakeDigits(std::string_view& text) {
  const std::string_view digits(text.begin(), std::ranges::find_if_not(text, IsDigit));
  text.remove_prefix(digits.size());
  return digits;
}

// Converts an ASCII letter to lowercase, and returns any other character unchanged.
template <std::integral Char>
constexpr Char ToLower(Char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<Char>(c - 'A' + 'a') : c;
}
inline std::string ToLower(std::string_view text) {
  std::string lower(text);
  for (char& c : lower) c = ToLower(c);
  return lower;
}
constexpr bool EqualsIgnoringCase(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, ToLower<char>, ToLower<char>);
}
constexpr bool EqualsIgnoringCase(std::u16string_view a, std::u16string_view b) {
  return std::ranges::equal(a, b, {}, ToLower<char16_t>, ToLower<char16_t>);
}
constexpr bool IsLetter(char16_t c) { return ToLower(c) >= u'a' && ToLower(c) <= u'z'; }

// Replaces every occurrence of `from` with `to`. Inserted text is not searched again, so `to` may contain
// `from`.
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

// Returns the string that vprintf would print, or an empty string if formatting fails.
[[gnu::format(printf, 1, 0)]] inline std::string Format(const char* format, std::va_list arguments) {
  char* text = nullptr;
  const int length = vasprintf(&text, format, arguments);
  if (length < 0) return {};
  const std::unique_ptr<char, decltype(&std::free)> owner(text, &std::free);
  return {text, static_cast<std::size_t>(length)};
}

}  // namespace Kovra::Support::StringUtils
