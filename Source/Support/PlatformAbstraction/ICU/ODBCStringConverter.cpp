/*
 * Converts between the driver manager's strings and kovra_wstring. Decoding expresses the length
 * in bytes, builds the string and cuts it at the first zero code unit. Encoding tries the whole
 * text first and searches for a shorter prefix only if that was truncated.
 */
#include "Support/PlatformAbstraction/ICU/ODBCStringConverter.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support::ODBCStringConverter {
namespace {

// Returns the longest prefix of whole characters that fits in `capacity` bytes of the encoding. A character
// has at most two UTF-16 code units and needs at least one byte, which gives the binary search its upper
// bound.
std::u16string_view TruncateToFit(std::u16string_view text, std::size_t capacity, EncodingType encoding) {
  std::size_t fits = 0;
  std::size_t tooLong = std::min(text.size(), 2 * capacity) + 1;
  // A prefix of `fits` code units is known to fit, and one of `tooLong` is ruled out. With 10
  // units and a capacity of 3, the search starts between 0 and 7.
  while (tooLong - fits > 1) {
    const std::size_t middle = fits + (tooLong - fits) / 2;
    const std::size_t length = WideStringConverter::GetEncodedLength(text.substr(0, middle), encoding);
    (length <= capacity ? fits : tooLong) = middle;
  }
  // The search counts code units, so it can stop between the halves of a surrogate pair. The high
  // half is then dropped.
  const bool splitsPair = fits > 0 && fits < text.size() && (text[fits - 1] & 0xFC00) == 0xD800;
  return text.substr(0, fits - splitsPair);
}

}  // namespace

kovra_wstring ConvertSQLWCHARCharsToWString(const void* text, std::int64_t length, bool lengthInBytes) {
  const EncodingType encoding = kovra_wstring::GetDriverManagerEncoding();
  // kNullTerminated is a marker, not a count, so it must not be scaled or checked.
  if (text && length != kNullTerminated) {
    const std::int64_t unitSize = EncodingTraits::GetCodeUnitSize(encoding);
    if (!lengthInBytes) length *= unitSize;
    if (length % unitSize != 0) KOVRA_THROW(ProductException(u"StrByteAlignErr"));
  }
  return kovra_wstring(text, length, encoding).TruncateAtNul();
}

WideStringConverter::EncodedLength ConvertWStringToBuffer(const kovra_wstring& text, void* buffer,
                                                          std::size_t capacity, EncodingType encoding) {
  const std::size_t unitSize = EncodingTraits::GetCodeUnitSize(encoding);
  // Without room for a terminator, the buffer stays untouched, but the needed length is still
  // reported.
  if (capacity < unitSize) return {0, WideStringConverter::GetEncodedLength(text.GetView(), encoding)};

  const std::size_t available = capacity - unitSize;
  auto length = WideStringConverter::ConvertFromWString(text.GetView(), buffer, available, encoding);
  if (length.IsTruncated()) {
    const std::u16string_view start = TruncateToFit(text.GetView(), available, encoding);
    // Only `written` is replaced, so the result still shows the truncation.
    length.written = WideStringConverter::ConvertFromWString(start, buffer, available, encoding).written;
  }
  std::memset(static_cast<char*>(buffer) + length.written, 0, unitSize);
  return length;
}

}  // namespace Kovra::Support::ODBCStringConverter
