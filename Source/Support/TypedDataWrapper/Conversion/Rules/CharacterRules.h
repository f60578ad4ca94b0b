#pragma once

#include <string_view>

#include "Support/TypedDataWrapper/Conversion/Rules/IntervalRules.h"
#include "Support/TypedDataWrapper/Conversion/Rules/NumberRules.h"
#include "Support/TypedDataWrapper/TDWDateTime.h"
#include "Support/TypedDataWrapper/TDWGuid.h"

// How text becomes any other value. Blanks around it don't count; no other white space is skipped.
namespace Kovra::Support {

// Any type of number. INFINITY and -INFINITY (three letters suffice) and NaN, in capitals or not, are numbers
// for a floating-point type and out of range for the others.
template <class T>
Report ParseNumber(std::string_view text, T& out);

// A number that fits a NUMERIC(precision, scale).
Report ParseNumeric(std::string_view text, NumericFormat format, TDWExactNumericType& out);

// What a text must have to become a date, a time or a timestamp.
enum class DateTimePart { Date, Time, Both };
// A date, a time or both, also as an ODBC escape such as {d '2020-02-29'}. A date without a time begins at
// midnight, a time without a date is one of today. Text that is empty or a broken escape is reported as
// `noDateTime`, unless a time is wanted.
Report ParseDateTime(std::string_view text, DateTimePart part, Report noDateTime, TDWTimestamp& out);

// How an interval may be written. To and from an application also as a whole literal such as INTERVAL '3
// 12:30:00' DAY TO SECOND, which must be of the type that is wanted; between values of the data source only
// as a plain value, which may end behind a mark: 5: is 5 hours.
enum class IntervalText : std::uint8_t { AlsoLiteral, Plain };
// The fields of a plain value such as 3 12:30:00 are read as the type of interval wants it.
Report ParseInterval(std::string_view text, IntervalText kind, const IntervalFormat& to, IntervalFields& out);

Report ParseGuid(std::string_view text, TDWGuid& out);

}  // namespace Kovra::Support
