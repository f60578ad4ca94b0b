#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "Support/EncodingType.h"
#include "Support/TypedDataWrapper/Conversion/Edges/Room.h"
#include "Support/TypedDataWrapper/Conversion/Rules/Format.h"
#include "Support/TypedDataWrapper/Conversion/Rules/Report.h"
#include "Support/TypedDataWrapper/TDWDateTime.h"
#include "Support/TypedDataWrapper/TDWGuid.h"

// Values as text, in two steps: every kind of value makes its ASCII text and says what of it must fit, and
// one writer puts that into a buffer of any size and encoding.
namespace Kovra::Support {

// A value as text, on the stack. A long run of zeros is only a number: 1e300 is one digit and 300 zeros.
struct FormattedText {
  char chars[152];  // of which `length` from `first` on are the text
  std::uint8_t first = 0;
  std::uint8_t length = 0;
  std::uint32_t zeros = 0;    // more of them, which stand
  std::uint32_t zerosAt = 0;  // before this character

  // How much of the text says what the value is. Less than that is refused: 12345 must not read 123.
  std::uint32_t mustFit = 0;
  Report whenRefused = MAKE_NUMERIC_OUT_OF_RANGE(2);
  Report whenCut;             // what is to be said when only the rest doesn't fit
  bool wideMayBeCut = false;  // into wide characters, too
  bool mayEndInPoint = false;
  Report report;  // what is to be said in any case; not stored: there is no text

  std::size_t GetLength() const { return std::size_t{length} + zeros; }
  // How many characters go where there is room for so many, and what is to be said.
  std::size_t Fit(std::size_t room, bool isWide, Report& out) const {
    out = report;
    return report.stored && GetLength() <= room ? GetLength() : Cut(room, isWide, out);
  }
  // Writes the first characters as code units and returns their end.
  std::byte* Write(std::size_t count, EncodingType encoding, std::byte* out) const;

 private:
  std::size_t Cut(std::size_t room, bool isWide, Report& out) const;
  char GetCharacter(std::size_t i) const {
    if (i >= zerosAt && i < zerosAt + zeros) return '0';
    return chars[first + (i < zerosAt ? i : i - zeros)];
  }
};

// A floating point number, with the digits that `write` writes. It returns their count.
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
FormattedText FormatValue(double value, const Format& format);  // 15
FormattedText FormatValue(const TDWExactNumericType& value, const Format& format);
FormattedText FormatValue(const TDWDate& value, const Format& format);
FormattedText FormatValue(const TDWTime& value, const Format& format);
FormattedText FormatValue(const TDWTimestamp& value, const Format& format);
FormattedText FormatValue(const IntervalFields& value, const Format& format);
FormattedText FormatValue(const TDWGuid& value, const Format& format);

// Writes the text, or as much of it as its policy allows, and a terminator. What is refused leaves an empty
// text. `fullLength` becomes the length of the whole text in bytes, whatever was written.
Report PutText(const FormattedText& text, EncodingType encoding, Room target, std::int64_t& fullLength);

// Writes ASCII characters as code units and returns their end.
std::byte* PutCharacters(std::byte* out, const char* chars, std::size_t count, EncodingType encoding);

}  // namespace Kovra::Support
