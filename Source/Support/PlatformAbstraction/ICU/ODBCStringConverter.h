#pragma once

#include <cstddef>
#include <cstdint>

#include "Support/EncodingType.h"
#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"
#include "Support/kovra_wstring.h"

// Text at the boundary to the application. All functions may be called by any number of threads at once.
namespace Kovra::Support::ODBCStringConverter {

// Reads text in the driver manager's encoding. The length may be kNullTerminated; a code unit of zero ends
// the text early. A null pointer gives NULL, length 0 the empty text.
kovra_wstring ConvertSQLWCHARCharsToWString(const void* text, std::int64_t length, bool lengthInBytes);

// Writes whole characters and a terminator, as many as `capacity` bytes can take. The answer doesn't count
// the terminator.
WideStringConverter::EncodedLength ConvertWStringToBuffer(const kovra_wstring& text, void* buffer,
                                                          std::size_t capacity, EncodingType encoding);

}  // namespace Kovra::Support::ODBCStringConverter
