/*
 * Checks the validators of connection fields in two ways. The first test builds all short strings
 * over a small alphabet and requires the same verdict from a validator and a regular expression.
 * The second uses realistic values and strings of 10,000 characters, which that search can't
 * reach.
 */
#include "Halvo/Setup/FieldChecks.h"

#include <gtest/gtest.h>

#include <functional>
#include <regex>

#include "Support/kovra_wstring.h"

namespace Kovra::Halvo::FieldChecks {
namespace {

// Splits 0 to 65535 by length and leading digits. It accepts 0 and 0080 but not 00080; the (?!0+$)
// in the cases below refuses a port made only of zeros.
constexpr char kPort[] = "([0-9]{1,4}|[1-5][0-9]{4}|6[0-4][0-9]{3}|65[0-4][0-9]{2}|655[0-2][0-9]|6553[0-5])";
const std::string kName = "([A-Za-z0-9]|[A-Za-z0-9][A-Za-z0-9_.-]*[A-Za-z0-9])";
// The second ^ in each bracket is a literal caret, so values can't contain one. Whitespace is
// refused only as a value's first character.
const std::string kProperty = "[A-Za-z][A-Za-z0-9_]*=[^=^;{}\\s][^=^;{}]*";

// Compares each check with an equivalent regular expression, for all strings of up to seven characters from a
// small alphabet.
TEST(FieldChecks, AgreeWithRegularExpressions) {
  const struct {
    const char* name;
    std::string characters;
    std::string pattern;
    bool (*check)(std::u16string_view);
  } cases[] = {
      {"host", "a1-. _",
       "(([a-zA-Z0-9]|[a-zA-Z0-9][a-zA-Z0-9-]*[a-zA-Z0-9])[^ "
       "])*([A-Za-z0-9]|[A-Za-z0-9][A-Za-z0-9-]*[A-Za-z0-9])",
       IsHostName},
      {"port", "01356x", std::string("(?!0+$)") + kPort, IsPort},
      {"quorum", "a1:,0", std::string("(.+:") + kPort + ",)*.+:(?!0+$)" + kPort, IsQuorum},
      {"cluster", "a/._ ", "((/" + kName + ")+/)?" + kName, IsClusterId},
      {"properties", "a1=; ^", " *(" + kProperty + "; *)*(" + kProperty + ")?", IsAdvancedProperties},
  };
  for (const auto& row : cases) {
    const std::regex pattern(row.pattern, std::regex::optimize);
    std::string text;
    int count = 0;
    // Recursion needs a named std::function. Six characters give 335,923 strings, including the
    // empty one.
    const std::function<void()> tryAll = [&] {
      const bool expected = std::regex_match(text, pattern);
      // Reports at most four mismatches for a check, but the search goes on.
      if (row.check(Support::Utf8ToWString(text).GetView()) != expected && ++count < 5)
        ADD_FAILURE() << row.name << " '" << text << "' " << expected;
      if (text.size() == 7) return;
      for (const char c : row.characters) {
        text.push_back(c);
        tryAll();
        text.pop_back();
      }
    };
    tryAll();
  }
}

TEST(FieldChecks, HandleEdgeCasesAndLongStrings) {
  const std::u16string name = u"drill-node-0123456789abcdef.example.com";
  EXPECT_TRUE(IsHostName(name));
  EXPECT_FALSE(IsHostName(name + u"."));
  EXPECT_FALSE(IsHostName(u"foo;SSL=0"));
  EXPECT_TRUE(IsPort(u"65535"));
  EXPECT_FALSE(IsPort(u"65536"));
  EXPECT_TRUE(IsQuorum(u"zk1:2181,zk2:2181"));
  EXPECT_FALSE(IsQuorum(u"zk1:2181,"));
  const std::u16string longText(10'000, u'a');
  EXPECT_TRUE(IsHostName(longText));
  EXPECT_FALSE(IsHostName(longText + u"."));
  EXPECT_TRUE(IsClusterId(longText));
  EXPECT_FALSE(IsQuorum(longText));
  EXPECT_FALSE(IsAdvancedProperties(longText));
}

}  // namespace
}  // namespace Kovra::Halvo::FieldChecks
