#pragma once

#include <cstddef>
#include <cstdint>

#include "Support/EncodingType.h"
#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"
#include "Support/kovra_wstring.h"

// Text at the boundary to the application: SQLWCHAR arguments and results are in the driver manager's
// encoding, SQLCHAR ones in the ANSI encoding or the connection's. Lengths of text that comes in may be
// kNullTerminated. All functions may be called by any number of threads at once.
namespace Kovra::Support::ODBCStringConverter {

// A null pointer gives NULL, length 0 the empty text. A code unit of zero ends the text early.
kovra_wstring ConvertSQLWCHARCharsToWString(const void* text, std::int64_t length, bool lengthInBytes);
kovra_wstring ConvertSQLCHARCharsToWString(const void* text, std::int64_t lengthInBytes,
                                           EncodingType encoding = kovra_wstring::GetAnsiEncoding());

// Writes whole characters and a terminator, as many as `capacity` bytes can take. The answer doesn't count
// the terminator.
WideStringConverter::EncodedLength ConvertWStringToBuffer(const kovra_wstring& text, void* buffer,
                                                          std::size_t capacity, EncodingType encoding);

}  // namespace Kovra::Support::ODBCStringConverter
