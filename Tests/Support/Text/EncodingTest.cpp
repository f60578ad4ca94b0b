/*
 * Checks the encoding helpers with tables of cases: the lookup of encodings by name, the upper
 * bound for the size of converted text, and the removal of trailing blanks from encoded text. The
 * name lookup is also run as a round trip over all encoding numbers.
 */
#include <gtest/gtest.h>
#include <unicode/ucnv.h>

#include "RandomText.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/PlatformAbstraction/ICU/ICUUtils.h"
#include "Support/PlatformAbstraction/ICU/TrailingBlankTrimmer.h"

namespace Kovra::Support {
namespace {

using enum EncodingType;
constexpr EncodingType kWindows874{90}, kWindows949{111};

TEST(ICUUtilsTest, FindsEncodingsByName) {
  for (int i = 0; i < kEncodingCount; ++i) {
    const auto encoding = static_cast<EncodingType>(i);
    // The round trip fails if two encodings share a name, because the lookup can return only one
    // of them.
    EXPECT_EQ(ICUUtils::GetEncodingEnum(EncodingTraits::GetEncodingName(encoding)), encoding);
  }
  const struct {
    const char* name;
    EncodingType encoding;
  } cases[] = {
      {"utf-8", Utf8},
      {"Utf-16lE", Utf16LE},
      {"LATIN1", Latin1},
      {"TIS-620", kWindows874},
      {"windows-949", kWindows949},
      {"Shift-JIS", kSjis},
      // These names are found through ICU's aliases. The driver uses the first alias that it knows.
      {"ISO-8859-1", Latin1},
      {"windows-1252", Ibm5348},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(ICUUtils::GetEncodingEnum(c.name), c.encoding) << c.name;
  }
  EXPECT_EQ(ICUUtils::GetDefaultConverterName(), Utf8);
  // ICU knows UTF-7, but the driver must reject it like any unknown name.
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
    EncodingType from, to;
    std::size_t bound;
  } cases[] = {{10, Utf8, Utf8, 10},
               {10, Utf16LE, Utf8, 20},
               {10, Latin1, Utf16LE, 40},
               {3, Utf32LE, Latin1, 1},
               {0xFFFFFFFF, Utf8, Utf16LE, 0x3FFFFFFFCu}};
  // The bounds count bytes. Ten bytes of UTF-16 are five units of up to four bytes each, hence 20.
  // Three bytes of UTF-32 are less than one unit but still count as one. The last bound, 4 *
  // 0xFFFFFFFF, needs more than 32 bits.
  for (const auto& c : cases) {
    EXPECT_EQ(EncodingTraits::GetMaxConvertedLength(c.length, c.from, c.to), c.bound);
  }
}

TEST(TrailingBlankTrimmerTest, TrimsWholeCodeUnits) {
  using namespace std::string_view_literals;
  // The sv literals keep embedded null bytes. In the case that ends with x, this byte is half a
  // UTF-16 unit and is dropped together with the blanks before it. The big-endian unit 0x2000
  // contains the byte of a space but is not a blank, so trimming by bytes would damage it.
  const struct {
    EncodingType encoding;
    std::string_view text, trimmed;
  } cases[] = {
      {Cp1252, "ab  \t"sv, "ab"sv},
      {Cp1252, " ab"sv, " ab"sv},
      {Cp1252, "   "sv, ""sv},
      {Cp1252, "a\xA0"sv, "a\xA0"sv},  // A no-break space is not a blank.
      {Utf8, ""sv, ""sv},
      {Utf16LE, "a\0 \0 \0"sv, "a\0"sv},
      {Utf16LE, "a\0 \0\t\0x"sv, "a\0"sv},
      {Utf16BE, "\0a\0 "sv, "\0a"sv},
      {Utf16BE, "\0a \0"sv, "\0a \0"sv},
      {Utf32BE, "\0\0\0a\0\0\0\t"sv, "\0\0\0a"sv},
      {kSjis, "\x83\x41 \t"sv, "\x83\x41"sv},
      {kIso2022Jp, "\x1B$B%\""sv, "\x1B$B%\"\x1B(B"sv},  // Re-encoding adds the final escape sequence.
  };
  for (const auto& c : cases) {
    TrailingBlankTrimmer trimmer(c.encoding);
    EXPECT_EQ(trimmer.Trim(c.text), c.trimmed) << EncodingTraits::GetEncodingName(c.encoding);
  }
}

}  // namespace
}  // namespace Kovra::Support
