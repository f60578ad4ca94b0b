/*
 * Checks how TextIn reads caller strings and how TextOut and ValueOut write into caller buffers,
 * including truncation, reported lengths and refused arguments. The sweep over buffer sizes
 * derives the expected bytes from the encoded text and uses GuardedBuffer to notice writes outside
 * the given range. The encoding of wide text is a static setting of kovra_wstring, so tests that
 * change it save the old value and put it back at the end.
 */
#include "ODBC/Arguments.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>

#include "ODBC/ODBCDiagnostics/DiagManager.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/PlatformAbstraction/ICU/ICUUtils.h"
#include "TestMessages.h"

namespace Kovra::ODBC {
namespace {

using enum TextForm;

// A buffer at an unaligned address, surrounded by guard bytes that must not be written.
class GuardedBuffer {
 public:
  // The size may be at most 183, which is 200 bytes less the 17 in front; a larger one would put
  // the start of the rear guard in IsIntact past the end of the array.
  explicit GuardedBuffer(std::size_t size) : m_size(size) { m_bytes.fill(kGuard); }
  char* Get() { return m_bytes.data() + kOffset; }
  bool IsIntact() const {
    const auto isGuard = [](char c) { return c == kGuard; };
    return std::all_of(m_bytes.begin(), m_bytes.begin() + kOffset, isGuard) &&
           std::all_of(m_bytes.begin() + kOffset + m_size, m_bytes.end(), isGuard);
  }
  std::string GetBytes(std::size_t count) { return {Get(), count}; }

 private:
  static constexpr char kGuard = '\x5A';
  // Odd, so that Get() returns an odd address: the array follows an aligned std::size_t and thus
  // starts at an even one.
  static constexpr std::size_t kOffset = 17;
  std::size_t m_size;
  std::array<char, 200> m_bytes;
};

// For every buffer size, the output must be as many whole characters as fit, followed by a terminator.
TEST(TextOut, WritesWholeCharactersIntoEveryBuffer) {
  const kovra_wstring texts[] = {u"", u"a", u"Zürich", u"\U0001F600x\U0001F600", u"日本\U00020BB7語", {}};
  const struct {
    TextForm form;
    EncodingType encoding;
  } kinds[] = {{Wide, EncodingType::Utf16LE}, {Wide, EncodingType::Utf8},
               {Wide, EncodingType::Utf32LE}, {Ansi, EncodingType::Utf8},
               {Ansi, EncodingType::Latin1},  {Ansi, ICUUtils::GetEncodingEnum("Shift_JIS")}};
  const EncodingType saved = kovra_wstring::GetDriverManagerEncoding();
  for (const auto& [form, encoding] : kinds) {
    if (form == Wide) kovra_wstring::SetDriverManagerEncoding(encoding);
    const std::size_t unit = EncodingTraits::GetCodeUnitSize(encoding);
    for (const kovra_wstring& text : texts) {
      const std::string whole = text.GetAsString(encoding);
      // For u"a" in UTF-16LE the sizes run from 0 to 6, odd ones included, and the text fits with
      // its terminator from 4 on.
      for (std::size_t size = 0; size <= whole.size() + 2 * unit; ++size) {
        SCOPED_TRACE(testing::Message()
                     << text.GetAsUtf8() << " encoding " << int(encoding) << " size " << size);
        std::string expected;
        for (std::size_t i = 0; i < whole.size();) {
          std::size_t next = 0;  // the end of the character that starts at byte i
          // Takes longer prefixes until one encodes to more than i bytes. A prefix that ends in a
          // high surrogate is skipped, as it holds half a character: U+1F600 starts with 0xD83D,
          // which masks to 0xD800, so only two units give its 4 UTF-8 bytes.
          for (std::int32_t units = 1; next <= i; ++units)
            if ((text[units - 1] & 0xFC00) != 0xD800)
              next = text.Substr(0, units).GetAsString(encoding).size();
          // The terminator must fit as well. With u"Zürich" in UTF-8 and size 3, Z ends at byte 1
          // and fits, but ü ends at 3 and would need 4 bytes, so only Z is expected.
          if (next + unit > size) break;
          expected = whole.substr(0, i = next);
        }

        GuardedBuffer buffer(size);
        SQLINTEGER length = -1;
        ValueOut out(form, buffer.Get(), static_cast<SQLINTEGER>(size), &length);
        out.SetAnsiEncoding(encoding);
        EXPECT_EQ(out.Write(text), whole.size() + unit <= size);
        EXPECT_TRUE(buffer.IsIntact());
        // The length is that of the whole text without its terminator, even if the output was cut,
        // so a caller can tell how much space it needs.
        EXPECT_EQ(length, static_cast<SQLINTEGER>(whole.size()));
        if (size >= unit) {
          EXPECT_EQ(buffer.GetBytes(expected.size() + unit), expected + std::string(unit, '\0'));
        }
      }
    }
  }
  kovra_wstring::SetDriverManagerEncoding(saved);
}

TEST(TextOut, CountsWideLengthsInCharacters) {
  const EncodingType saved = kovra_wstring::GetDriverManagerEncoding();
  kovra_wstring::SetDriverManagerEncoding(EncodingType::Utf16LE);
  SQLWCHAR name[4];
  SQLSMALLINT length;
  // The terminator takes one of the four characters, so only abc remains; the 8 bytes compared are
  // three characters and the terminator.
  EXPECT_FALSE(TextOut(name, SQLSMALLINT{4}, &length).Write(u"abcd"));
  EXPECT_EQ(length, 4);
  EXPECT_EQ(std::memcmp(name, u"abc", 8), 0);
  EXPECT_TRUE(TextOut(name, SQLSMALLINT{4}, &length).Write(u"xyz"));
  EXPECT_EQ(std::memcmp(name, u"xyz", 8), 0);
  kovra_wstring::SetDriverManagerEncoding(saved);
}

TEST(TextOut, ReportsAClampedLengthWithoutABuffer) {
  SQLSMALLINT length;
  SQLCHAR* const none = nullptr;
  // Without a buffer nothing counts as truncated, so Write returns true. The 100,000 characters
  // exceed the range of SQLSMALLINT, so the length stops at its maximum.
  EXPECT_TRUE(TextOut(none, SQLSMALLINT{0}, &length).Write(kovra_wstring(std::u16string(100'000, u'x'))));
  EXPECT_EQ(length, 32767);
}

TEST(TextOut, RefusesNegativeBufferLengths) {
  SQLCHAR buffer[10];
  SQLINTEGER length;
  for (SQLINTEGER capacity : {SQL_NTS, SQL_IS_POINTER, -1, INT_MIN})
    EXPECT_THROW(TextOut(buffer, capacity, &length).Write(u"x"), ErrorException) << capacity;
}

TEST(TextIn, ReadsTerminatedCountedAndNullStrings) {
  const EncodingType saved = kovra_wstring::GetDriverManagerEncoding();
  kovra_wstring::SetDriverManagerEncoding(EncodingType::Utf16LE);
  const auto read = [](auto* text, SQLINTEGER length) {
    using Char = std::conditional_t<sizeof *text == 1, SQLCHAR, SQLWCHAR>;
    return TextIn(reinterpret_cast<const Char*>(text), length).Read(EncodingType::Latin1);
  };
  EXPECT_EQ(read("Z\xFCrich", SQL_NTS), u"Zürich");
  EXPECT_EQ(read("SELECT 1", sizeof "SELECT 1"), u"SELECT 1");
  EXPECT_EQ(read("Z\xFCrich", 2), u"Zü");
  EXPECT_EQ(read(u"Zürich", SQL_NTS), u"Zürich");
  EXPECT_EQ(read(u"Zürich", 2), u"Zü");
  EXPECT_EQ(read(u"ab\0cd", 5), u"ab");
  EXPECT_EQ(read("", 0), u"");
  // A null pointer gives a null string whatever the length, even a negative one that is refused
  // for real text.
  EXPECT_TRUE(read(static_cast<const char*>(nullptr), 5).IsNull());
  EXPECT_TRUE(read(static_cast<const char16_t*>(nullptr), -7).IsNull());
  EXPECT_THROW(read("abc", -1), ErrorException);
  EXPECT_THROW(read(u"abc", -2), ErrorException);
  kovra_wstring::SetDriverManagerEncoding(saved);
}

TEST(TextIn, RefusesTextInAnotherEncoding) {
  const auto read = [](const char* text, SQLINTEGER length) {
    return TextIn(reinterpret_cast<const SQLCHAR*>(text), length).Read(EncodingType::Utf8);
  };
  EXPECT_THROW(read("M\xFCller", SQL_NTS), ErrorException);
  EXPECT_THROW(read("M\xFC", 2), ErrorException);
  // A genuine U+FFFD must neither hide the bad byte after it nor, as the next check shows, be
  // refused itself.
  EXPECT_THROW(read("\uFFFDM\xFC", SQL_NTS), ErrorException);
  EXPECT_EQ(read("M\uFFFDller", SQL_NTS), u"M\uFFFDller");
  EXPECT_EQ(read("Ada\0\xFC", 5), u"Ada");
}

TEST(ValueOut, WritesNumbersAtTheirOwnWidth) {
  TestMessages messages;
  DiagManager diagnostics(messages);
  const struct {
    AttributeData value;
    std::size_t size;
  } cases[] = {{AttributeData(std::int16_t{-2}), 2},           {AttributeData(std::uint16_t{0xFFFE}), 2},
               {AttributeData(std::int32_t{-2}), 4},           {AttributeData(std::uint32_t{0xFFFFFFFE}), 4},
               {AttributeData(std::int64_t{-2}), 8},           {AttributeData(std::uint64_t(-2)), 8},
               {AttributeData(reinterpret_cast<void*>(-2)), 8}};
  for (const auto& [value, size] : cases) {
    GuardedBuffer buffer(size);
    SQLINTEGER length;
    // The capacity of 0 must not matter, since a number is written at the width of its type.
    ValueOut(Wide, buffer.Get(), 0, &length).WriteData(value, diagnostics);
    EXPECT_TRUE(buffer.IsIntact());
    EXPECT_EQ(length, static_cast<SQLINTEGER>(size));
    // In little-endian order, -2 is one byte 0xFE followed by 0xFF up to the full width.
    EXPECT_EQ(buffer.GetBytes(size), "\xFE" + std::string(size - 1, '\xFF'));
  }
}

}  // namespace
}  // namespace Kovra::ODBC
