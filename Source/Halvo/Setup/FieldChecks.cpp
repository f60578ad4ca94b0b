/*
 * Decides with single passes over the text whether the values typed into the setup window are well
 * formed. The functions keep no state and look nothing up, so a valid host name need not exist.
 * IsQuorum relies on IsPort, while IsClusterId and IsAdvancedProperties cut the text into parts
 * and pass each to a helper. Empty text is accepted only by IsAdvancedProperties.
 */
#include "Halvo/Setup/FieldChecks.h"

#include <algorithm>

#include "Support/StringUtils.h"

namespace Kovra::Halvo::FieldChecks {
namespace {

using Support::StringUtils::IsLetter;
using Text = std::u16string_view;

constexpr bool IsDigit(char16_t c) { return c >= u'0' && c <= u'9'; }
constexpr bool IsAlphanumeric(char16_t c) { return IsDigit(c) || IsLetter(c); }
constexpr bool IsOneOf(char16_t c, Text characters) { return characters.find(c) != Text::npos; }
constexpr Text kWhiteSpace = u" \t\n\v\f\r";

// Returns whether the text starts and ends with a letter or digit, and contains only those and `punctuation`.
bool IsName(Text text, Text punctuation) {
  return !text.empty() && IsAlphanumeric(text.front()) && IsAlphanumeric(text.back()) &&
         std::ranges::all_of(text, [&](char16_t c) { return IsAlphanumeric(c) || IsOneOf(c, punctuation); });
}

// Splits at the first equals sign and refuses another in the value, so "a=b=c" fails. "a = b"
// fails too, because the key would contain a space.
bool IsProperty(Text text) {
  const std::size_t equals = text.find(u'=');
  if (equals == text.npos) return false;
  const Text key = text.substr(0, equals), value = text.substr(equals + 1);
  return !key.empty() && IsLetter(key.front()) &&
         std::ranges::all_of(key, [](char16_t c) { return IsAlphanumeric(c) || c == u'_'; }) &&
         !value.empty() && !IsOneOf(value.front(), kWhiteSpace) &&
         std::ranges::none_of(value, [](char16_t c) { return IsOneOf(c, u"=^{}"); });
}

}  // namespace

bool IsHostName(Text text) {
  if (text.empty() || !IsAlphanumeric(text.front()) || !IsAlphanumeric(text.back())) return false;
  for (std::size_t i = 1; i + 1 < text.size(); ++i) {
    const char16_t c = text[i];
    if (IsAlphanumeric(c) || c == u'-') continue;
    // Any other character is a separator. It must be printable, not reserved, and between two letters or
    // digits.
    if (c <= u' ' || c == u'\x7F' || IsOneOf(c, u"[]{}(),;?*=!@")) return false;
    // Both ends were checked above, so the neighbors exist. "a.b" passes, but "a..b" and "a-.b"
    // don't.
    if (!IsAlphanumeric(text[i - 1]) || !IsAlphanumeric(text[i + 1])) return false;
  }
  return true;
}

bool IsPort(Text text) {
  // The limit of five characters keeps `number` at 99999 or less, so it can't overflow. Leading
  // zeros are refused only at full length: "0080" passes as 80, but "08047" doesn't.
  if (text.empty() || text.size() > 5 || (text.size() == 5 && text[0] == u'0')) return false;
  int number = 0;
  for (const char16_t c : text) {
    if (!IsDigit(c)) return false;
    number = number * 10 + (c - u'0');
  }
  return number >= 1 && number <= 65535;
}

bool IsQuorum(Text text) {
  const std::size_t colon = text.rfind(u':');
  return colon != text.npos && colon > 0 && IsPort(text.substr(colon + 1));
}

bool IsClusterId(Text text) {
  const auto isName = [](Text name) { return IsName(name, u"_.-"); };
  if (!text.starts_with(u'/')) return isName(text);
  text.remove_prefix(1);
  // Counts the names in the path, including the last one, which is checked after the loop.
  // "/drill/drillbits1" gives 2 and passes; "/drill" gives 1 and fails. After a trailing slash the
  // last name is empty, which IsName refuses.
  std::size_t count = 1;
  for (std::size_t slash; (slash = text.find(u'/')) != text.npos; ++count) {
    if (!isName(text.substr(0, slash))) return false;
    text.remove_prefix(slash + 1);
  }
  return count > 1 && isName(text);
}

bool IsAdvancedProperties(Text text) {
  for (;;) {
    text.remove_prefix(std::min(text.find_first_not_of(kWhiteSpace), text.size()));
    if (text.empty()) return true;
    const std::size_t end = text.find(u';');
    if (!IsProperty(text.substr(0, end))) return false;
    // Continuing after the semicolon lets the list end with one, but in "a=1;;b=2" the next
    // property is empty and fails.
    text.remove_prefix(end == text.npos ? text.size() : end + 1);
  }
}

}  // namespace Kovra::Halvo::FieldChecks
