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

// A few bytes that wait between two calls.
template <std::size_t kCapacity>
class HeldBytes {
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

  // Moves as much as fits.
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

// Longer than any character with the escape sequences around it.
constexpr std::size_t kMaxCharacter = 32;

// Keeps what lies between the pieces: the start of a character that a source was cut in, and the rest of one
// that a target had no room for. The conversion itself is a step that a subclass does.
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

  bool HasPendingInput() const override { return m_hasInput; }

  void Reset() override {
    m_source = {};
    m_cutCharacter.Clear();
    m_output.Clear();
    m_hasInput = false;
  }

 protected:
  // Converts whole characters, as many as fit. Done leaves nothing in the source, Incomplete leaves the start
  // of a character.
  virtual TranscodeResult Step(SourceBytes& source, TargetBytes& target, bool isFinal) = 0;

 private:
  void FillTarget(bool isFinal) {
    if (m_target.GetSize() < m_terminatorSize) {
      m_isTargetFull = m_hasInput = true;
      return;
    }
    TargetBytes room{m_target.next, m_target.end - m_terminatorSize};
    const TranscodeResult result = ConvertInto(room, isFinal);
    m_isTargetFull = result == TranscodeResult::TargetFull || room.GetSize() == 0;
    m_hasInput = result == TranscodeResult::TargetFull;
    m_target.next = room.next;
    std::fill_n(m_target.next, m_terminatorSize, 0);
  }

  TranscodeResult ConvertInto(TargetBytes& room, bool isFinal) {
    if (!m_cutCharacter.IsEmpty()) CompleteCutCharacter();
    if (!m_output.IsEmpty()) {
      if (m_terminatorSize == 0 || m_output.GetSize() <= room.GetSize()) m_output.MoveTo(room);
      if (!m_output.IsEmpty()) return TranscodeResult::TargetFull;
    }

    TranscodeResult result = Step(m_source, room, isFinal);
    if (result == TranscodeResult::TargetFull && m_terminatorSize == 0 && room.GetSize() > 0) {
      // Without a terminator the pieces join, so the target takes a part of the next character too.
      m_output.Fill([&](TargetBytes& output) { Step(m_source, output, isFinal); });
      m_output.MoveTo(room);
    }
    if (result == TranscodeResult::Invalid) ThrowBadInput(m_source);
    if (result == TranscodeResult::Incomplete) {
      m_cutCharacter.Append(m_source, m_source.GetSize());
      result = TranscodeResult::Done;
    }
    return result;
  }

  void CompleteCutCharacter() {
    while (!m_cutCharacter.IsEmpty() && m_source.GetSize() > 0) {
      m_cutCharacter.Append(m_source, 1);
      SourceBytes character = m_cutCharacter.GetSource();
      TranscodeResult result{};
      m_output.Fill([&](TargetBytes& output) { result = Step(character, output, false); });
      if (result == TranscodeResult::Invalid) ThrowBadInput(character);
      if (result == TranscodeResult::Done) m_cutCharacter.Clear();
    }
  }

  // Forgets the text, so that the converter stays fit for use.
  [[noreturn]] void ThrowBadInput(const SourceBytes& source) {
    char hex[5] = "";
    for (std::size_t i = 0; i < std::min<std::size_t>(source.GetSize(), 2); ++i) {
      std::snprintf(hex + 2 * i, 3, "%02X", source.next[i]);
    }
    Reset();
    KOVRA_THROW(ProductException(
        u"ICUBadInputErr",
        {Utf8ToWString(hex), Utf8ToWString(EncodingTraits::GetEncodingName(m_sourceEncoding))}));
  }

  EncodingType m_sourceEncoding;
  std::size_t m_terminatorSize;

  SourceBytes m_source{};
  unsigned char* m_targetStart = nullptr;
  TargetBytes m_target{};
  HeldBytes<4> m_cutCharacter;
  HeldBytes<kMaxCharacter> m_output;
  bool m_hasInput = false;
  bool m_isTargetFull = false;
};

class CopyingConverter final : public StreamConverter {
 public:
  CopyingConverter(EncodingType source, EncodingType target, bool terminateTarget)
      : StreamConverter(source, target, terminateTarget),
        m_unitSize(terminateTarget ? EncodingTraits::GetCodeUnitSize(target) : 1) {}

 private:
  TranscodeResult Step(SourceBytes& source, TargetBytes& target, bool) override {
    const std::size_t size = std::min(source.GetSize(), target.GetSize()) / m_unitSize * m_unitSize;
    target.next = std::copy_n(source.next, size, target.next);
    source.next += size;
    if (source.GetSize() == 0) return TranscodeResult::Done;
    return source.GetSize() < m_unitSize ? TranscodeResult::Incomplete : TranscodeResult::TargetFull;
  }

  std::size_t m_unitSize;  // what isn't split
};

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

// Goes through UTF-16. ICU keeps characters that a source was cut in by itself.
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
    m_isFlushed = false;
  }

 private:
  TranscodeResult Step(SourceBytes& source, TargetBytes& target, bool isFinal) override {
    for (;;) {
      if (m_character.GetSize() > target.GetSize()) return TranscodeResult::TargetFull;
      m_character.MoveTo(target);

      if (m_decoded.GetSize() > 0) {
        EncodeSome(target);
      } else if (source.GetSize() > 0) {
        auto* const start = reinterpret_cast<unsigned char*>(m_pivot);
        TargetBytes pivot{start, start + sizeof m_pivot};
        Decode(m_decoder.get(), source, pivot, false);
        m_decoded = {start, pivot.next};
        m_isFlushed = false;
      } else if (isFinal && !m_isFlushed) {
        EncodeCharacter(m_decoded, true);  // what ends the text in encodings with escape sequences
        m_isFlushed = true;
      } else {
        return TranscodeResult::Done;
      }
    }
  }

  void EncodeSome(TargetBytes& target) {
    if (target.GetSize() > 2 * kMaxCharacter) {
      // Enough is left behind this limit for the rest of the character that reaches it.
      TargetBytes limited{target.next, target.end - kMaxCharacter};
      const bool isCut = !Encode(m_encoder.get(), m_decoded, limited, false);
      target.next = limited.next;
      SourceBytes nothing = {m_decoded.next, m_decoded.next};
      if (isCut) Encode(m_encoder.get(), nothing, target, false);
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
  SourceBytes m_decoded{};  // the part of the pivot that isn't encoded yet
  HeldBytes<kMaxCharacter> m_character;
  bool m_isFlushed = false;  // the end is written, though it may still wait in m_character
};

std::atomic<bool> g_useOptimized = true;

}  // namespace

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
