#pragma once

#include <string_view>

#include "Support/TypedDataWrapper/Conversion/Rules/IntervalRules.h"
#include "Support/TypedDataWrapper/Conversion/Rules/NumberRules.h"
#include "Support/TypedDataWrapper/TDWDateTime.h"
#include "Support/TypedDataWrapper/TDWGuid.h"

// The rules for parsing character data into other types. Leading and trailing spaces are ignored. Other white
// space is invalid, but a floating-point number may follow it.
namespace Kovra::Support {

// Parses a number of any type. "NaN", "INFINITY" and "-INFINITY" are valid for floating-point types and out
// of range for the others. They are case-insensitive, and "INF" is enough.
template <class T>
Report ParseNumber(std::string_view text, T& out);

// Parses a number and fits it to NUMERIC(precision, scale).
Report ParseNumeric(std::string_view text, NumericFormat format, TDWExactNumericType& out);

// The part that a string must contain. DateTimePart::Both, which is for timestamps, accepts a date alone, a
// time alone, or a date with a time.
enum class DateTimePart { Date, Time, Both };
// Parses a date, a time or both, optionally in an ODBC escape such as {d '2020-02-29'}. A missing time
// defaults to midnight and a missing date to today. For an empty string or a malformed escape, returns
// `noDateTimeError`; if `part` is Time, the error is always an invalid character value.
Report ParseDateTime(std::string_view text, DateTimePart part, Report noDateTimeError, TDWTimestamp& out);

// The accepted notations for an interval. AlsoLiteral, used for fetching and for parameters, also accepts a
// literal of the target type, such as INTERVAL '3 12:30:00' DAY TO SECOND. Plain, used between SQL types,
// accepts only the bare value but allows a trailing separator: "5:" means 5 hours.
enum class IntervalText : std::uint8_t { AlsoLiteral, Plain };
// Parses an interval and converts it to the type `to`. That type also decides what an ambiguous value such as
// "5" or "12:30" means.
Report ParseInterval(std::string_view text, IntervalText kind, const IntervalFormat& to, IntervalFields& out);

// Parses a GUID, optionally in a {guid '...'} escape.
Report ParseGuid(std::string_view text, TDWGuid& out);

}  // namespace Kovra::Support
