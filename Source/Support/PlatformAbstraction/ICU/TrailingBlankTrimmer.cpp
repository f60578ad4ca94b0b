/*
 * Trims trailing spaces and tabs by comparing encoded bytes where the encoding permits it, with
 * blanks that the constructor encodes once. Otherwise, Trim decodes the text, trims it and encodes
 * it again into m_buffer.
 */
#include "Support/PlatformAbstraction/ICU/TrailingBlankTrimmer.h"

#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"

namespace Kovra::Support {

TrailingBlankTrimmer::TrailingBlankTrimmer(EncodingType encoding)
    : m_encoding(encoding),
      m_unitSize(EncodingTraits::GetCodeUnitSize(encoding)),
      m_canCompareBytes(m_unitSize > 1 || EncodingTraits::IsAsciiCompatible(encoding)) {
  WideStringConverter::WidenSingleByteText(" ", m_space, sizeof m_space, encoding, false);
  WideStringConverter::WidenSingleByteText("\t", m_tab, sizeof m_tab, encoding, false);
}

std::string_view TrailingBlankTrimmer::Trim(std::string_view text) {
  if (text.empty()) return text;
  if (!m_canCompareBytes) {
    kovra_wstring decoded(text.data(), static_cast<std::int64_t>(text.size()), m_encoding);
    return m_buffer = decoded.TrimTrailingBlanks().GetAsString(m_encoding);
  }
  // Drops an incomplete code unit at the end, so that the comparisons stay aligned. With two-byte
  // units, 7 bytes become 6.
  text.remove_suffix(text.size() % m_unitSize);
  while (text.ends_with({m_space, m_unitSize}) || text.ends_with({m_tab, m_unitSize})) {
    text.remove_suffix(m_unitSize);
  }
  return text;
}

}  // namespace Kovra::Support
