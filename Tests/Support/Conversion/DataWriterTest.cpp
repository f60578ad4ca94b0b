/*
 * Verifies that a long text fetched piece by piece adds up to the same bytes as encoding it in one
 * go. ICU supplies the expected bytes, and JoinParts plays the application that calls the writer
 * until nothing is left. The test repeats this for several encodings and for each buffer size from
 * two code units to slightly more than the whole value.
 */
#include "Support/TypedDataWrapper/Conversion/Edges/DataWriter.h"

#include <gtest/gtest.h>
#include <sqlext.h>
#include <unicode/ucnv.h>

#include <string>

#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::Support {
namespace {

std::string EncodeWithIcu(const std::string& utf8, const char* encoding) {
  // Four bytes for each UTF-8 byte are enough even for UTF-32, where a one-byte character grows to
  // four.
  std::string encoded(4 * utf8.size(), '\0');
  UErrorCode status = U_ZERO_ERROR;
  encoded.resize(ucnv_convert(encoding, "UTF-8", encoded.data(), static_cast<std::int32_t>(encoded.size()),
                              utf8.data(), static_cast<std::int32_t>(utf8.size()), &status));
  return encoded;
}

// Concatenates the parts as applications do: they assume that a truncated part fills the buffer up to its
// terminator. `size` is the length of the whole value.
std::string JoinParts(DataWriter& writer, const std::string& text, std::size_t capacity, std::size_t unitSize,
                      std::size_t size) {
  std::string joined;
  for (bool hasMore = true; hasMore;) {
    // The extra '#' lies just past the capacity given to the writer and reveals a write beyond the
    // end.
    std::string buffer(capacity + 1, '#');
    const TargetBuffer target(buffer.data(), static_cast<std::int64_t>(capacity));
    // An empty result selects the first call, so a truncated part must hold at least one code unit
    // or the loop would start over forever. The capacity must therefore be two units or more.
    const auto part = joined.empty() ? writer.WriteFirstPart(text.data(), text.size(), target)
                                     : writer.WriteNextPart(target);
    hasMore = part.hasMore;
    // The part and the rest together must equal what was still outstanding before this call.
    EXPECT_EQ(part.length + (hasMore ? writer.GetRestLength() : 0), size - joined.size());
    // With 11 bytes and 4-byte units, two whole units fit; one is the terminator, so the part is 4
    // bytes long.
    const std::size_t length = hasMore ? (capacity / unitSize - 1) * unitSize : part.length;
    EXPECT_EQ(buffer.substr(length, unitSize) + buffer.back(), std::string(unitSize, '\0') + '#');
    joined += buffer.substr(0, length);
  }
  return joined;
}

TEST(DataWriter, EveryPartButTheLastFillsTheBuffer) {
  const auto source = SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(SQL_VARCHAR);
  source->SetEncoding(EncodingType::Utf8);
  constexpr auto kIso2022Japanese = EncodingType{17}, kShiftJis = EncodingType{18},
                 kEucJapanese = EncodingType{19};
  const struct {
    EncodingType encoding;
    const char* sample;
  } cases[] = {{EncodingType::Utf8, "a😀ü😀😀世"},    {EncodingType::Utf16LE, "a😀ü😀😀世"},
               {EncodingType::Utf16BE, "a😀ü😀😀世"}, {EncodingType::Utf32LE, "a😀ü😀😀世"},
               {kShiftJis, "a世界bcあ"},           {kEucJapanese, "a世界bc丂"},
               {kIso2022Japanese, "a世界bcあ"}};
  for (const auto& [encoding, sample] : cases) {
    const char* const name = EncodingTraits::GetEncodingName(encoding);
    const std::size_t unitSize = EncodingTraits::GetCodeUnitSize(encoding);
    std::string text;
    while (text.size() < 200) text += sample;
    const std::string expected = EncodeWithIcu(text, name);
    // One writer serves all capacities, so WriteFirstPart must also discard the state of the
    // previous run.
    DataWriter writer(*source, SqlCTypeMetadataFactory(encoding).CreateNewSqlCTypeMetadata(SQL_C_CHAR));
    for (std::size_t capacity = 2 * unitSize; capacity < expected.size() + 10; ++capacity) {
      ASSERT_EQ(JoinParts(writer, text, capacity, unitSize, expected.size()), expected)
          << name << " in " << capacity << " bytes";
    }
  }
}

}  // namespace
}  // namespace Kovra::Support
