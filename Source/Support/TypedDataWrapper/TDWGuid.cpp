/*
 * Converts GUIDs between text and their numeric fields. Set clears the value and lets Parse check
 * the layout before reading each field at a fixed offset; ToString writes the fields back at the
 * same offsets.
 */
#include "Support/TypedDataWrapper/TDWGuid.h"

#include <bit>
#include <charconv>
#include <string>

#include "Support/BytesToHex.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/StringUtils.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {

namespace {

// The offset of each byte of Data4 in the string form of a GUID.
constexpr std::size_t kData4Offsets[8] = {19, 21, 24, 26, 28, 30, 32, 34};

// Reads exactly two digits per byte of T. std::from_chars stops at the first other character, so
// comparing end with last rejects short fields. The caller must ensure that the text is long
// enough.
template <class T>
bool ReadHex(std::string_view text, std::size_t at, T& out) {
  const char* const first = text.data() + at;
  const char* const last = first + 2 * sizeof(T);
  const auto [end, error] = std::from_chars(first, last, out, 16);
  return error == std::errc() && end == last;
}

template <class T>
void WriteHex(std::array<char, 36>& text, std::size_t at, T value) {
  // The most significant byte must come first in the text, so the byte order is reversed on
  // little-endian machines: 0x1234 gives "1234".
  BytesToHex(&value, sizeof value, &text[at], std::endian::native == std::endian::little);
}

bool Parse(std::string_view text, TDWGuid& out) {
  text = StringUtils::Trim(text, " ");
  if (text.starts_with('{')) {
    if (!text.ends_with('}')) return false;
    text = text.substr(1, text.size() - 2);
  }
  // This check makes the fixed offsets below valid.
  if (text.size() != 36) return false;
  for (std::size_t dash : {8, 13, 18, 23}) {
    if (text[dash] != '-') return false;
  }
  bool isHex = ReadHex(text, 0, out.Data1) && ReadHex(text, 9, out.Data2) && ReadHex(text, 14, out.Data3);
  for (std::size_t i = 0; i < 8; ++i) isHex = isHex && ReadHex(text, kData4Offsets[i], out.Data4[i]);
  return isHex;
}

}  // namespace

bool TDWGuid::Set(std::string_view text, bool throwOnError) {
  *this = {};
  // A failed Parse may already have filled some fields, so only isValid tells whether they are
  // usable.
  isValid = Parse(text, *this);
  if (!isValid && throwOnError) {
    KOVRA_THROW(SupportException(QK_ERR_INVALID_GUID_VALUE, {std::string(text)}));
  }
  return isValid;
}

std::array<char, 36> TDWGuid::ToString() const {
  std::array<char, 36> text;
  // The hexadecimal digits overwrite everything except the four dashes. No terminating null is
  // added.
  text.fill('-');
  WriteHex(text, 0, Data1);
  WriteHex(text, 9, Data2);
  WriteHex(text, 14, Data3);
  for (std::size_t i = 0; i < 8; ++i) WriteHex(text, kData4Offsets[i], Data4[i]);
  return text;
}

}  // namespace Kovra::Support
