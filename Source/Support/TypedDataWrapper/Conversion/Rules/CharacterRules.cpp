/*
 * Parses single-byte text into numbers, dates, times, intervals and GUIDs. ParseNumber sends
 * integer targets through a fast path and otherwise through TDWExactNumericType, by calling itself
 * once with that type. ParseInterval works in stages: ParseIntervalFields reads the fields as they
 * are written, CheckIntervalLiteral compares them with the literal's own declaration if there is
 * one, and ConvertInterval fits them to the target type.
 */
#include "Support/TypedDataWrapper/Conversion/Rules/CharacterRules.h"

#include <algorithm>
#include <charconv>
#include <limits>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/IntervalParser/IntervalParser.h"
#include "Support/NumberConverter.h"
#include "Support/StringUtils.h"
#include "Support/TypedDataWrapper/Conversion/Rules/DateTimeRules.h"

namespace Kovra::Support {
namespace {

using StringUtils::TakeDigits;

std::string_view TrimSpaces(std::string_view text) { return StringUtils::Trim(text, " "); }

// If `text` is an ODBC escape that starts with `prefix` and has at least `minLength` characters, replaces it
// with the quoted value and returns true.
bool StripEscape(std::string_view& text, std::string_view prefix, std::size_t minLength) {
  // The minimum length counts the prefix and the closing quote and brace, so the two can't
  // overlap. For {d '2020-02-29'} it is 4 + 10 + 2 = 16. If the check fails, `text` is unchanged
  // and the caller can try another prefix.
  if (text.size() < minLength || !text.starts_with(prefix) || !text.ends_with("'}")) return false;
  text = text.substr(prefix.size(), text.size() - prefix.size() - 2);
  return true;
}

// Parses "NaN", or "INFINITY" with an optional minus sign. "INFINITY" may be shortened to three or more
// letters.
bool ParseSpecialNumber(std::string_view text, double& out) {
  const bool isNegative = text.starts_with('-');
  const std::string_view name = text.substr(isNegative);
  const auto abbreviates = [&](std::string_view word) {
    // The word is cut to the length of the name, so "inf" is compared with "inf". A name longer
    // than the word never matches, because the cut stops at the end of the word.
    return name.size() >= 3 && StringUtils::EqualsIgnoringCase(name, word.substr(0, name.size()));
  };
  if (abbreviates("infinity")) {
    out = isNegative ? -std::numeric_limits<double>::infinity() : std::numeric_limits<double>::infinity();
    return true;
  }
  // `out` is set even if the text is no special number, so the caller may use it only if the
  // result is true. "-nan" is rejected.
  out = std::numeric_limits<double>::quiet_NaN();
  return !isNegative && abbreviates("nan");
}

// Returns true if `text` is a well-formed number of any size. This distinguishes an out-of-range error from
// an invalid character value.
bool IsNumber(std::string_view text) {
  double number;
  // from_chars doesn't accept a plus sign, so it is removed here. "+-5" keeps its plus sign and
  // stays invalid; otherwise it would pass as -5.
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  const bool isName = text.find_first_of("nN") != text.npos;  // from_chars also accepts "inf" and "nan(1)"
  // For a number such as "1e999", from_chars reports a range error but still consumes the whole
  // text, so it counts as well-formed.
  return error != std::errc::invalid_argument && end == text.data() + text.size() && !isName;
}

struct ParsedInterval {
  IntervalFields fields;  // the fraction is in nanoseconds
  IntervalField first{};
  IntervalField last{};  // not counting the fraction
};

// Parses interval fields and their separators, such as "3 12:30:15.5".
Report ParseIntervalFields(std::string_view text, IntervalText kind, const IntervalFormat& format,
                           ParsedInterval& out) {
  using enum IntervalField;
  text = TrimSpaces(text);
  out.fields.isNegative = TakeIntervalSign(text);
  std::string_view digits = TakeDigits(text);
  if (digits.empty()) return MAKE_INVALID_CHAR_VALUE_FOR_CAST();
  // Nine digits are at most 999,999,999, which fits in 32 bits, so the from_chars call below can't
  // overflow.
  if (digits.size() > 9) return IntervalFieldOverflow(out.fields.isNegative);

  // The separator after the first number determines which field that number is.
  IntervalField field = format.GetLeading();
  if (text.starts_with('-')) {
    field = Year;
  } else if (text.starts_with(' ')) {
    field = Day;
  } else if (text.starts_with('.')) {
    field = Second;
  } else if (text.starts_with(':')) {
    std::string_view rest = text.substr(1);
    // TakeDigits removes the digits it returns, so `rest` now starts with whatever follows the
    // second number. The next condition relies on this order.
    const bool areTwoNumbers = !TakeDigits(rest).empty() && rest.empty();
    // "12:30.5" is minutes and seconds for every target. "12:30" is that only if the target starts
    // at minutes or seconds and has seconds, as MINUTE TO SECOND does; for DAY TO SECOND it means
    // hours and minutes. "12:30:15" starts with hours.
    const bool endsInSeconds =
        rest.starts_with('.') || (areTwoNumbers && format.GetLeading() >= Minute && format.HasSeconds());
    field = endsInSeconds ? Minute : Hour;
  }
  // Year-month and day-time intervals don't mix: "3-4" is invalid for a target that starts with
  // days.
  if ((field <= Month) != (format.GetLeading() <= Month)) return MAKE_INVALID_CHAR_VALUE_FOR_CAST();

  out.first = field;
  std::from_chars(digits.data(), digits.data() + digits.size(), out.fields[field]);
  while (!text.empty()) {
    // Each field allows exactly one separator after it, and nothing may follow a month or a
    // fraction.
    const char separator = field == Year ? '-' : field == Day ? ' ' : field == Second ? '.' : ':';
    if (field == Month || field == Fraction || text[0] != separator)
      return MAKE_INVALID_CHAR_VALUE_FOR_CAST();
    text.remove_prefix(1);
    // The loop ends before `field` advances, so "5:" still ends in the hour. A trailing dash after
    // years isn't accepted.
    if (text.empty() && kind == IntervalText::Plain && field != Year) break;
    field = GetNextField(field);
    digits = TakeDigits(text);
    if (field == Fraction && digits.size() > 9) return MAKE_INTERVAL_FIELD_OVERFLOW(kNoDirection);
    if (digits.empty() || (field != Fraction && digits.size() > 2)) return MAKE_INVALID_CHAR_VALUE_FOR_CAST();
    std::from_chars(digits.data(), digits.data() + digits.size(), out.fields[field]);
  }
  // The digits are those of the fraction, the last field read. They are scaled to nanoseconds:
  // ".5" has one digit, so 5 * 10^8 = 500,000,000.
  if (field == Fraction) out.fields[field] *= static_cast<std::uint32_t>(kPowersOfTen[9 - digits.size()]);
  out.last = std::min(field, Second);
  // The limit of 11 months applies only after a year. "15" for a MONTH target is a plain count of
  // months.
  return out.fields[Month] >= 12 && out.first == Year ? MAKE_INVALID_CHAR_VALUE_FOR_CAST() : Report();
}

// Checks the parsed value against the fields and precisions that the literal itself declares.
Report CheckIntervalLiteral(const IntervalLiteral& literal, const IntervalFormat& to, ParsedInterval& parsed,
                            bool& truncated) {
  using enum IntervalField;
  if (parsed.first != to.GetLeading() || parsed.last != to.GetTrailing() ||
      !AreFieldsValid(parsed.fields, parsed.first, parsed.last))
    return MAKE_INVALID_CHAR_VALUE_FOR_CAST();

  const auto digits =
      static_cast<std::uint32_t>(NumberConverter::GetNumberOfDigits(parsed.fields[parsed.first]));
  // Without a declared precision, the digits are compared with themselves and pass. With a
  // declared precision of 2, the value 100 has 3 digits and overflows.
  if (digits > literal.leadingPrecision.value_or(digits))
    return IntervalFieldOverflow(parsed.fields.isNegative);
  // The limit of 9 keeps the index into the powers of ten in TruncateFraction from becoming
  // negative.
  const auto precision = static_cast<std::int16_t>(std::min(literal.fractionalPrecision.value_or(9), 9U));
  // The loss is only recorded here, so that the conversion to the target type can still run and
  // report something more serious.
  truncated = !TruncateFraction(parsed.fields[Fraction], precision).IsGood();
  return {};
}

}  // namespace

template <class T>
Report ParseNumber(std::string_view text, T& out) {
  constexpr bool kIsFloatingPoint = std::floating_point<T>;
  text = TrimSpaces(text);
  if (std::same_as<T, Bit> && text.empty()) return MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection);

  if (double special; ParseSpecialNumber(text, special)) {
    if constexpr (kIsFloatingPoint)
      out = static_cast<T>(special);
    else
      return std::isnan(special) ? MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection) : NumericOutOfRange(special < 0);
  } else if constexpr (kIsFloatingPoint) {
    double number;
    try {
      number = NumberConverter::ConvertStringToFloatingPoint(text, true);
    } catch (const NumberConversionException&) {
      return MAKE_INVALID_CHAR_VALUE_FOR_CAST();
    }
    // The range is checked as a double, before the cast, because casting a double that a float
    // can't represent is undefined.
    if (std::fabs(number) > std::numeric_limits<T>::max()) return NumericOutOfRange(number < 0);
    // Subnormal numbers are flushed to zero.
    out = std::fabs(number) < std::numeric_limits<T>::min() ? T() : static_cast<T>(number);
  } else if constexpr (std::same_as<T, TDWExactNumericType>) {
    // Set can fail for malformed text or for a number that is too large, and IsNumber tells the
    // two apart.
    if (!out.Set(text, false))
      return IsNumber(text) ? MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection) : MAKE_INVALID_CHAR_VALUE_FOR_CAST();
  } else {
    // Fast path: most strings are plain integers.
    std::int64_t whole;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), whole);
    // "4.2" and "1e3" stop early, and 18446744073709551615 exceeds std::int64_t although it fits
    // std::uint64_t. All of these take the exact path below.
    if (error == std::errc() && end == text.data() + text.size()) return ConvertNumber(whole, out);
    TDWExactNumericType exact;
    const Report report = ParseNumber(text, exact);
    return report.IsGood() ? ConvertNumber(exact, out) : report;
  }
  return {};
}

// The template is defined in this source file, so each target type needs an instantiation here, or
// its callers won't link.
template Report ParseNumber(std::string_view, Bit&);
template Report ParseNumber(std::string_view, std::int8_t&);
template Report ParseNumber(std::string_view, std::uint8_t&);
template Report ParseNumber(std::string_view, std::int16_t&);
template Report ParseNumber(std::string_view, std::uint16_t&);
template Report ParseNumber(std::string_view, std::int32_t&);
template Report ParseNumber(std::string_view, std::uint32_t&);
template Report ParseNumber(std::string_view, std::int64_t&);
template Report ParseNumber(std::string_view, std::uint64_t&);
template Report ParseNumber(std::string_view, float&);
template Report ParseNumber(std::string_view, double&);
template Report ParseNumber(std::string_view, TDWExactNumericType&);

Report ParseNumeric(std::string_view text, NumericFormat format, TDWExactNumericType& out) {
  const Report report = ParseNumber(text, out);
  if (!report.IsGood()) return report;
  if (format.maxUncheckedDigits > 0) {
    // Digits of the exponent don't count, but leading zeros and decimals do: "0012.5e10" has 5. If
    // there are few enough, the precision limit is raised in the local copy of the format.
    const std::string_view mantissa = text.substr(0, text.find_first_of("eE"));
    if (std::ranges::count_if(mantissa, StringUtils::IsDigit) <= format.maxUncheckedDigits)
      format.maxPrecision = std::numeric_limits<std::int16_t>::max();
  }
  return FitNumeric(out, format);
}

Report ParseDateTime(std::string_view text, DateTimePart part, Report noDateTimeError, TDWTimestamp& out) {
  if (part == DateTimePart::Time) noDateTimeError = MAKE_INVALID_CHAR_VALUE_FOR_CAST();
  text = TrimSpaces(text);
  if (text.empty()) return noDateTimeError;
  if (text.starts_with('{')) {
    // The minimum lengths are those of {d '2020-02-29'}, {t '12:30:00'} and {ts '2020-02-29
    // 12:30:00'}. A date or time target also accepts the {ts ...} form.
    const bool isEscape = (part == DateTimePart::Date && StripEscape(text, "{d '", 16)) ||
                          (part == DateTimePart::Time && StripEscape(text, "{t '", 14)) ||
                          StripEscape(text, "{ts '", 26);
    // If the target is a timestamp and the string is too short for a {ts ...} escape, parsing continues below
    // and reports an invalid character value.
    if (!isEscape && (part != DateTimePart::Both || text.size() >= 26)) return noDateTimeError;
  }

  // A minus sign before the year moves the first dash from index 4 to index 5.
  const std::size_t dash = text.starts_with('-') ? 5 : 4;
  const bool hasDate = text.size() > dash && text[dash] == '-';
  const bool hasTime = text.find(':') != text.npos;
  const bool isComplete = (hasDate || part != DateTimePart::Date) && (hasTime || part != DateTimePart::Time);
  return isComplete && out.Set(text, false) && out.IsValid() ? Report() : MAKE_INVALID_CHAR_VALUE_FOR_CAST();
}

Report ParseInterval(std::string_view text, IntervalText kind, const IntervalFormat& to,
                     IntervalFields& out) {
  const auto literal = kind == IntervalText::Plain ? std::nullopt : ParseIntervalLiteral(text);
  if (literal && (literal->first != to.GetLeading() || literal->last != to.GetTrailing()))
    return MAKE_INVALID_CHAR_VALUE_FOR_CAST();

  ParsedInterval parsed;
  bool truncated = false;
  Report report = ParseIntervalFields(literal ? literal->value : text, kind, to, parsed);
  if (literal && report.IsGood()) {
    // A sign outside the quotes and one inside them cancel each other out.
    parsed.fields.isNegative ^= literal->isNegative;
    report = CheckIntervalLiteral(*literal, to, parsed, truncated);
  }
  if (!report.IsGood()) return report;

  const bool isYearMonth = to.GetLeading() <= IntervalField::Month;
  // The value is treated as the widest interval of its class, with the 9 digits that the parser
  // allows, so that any limits come from the target type.
  report = ConvertInterval(parsed.fields, {isYearMonth ? SQL_IS_YEAR_TO_MONTH : SQL_IS_DAY_TO_SECOND, 9, 9},
                           to, out);
  report.stored = !report.IsError();
  // Converting "years-months" to INTERVAL YEAR reports a truncation even if the months are 0.
  truncated = truncated || (to.type == SQL_IS_YEAR && parsed.last == IntervalField::Month);
  // An earlier truncation is reported only if the conversion itself has nothing to report, so it
  // never hides an overflow.
  return report.IsGood() && truncated ? FractionalTruncation(parsed.fields.isNegative) : report;
}

Report ParseGuid(std::string_view text, TDWGuid& out) {
  text = TrimSpaces(text);
  // The escape is optional, so the result is ignored. The minimum is 7 + 36 + 2 = 45 characters.
  StripEscape(text, "{guid '", 45);
  return out.Set(text, false) ? Report() : MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection);
}

}  // namespace Kovra::Support
