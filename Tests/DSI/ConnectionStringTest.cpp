/*
 * Tests how connection strings are parsed, quoted and rebuilt. Most tests go through Parsed, whose
 * constructor runs the parser and keeps the values, the raw values and the returned flag. The
 * table test passes the last two on to BuildConnectionString, so each row checks both directions.
 * Browse results are built from settings directly, without parsing.
 */
#include "DSI/Client/ConnectionString.h"

#include <gtest/gtest.h>
#include <unicode/locid.h>

#include <random>

#include "Support/Exceptions/SupportExceptions.h"

namespace Kovra::DSI {
namespace {

using Support::kovra_wstring;
using Support::Variant;

// Parses a connection string. GetValues formats the result as "KEY=<value>" for each key.
struct Parsed {
  explicit Parsed(const kovra_wstring& text)
      : isDriverConnection(ParseConnectionString(text, values, rawValues)) {}

  std::string GetValues() const {
    std::string result;
    for (const auto& [key, value] : values) result += key.GetAsUtf8() + "=<" + value.GetStringValue() + ">";
    return result;
  }

  // Members are initialized in this order, so both maps exist before the parser fills them;
  // isDriverConnection must stay last.
  DSIConnSettingRequestMap values, rawValues;
  bool isDriverConnection;
};

TEST(ConnectionString, IsParsedAndRebuilt) {
  // `values` lists the unquoted values in key order, so {a;b}}c} reads as a;b}c; `output` is
  // rebuilt from the raw values and keeps the braces. The first of several equal keys wins. Of
  // DRIVER and DSN, the one that came first in the input is written first.
  const struct {
    const char16_t* text;
    const char* values;
    const char16_t* output;
  } cases[] = {
      {u"", "", u""},
      {u"DSN=a;UID=u;PWD=p", "DSN=<a>PWD=<p>UID=<u>", u"DSN=a;PWD=p;UID=u;"},
      {u" dsn = x ;; Host\t=\ty z ", "DSN=<x >HOST=<y z >", u"DSN=x ;HOST=y z ;"},
      {u"DSN=a;;", "DSN=<a>", u"DSN=a;"},
      {u"DSN=a; ", "DSN=<a>", u"DSN=a;"},
      {u"UID={a;b}}c};DSN={}", "DSN=<>UID=<a;b}c>", u"DSN={};UID={a;b}}c};"},
      {u"DSN={a} ;UID={b}PWD=c", "DSN=<a>PWD=<c>UID=<b>", u"DSN={a};PWD=c;UID={b};"},
      {u"DSN=a}b{c;PWD=x=y\"'", "DSN=<a}b{c>PWD=<x=y\"'>", u"DSN=a}b{c;PWD=x=y\"';"},
      {u"DSN=a;dsn=b;DSN={c}", "DSN=<a>", u"DSN=a;"},
      {u"A=1;DRIVER={X};DSN=a", "A=<1>DRIVER=<X>DSN=<a>", u"DRIVER={X};A=1;DSN=a;"},
      {u"A=1;DSN=a;DRIVER=x", "A=<1>DRIVER=<x>DSN=<a>", u"DSN=a;A=1;DRIVER=x;"},
      {u"B=1;A=;", "A=<>B=<1>", u"A=;B=1;"},
      {u"straße=Zürich;PWD=\U0001F511", "PWD=<\U0001F511>STRASSE=<Zürich>",
       u"PWD=\U0001F511;STRASSE=Zürich;"},
  };
  for (const auto& [text, values, output] : cases) {
    SCOPED_TRACE(kovra_wstring(text).GetAsUtf8());
    const Parsed parsed(text);
    EXPECT_EQ(parsed.GetValues(), values);
    EXPECT_EQ(BuildConnectionString(parsed.rawValues, parsed.isDriverConnection), output);
  }
}

TEST(ConnectionString, RejectsMalformedStrings) {
  // {} is a NULL string, which is rejected, although the table above accepts an empty one.
  EXPECT_THROW(Parsed({}), Support::SupportException);
  for (const char16_t* text : {u" ", u"=x", u"DSN=a;=x", u"DSN=a;PWD=b;c;UID=d", u"DSN", u"DSN=a;UID",
                               u"DSN={a", u"DSN={a}}", u"DSN=a;; "})
    EXPECT_THROW(Parsed parsed(text), Support::SupportException) << kovra_wstring(text).GetAsUtf8();
}

// In Turkish, the upper case of "driver" is "DRİVER".
TEST(ConnectionString, HasTheSameKeysInATurkishLocale) {
  const icu::Locale saved;
  UErrorCode status = U_ZERO_ERROR;
  icu::Locale::setDefault(icu::Locale("tr", "TR"), status);
  const Parsed parsed(u"driver=x;dsn=a;uid=i");
  // The default locale is process-wide, so it is restored before the checks.
  icu::Locale::setDefault(saved, status);
  EXPECT_TRUE(parsed.isDriverConnection);
  EXPECT_EQ(parsed.GetValues(), "DRIVER=<x>DSN=<a>UID=<i>");
}

TEST(ConnectionString, QuotedValuesSurviveParsing) {
  EXPECT_EQ(QuoteConnectionStringValue(u"a;b"), u"{a;b}");
  EXPECT_EQ(QuoteConnectionStringValue(u"x}y"), u"{x}}y}");
  EXPECT_EQ(QuoteConnectionStringValue(u"a b\\'\""), u"a b\\'\"");

  constexpr std::u16string_view kCharacters = u"ab {}{};=[]()?*!@,\t\"'ü";
  // The fixed seed repeats the same values in each run, so a failure can be reproduced.
  std::mt19937 random(4711);
  for (int round = 0; round < 5000; ++round) {
    std::u16string value(random() % 8, u'\0');
    for (char16_t& c : value) c = kCharacters[random() % kCharacters.size()];
    // If the quoting of the value ended too late, it would swallow the UID that follows.
    const Parsed parsed(u"PWD=" + QuoteConnectionStringValue(value) + u";UID=u");
    ASSERT_EQ(parsed.GetValues(), "PWD=<" + kovra_wstring(value).GetAsUtf8() + ">UID=<u>");
  }
}

TEST(ConnectionString, BuildsTheBrowseConnectResult) {
  const DSI::DSIConnSettingResponseMap settings = {
      {u"UID", {DSIConnSetting::Kind::Required, u"User", {u"?"}}},
      {u"MODE", {DSIConnSetting::Kind::Optional, {}, {u"A", u"B"}}},
      {u"X", {DSIConnSetting::Kind::Required, u"", {}}},
  };
  // Optional settings get a "*", a label follows the key only if it isn't empty, and a single
  // value has no braces.
  EXPECT_EQ(BuildBrowseConnectResult(settings), u"*MODE={A,B};UID:User=?;X={};");
  EXPECT_EQ(BuildBrowseConnectResult({}), u"");
}

}  // namespace
}  // namespace Kovra::DSI
