#pragma once

#include <cstddef>
#include <cstdint>

#include "Support/EncodingType.h"
#include "Support/kovra_wstring.h"

// Text at the boundary to the application: SQLWCHAR arguments and results are in the driver manager's
// encoding, SQLCHAR ones in the ANSI encoding or the connection's. Lengths may be kNullTerminated where they
// describe a text that comes in, and count code units or bytes. All functions may be called by any number of
// threads at once.
namespace Kovra::Support::ODBCStringConverter {

// A null pointer gives NULL, length 0 the empty text. A code unit of zero ends the text early.
kovra_wstring ConvertSQLWCHARCharsToWString(const void* text, std::int64_t length, bool lengthInBytes);
kovra_wstring ConvertSQLCHARCharsToWString(const void* text, std::int64_t lengthInBytes,
                                           EncodingType encoding = kovra_wstring::GetAnsiEncoding());

// Writes whole characters and a terminator, as many as fit; returns the length without the terminator.
std::size_t ConvertWStringToSQLWCHARString(const kovra_wstring& text, void* buffer, std::int64_t bufferLength,
                                           bool lengthInBytes, bool& truncated);

// The length of the whole text in the driver manager's encoding, without a terminator.
std::size_t GetLengthAsSQLWCHARString(const kovra_wstring& text, bool inBytes);

// The most that a narrow text can take in the driver manager's encoding.
std::size_t GetSQLCHARToSQLWCHARMaxBufferLength(const char* text, std::int64_t length, bool inBytes,
                                                bool includeTerminator);

}  // namespace Kovra::Support::ODBCStringConverter
