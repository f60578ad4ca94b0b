#pragma once

#include <cstddef>
#include <cstdint>

#include "Support/EncodingType.h"

// What the sizing of buffers needs to know of an encoding.
namespace Kovra::Support::EncodingTraits {

// The name under which ICU knows it, which diagnostics show too.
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

// The most bytes that so many characters can take, which ODBC calls a column's octet length.
std::size_t GetMaxOctetLength(std::size_t characters, EncodingType encoding);

// The most bytes that `length` bytes of text can take in another encoding.
std::size_t GetMaxConvertedLength(std::size_t length, EncodingType from, EncodingType to);

}  // namespace Kovra::Support::EncodingTraits
