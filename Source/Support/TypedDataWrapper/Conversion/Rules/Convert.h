#pragma once

#include <concepts>
#include <string>
#include <string_view>

#include "Support/TypedDataWrapper/Conversion/Rules/CharacterRules.h"
#include "Support/TypedDataWrapper/Conversion/Rules/DateTimeRules.h"
#include "Support/TypedDataWrapper/Conversion/Rules/Format.h"
#include "Support/TypedDataWrapper/Conversion/Rules/PlainValues.h"

// The Convert overloads dispatch each pair of plain values (see PlainValues.h) to its conversion rule. They
// don't depend on buffers or listeners, so all converters share them:
//
//   SQL to C, single or bulk   SqlEdge::Load, Convert, CEdge::Store
//   C to SQL                   CEdge::Load, Convert, SqlEdge::Store
//   SQL to SQL                 SqlEdge::Load, Convert, SqlEdge::Store
//
// The caller must pass the returned Report through Format::Classify. `out` is valid if Report::stored is
// true. Conversions to character data use FormatValue instead, and conversions to binary data use
// BinaryImage.
namespace Kovra::Support {

template <class T>
concept NumberValue = std::integral<T> || std::floating_point<T> || std::same_as<T, TDWExactNumericType>;
template <class T>
concept DateTimeValue = std::same_as<T, TDWDate> || std::same_as<T, TDWTime> || std::same_as<T, TDWTimestamp>;

template <NumberValue S, class T>
Report Convert(const S& value, const Format& format, T& out) {
  if constexpr (std::same_as<T, TDWExactNumericType>)
    return ConvertNumber(value, format.targetNumeric, out);
  else if constexpr (std::same_as<T, IntervalFields>)
    return ConvertToInterval(value, format.targetInterval, out);
  else
    return ConvertNumber(value, out);
}

template <class T>
Report Convert(Bit value, const Format& format, T& out) {
  return Convert(value.value, format, out);
}
inline Report Convert(Bit value, const Format&, Bit& out) {
  out = value;
  return {};
}

template <std::integral T>
Report Convert(const IntervalFields& value, const Format& format, T& out) {
  const std::int64_t whole = value[format.sourceInterval.GetLeading()];
  const Report report = ConvertNumber(value.isNegative ? -whole : whole, out);
  return report.IsGood() && value[IntervalField::Fraction] != 0 ? FractionalTruncation(value.isNegative)
                                                                : report;
}
Report Convert(const IntervalFields& value, const Format& format, TDWExactNumericType& out);
Report Convert(const IntervalFields& value, const Format& format, IntervalFields& out);

template <DateTimeValue S, DateTimeValue T>
Report Convert(const S& value, const Format& format, T& out) {
  if (format.isSourceChecked && !value.IsValid()) return MAKE_DATETIME_FIELD_OVERFLOW();
  return ConvertDateTime(value, format.targetPrecision, out);
}

inline Report Convert(const TDWGuid& value, const Format&, TDWGuid& out) {
  out = value;
  return {};
}

// Narrows character data to one byte per character, which is what the parsers take. A UTF-16 or UTF-32 string
// is invalid if it contains a character outside Latin-1 or ends inside a code unit.
class SingleByteText {
 public:
  SingleByteText(const Text& text, EncodingType encoding);
  SingleByteText(const SingleByteText&) = delete;

  bool IsValid() const { return m_isValid; }
  std::string_view Get() const { return m_text; }

 private:
  std::string_view m_text;
  bool m_isValid = true;
  char m_buffer[256];
  std::string m_long;  // used if the string doesn't fit in m_buffer
};

template <class T>
Report Convert(std::string_view text, const Format& format, T& out) {
  if constexpr (DateTimeValue<T>) {
    constexpr DateTimePart kPart = std::same_as<T, TDWDate>   ? DateTimePart::Date
                                   : std::same_as<T, TDWTime> ? DateTimePart::Time
                                                              : DateTimePart::Both;
    TDWTimestamp timestamp;
    const Report report = ParseDateTime(text, kPart, format.noDateTimeError, timestamp);
    return report.IsGood() ? ConvertDateTime(timestamp, format.targetPrecision, out) : report;
  } else if constexpr (std::same_as<T, IntervalFields>) {
    return ParseInterval(text, format.intervalText, format.targetInterval, out);
  } else if constexpr (std::same_as<T, TDWGuid>) {
    return ParseGuid(text, out);
  } else if constexpr (std::same_as<T, TDWExactNumericType>) {
    return ParseNumeric(text, format.targetNumeric, out);
  } else {
    // A floating-point number may follow a tab or a line break, except between SQL types.
    if (std::floating_point<T> && format.direction == Direction::SqlToSql &&
        text.find_first_of("\t\n\v\f\r") != text.npos)
      return MAKE_INVALID_CHAR_VALUE_FOR_CAST();
    return ParseNumber(text, out);
  }
}

template <class T>
Report Convert(const Text& value, const Format& format, T& out) {
  const SingleByteText text(value, format.sourceEncoding);
  return text.IsValid() ? Convert(text.Get(), format, out) : MAKE_INVALID_CHAR_VALUE_FOR_CAST();
}

}  // namespace Kovra::Support
