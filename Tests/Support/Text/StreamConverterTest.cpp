/*
 * Checks converters that process text in pieces. A caller sets a target buffer, supplies source
 * chunks while no input is pending, and calls Convert until it returns the number of bytes
 * written; a negative result asks for more input. A last call with true marks the end of the text.
 * The helper Stream follows this protocol for given chunk and buffer sizes, and most tests compare
 * its result with a conversion in one step.
 */
#include "Support/PlatformAbstraction/ICU/StreamConverter.h"

#include <gtest/gtest.h>

#include "RandomText.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/kovra_wstring.h"

namespace Kovra::Support {
namespace {

constexpr EncodingType kIso2022Kr{22};

// Converts `text` in chunks of `chunkSize` bytes into buffers of `bufferSize` bytes, as when an application
// reads a long value in parts. Returns the concatenated buffers.
std::string Stream(IStreamConverter& converter, const std::string& text, std::size_t chunkSize,
                   std::size_t bufferSize, std::size_t terminatorSize = 0) {
  std::string result;
  std::size_t position = 0;
  // Each pass fills one buffer. The inner loop supplies chunks until Convert reports that this
  // buffer is finished.
  for (bool isDone = false; !isDone;) {
    std::string buffer(bufferSize + 4, '#');
    converter.SetTarget(buffer.data(), bufferSize);
    std::int64_t written = -1;
    while (written < 0) {
      if (!converter.HasPendingInput()) {
        if (position == text.size()) {
          // All input has been handed over, so this call ends the text. If input is still pending
          // afterwards, the buffer was too small and another pass must fetch the rest.
          written = converter.Convert(true);
          isDone = !converter.HasPendingInput();
          break;
        }
        // SetSource returns how many bytes it took, and only these may be skipped.
        position += converter.SetSource(text.data() + position, std::min(chunkSize, text.size() - position));
      }
      // After a negative result the target isn't set again, so the next chunk continues in the
      // same buffer.
      written = converter.Convert(false);
    }
    EXPECT_LE(written + terminatorSize, bufferSize);
    EXPECT_EQ(buffer.substr(bufferSize), "####");
    // The terminator follows the written bytes and isn't included in their count.
    EXPECT_EQ(buffer.substr(written, terminatorSize), std::string(terminatorSize, '\0'));
    result.append(buffer, 0, written);
    // One byte grows to at most four, as from UTF-8 to UTF-32. The extra 16 bytes leave room for
    // escape sequences, even if the text is empty.
    if (result.size() > 4 * text.size() + 16) return "The conversion doesn't terminate";
  }
  return result;
}

TEST(StreamConverterTest, ResultIsIndependentOfChunkAndBufferSizes) {
  const struct {
    EncodingType from, to;
  } pairs[] = {
      {EncodingType::Utf8, EncodingType::Utf16LE},
      {EncodingType::Utf16LE, EncodingType::Utf8},
      {EncodingType::Utf16BE, EncodingType::Utf8},
      {EncodingType::Utf8, EncodingType::Utf32BE},
      {EncodingType::Utf8, EncodingType::Utf8},
      {EncodingType::Utf16LE, EncodingType::Utf16LE},
      // ICU converts the remaining pairs.
      {EncodingType::Utf16LE, EncodingType::Utf32LE},
      {EncodingType::Utf32LE, EncodingType::Utf16BE},
      {EncodingType::Utf8, kSjis},
      {kSjis, EncodingType::Utf8},
      {EncodingType::Utf16LE, kIso2022Jp},
  };
  // The sample has characters of one to four UTF-8 bytes. The random text exceeds all internal buffers.
  const std::u16string sample = u"a\u00E9\u20AC\U0001F600\u30A2b\u30A4";
  // The sample stands at both ends, so characters of every length also meet the start and the end
  // of the text. Unpaired surrogates are left out because valid UTF-8 can't represent them.
  std::u16string text = sample + RandomText().Make(5000, false) + sample;
  for (const auto& pair : pairs) {
    SCOPED_TRACE(std::string(EncodingTraits::GetEncodingName(pair.from)) + " to " +
                 EncodingTraits::GetEncodingName(pair.to));
    const std::string source = kovra_wstring(text).GetAsString(pair.from);
    // The expected text is decoded from the source bytes instead of taken from the original
    // string, because an encoding such as Shift-JIS can't hold every character of it.
    const std::string expected = kovra_wstring(source.data(), source.size(), pair.from).GetAsString(pair.to);
    for (const bool terminates : {false, true}) {
      const std::size_t unitSize = EncodingTraits::GetCodeUnitSize(pair.to);
      // One converter serves all size combinations, so each run also verifies that the previous
      // one left no state behind.
      const auto converter = StreamConverterFactory::CreateStreamConverter(pair.from, pair.to, terminates);
      for (const std::size_t chunkSize : {1, 2, 3, 4, 5, 7, 64, 1000, 100000}) {
        for (const std::size_t bufferSize : {1, 2, 3, 5, 8, 11, 12, 13, 63, 200, 4096, 100000}) {
          // For UTF-16 output the limit is 8 + 2 = 10 bytes, so 11 is the smallest size in the
          // list that runs.
          if (terminates && bufferSize < 8 + unitSize) continue;  // A character may not fit.
          ASSERT_EQ(Stream(*converter, source, chunkSize, bufferSize, terminates * unitSize), expected)
              << chunkSize << " " << bufferSize << " " << terminates;
        }
      }
    }
  }
}

TEST(StreamConverterTest, WritesTheInitialEscapeSequenceOnce) {
  const auto converter = StreamConverterFactory::CreateStreamConverter(EncodingType::Utf8, kIso2022Kr, false);
  // There is no input, yet the four bytes of the sequence must come out one by one through buffers
  // of a single byte.
  EXPECT_EQ(Stream(*converter, "", 1, 1), "\x1B$)C");
}

TEST(StreamConverterTest, KeepsCharactersWholeInTerminatedBuffers) {
  const auto converter =
      StreamConverterFactory::CreateStreamConverter(EncodingType::Utf16LE, EncodingType::Utf8, true);
  const kovra_wstring text = u"\u20AC";
  converter->SetSource(text.GetView().data(), text.GetLengthInBytes());
  char buffer[5] = "####";
  converter->SetTarget(buffer, 3);
  // The euro sign needs three bytes and the terminator one. Three bytes are too few, so only the
  // terminator is written. The result is 0 and not negative, because the converter needs a new
  // buffer rather than more input.
  EXPECT_EQ(converter->Convert(false), 0);
  EXPECT_STREQ(buffer, "");
  EXPECT_TRUE(converter->HasPendingInput());
  // The source isn't set again: the converter still holds the character and delivers it now.
  converter->SetTarget(buffer, 4);
  EXPECT_EQ(converter->Convert(true), 3);
  EXPECT_STREQ(buffer, "\u20AC");
  EXPECT_FALSE(converter->HasPendingInput());
}

TEST(StreamConverterTest, ResetDiscardsAPartialCharacter) {
  for (const EncodingType to : {EncodingType::Utf16BE, kSjis}) {
    const auto converter = StreamConverterFactory::CreateStreamConverter(EncodingType::Utf8, to, false);
    char buffer[8];
    // These are the first two of the three bytes of a euro sign. Without the reset they would be
    // joined to the text that follows.
    converter->SetSource("\xE2\x82", 2);
    converter->SetTarget(buffer, sizeof buffer);
    EXPECT_EQ(converter->Convert(false), -1);
    converter->Reset();
    EXPECT_EQ(Stream(*converter, "ab", 2, 8), kovra_wstring(u"ab").GetAsString(to));
  }
}

TEST(StreamConverterTest, TranscoderRejectsInvalidInputThatIcuSubstitutes) {
  const auto create = [] {
    return StreamConverterFactory::CreateStreamConverter(EncodingType::Utf8, EncodingType::Utf16LE, false);
  };
  auto converter = create();
  // The lambda refers to the variable, so it uses the new converter after the assignment further
  // down. It decodes just the first two bytes of the output, which is one UTF-16 unit.
  const auto convert = [&](std::string_view text, std::size_t chunkSize) {
    return kovra_wstring(Stream(*converter, std::string(text), chunkSize, 16).data(), 2,
                         EncodingType::Utf16LE);
  };
  // The reported bytes depend on the end of the chunk. With chunks of three bytes C0 comes last
  // and is reported alone, with chunks of four the z behind it is included as 7A. A lone E2 still
  // waits for its next byte, so the z from the following chunk is reported with it.
  const struct {
    const char* text;
    std::size_t chunkSize;
    const char* hex;
  } cases[] = {{"ab\xC0z", 3, "C0"}, {"ab\xC0z", 4, "C07A"},    {"ab\xE2zzz", 3, "E27A"},
               {"caf\xE9", 4, "E9"}, {"ab\xE2\x82", 1, "E282"}, {"ab\xE2\x82", 4, "E282"}};
  for (const auto& c : cases) {
    try {
      convert(c.text, c.chunkSize);
      ADD_FAILURE() << c.hex;
    } catch (const ErrorException& exception) {
      EXPECT_EQ(exception.GetMessageKey(), kovra_wstring(u"ICUBadInputErr"));
      EXPECT_EQ(exception.GetMessageParams(), (MessageParameters{Utf8ToWString(c.hex), u"UTF-8"}));
    }
    EXPECT_EQ(convert("a", 1), kovra_wstring(u"a"));  // The converter is usable after the error.
  }
  // The switch is static and is followed by a new converter. It is turned on again at the end,
  // because other tests in this process would otherwise run with it off.
  StreamConverterFactory::SetUseOptimized(false);
  converter = create();
  for (const char* const text : {"\xC0", "\xE9", "\xE2\x82"})
    EXPECT_EQ(convert(text, 1), kovra_wstring(u"\uFFFD")) << text;
  StreamConverterFactory::SetUseOptimized(true);
}

}  // namespace
}  // namespace Kovra::Support
