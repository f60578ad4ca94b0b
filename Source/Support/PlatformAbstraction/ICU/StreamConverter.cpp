#include "Support/PlatformAbstraction/ICU/StreamConverter.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/PlatformAbstraction/ICU/IcuConverter.h"
#include "Support/PlatformAbstraction/ICU/Transcoder.h"
#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {
namespace {

// A small buffer for bytes that are carried over from one call to the next.
template <std::size_t kCapacity>
class CarryBuffer {
 public:
  bool IsEmpty() const { return m_size == 0; }
  std::size_t GetSize() const { return m_size; }
  void Clear() { m_size = 0; }

  SourceBytes GetSource() const { return {m_bytes, m_bytes + m_size}; }
  void Append(SourceBytes& source, std::size_t size) {
    m_size = std::copy_n(source.next, size, m_bytes + m_size) - m_bytes;
    source.next += size;
  }

  // Lets `convert` fill the buffer, which must be empty.
  template <class Convert>
  void Fill(Convert convert) {
    TargetBytes target{m_bytes, m_bytes + kCapacity};
    convert(target);
    m_size = target.next - m_bytes;
  }

  // Moves as many bytes as fit into the target.
  void MoveTo(TargetBytes& target) {
    const std::size_t size = std::min(m_size, target.GetSize());
    target.next = std::copy_n(m_bytes, size, target.next);
    m_size -= size;
    std::memmove(m_bytes, m_bytes + size, m_size);
  }

 private:
  unsigned char m_bytes[kCapacity];
  std::size_t m_size = 0;
};

// An upper bound for the size in bytes of one character, including any escape sequences around it.
constexpr std::size_t kMaxCharacterSize = 32;

// Handles the chunk boundaries for all converters. It buffers the start of a character that is split between
// two sources, and the bytes of a character that didn't fit in the target. Subclasses convert in Step.
class StreamConverter : public IStreamConverter {
 public:
  StreamConverter(EncodingType source, EncodingType target, bool terminateTarget)
      : m_sourceEncoding(source),
        m_terminatorSize(terminateTarget ? EncodingTraits::GetCodeUnitSize(target) : 0) {}

  std::size_t SetSource(const void* data, std::int64_t length) override {
    const std::size_t size = length == kNullTerminated
                                 ? WideStringConverter::GetNulTerminatedStringLength(data, m_sourceEncoding)
                                 : std::max<std::int64_t>(length, 0);
    const auto* const start = static_cast<const unsigned char*>(data);
    m_source = {start, start + size};
    m_hasInput = true;
    return size;
  }

  std::size_t SetTarget(void* data, std::size_t length) override {
    m_targetStart = static_cast<unsigned char*>(data);
    m_target = {m_targetStart, m_targetStart + length};
    m_isTargetFull = false;
    return length;
  }

  std::int64_t Convert(bool isFinal) override {
    if (!m_isTargetFull && (m_hasInput || isFinal)) FillTarget(isFinal);
    return m_isTargetFull || isFinal ? m_target.next - m_targetStart : -1;
  }

  std::size_t GetTargetLength() const override { return m_target.next - m_targetStart; }

  bool HasPendingInput() const override { return m_hasInput; }

  void Reset() override {
    m_source = {};
    m_partialCharacter.Clear();
    m_output.Clear();
    m_hasInput = false;
  }

 protected:
  // Converts as many whole characters as fit. If the result is Done, the source is empty. If it is
  // Incomplete, the source holds only the first bytes of a character.
  virtual TranscodeResult Step(SourceBytes& source, TargetBytes& target, bool isFinal) = 0;

 private:
  void FillTarget(bool isFinal) {
    if (m_target.GetSize() < m_terminatorSize) {
      m_isTargetFull = m_hasInput = true;
      return;
    }
    TargetBytes space{m_target.next, m_target.end - m_terminatorSize};
    const TranscodeResult result = ConvertInto(space, isFinal);
    m_isTargetFull = result == TranscodeResult::TargetFull || space.GetSize() == 0;
    m_hasInput = result == TranscodeResult::TargetFull;
    m_target.next = space.next;
    std::fill_n(m_target.next, m_terminatorSize, 0);
  }

  TranscodeResult ConvertInto(TargetBytes& space, bool isFinal) {
    if (!m_partialCharacter.IsEmpty()) CompletePartialCharacter();
    if (!m_output.IsEmpty()) {
      if (m_terminatorSize == 0 || m_output.GetSize() <= space.GetSize()) m_output.MoveTo(space);
      if (!m_output.IsEmpty()) return TranscodeResult::TargetFull;
    }

    TranscodeResult result = Step(m_source, space, isFinal);
    if (result == TranscodeResult::TargetFull && m_terminatorSize == 0 && space.GetSize() > 0) {
      // The caller concatenates unterminated targets, so fill this one with the start of the next character.
      m_output.Fill([&](TargetBytes& output) { Step(m_source, output, isFinal); });
      m_output.MoveTo(space);
    }
    if (result == TranscodeResult::Invalid) ThrowBadInput(m_source);
    if (result == TranscodeResult::Incomplete) {
      m_partialCharacter.Append(m_source, m_source.GetSize());
      result = TranscodeResult::Done;
    }
    // At the end of the string, no further source can complete the character.
    const bool isAtEnd = isFinal && result == TranscodeResult::Done;
    if (isAtEnd && !m_partialCharacter.IsEmpty()) ThrowBadInput(m_partialCharacter.GetSource());
    return result;
  }

  void CompletePartialCharacter() {
    while (!m_partialCharacter.IsEmpty() && m_source.GetSize() > 0) {
      m_partialCharacter.Append(m_source, 1);
      SourceBytes character = m_partialCharacter.GetSource();
      TranscodeResult result{};
      m_output.Fill([&](TargetBytes& output) { result = Step(character, output, false); });
      if (result == TranscodeResult::Invalid) ThrowBadInput(character);
      if (result == TranscodeResult::Done) m_partialCharacter.Clear();
    }
  }

  // Resets the converter first, so that it can be reused. Reset leaves the bytes of `source` intact.
  [[noreturn]] void ThrowBadInput(SourceBytes source) {
    Reset();
    ThrowInvalidText(source, m_sourceEncoding);
  }

  EncodingType m_sourceEncoding;
  std::size_t m_terminatorSize;

  SourceBytes m_source{};
  unsigned char* m_targetStart = nullptr;
  TargetBytes m_target{};
  CarryBuffer<4> m_partialCharacter;
  CarryBuffer<kMaxCharacterSize> m_output;
  bool m_hasInput = false;
  bool m_isTargetFull = false;
};

// Copies the bytes unchanged, for a source that is already valid in the target encoding.
class CopyingConverter final : public StreamConverter {
 public:
  CopyingConverter(EncodingType source, EncodingType target, bool terminateTarget)
      : StreamConverter(source, target, terminateTarget),
        m_unitSize(EncodingTraits::GetCodeUnitSize(target)) {}

 private:
  TranscodeResult Step(SourceBytes& source, TargetBytes& target, bool) override {
    const std::size_t size = std::min(source.GetSize(), target.GetSize()) / m_unitSize * m_unitSize;
    target.next = std::copy_n(source.next, size, target.next);
    source.next += size;
    if (source.GetSize() == 0) return TranscodeResult::Done;
    return source.GetSize() < m_unitSize ? TranscodeResult::Incomplete : TranscodeResult::TargetFull;
  }

  std::size_t m_unitSize;  // The size of the code units, which are copied whole.
};

// Converts with one of the driver's own transcoders.
class TranscodingConverter final : public StreamConverter {
 public:
  TranscodingConverter(EncodingType source, EncodingType target, bool terminateTarget, Transcoder transcoder)
      : StreamConverter(source, target, terminateTarget), m_transcoder(transcoder) {}

 private:
  TranscodeResult Step(SourceBytes& source, TargetBytes& target, bool) override {
    return m_transcoder(source, target);
  }

  Transcoder m_transcoder;
};

// Converts with ICU, using UTF-16 as the pivot encoding. ICU itself buffers a character that is split between
// two sources.
class IcuStreamConverter final : public StreamConverter {
 public:
  IcuStreamConverter(EncodingType source, EncodingType target, bool terminateTarget)
      : StreamConverter(source, target, terminateTarget),
        m_decoder(GetIcuConverter(source)),
        m_encoder(GetIcuConverter(target)) {}

  void Reset() override {
    StreamConverter::Reset();
    ucnv_reset(m_decoder.get());
    ucnv_reset(m_encoder.get());
    m_decoded = {};
    m_character.Clear();
    m_isDecoderFlushed = m_isEncoderFlushed = false;
  }

 private:
  TranscodeResult Step(SourceBytes& source, TargetBytes& target, bool isFinal) override {
    for (;;) {
      if (m_character.GetSize() > target.GetSize()) return TranscodeResult::TargetFull;
      m_character.MoveTo(target);

      if (m_decoded.GetSize() > 0) {
        EncodeSome(target);
      } else if (source.GetSize() > 0 || (isFinal && !m_isDecoderFlushed)) {
        // If the string ends inside a character, flushing the decoder writes a substitution character.
        auto* const start = reinterpret_cast<unsigned char*>(m_pivot);
        TargetBytes pivot{start, start + sizeof m_pivot};
        m_isDecoderFlushed = Decode(m_decoder.get(), source, pivot, isFinal) && isFinal;
        m_decoded = {start, pivot.next};
        m_isEncoderFlushed = false;
      } else if (isFinal && !m_isEncoderFlushed) {
        EncodeCharacter(m_decoded, true);  // Writes the final escape sequence of a stateful encoding.
        m_isEncoderFlushed = true;
      } else {
        return TranscodeResult::Done;
      }
    }
  }

  // Encodes in bulk while the target has plenty of space. Near its end, encodes one code unit at a time, so
  // that no character is split.
  void EncodeSome(TargetBytes& target) {
    if (target.GetSize() > 2 * kMaxCharacterSize) {
      // Stop before the end of the target, so that a character that crosses the limit can still be completed.
      TargetBytes limited{target.next, target.end - kMaxCharacterSize};
      const bool hasReachedLimit = !Encode(m_encoder.get(), m_decoded, limited, false);
      target.next = limited.next;
      SourceBytes nothing = {m_decoded.next, m_decoded.next};
      if (hasReachedLimit) Encode(m_encoder.get(), nothing, target, false);
    } else {
      SourceBytes unit{m_decoded.next, m_decoded.next + sizeof(char16_t)};
      EncodeCharacter(unit, false);
      m_decoded.next = unit.next;
    }
  }

  void EncodeCharacter(SourceBytes& units, bool isLast) {
    m_character.Fill([&](TargetBytes& output) {
      if (!Encode(m_encoder.get(), units, output, isLast))
        KOVRA_THROW(ProductException(u"InvalidNumCodePtInBuffer"));
    });
  }

  IcuConverter m_decoder;
  IcuConverter m_encoder;
  char16_t m_pivot[1024];
  SourceBytes m_decoded{};  // The part of m_pivot that has not been encoded yet.
  CarryBuffer<kMaxCharacterSize> m_character;
  bool m_isDecoderFlushed = false;  // Its last code units may still be in m_decoded.
  bool m_isEncoderFlushed = false;  // Its last bytes may still be in m_character.
};

std::atomic<bool> g_useOptimized = true;

}  // namespace

void ThrowInvalidText(const SourceBytes& text, EncodingType encoding) {
  char hex[5] = "";
  for (std::size_t i = 0; i < std::min<std::size_t>(text.GetSize(), 2); ++i) {
    std::snprintf(hex + 2 * i, 3, "%02X", text.next[i]);
  }
  KOVRA_THROW(ProductException(
      u"ICUBadInputErr", {Utf8ToWString(hex), Utf8ToWString(EncodingTraits::GetEncodingName(encoding))}));
}

namespace StreamConverterFactory {

OwningPtr<IStreamConverter> CreateStreamConverter(EncodingType source, EncodingType target,
                                                  bool terminateTarget) {
  if (source == target || (source == EncodingType::UsAscii && EncodingTraits::IsAsciiCompatible(target))) {
    return std::make_unique<CopyingConverter>(source, target, terminateTarget);
  }
  if (const Transcoder transcoder = FindTranscoder(source, target)) {
    return std::make_unique<TranscodingConverter>(source, target, terminateTarget, transcoder);
  }
  return std::make_unique<IcuStreamConverter>(source, target, terminateTarget);
}

Transcoder FindTranscoder(EncodingType source, EncodingType target) {
  return g_useOptimized ? GetTranscoder(source, target) : nullptr;
}

void SetUseOptimized(bool useOptimized) { g_useOptimized = useOptimized; }

}  // namespace StreamConverterFactory
}  // namespace Kovra::Support
