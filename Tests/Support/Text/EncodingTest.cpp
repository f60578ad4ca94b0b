#include <gtest/gtest.h>
#include <unicode/ucnv.h>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/PlatformAbstraction/ICU/ICUUtils.h"
#include "Support/PlatformAbstraction/ICU/TrailingBlankTrimmer.h"

namespace Kovra::Support {
namespace {

TEST(ICUUtilsTest, FindsEncodingsByName) {
  for (int i = 0; i < kEncodingCount; ++i) {
    const auto encoding = static_cast<EncodingType>(i);
    EXPECT_EQ(ICUUtils::GetEncodingEnum(EncodingTraits::GetEncodingName(encoding)), encoding);
  }
  const struct {
    const char* name;
    int encoding;
  } cases[] = {
      {"utf-8", 0},      {"Utf-16lE", 1},   {"LATIN1", 5},        {"TIS-620", 90}, {"windows-949", 111},
      {"Shift-JIS", 18}, {"ISO-8859-1", 5}, {"windows-1252", 96},  // the first of its aliases that is one of
                                                                   // ours
  };
  for (const auto& c : cases) {
    EXPECT_EQ(ICUUtils::GetEncodingEnum(c.name), static_cast<EncodingType>(c.encoding)) << c.name;
  }
  EXPECT_EQ(ICUUtils::GetDefaultConverterName(), EncodingType::Utf8);
  for (const char* unknown : {"", "no such encoding", "UTF-7"}) {
    try {
      ICUUtils::GetEncodingEnum(unknown);
      ADD_FAILURE() << unknown;
    } catch (const ErrorException& exception) {
      EXPECT_EQ(exception.GetMessageKey(), kovra_wstring(u"EncodingNotRecog"));
    }
  }
}

TEST(EncodingTraitsTest, BoundsConvertedLengths) {
  const struct {
    std::size_t length;
    int from, to;
    std::size_t bound;
  } cases[] = {
      {10, 0, 0, 10}, {10, 1, 0, 20}, {10, 5, 1, 40}, {3, 3, 5, 1}, {0xFFFFFFFF, 0, 1, 0x3FFFFFFFCu}};
  for (const auto& c : cases) {
    EXPECT_EQ(EncodingTraits::GetMaxConvertedLength(c.length, static_cast<EncodingType>(c.from),
                                                    static_cast<EncodingType>(c.to)),
              c.bound);
  }
}

TEST(TrailingBlankTrimmerTest, TrimsWholeCodeUnits) {
  using namespace std::string_view_literals;
  const struct {
    int encoding;
    std::string_view text, trimmed;
  } cases[] = {
      {6, "ab  \t"sv, "ab"sv},
      {6, " ab"sv, " ab"sv},
      {6, "   "sv, ""sv},
      {6, "a\xA0"sv, "a\xA0"sv},  // a no-break space stays
      {0, ""sv, ""sv},
      {1, "a\0 \0 \0"sv, "a\0"sv},
      {1, "a\0 \0\t\0x"sv, "a\0"sv},
      {2, "\0a\0 "sv, "\0a"sv},
      {2, "\0a \0"sv, "\0a \0"sv},
      {4, "\0\0\0a\0\0\0\t"sv, "\0\0\0a"sv},
      {18, "\x83\x41 \t"sv, "\x83\x41"sv},
      {24, "\x1B$B%\""sv, "\x1B$B%\"\x1B(B"sv},  // ISO-2022-JP, longer when it is written again
  };
  for (const auto& c : cases) {
    TrailingBlankTrimmer trimmer(static_cast<EncodingType>(c.encoding));
    EXPECT_EQ(trimmer.Trim(c.text), c.trimmed) << c.encoding;
  }
}

}  // namespace
}  // namespace Kovra::Support
