#pragma once

#include <cstddef>
#include <cstdint>

#include "Support/EncodingType.h"
#include "Support/TypedDataWrapper/Conversion/IntervalRules.h"
#include "Support/TypedDataWrapper/Conversion/NumberRules.h"
#include "Support/TypedDataWrapper/Conversion/Report.h"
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
  Report whenCut;             // what is to be said when only the rest doesn't fit
  bool wideMayBeCut = false;  // into wide characters, too
  bool mayEndInPoint = false;
  Report report;  // what is to be said in any case; not stored: there is no text

  char GetCharacter(std::size_t i) const {
    if (i >= zerosAt && i < zerosAt + zeros) return '0';
    return chars[first + (i < zerosAt ? i : i - zeros)];
  }
};

// Where a conversion writes. Without data it only measures. A negative length, which applications can set, is
// no room at all.
struct Room {
  constexpr Room(std::byte* buffer, std::int64_t length)
      : data(buffer), capacity(length > 0 ? static_cast<std::size_t>(length) : 0) {}

  std::byte* data;
  std::size_t capacity;  // in bytes
};

FormattedText FormatValue(std::int64_t value);
FormattedText FormatValue(std::uint64_t value);
FormattedText FormatValue(float value);   // 7 significant digits
FormattedText FormatValue(double value);  // 15
FormattedText FormatValue(const TDWExactNumericType& value);
FormattedText FormatValue(const TDWDate& value);
FormattedText FormatValue(const TDWTime& value, std::int16_t precision);
FormattedText FormatValue(const TDWTimestamp& value, std::int16_t precision);
FormattedText FormatValue(const IntervalFields& value, const IntervalFormat& format);
FormattedText FormatValue(const TDWGuid& value);

// Writes the text, or as much of it as its policy allows, and a terminator if asked. What is refused leaves
// an empty text. `fullLength` becomes the length of the whole text in bytes, whatever was written.
Report PutText(const FormattedText& text, EncodingType encoding, Room target, bool terminate,
               std::int64_t& fullLength);

// The same for bytes, as two hexadecimal digits each; only whole bytes are written.
Report PutHexText(const void* bytes, std::size_t size, EncodingType encoding, Room target, bool terminate,
                  std::int64_t& fullLength);

}  // namespace Kovra::Support
