#pragma once

#include <cstddef>
#include <cstdint>

#include "Support/EncodingType.h"
#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"
#include "Support/kovra_wstring.h"

// Converts the string arguments of ODBC functions to and from kovra_wstring. All functions are thread-safe.
namespace Kovra::Support::ODBCStringConverter {

// Decodes a string in the driver manager's encoding, up to `length` or the first zero code unit. `length` may
// be kNullTerminated. A null pointer gives NULL, and a length of 0 gives an empty string. Throws
// ProductException if a length in bytes is not a multiple of the code unit size.
kovra_wstring ConvertSQLWCHARCharsToWString(const void* text, std::int64_t length, bool lengthInBytes);

// Writes as many whole characters as fit in `capacity` bytes, followed by a terminator. The returned lengths
// don't include the terminator.
WideStringConverter::EncodedLength ConvertWStringToBuffer(const kovra_wstring& text, void* buffer,
                                                          std::size_t capacity, EncodingType encoding);

}  // namespace Kovra::Support::ODBCStringConverter
