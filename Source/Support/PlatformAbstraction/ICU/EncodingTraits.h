#pragma once

#include <cstddef>
#include <cstdint>

#include "Support/EncodingType.h"

// Properties of encodings, mainly for computing buffer sizes. Pass only valid encodings: the functions that
// look one up abort the process for EncodingType::None.
namespace Kovra::Support::EncodingTraits {

// Returns ICU's name for the encoding. Diagnostic messages show the same name.
const char* GetEncodingName(EncodingType encoding);

constexpr std::uint8_t GetCodeUnitSize(EncodingType encoding) {
  switch (encoding) {
    case EncodingType::Utf16LE:
    case EncodingType::Utf16BE:
      return 2;
    case EncodingType::Utf32LE:
    case EncodingType::Utf32BE:
      return 4;
    default:
      return 1;
  }
}

std::uint8_t GetMaxCodeUnitsPerCodePoint(EncodingType encoding);
std::uint8_t GetMaxBytesPerCodePoint(EncodingType encoding);
bool IsAsciiCompatible(EncodingType encoding);

// Returns the maximum size in bytes of a string of `characters` characters. ODBC calls this the octet length.
std::size_t GetMaxOctetLength(std::size_t characters, EncodingType encoding);

// Returns the maximum size in bytes of a string of `length` bytes after conversion to another encoding.
std::size_t GetMaxConvertedLength(std::size_t length, EncodingType from, EncodingType to);

}  // namespace Kovra::Support::EncodingTraits
