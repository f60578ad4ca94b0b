#pragma once

#include <sqltypes.h>

#include <concepts>
#include <cstddef>
#include <cstring>
#include <string>
#include <string_view>

#include "Support/TypedDataWrapper/Conversion/CharacterRules.h"
#include "Support/TypedDataWrapper/Conversion/DateTimeRules.h"
#include "Support/TypedDataWrapper/Conversion/SqlToC/SqlToCFormat.h"

// Leads each pair of a SQL value and a C type of fixed size to its rule. `out` is the application's value.
namespace Kovra::Support {

// Text in the column's encoding.
struct CharacterValue {
  const std::byte* data;
  std::size_t size;
};

// The value of an interval type as its holder has it: the fields of the type and the sign.
IntervalFields ReadInterval(const void* source, const IntervalFormat& format);
void PutInterval(const IntervalFields& fields, SQLINTERVAL type, SQL_INTERVAL_STRUCT& out);

// Numbers of every kind.
template <class S, class T>
Report ConvertValue(const S& value, const SqlToCFormat& format, T& out) {
  if constexpr (std::same_as<T, SQL_NUMERIC_STRUCT>) {
    return ConvertToNumericStruct(value, format.targetPrecision, format.targetScale, out);
  } else if constexpr (std::same_as<T, SQL_INTERVAL_STRUCT>) {
    IntervalFields fields;
    const Report report = ConvertToInterval(value, format.targetInterval, fields);
    PutInterval(fields, format.targetInterval.type, out);
    return report;
  } else {
    return ConvertNumber(value, out);
  }
}

template <class T>
Report ConvertValue(Bit value, const SqlToCFormat& format, T& out) {
  if constexpr (std::same_as<T, Bit>) {
    out = value;
    return {};
  } else if constexpr (std::same_as<T, SQL_NUMERIC_STRUCT>) {
    // Has one digit, whatever the application asked for.
    return ConvertToNumericStruct(TDWExactNumericType(value.value), 1, 0, out);
  } else {
    return ConvertValue(value.value, format, out);
  }
}

template <class T>
Report ConvertValue(const IntervalFields& value, const SqlToCFormat& format, T& out) {
  return ConvertNumber(ConvertToExactNumeric(value, format.sourceInterval), out);
}
Report ConvertValue(const IntervalFields& value, const SqlToCFormat& format, SQL_NUMERIC_STRUCT& out);
Report ConvertValue(const IntervalFields& value, const SqlToCFormat& format, SQL_INTERVAL_STRUCT& out);

template <class T>
concept DateTimeValue = std::same_as<T, TDWDate> || std::same_as<T, TDWTime> || std::same_as<T, TDWTimestamp>;

template <DateTimeValue S, class T>
Report ConvertValue(const S& value, const SqlToCFormat& format, T& out) {
  if constexpr (std::same_as<S, T>)
    out = value;
  else if (const Report report = ConvertDateTime(value, out); !report.IsGood())
    return report;
  if constexpr (std::same_as<T, TDWTimestamp>)
    return CutFraction(out.fraction, std::same_as<S, T> ? format.sourcePrecision : format.targetPrecision);
  return {};
}

inline Report ConvertValue(const TDWGuid& value, const SqlToCFormat&, SQLGUID& out) {
  static_assert(sizeof(out) == 16);
  std::memcpy(&out, &value, sizeof(out));
  return {};
}

// Text is parsed as single bytes. In wider encodings every character must be one of Latin-1's.
class SingleByteText {
 public:
  SingleByteText(const CharacterValue& value, EncodingType encoding);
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
Report ParseValue(std::string_view text, const SqlToCFormat& format, T& out) {
  if constexpr (std::same_as<T, SQL_NUMERIC_STRUCT>) {
    TDWExactNumericType exact;
    const Report report = ParseNumber(text, exact);
    return report.IsGood() ? ConvertToNumericStruct(exact, format.targetPrecision, format.targetScale, out)
                           : report;
  } else if constexpr (std::same_as<T, SQL_INTERVAL_STRUCT>) {
    IntervalFields fields;
    const Report report = ParseInterval(text, format.targetInterval, fields);
    PutInterval(fields, format.targetInterval.type, out);
    return report;
  } else if constexpr (std::same_as<T, SQLGUID>) {
    TDWGuid guid;
    const Report report = ParseGuid(text, guid);
    return report.IsGood() ? ConvertValue(guid, format, out) : report;
  } else if constexpr (std::same_as<T, TDWTimestamp>) {
    const Report report = ParseDateTime(text, DateTimePart::Both, out);
    return report.IsGood() ? CutFraction(out.fraction, format.targetPrecision) : report;
  } else if constexpr (std::same_as<T, TDWDate> || std::same_as<T, SQL_TIME_STRUCT>) {
    TDWTimestamp timestamp;
    const auto part = std::same_as<T, TDWDate> ? DateTimePart::Date : DateTimePart::Time;
    const Report report = ParseDateTime(text, part, timestamp);
    return report.IsGood() ? ConvertDateTime(timestamp, out) : report;
  } else {
    return ParseNumber(text, out);
  }
}

template <class T>
Report ConvertValue(const CharacterValue& value, const SqlToCFormat& format, T& out) {
  const SingleByteText text(value, format.sourceEncoding);
  return text.IsValid() ? ParseValue(text.Get(), format, out) : MAKE_INVALID_CHAR_VALUE_FOR_CAST();
}

}  // namespace Kovra::Support
