#pragma once

#include <cstdint>

namespace Kovra::Support {

// Identifies a character encoding by its index in the table in EncodingTraits.cpp. Every index of that table
// is a valid value; only the encodings that the code refers to have an enumerator.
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

// The length to pass for a string that ends with a zero code unit. It equals ODBC's SQL_NTS.
inline constexpr std::int32_t kNullTerminated = -3;

}  // namespace Kovra::Support
