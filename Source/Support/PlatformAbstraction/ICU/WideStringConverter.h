#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "Support/EncodingType.h"
#include "Support/kovra_wstring.h"

// Converts whole strings between UTF-16 and any other encoding. Invalid input and characters that the target
// encoding lacks are not errors: they are replaced with a substitution character. All functions are
// thread-safe.
namespace Kovra::Support::WideStringConverter {

// Decodes a string. `length` is a number of bytes or kNullTerminated. A null pointer gives NULL.
kovra_wstring ConvertToWString(const void* bytes, std::int64_t length, EncodingType encoding);

std::string ConvertFromWString(std::u16string_view text, EncodingType encoding);

struct EncodedLength {
  std::size_t written = 0;  // The number of bytes written to the buffer.
  std::size_t full = 0;     // The number of bytes that the whole string needs.
  bool IsTruncated() const { return written < full; }
};

// Encodes a string into a buffer, without a terminator. If the string doesn't fit, the buffer is filled
// completely, even if that splits a character. Only UTF-16LE is truncated to whole code units.
EncodedLength ConvertFromWString(std::u16string_view text, void* buffer, std::size_t capacity,
                                 EncodingType encoding);

std::size_t GetEncodedLength(std::u16string_view text, EncodingType encoding);

// Returns the number of bytes before the first zero code unit.
std::size_t GetNulTerminatedStringLength(const void* bytes, EncodingType encoding);

// Writes each byte of `text` as one code unit of the encoding. If the result doesn't fit, fills the buffer
// with zeros and returns false.
bool WidenSingleByteText(std::string_view text, void* buffer, std::size_t capacity, EncodingType encoding,
                         bool addTerminator);
// Writes each code unit as one byte, and adds a terminator. Returns false if the result doesn't fit or if a
// code unit is greater than 0xFF.
bool NarrowToSingleByteText(const void* bytes, std::size_t length, EncodingType encoding, char* buffer,
                            std::size_t capacity);

}  // namespace Kovra::Support::WideStringConverter
