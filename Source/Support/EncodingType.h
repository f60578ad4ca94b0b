#pragma once

#include <cstdint>

namespace Kovra::Support {

// Names an encoding of text: an index into the table of converter names in EncodingTraits.cpp. The named ones
// are those that code mentions; every index of the table is a valid value.
enum class EncodingType : std::int32_t {
  None = -1,
  Utf8 = 0,
  Utf16LE = 1,
  Utf16BE = 2,
  Utf32LE = 3,
  Utf32BE = 4,
  Latin1 = 5,
  Cp1252 = 6,
  UsAscii = 7,
  Ibm5348 = 96,  // ICU's name for the Windows code page 1252
};

inline constexpr std::int32_t kEncodingCount = 140;

// Stands for a length where text ends with a code unit of zero, as ODBC's SQL_NTS does.
inline constexpr std::int32_t kNullTerminated = -3;

}  // namespace Kovra::Support
