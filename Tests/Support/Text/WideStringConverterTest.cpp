/*
 * Compares the string conversions with those of ICU, which the Icu helper calls directly. Random
 * text, corrupted bytes, a range of buffer sizes and all code points go through both paths, and
 * the results must agree byte for byte. Where the two differ by design, on default-ignorable
 * characters, the tests remove or skip the input first. Fixed cases then cover what has no such
 * comparison: UTF-16LE copying, the search for a terminator, single-byte text, an encoding without
 * a converter, and concurrent use.
 */
#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"

#include <gtest/gtest.h>
#include <unicode/uchar.h>
#include <unicode/ucnv.h>
#include <unicode/utf16.h>

#include <memory>
#include <thread>
#include <utility>
#include <vector>

#include "RandomText.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/PlatformAbstraction/ICU/Transcoder.h"

namespace Kovra::Support {
namespace {

constexpr EncodingType kKoi8R{66}, kUnknownToIcu{119};

// Encodings that have a transcoder, followed by four that only ICU converts.
constexpr EncodingType kEncodings[] = {
    EncodingType::Utf8,
    EncodingType::Utf16BE,
    EncodingType::Utf32LE,
    EncodingType::Utf32BE,
    EncodingType::Latin1,
    EncodingType::Cp1252,
    EncodingType::Ibm5348,
    EncodingType::UsAscii,
    kSjis,
    kIso2022Jp,
    kKoi8R,
};

// Calls ICU directly, to provide the expected results.
class Icu {
 public:
  explicit Icu(EncodingType encoding)
      : m_converter(ucnv_open(EncodingTraits::GetEncodingName(encoding), &m_status), &ucnv_close) {}

  std::u16string Decode(const std::string& bytes) {
    std::u16string text(bytes.size() * 2 + 8, u'\0');
    m_status = U_ZERO_ERROR;
    text.resize(
        ucnv_toUChars(m_converter.get(), text.data(), text.size(), bytes.data(), bytes.size(), &m_status));
    return text;
  }

  // Fills `buffer` and returns the length of the untruncated result.
  std::size_t Encode(const std::u16string& text, std::string& buffer) {
    // A buffer that is too small leaves an overflow error here, although ICU still returns the
    // full length. ICU functions do nothing when they are given a failed status, so it must be
    // reset before the next call.
    m_status = U_ZERO_ERROR;
    return ucnv_fromUChars(m_converter.get(), buffer.data(), buffer.size(), text.data(), text.size(),
                           &m_status);
  }

 private:
  // Must be declared before m_converter: members are initialized in this order, and ucnv_open
  // reads and writes the status.
  UErrorCode m_status = U_ZERO_ERROR;
  std::unique_ptr<UConverter, decltype(&ucnv_close)> m_converter;
};

// ICU drops a default-ignorable character if the target encoding lacks it, whereas the transcoders write a
// substitution character. The comparisons with ICU therefore exclude these characters.
bool IsIgnorable(char32_t c) { return u_hasBinaryProperty(c, UCHAR_DEFAULT_IGNORABLE_CODE_POINT); }

void EraseIgnorable(std::u16string& text) {
  for (std::size_t next = 0; next < text.size();) {
    const std::size_t start = next;
    char32_t c;
    U16_NEXT(text.data(), next, text.size(), c);
    // std::exchange moves `next` back to `start` and returns its old value, which gives the number
    // of units to erase. For U+00AD at index 1, `next` goes from 2 to 1 and one unit is removed,
    // so the scan goes on with the character that slid into its place.
    if (IsIgnorable(c)) text.erase(start, std::exchange(next, start) - start);
  }
}

TEST(WideStringConverterTest, DecodesAsIcuDoes) {
  RandomText random;
  for (const EncodingType encoding : kEncodings) {
    SCOPED_TRACE(EncodingTraits::GetEncodingName(encoding));
    Icu icu(encoding);
    for (int i = 0; i < 3000; ++i) {
      std::string bytes = kovra_wstring(random.Make(random.Pick(60), false)).GetAsString(encoding);
      if (i % 2 == 0 && !bytes.empty()) {  // Corrupt half of the strings.
        // The remainder is less than the size, so at least one byte stays: for 2 bytes and a pick
        // of 3, one is cut. A cut may fall inside a character, which is wanted here.
        bytes.resize(bytes.size() - random.Pick(4) % bytes.size());
        const std::string garbage = random.MakeBytes(random.Pick(5));
        bytes.replace(random.Pick(bytes.size() + 1), random.Pick(3), garbage);
      }
      ASSERT_EQ(kovra_wstring(bytes.data(), bytes.size(), encoding).GetView(), icu.Decode(bytes));
    }
  }
}

TEST(WideStringConverterTest, EncodesAsIcuDoesForEveryBufferSize) {
  RandomText random;
  for (const EncodingType encoding : kEncodings) {
    SCOPED_TRACE(EncodingTraits::GetEncodingName(encoding));
    Icu icu(encoding);
    for (int i = 0; i < 300; ++i) {
      std::u16string text = random.Make(random.Pick(60), i % 2 == 0);
      // If there is no transcoder, both sides use ICU and treat these characters alike. UTF-8 can
      // encode them all, so nothing is dropped there either.
      if (GetTranscoder(EncodingType::Utf16LE, encoding) && encoding != EncodingType::Utf8)
        EraseIgnorable(text);
      const std::size_t full = WideStringConverter::GetEncodedLength(text, encoding);
      // The capacities run from no room at all, through cuts at all byte positions, to an exact
      // fit and one spare byte. A cut may split a character: the bytes are still written up to the
      // capacity.
      for (std::size_t capacity = 0; capacity <= full + 1; ++capacity) {
        std::string expected(capacity, '\0');
        ASSERT_EQ(icu.Encode(text, expected), full);
        std::string buffer(capacity, '\0');
        const auto length = WideStringConverter::ConvertFromWString(text, buffer.data(), capacity, encoding);
        ASSERT_EQ(length.full, full);
        ASSERT_EQ(length.written, std::min(full, capacity));
        buffer.resize(length.written);
        expected.resize(length.written);
        ASSERT_EQ(buffer, expected);
      }
    }
  }
}

TEST(WideStringConverterTest, EncodesEveryCharacterAsIcuDoes) {
  for (const EncodingType encoding : {EncodingType::Latin1, EncodingType::Cp1252, EncodingType::Utf8}) {
    Icu icu(encoding);
    for (char32_t c = 0; c <= 0x10FFFF; ++c) {
      if (encoding != EncodingType::Utf8 && IsIgnorable(c)) continue;
      std::u16string text;
      // 0xD7C0 is 0xD800 - (0x10000 >> 10). For U+1F600 the high surrogate is 0xD7C0 + 0x7D =
      // 0xD83D and the low one 0xDC00 | 0x200 = 0xDE00. Values from 0xD800 to 0xDFFF go in as lone
      // surrogates.
      if (c >= 0x10000) text += static_cast<char16_t>(0xD7C0 + (c >> 10));
      text += static_cast<char16_t>(c >= 0x10000 ? 0xDC00 | (c & 0x3FF) : c);
      std::string expected(8, '\0');
      expected.resize(icu.Encode(text, expected));
      ASSERT_EQ(kovra_wstring(text).GetAsString(encoding), expected) << std::hex << static_cast<unsigned>(c);
    }
  }
}

TEST(WideStringConverterTest, CopiesUtf16WithoutValidation) {
  char buffer[6] = "#####";
  const auto length = WideStringConverter::ConvertFromWString(u"abc", buffer, 5, EncodingType::Utf16LE);
  // Only whole code units are copied: 5 bytes hold two of them, and the fifth byte keeps its "#".
  // The encodings compared with ICU above fill the buffer to its last byte instead.
  EXPECT_EQ(length.written, 4u);
  EXPECT_EQ(length.full, 6u);
  EXPECT_EQ(std::string_view(buffer, 5), std::string_view("a\0b\0#", 5));
  // The lone surrogate 0xD800 is kept as it is, and the odd fifth byte is dropped.
  EXPECT_EQ(kovra_wstring("a\0\x00\xD8z", 5, EncodingType::Utf16LE),
            kovra_wstring(std::u16string{u'a', 0xD800}));
}

TEST(WideStringConverterTest, FindsTheTerminator) {
  for (const EncodingType encoding : {EncodingType::Utf8, EncodingType::Utf16LE, EncodingType::Utf16BE,
                                      EncodingType::Utf32LE, EncodingType::Utf32BE, kSjis}) {
    // U+0100 puts a zero byte next to another one. In UTF-16BE the bytes end 01 00 00 00 00 63, so
    // a plain search for two zero bytes would stop at offset 5, but the terminator starts at 6.
    const std::string text = kovra_wstring(std::u16string(u"ab\u0100\0c", 5)).GetAsString(encoding);
    const std::size_t expected = kovra_wstring(u"ab\u0100").GetAsString(encoding).size();
    EXPECT_EQ(WideStringConverter::GetNulTerminatedStringLength(text.data(), encoding), expected);
    // Shifts the text by one byte, so the search must count units from the start of the text, not
    // from aligned addresses.
    const std::string unaligned = 'x' + text;
    EXPECT_EQ(WideStringConverter::GetNulTerminatedStringLength(unaligned.data() + 1, encoding), expected);
  }
}

TEST(WideStringConverterTest, WidensAndNarrowsSingleBytes) {
  using namespace std::string_view_literals;
  char buffer[9] = "########";
  EXPECT_TRUE(WideStringConverter::WidenSingleByteText("12", buffer, 6, EncodingType::Utf16BE, true));
  EXPECT_EQ(std::string_view(buffer, 8), "\0001\0002\0\0##"sv);
  // Two characters and a terminator need 6 bytes. On failure no partial text stays behind: the
  // digits of the previous call are gone.
  EXPECT_FALSE(WideStringConverter::WidenSingleByteText("12", buffer, 5, EncodingType::Utf16BE, true));
  EXPECT_EQ(std::string_view(buffer, 8), "\0\0\0\0\0\0##"sv);

  const auto narrow = [&](std::string_view text, EncodingType encoding, std::size_t capacity) {
    return WideStringConverter::NarrowToSingleByteText(text.data(), text.size(), encoding, buffer, capacity);
  };
  // The capacity includes the terminator, so two characters need 3 bytes. A character above 0xFF
  // fails whatever the capacity, as "1\1" does, which is U+0131.
  EXPECT_TRUE(narrow("1\0\xE9\0"sv, EncodingType::Utf16LE, 3));
  EXPECT_STREQ(buffer, "1\xE9");
  EXPECT_TRUE(narrow("\0\0\0007"sv, EncodingType::Utf32BE, 2));
  EXPECT_STREQ(buffer, "7");
  EXPECT_FALSE(narrow("1\0002\0"sv, EncodingType::Utf16LE, 2));
  EXPECT_FALSE(narrow("1\1"sv, EncodingType::Utf16LE, 3));
}

TEST(WideStringConverterTest, RejectsEncodingsThatIcuLacks) {
  try {
    kovra_wstring("a", 1, kUnknownToIcu);
    FAIL();
  } catch (const ErrorException& exception) {
    EXPECT_EQ(exception.GetMessageKey(), kovra_wstring(u"ICUCreateUConverterErr"));
    EXPECT_EQ(exception.GetMessageParams().at(0), kovra_wstring(u"td_kanjieuc_0u"));
  }
}

TEST(WideStringConverterTest, IsThreadSafe) {
  // Only ICU converts kSjis, and a UConverter must not be used by two threads at once, so this
  // encoding puts the conversion to the test.
  const kovra_wstring text = u"\u30A2\u30A4abc";
  const std::string expected = text.GetAsString(kSjis);
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      for (int k = 0; k < 500; ++k) {
        ASSERT_EQ(text.GetAsString(kSjis), expected);
        ASSERT_EQ(kovra_wstring(expected.data(), expected.size(), kSjis), text);
      }
    });
  }
  // The threads use `text` and `expected` by reference, so they must end before these go out of
  // scope.
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace Kovra::Support
