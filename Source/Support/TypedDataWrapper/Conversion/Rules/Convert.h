#pragma once

#include <concepts>
#include <string>
#include <string_view>

#include "Support/TypedDataWrapper/Conversion/Rules/CharacterRules.h"
#include "Support/TypedDataWrapper/Conversion/Rules/DateTimeRules.h"
#include "Support/TypedDataWrapper/Conversion/Rules/Format.h"
#include "Support/TypedDataWrapper/Conversion/Rules/PlainValues.h"

// Convert leads each pair of plain values to its rule. It knows no buffer, no listener and no heap, so that
// every family of converters shares it:
//
//   fetching         SqlEdge::Load, Convert, CEdge::Store
//   parameters       CEdge::Load, Convert, SqlEdge::Store
//   value to value   SqlEdge::Load, Convert, SqlEdge::Store
//   whole columns    as fetching, in a loop
//
// Whoever calls it passes the answer through Format::Judge. `out` has a value if the report says "stored".
// Text as target is FormatValue's business, bytes are BinaryImage's.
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

// Text is parsed as single bytes. In wider encodings every character must be one of Latin-1's.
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
  std::string m_long;  // for what is longer than any sensible value
};

template <class T>
Report Convert(std::string_view text, const Format& format, T& out) {
  if constexpr (DateTimeValue<T>) {
    constexpr DateTimePart kPart = std::same_as<T, TDWDate>   ? DateTimePart::Date
                                   : std::same_as<T, TDWTime> ? DateTimePart::Time
                                                              : DateTimePart::Both;
    TDWTimestamp timestamp;
    const Report report = ParseDateTime(text, kPart, format.noDateTime, timestamp);
    return report.IsGood() ? ConvertDateTime(timestamp, format.targetPrecision, out) : report;
  } else if constexpr (std::same_as<T, IntervalFields>) {
    return ParseInterval(text, format.intervalText, format.targetInterval, out);
  } else if constexpr (std::same_as<T, TDWGuid>) {
    return ParseGuid(text, out);
  } else if constexpr (std::same_as<T, TDWExactNumericType>) {
    return ParseNumeric(text, format.targetNumeric, out);
  } else {
    return ParseNumber(text, out);
  }
}

template <class T>
Report Convert(const Text& value, const Format& format, T& out) {
  const SingleByteText text(value, format.sourceEncoding);
  return text.IsValid() ? Convert(text.Get(), format, out) : MAKE_INVALID_CHAR_VALUE_FOR_CAST();
}

}  // namespace Kovra::Support
