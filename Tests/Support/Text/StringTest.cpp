/*
 * Checks kovra_wstring and StringUtils through the results of their public calls. Null and empty
 * are two distinct values here: comparison, concatenation and the token loop all depend on telling
 * them apart. The table-driven tests add the input text to failure messages with SCOPED_TRACE, so
 * one loop can serve many rows. The ANSI encoding is set through a static call, so it outlives the
 * test that changes it; that test's loop ends on Utf8.
 */
#include <gtest/gtest.h>

#include <vector>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/StringUtils.h"
#include "Support/kovra_wstring.h"

namespace Kovra::Support {
namespace {

const kovra_wstring kNull;

TEST(WStringTest, DistinguishesNullFromEmpty) {
  const kovra_wstring null = static_cast<const char*>(nullptr);
  const kovra_wstring empty = "";
  EXPECT_TRUE(null.IsNull() && null.IsEmpty());
  EXPECT_TRUE(!empty.IsNull() && empty.IsEmpty());
  EXPECT_EQ(null, kNull);
  EXPECT_NE(null, empty);
  EXPECT_LT(null, empty);
  EXPECT_EQ(null.Compare(empty, ComparisonMode::CaseInsensitive), -1);
  // A sum is null only if both operands are null; one non-null operand, even an empty one, makes
  // the result non-null.
  EXPECT_TRUE((null + null).IsNull());
  EXPECT_EQ(null + u"a", kovra_wstring(u"a"));
  EXPECT_FALSE((null + empty).IsNull());
  EXPECT_EQ(null.GetAsUtf8(), "");
  EXPECT_TRUE(kovra_wstring(null).Trim().ToUpper().Replace(u"a", u"b").IsNull());

  // Reading the source after the move is intended: it must be null then, whereas a moved-from
  // std::u16string is merely left in an unspecified state.
  kovra_wstring source = u"a long text that lies on the heap";
  const kovra_wstring target = std::move(source);
  EXPECT_TRUE(source.IsNull());
  EXPECT_EQ(target.GetLength(), 33);
}

TEST(WStringTest, NarrowStringsAreUtf8RegardlessOfTheAnsiEncoding) {
  for (const EncodingType encoding : {EncodingType::Latin1, EncodingType::Utf16LE, EncodingType::Utf8}) {
    kovra_wstring::SetAnsiEncoding(encoding);
    EXPECT_EQ(kovra_wstring("a\u00E9"), kovra_wstring(u"a\u00E9"));
    EXPECT_EQ(kovra_wstring(std::to_string(12)), kovra_wstring(u"12"));
  }
}

TEST(WStringTest, ComparesCaseSensitivelyAndInsensitively) {
  // Compare must return exactly -1, 0 or 1. Case folding turns ß into ss, so both spellings of
  // Straße match when case is ignored. U+1F600 is stored as 0xD83D 0xDE00, and 0xD83D is below
  // 0xFFFD, so it sorts first although its code point is higher.
  const struct {
    const char16_t* left;
    const char16_t* right;
    int sensitive, insensitive;
  } cases[] = {
      {u"abc", u"abc", 0, 0},           {u"ABC", u"abc", -1, 0},
      {u"abc", u"abd", -1, -1},         {u"abc", u"ab", 1, 1},
      {u"Straße", u"STRASSE", 1, 0},    {u"\u0130stanbul", u"istanbul", 1, 0},  // U+0130 is a dotted I.
      {u"a\u00E9", u"A\u00C9B", 1, -1}, {u"\U0001F600", u"\uFFFD", -1, -1},     // Ordered by code units.
  };
  for (const auto& c : cases) {
    const kovra_wstring left = c.left;
    SCOPED_TRACE(left.GetAsUtf8());
    EXPECT_EQ(left.Compare(c.right, true), c.sensitive);
    EXPECT_EQ(left.Compare(c.right, ComparisonMode::CaseInsensitive), c.insensitive);
    EXPECT_EQ(kovra_wstring(c.right).Compare(left, true), -c.sensitive);
  }
  const std::string language = Platform::GetDefaultLocaleLanguage();
  EXPECT_EQ(kovra_wstring(u"I").IsEqual(u"i", ComparisonMode::CaseInsensitiveInLocale),
            language != "tr" && language != "az");
}

TEST(WStringTest, FindsAndExtractsSubstrings) {
  const kovra_wstring text = u"abcabc";
  EXPECT_EQ(text.Find(u"bc"), 1);
  EXPECT_EQ(text.Find(u"bc", 2), 4);
  // Only "c" is left from index 5. A start beyond the end and an empty or null pattern give -1
  // too, unlike std::u16string::find, which finds an empty pattern.
  EXPECT_EQ(text.Find(u"bc", 5), -1);
  EXPECT_EQ(text.Find(u"bc", 99), -1);
  EXPECT_EQ(text.Find(u""), -1);
  EXPECT_EQ(text.Find(kNull), -1);
  EXPECT_TRUE(text.StartsWith(u"abc"));
  EXPECT_FALSE(text.StartsWith(kNull));
  EXPECT_EQ(text.Substr(4), kovra_wstring(u"bc"));
  EXPECT_EQ(text.Substr(-3, 2), kovra_wstring(u"ab"));
  EXPECT_EQ(text.Substr(99, 2), kovra_wstring(u""));
  EXPECT_TRUE(kNull.Substr(0).IsNull());
  // Index 6 equals the length; reading there gives 0xFFFF, not a terminating NUL.
  EXPECT_EQ(text[6], u'\xFFFF');
}

TEST(WStringTest, ReplacesTrimsAndMapsCase) {
  EXPECT_EQ(kovra_wstring(u"aa").Replace(u"a", u"ab"), kovra_wstring(u"abab"));
  EXPECT_EQ(kovra_wstring(u"aa").Replace(u"a", kNull), kovra_wstring(u"aa"));
  EXPECT_EQ(kovra_wstring(u"aa").Replace(u"", u"b"), kovra_wstring(u"aa"));
  EXPECT_EQ(kovra_wstring(u"\u3000 a b\t\n").Trim(), kovra_wstring(u"a b"));
  EXPECT_EQ(kovra_wstring(u" \t").Trim(), kovra_wstring(u""));
  EXPECT_EQ(kovra_wstring(u" a \t ").TrimTrailingBlanks(), kovra_wstring(u" a"));
  // The NUL at index 1 lies before the argument 2 and stays, while the one at index 3 ends the
  // text. The explicit lengths keep the literals from stopping at their first NUL.
  EXPECT_EQ(kovra_wstring(std::u16string(u"a\0b\0", 4)).TruncateAtNul(2),
            kovra_wstring(std::u16string(u"a\0b", 3)));
  EXPECT_EQ(kovra_wstring(u"Straße").ToUpper(), kovra_wstring(u"STRASSE"));
  // The last Σ ends a word and becomes ς, not σ, so the mapping has to look at neighbouring
  // characters.
  EXPECT_EQ(kovra_wstring(u"TITLE ΟΔΟΣ").ToLower(), kovra_wstring(u"title οδος"));
}

TEST(WStringTest, ReplacesByRegularExpression) {
  constexpr std::uint32_t kIgnoreCase = 2;
  EXPECT_EQ(kovra_wstring(u"ab AB").RegexReplace(u"(a)b", u"$1", kIgnoreCase), kovra_wstring(u"a A"));
  EXPECT_EQ(kovra_wstring(u"ab ab").RegexReplace(u"b", u"", kovra_wstring::kReplaceFirst),
            kovra_wstring(u"a ab"));
  try {
    kovra_wstring(u"ab").RegexReplace(u"(", u"", 0);
    FAIL();
  } catch (const ErrorException& exception) {
    EXPECT_EQ(exception.GetMessageKey(), kovra_wstring(u"ICURegexError"));
    EXPECT_EQ(exception.GetMessageParams().at(0), kovra_wstring(u"("));
  }
}

TEST(WStringTest, SplitsIntoTokens) {
  // A backslash that escapes a separator stays in the token. Empty pieces count at the start and
  // in the middle, but a separator at the very end adds no token.
  const struct {
    const char16_t* text;
    std::vector<kovra_wstring> tokens;
  } cases[] = {
      {u"a,b", {u"a", u"b"}},
      {u"a\\,b,c", {u"a\\,b", u"c"}},
      {u"x\\y\\,z", {u"x\\y\\", u"z"}},  // Only the first backslash of a token can escape a separator.
      {u"a,,b", {u"a", u"", u"b"}},
      {u",a", {u"", u"a"}},
      {u"a,", {u"a"}},
      {u"a\\,", {u"a\\,"}},
      {u"", {}},
  };
  for (const auto& c : cases) {
    const kovra_wstring text = c.text;
    SCOPED_TRACE(text.GetAsUtf8());
    std::vector<kovra_wstring> tokens;
    std::int64_t position = 0;
    kovra_wstring token;
    // Null marks the end whereas empty is a real token, so the loop passes the gap in "a,,b" and
    // collects three tokens. GetNextToken advances the position itself.
    for (text.GetNextToken(token, position, u","); !token.IsNull();
         text.GetNextToken(token, position, u",")) {
      tokens.push_back(token);
    }
    EXPECT_EQ(tokens, c.tokens);
    EXPECT_EQ(position, -1);
  }
}

TEST(StringUtilsTest, TrimsAndReplaces) {
  EXPECT_EQ(StringUtils::Trim("\v a b\r\n"), "a b");
  EXPECT_EQ(StringUtils::Trim(" \t"), "");

  std::string text = "aa";
  StringUtils::ReplaceAll(text, "a", "ab");
  EXPECT_EQ(text, "abab");
}

TEST(StringUtilsTest, FoldsOnlyAsciiLetters) {
  // The two UTF-8 bytes of U+00C4 must pass through unchanged, since only A to Z are folded.
  EXPECT_EQ(StringUtils::ToLower("A\u00C4Z"), "a\u00C4z");
  EXPECT_TRUE(StringUtils::EqualsIgnoringCase(u"Select", u"sELECT"));
  EXPECT_FALSE(StringUtils::EqualsIgnoringCase(u"\u0141", u"\u0161"));  // Their low bytes are "A" and "a".
}

}  // namespace
}  // namespace Kovra::Support
