#include "Support/TypedDataWrapper/Conversion/Edges/DataWriter.h"

#include "Support/BytesToHex.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/TypedDataWrapper/Conversion/Rules/FormattedText.h"
#include "Support/TypedDataWrapper/TextOptions.h"
#include "Support/TypedDataWrapper/TypeMetadata.h"
#include "Support/kovra_wstring.h"

namespace Kovra::Support {

DataWriter::DataWriter(const TypeMetadata& source, const TypeMetadata& target)
    : m_isTerminated(target.IsCharacterData() && target.GetTDWType() <= TDW_C_GUID),
      m_sourceEncoding(source.GetEncoding()),
      m_encoding(target.GetEncoding()) {
  if (target.IsBinaryType()) {
    if (!source.IsCharacterData() || !g_textOptions.recodeTextAsBinary) return;
    m_encoding = source.IsWideCharacterType() ? kovra_wstring::GetSqlWCharDataEncoding()
                                              : kovra_wstring::GetSqlCharDataEncoding();
  }
  // A SQL_C_BINARY parameter is copied unchanged, even if its SQL type is a character type.
  if (source.GetTDWType() == TDW_C_BINARY) return;
  m_unitSize = EncodingTraits::GetCodeUnitSize(m_encoding);
  if (!source.IsCharacterData()) {
    m_kind = Kind::Hex;
  } else if (m_sourceEncoding == m_encoding ||
             (m_sourceEncoding == EncodingType::UsAscii && EncodingTraits::IsAsciiCompatible(m_encoding))) {
    m_sourceUnitSize = m_unitSize;
  } else {
    m_kind = Kind::Recode;
    m_transcoder = StreamConverterFactory::FindTranscoder(m_sourceEncoding, m_encoding);
    m_converter = StreamConverterFactory::CreateStreamConverter(m_sourceEncoding, m_encoding, m_isTerminated);
  }
  m_copiesBytes = m_kind == Kind::Copy && m_unitSize == 1;
}

std::size_t DataWriter::GetMaxLength(std::size_t size) const {
  if (m_kind == Kind::Copy) return size;
  if (m_kind == Kind::Hex) return size * 2 * m_unitSize;
  // One source byte never produces more than one UTF-16 code unit.
  const bool isBytesToUtf16 = m_unitSize == 2 && EncodingTraits::GetCodeUnitSize(m_sourceEncoding) == 1;
  return isBytesToUtf16 ? size * 2
                        : EncodingTraits::GetMaxConvertedLength(size, m_sourceEncoding, m_encoding);
}

// Re-encodes as many complete characters as fit and returns the number of bytes written.
inline std::size_t DataWriter::Recode(std::byte* target, std::size_t available) {
  if (m_isAtStart) {
    m_isAtStart = false;
    m_converter->Reset();
    if (!m_rest.empty()) m_converter->SetSource(m_rest.data(), static_cast<std::int64_t>(m_rest.size()));
  }
  // The stream converter writes the terminator itself, so it needs space for it.
  m_converter->SetTarget(target, m_isTerminated ? available + m_unitSize : available);
  const std::int64_t length = m_converter->Convert(true);
  if (!m_converter->HasPendingInput()) m_rest = {};
  return static_cast<std::size_t>(length);
}

// Writes two hexadecimal digits for each byte that fits and returns the length of the output in bytes.
std::size_t DataWriter::PutDigits(std::span<const std::byte> bytes, std::byte* target,
                                  std::size_t available) const {
  std::byte* out = target;
  for (const std::byte byte : bytes.first(std::min(bytes.size(), available / m_unitSize / 2))) {
    char digits[2];
    BytesToHex(&byte, 1, digits);
    out = PutCharacters(out, digits, 2, m_encoding);
  }
  return static_cast<std::size_t>(out - target);
}

std::size_t DataWriter::WriteDigits(std::byte* target, std::size_t available) {
  const std::size_t length = PutDigits(m_rest, target, available);
  m_rest = m_rest.subspan(length / m_unitSize / 2);
  return length;
}

inline std::size_t DataWriter::Convert(std::byte* target, std::size_t available) {
  return m_kind == Kind::Recode ? Recode(target, available) : WriteDigits(target, available);
}

std::size_t DataWriter::TakeCarryOver(std::byte* target, std::size_t available) {
  const std::size_t length = std::min(available, m_carryOver.size());
  std::copy_n(m_carryOver.data(), length, target);
  m_carryOver = m_carryOver.subspan(length);
  return length;
}

inline std::size_t DataWriter::WriteConverted(std::byte* target, std::size_t available, bool fillsTarget) {
  std::size_t length = TakeCarryOver(target, available);
  if (length < available && !m_rest.empty()) length += Convert(target + length, available - length);
  // Split the next character if the buffer must be filled. Also split it if nothing has been written yet, so
  // that a call with a very small buffer still returns some data.
  if (length < available && !m_rest.empty() && (fillsTarget || length == 0)) {
    m_carryOver = {m_buffer, Convert(m_buffer, sizeof m_buffer - m_unitSize)};
    length += TakeCarryOver(target + length, available - length);
  }
  return length;
}

// Returns the source as a span. If text that is only copied ends inside a code unit, throws an error, as
// re-encoding would.
inline std::span<const std::byte> DataWriter::GetSource(const void* data, std::size_t size) const {
  const auto* const bytes = static_cast<const std::byte*>(data);
  if (const std::size_t rest = size & (m_sourceUnitSize - 1)) [[unlikely]] {
    const auto* const end = reinterpret_cast<const unsigned char*>(bytes + size);
    ThrowInvalidText({end - rest, end}, m_sourceEncoding);
  }
  return {bytes, size};
}

void DataWriter::Start(const void* data, std::size_t size) {
  m_rest = GetSource(data, size);
  m_carryOver = {};
  m_isAtStart = true;
}

// Re-encodes the whole value with the stateless transcoder, which is faster than the stream converter.
// Returns false if that is impossible, for example because the value doesn't fit.
inline bool DataWriter::RecodeAtOnce(TargetBuffer target, std::size_t& length) {
  if (!m_transcoder || !m_isAtStart || !FitsTerminator(target)) return false;
  const auto* const text = reinterpret_cast<const unsigned char*>(m_rest.data());
  auto* const buffer = reinterpret_cast<unsigned char*>(target.data);
  SourceBytes source{text, text + m_rest.size()};
  TargetBytes output{buffer, buffer + GetAvailableBytes(target)};
  if (m_transcoder(source, output) != TranscodeResult::Done) return false;
  m_rest = {};
  length = static_cast<std::size_t>(output.next - buffer);
  return true;
}

inline DataWriter::Part DataWriter::Write(TargetBuffer target, bool fillsTarget) {
  if (target.data == nullptr) return {0, HasMore()};
  std::size_t length;
  if (m_kind == Kind::Copy) {
    length = Copy(m_rest, target);
    m_rest = m_rest.subspan(length);
  } else {
    if (!RecodeAtOnce(target, length))
      length = WriteConverted(target.data, GetAvailableBytes(target), fillsTarget);
    Terminate(target.data + length, target);
  }
  return {length, HasMore()};
}

DataWriter::Part DataWriter::StartParts(const void* data, std::size_t size, TargetBuffer target) {
  Start(data, size);
  const Part part = WriteNextPart(target);
  if (!part.hasMore || m_kind != Kind::Recode) return part;
  // Measuring consumes the value, so the first part must be written again.
  m_recodedRest = Measure(data, size);
  Start(data, size);
  return WriteNextPart(target);
}

DataWriter::Part DataWriter::WriteNextPart(TargetBuffer target) {
  // ODBC requires that the two hexadecimal digits of a byte stay together.
  const Part part = Write(target, m_kind != Kind::Hex);
  m_recodedRest -= part.length;
  return part;
}

std::size_t DataWriter::GetRestLength() const {
  if (m_kind == Kind::Copy) return m_rest.size();
  if (m_kind == Kind::Hex) return m_carryOver.size() + m_rest.size() * 2 * m_unitSize;
  return m_recodedRest;
}

DataWriter::Part DataWriter::WritePrefix(const void* data, std::size_t size, TargetBuffer target) {
  if (m_kind == Kind::Recode) {
    Start(data, size);
    return Write(target, false);
  }
  const std::span<const std::byte> bytes = GetSource(data, size);
  const std::size_t length =
      m_kind == Kind::Copy ? Copy(bytes, target) : PutDigits(bytes, target.data, GetAvailableBytes(target));
  return {length, length < Measure(data, size)};
}

std::size_t DataWriter::Measure(const void* data, std::size_t size) {
  if (m_kind == Kind::Copy) return size;
  if (m_kind == Kind::Hex) return size * 2 * m_unitSize;
  Start(data, size);
  return MeasureRest();
}

// This function runs for every fetched string that is re-encoded. Inlining its callees saves 7% of the
// instructions for a short string.
[[gnu::flatten]] Report DataWriter::ConvertWhole(const void* data, std::size_t size, TargetBuffer target,
                                                 std::int64_t& fullLength) {
  Start(data, size);
  const Part part = Write(target, false);
  fullLength = static_cast<std::int64_t>(part.length + (part.hasMore ? MeasureRest() : 0));
  const bool isWhole = target.data == nullptr || (!part.hasMore && FitsTerminator(target));
  return isWhole ? Report() : MAKE_STRING_RIGHT_TRUNCATION();
}

std::size_t DataWriter::MeasureRest() {
  if (m_kind != Kind::Recode) return GetRestLength();
  std::size_t length = m_carryOver.size();
  while (!m_rest.empty()) {
    std::byte rest[1024];
    length += Recode(rest, sizeof(rest) - m_unitSize);
  }
  return length;
}

}  // namespace Kovra::Support
