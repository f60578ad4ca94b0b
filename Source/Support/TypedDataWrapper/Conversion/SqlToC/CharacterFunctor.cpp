/*
 * Writes character data to a C buffer, recoding it if the source and target encodings differ. The
 * constructor creates a stream converter just for that case, and its presence decides between
 * Recode and Copy. Both set fullLength to the size in bytes of the whole text in the target
 * encoding, even if the buffer is null or too small. The converter is kept between calls, so one
 * instance must not serve two threads at once.
 */
#include "Support/TypedDataWrapper/Conversion/SqlToC/CharacterFunctor.h"

#include <algorithm>
#include <cstring>

#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::Support {

CharacterFunctor::CharacterFunctor(const SqlTypeMetadata& source, const SqlCTypeMetadata& target)
    : m_targetEncoding(target.GetEncoding()) {
  if (source.GetEncoding() != m_targetEncoding)
    m_converter = StreamConverterFactory::CreateStreamConverter(source.GetEncoding(), m_targetEncoding, true);
}

Report CharacterFunctor::operator()(const void* source, std::int64_t length, Room target,
                                    std::int64_t& fullLength) {
  const auto size = static_cast<std::size_t>(length);
  return m_converter ? Recode(source, size, target, fullLength) : Copy(source, size, target, fullLength);
}

// On its own, so that its buffer costs a plain copy nothing.
[[gnu::noinline]] Report CharacterFunctor::Recode(const void* source, std::size_t length, Room target,
                                                  std::int64_t& fullLength) {
  m_converter->Reset();
  m_converter->SetSource(source, static_cast<std::int64_t>(length));
  fullLength = 0;
  bool isWhole = true;
  if (target.data != nullptr) {
    m_converter->SetTarget(target.data, target.capacity);
    fullLength = m_converter->Convert(true);
    // This is read before the loop below uses up the pending input. The capacity test reports a
    // truncation when not even one code unit fits.
    isWhole = !m_converter->HasPendingInput() &&
              target.capacity >= EncodingTraits::GetCodeUnitSize(m_targetEncoding);
  }
  // What is left is only measured.
  while (m_converter->HasPendingInput()) {
    char rest[1024];
    m_converter->SetTarget(rest, sizeof(rest));
    fullLength += m_converter->Convert(true);
  }
  return isWhole ? Report() : MAKE_STRING_RIGHT_TRUNCATION();
}

Report CharacterFunctor::Copy(const void* source, std::size_t length, Room target,
                              std::int64_t& fullLength) const {
  // Half a code unit is no text, and would put the terminator aslant.
  const std::size_t unitSize = EncodingTraits::GetCodeUnitSize(m_targetEncoding);
  // The mask relies on the unit size being a power of two: for 2-byte units it rounds 7 down to 6.
  const std::size_t wholeUnits = ~(unitSize - 1);
  length &= wholeUnits;
  fullLength = static_cast<std::int64_t>(length);
  if (target.data == nullptr) return {};
  const std::size_t room = target.capacity & wholeUnits;
  if (room == 0) return MAKE_STRING_RIGHT_TRUNCATION();

  // One unit is reserved for the terminator. With 2-byte units, a length of 10 and a capacity of
  // 9, room is 8, so 6 bytes are copied, bytes 6 and 7 become zero, and a truncation is reported.
  const std::size_t written = std::min(length, room - unitSize);
  std::memset(std::copy_n(static_cast<const std::byte*>(source), written, target.data), 0, unitSize);
  return written < length ? MAKE_STRING_RIGHT_TRUNCATION() : Report();
}

}  // namespace Kovra::Support
