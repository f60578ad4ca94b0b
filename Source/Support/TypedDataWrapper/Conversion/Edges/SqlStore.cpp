#include "Support/TypedDataWrapper/Conversion/Edges/SqlStore.h"

#include <algorithm>

#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/TypedDataWrapper/Conversion/Rules/Convert.h"
#include "Support/TypedDataWrapper/Conversion/Rules/HexParser.h"

namespace Kovra::Support {

bool DeclaredLength::Add(const void* data, std::size_t size) {
  if (m_maxCharacters == 0) return true;
  const auto* const bytes = static_cast<const std::uint8_t*>(data);
  // UTF-8 continuation bytes and UTF-16 low surrogates belong to the preceding character.
  if (m_encoding == EncodingType::Utf8) {
    m_characters += std::count_if(bytes, bytes + size, [](auto byte) { return (byte & 0xC0) != 0x80; });
  } else if (m_encoding == EncodingType::Utf16LE || m_encoding == EncodingType::Utf16BE) {
    const std::size_t firstHighByte = (m_size + (m_encoding == EncodingType::Utf16LE)) % 2;
    for (std::size_t i = firstHighByte; i < size; i += 2) m_characters += (bytes[i] & 0xFC) != 0xDC;
  }
  m_size += size;
  // The number of bytes is limited too. This covers the encodings whose characters aren't counted above, and
  // invalid input such as a long run of continuation bytes.
  const std::size_t longest = EncodingTraits::GetMaxBytesPerCodePoint(m_encoding);
  return std::max(m_characters, (m_size + longest - 1) / longest) <= m_maxCharacters;
}

namespace {

// Returns true if the value fits the declared length of its parameter. Characters are counted only if the
// value has enough code units to exceed the limit.
bool HasAllowedLength(const SqlData& value, const Format& format) {
  const std::size_t size = value.GetLength();
  return size / EncodingTraits::GetCodeUnitSize(format.targetEncoding) < format.maxLength ||
         DeclaredLength(format.maxLength, format.targetEncoding).Add(value.GetBuffer(), size);
}

Report Reject(Report report, SqlData& target) {
  target.SetLength(0);
  return report;
}

// Reports a truncation: as an error for a parameter, and as a warning for any other value.
Report ReportTruncation(const Format& format, SqlData& target) {
  return format.direction == Direction::CToSql ? Reject(MAKE_STRING_RIGHT_TRUNCATION_ERROR(), target)
                                               : MAKE_STRING_RIGHT_TRUNCATION();
}

}  // namespace

Report StoreText(const FormattedText& text, const Format& format, SqlData& target) {
  const std::size_t unitSize = EncodingTraits::GetCodeUnitSize(format.targetEncoding);
  target.SetConvertedLength(text.GetLength() * unitSize);
  const std::size_t limit = format.maxLength == 0 ? text.GetLength() : format.maxLength;
  target.SetLength(std::min(text.GetLength(), limit) * unitSize);
  Report report;
  const bool isWide = target.GetMetadata().IsWideCharacterType();
  const std::size_t count = text.Fit(target.GetLength() / unitSize, isWide, report);
  text.Write(count, format.targetEncoding, static_cast<std::byte*>(target.GetBuffer()));
  target.SetLength(report.IsError() ? 0 : count * unitSize);
  return report;
}

Report StoreData(DataWriter& writer, const void* data, std::size_t size, const Format& format,
                 SqlData& target) {
  DataWriter::Part part{};
  // The shift sequences of a stateful encoding can exceed GetMaxLength, so retry with a larger buffer.
  for (std::size_t capacity = writer.GetMaxLength(size);; capacity *= 2) {
    target.SetLength(capacity);
    try {
      part =
          writer.WritePrefix(data, size, {target.GetBuffer(), static_cast<std::int64_t>(target.GetLength())});
    } catch (...) {
      target.SetLength(0);
      throw;
    }
    if (!part.hasMore || target.GetLength() < capacity) break;
  }
  target.SetLength(part.length);
  target.SetConvertedLength(part.hasMore ? writer.Measure(data, size) : part.length);
  return part.hasMore || !HasAllowedLength(target, format) ? ReportTruncation(format, target) : Report();
}

Report StoreHexText(const Text& value, const Format& format, SqlData& target) {
  const std::size_t unitSize = EncodingTraits::GetCodeUnitSize(format.sourceEncoding);
  if (value.size % unitSize != 0) return Reject(MAKE_INVALID_CHAR_VALUE_FOR_CAST(), target);
  const std::size_t digitCount = value.size / unitSize;
  target.SetLength(digitCount / 2);
  const std::size_t readCount = std::min(digitCount, target.GetLength() * 2 + 1);
  auto* const bytes = static_cast<std::byte*>(target.GetBuffer());
  std::byte* end = bytes;
  HexParser parser(format.direction == Direction::CToSql);
  // Parse in chunks that fit the stack buffer of SingleByteText, so that wide characters need no allocation.
  constexpr std::size_t kChunkLength = 250;
  for (std::size_t i = 0; i < readCount; i += kChunkLength) {
    const auto* const next = static_cast<const std::byte*>(value.data) + i * unitSize;
    const SingleByteText text({next, std::min(kChunkLength, readCount - i) * unitSize},
                              format.sourceEncoding);
    end = text.IsValid() ? parser.Parse(text.Get(), end) : nullptr;
    if (end == nullptr) return Reject(MAKE_INVALID_CHAR_VALUE_FOR_CAST(), target);
  }
  target.SetLength(static_cast<std::size_t>(end - bytes));
  const bool isWhole = readCount == digitCount;
  target.SetConvertedLength(isWhole ? target.GetLength() : digitCount / 2);
  return isWhole && HasAllowedLength(target, format) ? Report() : ReportTruncation(format, target);
}

Report StoreImage(const BinaryImage& image, SqlData& target) {
  target.SetLength(image.GetSize());
  target.SetConvertedLength(image.GetSize());
  if (target.GetLength() < image.GetSize()) return Reject(MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection), target);
  std::memcpy(target.GetBuffer(), image.GetData(), image.GetSize());
  return {};
}

}  // namespace Kovra::Support
