#include "Support/PlatformAbstraction/ICU/ODBCStringConverter.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support::ODBCStringConverter {
namespace {

// The most of `text` that has room without splitting a character.
std::size_t GetFittingSize(std::string_view text, std::size_t room, EncodingType encoding) {
  if (text.size() <= room) return text.size();
  const std::size_t unitSize = EncodingTraits::GetCodeUnitSize(encoding);
  std::size_t size = room / unitSize * unitSize;
  const auto isInsideCharacter = [&](char after, int mask, int value) { return (after & mask) == value; };
  if (encoding == EncodingType::Utf8) {
    while (size > 0 && isInsideCharacter(text[size], 0xC0, 0x80)) --size;
  } else if (encoding == EncodingType::Utf16LE && size > 0) {
    // A high surrogate before and a low one behind the cut.
    if (isInsideCharacter(text[size - 1], 0xFC, 0xD8) && isInsideCharacter(text[size + 1], 0xFC, 0xDC))
      size -= 2;
  }
  return size;
}

}  // namespace

kovra_wstring ConvertSQLWCHARCharsToWString(const void* text, std::int64_t length, bool lengthInBytes) {
  const EncodingType encoding = kovra_wstring::GetDriverManagerEncoding();
  if (text && length != kNullTerminated) {
    const std::int64_t unitSize = EncodingTraits::GetCodeUnitSize(encoding);
    if (!lengthInBytes) length *= unitSize;
    if (length % unitSize != 0) KOVRA_THROW(ProductException(u"StrByteAlignErr"));
  }
  return kovra_wstring(text, length, encoding).TruncateAtNul();
}

kovra_wstring ConvertSQLCHARCharsToWString(const void* text, std::int64_t lengthInBytes,
                                           EncodingType encoding) {
  return kovra_wstring(text, lengthInBytes, encoding);
}

std::size_t ConvertWStringToSQLWCHARString(const kovra_wstring& text, void* buffer, std::int64_t bufferLength,
                                           bool lengthInBytes, bool& truncated) {
  if (bufferLength < 0) KOVRA_THROW(ProductException(u"ICUConvErrNotRecog"));
  const EncodingType encoding = kovra_wstring::GetDriverManagerEncoding();
  const std::size_t unitSize = EncodingTraits::GetCodeUnitSize(encoding);
  const std::size_t capacity = static_cast<std::size_t>(bufferLength) * (lengthInBytes ? 1 : unitSize);
  truncated = !buffer || capacity < unitSize;
  if (truncated) return 0;

  std::string encoded;
  std::string_view bytes(reinterpret_cast<const char*>(text.GetConstBuffer()), text.GetLengthInBytes());
  if (encoding != EncodingType::Utf16LE) bytes = encoded = text.GetAsString(encoding);

  const std::size_t size = GetFittingSize(bytes, capacity - unitSize, encoding);
  char* const end = std::copy_n(bytes.data(), size, static_cast<char*>(buffer));
  std::fill_n(end, unitSize, '\0');
  truncated = size < bytes.size();
  return lengthInBytes ? size : size / unitSize;
}

std::size_t GetLengthAsSQLWCHARString(const kovra_wstring& text, bool inBytes) {
  const EncodingType encoding = kovra_wstring::GetDriverManagerEncoding();
  const std::size_t size = WideStringConverter::GetEncodedLength(text.GetView(), encoding);
  return inBytes ? size : size / EncodingTraits::GetCodeUnitSize(encoding);
}

std::size_t GetSQLCHARToSQLWCHARMaxBufferLength(const char* text, std::int64_t length, bool inBytes,
                                                bool includeTerminator) {
  if (!text) KOVRA_THROW(ProductException(u"InvalidNullParam"));
  const EncodingType encoding = kovra_wstring::GetDriverManagerEncoding();
  const std::size_t characters = (length == kNullTerminated ? std::strlen(text) : length) + includeTerminator;
  return characters * (inBytes ? EncodingTraits::GetMaxBytesPerCodePoint(encoding)
                               : EncodingTraits::GetMaxCodeUnitsPerCodePoint(encoding));
}

}  // namespace Kovra::Support::ODBCStringConverter
