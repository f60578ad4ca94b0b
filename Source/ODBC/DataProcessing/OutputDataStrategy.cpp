/*
 * Delivers text and bytes in pieces that fit whatever buffers the application passes. Create picks
 * a strategy from the source and target types: a plain copy, re-encoding or hex digits. Start
 * gives the strategy a value; each Convert then has Fill write the next piece and puts a
 * terminator behind text. The strategy remembers how far it has come, so the calls for one value
 * must go to the same object in sequence.
 */
#include "ODBC/DataProcessing/OutputDataStrategy.h"

#include <algorithm>
#include <cstring>

#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/PlatformAbstraction/ICU/StreamConverter.h"
#include "Support/TypedDataWrapper/Conversion/FormattedText.h"

namespace Kovra::ODBC {

namespace {

// Text in the encoding that the application wants, and bytes.
class OutputDataCopyStrategy final : public OutputDataStrategy {
 public:
  OutputDataCopyStrategy(std::size_t unitSize, bool isTerminated)
      : OutputDataStrategy(unitSize, isTerminated) {}

 private:
  void SetSource(std::span<const std::byte> value) override { m_rest = value; }
  std::size_t Fill(std::byte* target, std::size_t room) override {
    // `room` is a whole number of code units, so a full buffer ends between units. Copied text may
    // still be split inside a character that has several units.
    const std::size_t length = std::min(room, m_rest.size());
    std::copy_n(m_rest.data(), length, target);
    m_rest = m_rest.subspan(length);
    return length;
  }
  bool HasMore() const override { return !m_rest.empty(); }

  std::span<const std::byte> m_rest;
};

// Text in another encoding.
class OutputDataWStreamStrategy final : public OutputDataStrategy {
 public:
  OutputDataWStreamStrategy(EncodingType source, EncodingType target)
      : OutputDataStrategy(EncodingTraits::GetCodeUnitSize(target), true),
        m_stream(StreamConverterFactory::CreateStreamConverter(source, target, true)) {}

 private:
  void SetSource(std::span<const std::byte> value) override {
    m_stream->Reset();
    if (!value.empty()) m_stream->SetSource(value.data(), static_cast<std::int64_t>(value.size()));
  }
  std::size_t Fill(std::byte* target, std::size_t room) override {
    // Convert keeps one unit free behind `room` and writes the terminator there afterwards, so the
    // stream may use that unit too.
    m_stream->SetTarget(target, room + m_unitSize);
    return static_cast<std::size_t>(m_stream->Convert(true));
  }
  bool HasMore() const override { return m_stream->HasPendingInput(); }

  const std::unique_ptr<IStreamConverter> m_stream;
};

// Bytes as text, two digits each.
class OutputDataHexStrategy final : public OutputDataStrategy {
 public:
  explicit OutputDataHexStrategy(EncodingType target)
      : OutputDataStrategy(EncodingTraits::GetCodeUnitSize(target), true), m_encoding(target) {}

 private:
  void SetSource(std::span<const std::byte> value) override { m_rest = value; }
  std::size_t Fill(std::byte* target, std::size_t room) override {
    // Each byte needs two code units. With 2-byte units and a room of 10 bytes, 10 / 2 / 2 gives 2
    // bytes, whose digits fill 8.
    const std::size_t count = std::min(m_rest.size(), room / m_unitSize / 2);
    std::int64_t length = 0;
    PutHexText(m_rest.data(), count, m_encoding, Room(target, static_cast<std::int64_t>(room)), false,
               length);
    m_rest = m_rest.subspan(count);
    return static_cast<std::size_t>(length);
  }
  bool HasMore() const override { return !m_rest.empty(); }

  const EncodingType m_encoding;
  std::span<const std::byte> m_rest;
};

}  // namespace

std::unique_ptr<OutputDataStrategy> OutputDataStrategy::Create(const SqlTypeMetadata& source,
                                                               const SqlCTypeMetadata& target) {
  if (!source.IsCharacterOrBinaryType() || !target.IsCharacterOrBinaryType()) return nullptr;
  if (target.IsBinaryType()) return std::make_unique<OutputDataCopyStrategy>(1, false);

  const EncodingType from = source.GetEncoding(), to = target.GetEncoding();
  // This must come before the comparison of encodings, which could otherwise choose a plain copy
  // and deliver raw bytes as text.
  if (source.IsBinaryType()) return std::make_unique<OutputDataHexStrategy>(to);
  if (from == to || (from == EncodingType::UsAscii && EncodingTraits::IsAsciiCompatible(to)))
    return std::make_unique<OutputDataCopyStrategy>(EncodingTraits::GetCodeUnitSize(to), true);
  return std::make_unique<OutputDataWStreamStrategy>(from, to);
}

OutputDataStrategy::Piece OutputDataStrategy::Convert(std::byte* target, std::size_t capacity) {
  // A capacity of 7 bytes with 2-byte units gives 3 units: one for the terminator and a room of 4
  // bytes. If not even one unit fits, nothing is written.
  const std::size_t units = capacity / m_unitSize;
  const bool hasTerminator = m_isTerminated && units > 0;
  const std::size_t room = (units - hasTerminator) * m_unitSize;

  std::size_t length = 0;
  if (room > 0 && m_divided.empty()) {
    length = Fill(target, room);
    // Applications that wait for the end of the value must come to it with any buffer.
    if (length == 0 && HasMore()) m_divided = {m_buffer, Fill(m_buffer, sizeof m_buffer - m_unitSize)};
  }
  // Fill isn't called again while this rest exists, which keeps the text in order. Take hex digits
  // in 2-byte units and a room of 2 bytes: no pair of digits fits, so 15 bytes become 60 bytes of
  // digits in m_buffer, and each call passes on 2 of them.
  if (!m_divided.empty()) {
    length = std::min(room, m_divided.size());
    std::copy_n(m_divided.data(), length, target);
    m_divided = m_divided.subspan(length);
  }
  if (hasTerminator) std::memset(target + length, 0, m_unitSize);
  return {length, HasMore() || !m_divided.empty()};
}

}  // namespace Kovra::ODBC
