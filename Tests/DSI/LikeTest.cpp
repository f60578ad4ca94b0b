/*
 * Checks the LIKE matcher of the binary collation. The first test compares it with a small
 * recursive matcher on all strings of up to four characters from a tiny alphabet. The second uses
 * a table, because the recursive matcher knows no escape character. Patterns, escapes and values
 * are converted to the encoding under test before the matcher sees them.
 */
#include <gtest/gtest.h>

#include "DSI/Core/DSIException.h"
#include "DSI/Types/ICollation.h"

namespace Kovra::DSI {
namespace {

using Support::EncodingType;
using Support::kovra_wstring;

// A simple recursive reference implementation of LIKE, on code points.
bool Matches(std::u32string_view pattern, std::u32string_view value) {
  // Spaces at the end of the value are ignored, so "a" matches "a  ".
  if (pattern.empty()) return value.find_first_not_of(U' ') == value.npos;
  // The percent sign either stands for nothing or takes one character and stays in the pattern.
  // Each call shortens the pattern or the value, so the recursion ends.
  if (pattern[0] == U'%')
    return Matches(pattern.substr(1), value) || (!value.empty() && Matches(pattern, value.substr(1)));
  return !value.empty() && (pattern[0] == U'_' || pattern[0] == value[0]) &&
         Matches(pattern.substr(1), value.substr(1));
}

// Returns all strings of up to `length` characters from the given alphabet.
std::vector<std::u32string> MakeStrings(std::u32string_view characters, std::size_t length) {
  std::vector<std::u32string> strings{U""};
  // The vector grows while it is read, hence the index. Strings come in order of length, so the
  // loop can stop at the first full one: 5 characters and length 4 give 1 + 5 + 25 + 125 + 625 =
  // 781 strings.
  for (std::size_t i = 0; i < strings.size() && strings[i].size() < length; ++i) {
    for (const char32_t character : characters) strings.push_back(strings[i] + character);
  }
  return strings;
}

std::string Encode(const std::u32string& text, EncodingType encoding) {
  const auto length = static_cast<std::int64_t>(text.size() * sizeof(char32_t));
  return kovra_wstring(text.data(), length, EncodingType::Utf32LE).GetAsString(encoding);
}

TEST(Like, AgreesWithTheReferenceImplementation) {
  const std::vector<std::u32string> patterns = MakeStrings(U"a🌍 %_", 4), values = MakeStrings(U"a🌍 ", 4);
  for (const EncodingType encoding : {EncodingType::Utf8, EncodingType::Utf16LE, EncodingType::Utf16BE}) {
    for (const std::u32string& pattern : patterns) {
      const auto matcher = GetBinaryCollation().CreateLikeMatcher(Encode(pattern, encoding), "", encoding);
      for (const std::u32string& value : values) {
        ASSERT_EQ(matcher->Match(Encode(value, encoding)), Matches(pattern, value))
            << Encode(pattern, EncodingType::Utf8) << " and " << Encode(value, EncodingType::Utf8);
      }
    }
  }
}

TEST(Like, EscapedCharactersAreLiteral) {
  // An escape must be one character, even if it takes several code units like the globe, and may
  // only precede a wildcard or itself. An empty escape turns escaping off.
  const struct {
    const char16_t *pattern, *escape;
    const char* expected;  // the values that match, or the SQLSTATE
  } cases[] = {
      {u"a\\_b", u"\\", "a_b "},
      {u"a\\%b", u"\\", "a%b "},
      {u"a\\\\b", u"\\", "a\\b "},
      {u"a\\b", u"", "a\\b "},
      {u"a_b", u"\\", "a_b a%b a\\b axb "},
      {u"a🌍_b", u"🌍", "a_b "},
      {u"a\\", u"\\", "22025"},
      {u"a\\b", u"\\", "22025"},
      {u"a", u"%", "22019"},
      {u"a", u"_", "22019"},
      {u"a", u"\\\\", "22019"},
  };
  for (const EncodingType encoding : {EncodingType::Utf8, EncodingType::Utf16LE}) {
    for (const auto& row : cases) {
      std::string result;
      try {
        const auto matcher =
            GetBinaryCollation().CreateLikeMatcher(kovra_wstring(row.pattern).GetAsString(encoding),
                                                   kovra_wstring(row.escape).GetAsString(encoding), encoding);
        for (const char* value : {"a_b", "a%b", "a\\b", "axb"}) {
          if (matcher->Match(kovra_wstring(value).GetAsString(encoding))) result += std::string(value) + ' ';
        }
      } catch (const DSIException& exception) {
        // Replaces the list of matches, so a row expects either values or a SQLSTATE.
        result = exception.GetSqlState();
      }
      EXPECT_EQ(result, row.expected) << kovra_wstring(row.pattern).GetAsUtf8();
    }
  }
}

}  // namespace
}  // namespace Kovra::DSI
