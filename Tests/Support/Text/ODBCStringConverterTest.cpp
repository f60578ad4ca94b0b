/*
 * Checks the exchange of strings with an ODBC application, once for each of the encodings UTF-8,
 * UTF-16LE and UTF-32LE. One test reads application text by length or terminator, the others write
 * into buffers of limited size. The encoding is set for the whole process before each test and put
 * back to UTF-8 afterwards, so other tests don't depend on the last parameter.
 */
#include "Support/PlatformAbstraction/ICU/ODBCStringConverter.h"

#include <gtest/gtest.h>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"

namespace Kovra::Support {
namespace {

using namespace std::string_view_literals;

class ODBCStringConverterTest : public testing::TestWithParam<EncodingType> {
 protected:
  void SetUp() override { kovra_wstring::SetDriverManagerEncoding(GetParam()); }
  void TearDown() override { kovra_wstring::SetDriverManagerEncoding(EncodingType::Utf8); }

  // The size of a code unit in bytes: 1, 2 or 4. The tests use it to turn lengths in units into
  // bytes.
  const std::int64_t m_unit = EncodingTraits::GetCodeUnitSize(GetParam());
};

TEST_P(ODBCStringConverterTest, ReadsUpToTheLengthOrTheTerminator) {
  // The explicit length 5 keeps the characters after the embedded null. Four zero bytes at the end
  // form a terminator for even the widest unit.
  const std::string text =
      kovra_wstring(std::u16string(u"ab\0cd", 5)).GetAsString(GetParam()) + std::string(4, '\0');
  const auto read = [&](std::int64_t length, bool inBytes) {
    return ODBCStringConverter::ConvertSQLWCHARCharsToWString(text.data(), length, inBytes);
  };
  EXPECT_EQ(read(kNullTerminated, false), kovra_wstring(u"ab"));
  // The length covers all five units, but reading still stops at the null.
  EXPECT_EQ(read(5, false), kovra_wstring(u"ab"));
  EXPECT_EQ(read(1, false), kovra_wstring(u"a"));
  EXPECT_EQ(read(m_unit, true), kovra_wstring(u"a"));
  EXPECT_EQ(read(0, false), kovra_wstring(u""));
  EXPECT_TRUE(ODBCStringConverter::ConvertSQLWCHARCharsToWString(nullptr, 3, true).IsNull());
  // Three bytes are no whole number of units in UTF-16 or UTF-32. In UTF-8 every byte count is
  // valid.
  if (m_unit > 1) {
    EXPECT_THROW(read(3, true), ErrorException);
  }
}

// For every buffer size, the result consists of whole characters and a terminator, and stays inside the
// buffer.
TEST_P(ODBCStringConverterTest, TruncatesToWholeCharacters) {
  const kovra_wstring text = u"a\u20AC\U0001F600b";
  const std::string all = text.GetAsString(GetParam());
  // The prefixes end at character boundaries and grow in length, so the last one that fits in the
  // loop below is the longest.
  const kovra_wstring prefixes[] = {u"", u"a", u"a\u20AC", u"a\u20AC\U0001F600", text};

  for (std::size_t capacity = 0; capacity <= all.size() + 2 * m_unit; ++capacity) {
    SCOPED_TRACE(capacity);
    std::string expected;
    for (const kovra_wstring& prefix : prefixes) {
      const std::string candidate = prefix.GetAsString(GetParam());
      // In UTF-16 the prefixes take 0, 2, 4, 8 and 10 bytes. With a capacity of 8, the third fits
      // with its terminator (4 + 2), but the fourth would need 10 bytes.
      if (candidate.size() + m_unit <= capacity) expected = candidate;
    }
    std::string buffer(capacity + 4, '#');
    const auto length =
        ODBCStringConverter::ConvertWStringToBuffer(text, buffer.data(), capacity, GetParam());
    EXPECT_EQ(length.written, expected.size());
    EXPECT_EQ(length.full, all.size());
    // The terminator isn't part of the written length, so it is added only after that check. A
    // buffer smaller than one unit has no room even for the terminator.
    if (capacity >= static_cast<std::size_t>(m_unit)) expected.append(m_unit, '\0');
    EXPECT_EQ(buffer.substr(0, expected.size()), expected);
    EXPECT_EQ(buffer.substr(capacity), "####");
  }
}

TEST_P(ODBCStringConverterTest, WritesNullAndUnpairedSurrogates) {
  char buffer[16];
  const auto write = [&](const kovra_wstring& text, std::size_t length) {
    return ODBCStringConverter::ConvertWStringToBuffer(text, buffer, length * m_unit, GetParam());
  };
  EXPECT_EQ(write({}, 1).full, 0u);
  // An unpaired surrogate at the end of one string must not affect the next conversion.
  write(std::u16string{u'a', 0xD800}, 4);
  // A high surrogate kept from the previous call could combine with this text. Four units hold the
  // three letters and the terminator exactly, so nothing may be cut off.
  EXPECT_FALSE(write(u"abc", 4).IsTruncated());
  EXPECT_EQ(std::string_view(buffer, 4 * m_unit),
            kovra_wstring(std::u16string(u"abc\0", 4)).GetAsString(GetParam()));
}

INSTANTIATE_TEST_SUITE_P(Encodings, ODBCStringConverterTest,
                         testing::Values(EncodingType::Utf8, EncodingType::Utf16LE, EncodingType::Utf32LE),
                         [](const auto& info) {
                           std::string name = EncodingTraits::GetEncodingName(info.param);
                           // GoogleTest doesn't allow hyphens in the names of parameterized tests.
                           std::erase(name, '-');
                           return name;
                         });

}  // namespace
}  // namespace Kovra::Support
