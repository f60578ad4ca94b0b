#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "Support/EncodingType.h"
#include "Support/TypedDataWrapper/Conversion/Edges/TargetBuffer.h"
#include "Support/TypedDataWrapper/Conversion/Rules/Format.h"
#include "Support/TypedDataWrapper/Conversion/Rules/Report.h"
#include "Support/TypedDataWrapper/TDWDateTime.h"
#include "Support/TypedDataWrapper/TDWGuid.h"

// Converts values to strings in two steps. FormatValue produces an ASCII string and specifies how it may be
// truncated. PutText then writes it to a buffer of any size and encoding.
namespace Kovra::Support {

// The string form of a value, held on the stack. A run of zeros is stored as a count, so that a DECIMAL such
// as 1e300 fits.
struct FormattedText {
  char chars[152];  // the string is the `length` characters from index `first`
  std::uint8_t first = 0;
  std::uint8_t length = 0;
  std::uint32_t zeros = 0;    // the number of additional zeros
  std::uint32_t zerosAt = 0;  // the position in the string where those zeros are inserted

  // The number of characters that must fit. A smaller buffer is an error: 12345 must not become 123.
  std::uint32_t minLength = 0;
  Report onRejection = MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection);
  Report onTruncation;           // reported if at least minLength characters fit, but not all
  bool canTruncateWide = false;  // whether truncation is also allowed for wide characters
  bool mayEndInPoint = false;    // whether a truncated string may end with the decimal point
  bool canLoseZeros = false;     // whether losing only zeros goes unreported

  Report report;  // reported if the string fits; Report::stored is false if there is no string

  std::size_t GetLength() const { return std::size_t{length} + zeros; }
  // Returns the number of characters to write when `available` characters fit, and sets `out` to the report.
  std::size_t Fit(std::size_t available, bool isWide, Report& out) const {
    out = report;
    return report.stored && GetLength() <= available ? GetLength() : Truncate(available, isWide, out);
  }
  // Writes the first `count` characters in `encoding` and returns the end of the output.
  std::byte* Write(std::size_t count, EncodingType encoding, std::byte* out) const;

 private:
  std::size_t Truncate(std::size_t available, bool isWide, Report& out) const;
  char GetCharacter(std::size_t i) const {
    if (i >= zerosAt && i < zerosAt + zeros) return '0';
    return chars[first + (i < zerosAt ? i : i - zeros)];
  }
};

// Formats a floating-point number. `write` writes a finite value and returns the number of characters.
FormattedText FormatFloatingPoint(double value, std::size_t (*write)(double value, char* out));
FormattedText FormatInteger(std::int64_t value);
FormattedText FormatInteger(std::uint64_t value);
template <std::integral T>
FormattedText FormatValue(T value, const Format&) {
  return FormatInteger(std::conditional_t<std::signed_integral<T>, std::int64_t, std::uint64_t>{value});
}
inline FormattedText FormatValue(Bit value, const Format&) {
  return FormatInteger(std::uint64_t{value.value != 0});
}
FormattedText FormatValue(float value, const Format& format);   // 7 significant digits
FormattedText FormatValue(double value, const Format& format);  // 15 significant digits
FormattedText FormatValue(const TDWExactNumericType& value, const Format& format);
FormattedText FormatValue(const TDWDate& value, const Format& format);
FormattedText FormatValue(const TDWTime& value, const Format& format);
FormattedText FormatValue(const TDWTimestamp& value, const Format& format);
FormattedText FormatValue(const IntervalFields& value, const Format& format);
FormattedText FormatValue(const TDWGuid& value, const Format& format);

// Writes the string, truncated if that is necessary and allowed, and a null terminator. A rejected value
// leaves an empty string. Sets `fullLength` to the untruncated length in bytes.
Report PutText(const FormattedText& text, EncodingType encoding, TargetBuffer target,
               std::int64_t& fullLength);

// Writes ASCII characters in `encoding` and returns the end of the output.
std::byte* PutCharacters(std::byte* out, const char* chars, std::size_t count, EncodingType encoding);

}  // namespace Kovra::Support
