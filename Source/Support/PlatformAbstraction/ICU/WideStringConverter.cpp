#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/PlatformAbstraction/ICU/IcuConverter.h"
#include "Support/PlatformAbstraction/ICU/Transcoder.h"

namespace Kovra::Support::WideStringConverter {
namespace {

// Converts one string to or from UTF-16, into one or more targets. It uses a transcoder if there is one. At
// the first invalid input, ICU takes over, because ICU writes substitution characters.
class TextConversion {
 public:
  TextConversion(EncodingType from, EncodingType to, const void* text, std::size_t size)
      : m_isDecoding(to == EncodingType::Utf16LE),
        m_encoding(m_isDecoding ? from : to),
        m_source{static_cast<const unsigned char*>(text), static_cast<const unsigned char*>(text) + size},
        m_transcoder(GetTranscoder(from, to)) {}

  // Returns true when the whole string has been converted, and false if the target is too small for the rest.
  bool Convert(TargetBytes& target) {
    if (m_transcoder) {
      const TranscodeResult result = m_transcoder(m_source, target);
      if (result == TranscodeResult::Done) return true;
      if (result == TranscodeResult::TargetFull) return false;
      m_transcoder = nullptr;
    }
    if (!m_icu) m_icu = GetIcuConverter(m_encoding);
    return (m_isDecoding ? Decode : Encode)(m_icu.get(), m_source, target, true);
  }

 private:
  bool m_isDecoding;
  EncodingType m_encoding;
  SourceBytes m_source;
  Transcoder m_transcoder;
  IcuConverter m_icu;
};

// A stack buffer for the next chunk of a string whose converted length is not known yet.
template <class Unit>
struct Chunk {
  Unit units[2048 / sizeof(Unit)];

  TargetBytes GetTarget() {
    auto* const start = reinterpret_cast<unsigned char*>(units);
    return {start, start + sizeof units};
  }
  std::size_t GetLength(const TargetBytes& target) const {
    return static_cast<std::size_t>(reinterpret_cast<Unit*>(target.next) - units);
  }
};

// Converts the whole string. A short result is allocated once, at its exact size. For a long result, the
// length of the source is reserved as an estimate.
template <class String>
String ConvertToString(TextConversion conversion, std::size_t sourceLength) {
  String text;
  Chunk<typename String::value_type> chunk;
  if (sourceLength > std::size(chunk.units)) text.reserve(sourceLength);
  for (bool isDone = false; !isDone;) {
    TargetBytes target = chunk.GetTarget();
    isDone = conversion.Convert(target);
    text.append(chunk.units, chunk.GetLength(target));
  }
  return text;
}

// Returns the offset of the least significant byte within a code unit.
std::size_t GetLowByte(EncodingType encoding) {
  const bool isBigEndian = encoding == EncodingType::Utf16BE || encoding == EncodingType::Utf32BE;
  return isBigEndian ? EncodingTraits::GetCodeUnitSize(encoding) - 1 : 0;
}

template <class Unit>
std::size_t FindNul(const void* bytes) {
  const char* const start = static_cast<const char*>(bytes);  // The string may be unaligned.
  for (std::size_t at = 0;; at += sizeof(Unit)) {
    Unit unit;
    std::memcpy(&unit, start + at, sizeof unit);
    if (unit == 0) return at;
  }
}

}  // namespace

kovra_wstring ConvertToWString(const void* bytes, std::int64_t length, EncodingType encoding) {
  if (!bytes) return {};
  const std::size_t size = length == kNullTerminated ? GetNulTerminatedStringLength(bytes, encoding)
                                                     : std::max<std::int64_t>(length, 0);
  if (encoding == EncodingType::Utf16LE) {
    std::u16string text(size / 2, u'\0');
    std::memcpy(text.data(), bytes, text.size() * 2);
    return text;
  }
  return ConvertToString<std::u16string>({encoding, EncodingType::Utf16LE, bytes, size},
                                         size / EncodingTraits::GetCodeUnitSize(encoding));
}

std::string ConvertFromWString(std::u16string_view text, EncodingType encoding) {
  if (encoding == EncodingType::Utf16LE) {
    return {reinterpret_cast<const char*>(text.data()), text.size() * 2};
  }
  return ConvertToString<std::string>({EncodingType::Utf16LE, encoding, text.data(), text.size() * 2},
                                      text.size());
}

EncodedLength ConvertFromWString(std::u16string_view text, void* buffer, std::size_t capacity,
                                 EncodingType encoding) {
  auto* const start = static_cast<unsigned char*>(buffer);
  if (encoding == EncodingType::Utf16LE) {
    const std::size_t full = text.size() * 2;
    const std::size_t written = std::min(full, capacity / 2 * 2);
    std::copy_n(reinterpret_cast<const unsigned char*>(text.data()), written, start);
    return {written, full};
  }

  TextConversion conversion(EncodingType::Utf16LE, encoding, text.data(), text.size() * 2);
  TargetBytes target{start, start + capacity};
  bool isDone = conversion.Convert(target);
  EncodedLength length{capacity - target.GetSize(), capacity - target.GetSize()};
  // Convert the rest to measure it, and fill any space left in the buffer with its first bytes.
  while (!isDone) {
    Chunk<char> chunk;
    TargetBytes rest = chunk.GetTarget();
    isDone = conversion.Convert(rest);
    const std::size_t size = chunk.GetLength(rest);
    const std::size_t fitting = std::min(size, capacity - length.written);
    std::copy_n(chunk.units, fitting, start + length.written);
    length.written += fitting;
    length.full += size;
  }
  return length;
}

std::size_t GetEncodedLength(std::u16string_view text, EncodingType encoding) {
  if (encoding == EncodingType::Utf16LE) return text.size() * 2;
  return ConvertFromWString(text, nullptr, 0, encoding).full;
}

std::size_t GetNulTerminatedStringLength(const void* bytes, EncodingType encoding) {
  switch (EncodingTraits::GetCodeUnitSize(encoding)) {
    case 2:
      return FindNul<std::uint16_t>(bytes);
    case 4:
      return FindNul<std::uint32_t>(bytes);
    default:
      return std::strlen(static_cast<const char*>(bytes));
  }
}

bool WidenSingleByteText(std::string_view text, void* buffer, std::size_t capacity, EncodingType encoding,
                         bool addTerminator) {
  const std::size_t unitSize = EncodingTraits::GetCodeUnitSize(encoding);
  const std::size_t needed = (text.size() + addTerminator) * unitSize;
  const bool fits = needed <= capacity;
  char* const target = static_cast<char*>(buffer);
  std::fill_n(target, fits ? needed : capacity, '\0');
  if (!fits) return false;
  for (std::size_t i = 0, at = GetLowByte(encoding); i < text.size(); ++i, at += unitSize)
    target[at] = text[i];
  return true;
}

bool NarrowToSingleByteText(const void* bytes, std::size_t length, EncodingType encoding, char* buffer,
                            std::size_t capacity) {
  const std::size_t unitSize = EncodingTraits::GetCodeUnitSize(encoding);
  const std::size_t count = length / unitSize;
  if (capacity <= count) return false;
  const char* source = static_cast<const char*>(bytes);
  const std::size_t lowByte = GetLowByte(encoding);
  char highBytes = 0;
  for (std::size_t i = 0; i < count; ++i, source += unitSize) {
    for (std::size_t k = 0; k < unitSize; ++k) highBytes |= k == lowByte ? 0 : source[k];
    buffer[i] = source[lowByte];
  }
  buffer[count] = '\0';
  return highBytes == 0;
}

}  // namespace Kovra::Support::WideStringConverter
