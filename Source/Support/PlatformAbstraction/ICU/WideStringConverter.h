#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "Support/EncodingType.h"
#include "Support/kovra_wstring.h"

// Converts whole texts between UTF-16 and any encoding. Text that is broken or has no counterpart never
// fails: it is substituted as ICU does. All functions may be called by any number of threads at once.
namespace Kovra::Support::WideStringConverter {

// `length` in bytes, or kNullTerminated. A null pointer gives NULL.
kovra_wstring ConvertToWString(const void* bytes, std::int64_t length, EncodingType encoding);

std::string ConvertFromWString(std::u16string_view text, EncodingType encoding);

struct EncodedLength {
  std::size_t written = 0;  // bytes in the buffer
  std::size_t full = 0;     // bytes that the whole text takes
  bool IsTruncated() const { return written < full; }
};

// Fills the buffer to its last byte if need be, even with a part of a character (of UTF-16LE it takes whole
// code units), and writes no terminator.
EncodedLength ConvertFromWString(std::u16string_view text, void* buffer, std::size_t capacity,
                                 EncodingType encoding);

std::size_t GetEncodedLength(std::u16string_view text, EncodingType encoding);

// The bytes before the first code unit of zero.
std::size_t GetNulTerminatedStringLength(const void* bytes, EncodingType encoding);

// Writes each byte as one code unit of the encoding. False, and a buffer of zeros, when they don't fit.
bool WidenSingleByteText(std::string_view text, void* buffer, std::size_t capacity, EncodingType encoding,
                         bool addTerminator);
// The reverse, with a terminator. False when they don't fit or a code unit has more than one byte.
bool NarrowToSingleByteText(const void* bytes, std::size_t length, EncodingType encoding, char* buffer,
                            std::size_t capacity);

}  // namespace Kovra::Support::WideStringConverter
