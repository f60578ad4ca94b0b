#include "Support/TypedDataWrapper/Conversion/SqlToC/CharacterFunctor.h"

#include <algorithm>
#include <cstring>

#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::Support {

CharacterFunctor::CharacterFunctor(const SqlTypeMetadata& source, const SqlCTypeMetadata& target)
    : m_unitSize(EncodingTraits::GetCodeUnitSize(target.GetEncoding())) {
  if (source.GetEncoding() != target.GetEncoding())
    m_converter =
        StreamConverterFactory::CreateStreamConverter(source.GetEncoding(), target.GetEncoding(), true);
}

Report CharacterFunctor::operator()(const void* source, std::int64_t length, Room target,
                                    std::int64_t& fullLength) {
  if (!m_converter) return Copy(source, static_cast<std::size_t>(length), target, fullLength);

  m_converter->Reset();
  m_converter->SetSource(source, length);
  fullLength = 0;
  bool isWhole = true;
  if (target.data != nullptr) {
    m_converter->SetTarget(target.data, target.capacity);
    fullLength = m_converter->Convert(true);
    isWhole = !m_converter->HasPendingInput() && target.capacity >= m_unitSize;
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
  const std::size_t wholeUnits = ~(m_unitSize - 1);
  length &= wholeUnits;
  fullLength = static_cast<std::int64_t>(length);
  if (target.data == nullptr) return {};
  const std::size_t room = target.capacity & wholeUnits;
  if (room == 0) return MAKE_STRING_RIGHT_TRUNCATION();

  const std::size_t written = std::min(length, room - m_unitSize);
  std::memset(std::copy_n(static_cast<const std::byte*>(source), written, target.data), 0, m_unitSize);
  return written < length ? MAKE_STRING_RIGHT_TRUNCATION() : Report();
}

}  // namespace Kovra::Support
