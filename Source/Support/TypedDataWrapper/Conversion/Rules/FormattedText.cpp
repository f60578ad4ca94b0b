/*
 * Turns typed values into ASCII text and places that text in a caller's buffer. The FormatValue
 * overloads fill a FormattedText with characters, the length that must fit and the reports for
 * success, truncation and rejection, without knowing the buffer. PutText then turns the buffer's
 * capacity into a character count, lets Fit and Truncate decide how much may be written, and has
 * Write produce it in the target encoding. Order matters inside an overload: EndAt resets the
 * minimum length, so a smaller limit is set after it, and a later report replaces an earlier one.
 */
#include "Support/TypedDataWrapper/Conversion/Rules/FormattedText.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

#include "Support/NumberConverter.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"

namespace Kovra::Support {
namespace {

// Ends the string at `end` and requires all of it to fit.
void EndAt(FormattedText& text, const char* end) {
  text.length = static_cast<std::uint8_t>(end - text.chars - text.first);
  text.minLength = text.length;
}

// Writes a field with two digits; the second overload takes the number of digits. Sets `fits` to false if the
// value needs more digits.
char* PutField(char* out, std::uint32_t value, bool& fits) {
  fits = fits && value < 100;
  out[0] = static_cast<char>('0' + value / 10 % 10);
  out[1] = static_cast<char>('0' + value % 10);
  return out + 2;
}
char* PutField(char* out, std::uint32_t value, int digits, bool& fits) {
  // Digits are written from the right, so a value that is too long loses its high digits: 1234 in
  // 3 digits gives 234, and the leftover 1 clears the flag.
  for (int i = digits; i-- > 0; value /= 10) out[i] = static_cast<char>('0' + value % 10);
  fits = fits && value == 0;
  return out + digits;
}

char* PutDate(char* out, const TDWDate& date, bool& fits) {
  if (date.year < 0) *out++ = '-';
  const auto year = static_cast<std::uint32_t>(std::abs(date.year));
  out = PutField(out, year / 100, fits);
  out = PutField(out, year % 100, fits);
  *out++ = '-';
  out = PutField(out, date.month, fits);
  *out++ = '-';
  return PutField(out, date.day, fits);
}

// Appends a time at `out`. A zero fraction is omitted unless `showFraction` is true.
void PutTime(FormattedText& text, char* out, const TDWTime& time, const Format& format, bool showFraction,
             bool fits) {
  const std::int16_t precision = format.sourcePrecision;
  out = PutField(out, time.hour, fits);
  *out++ = ':';
  out = PutField(out, time.minute, fits);
  *out++ = ':';
  out = PutField(out, time.second, fits);

  // The fraction counts billionths of a second, and this is the size of its last visible digit.
  // With precision 3 it is 1,000,000, so a fraction of 123,456,789 prints as 123 and the lost
  // 456,789 is reported.
  const auto hidden = static_cast<std::uint32_t>(kPowersOfTen[9 - precision]);
  if (time.fraction % hidden != 0) text.report = MAKE_FRACTIONAL_TRUNCATION(kRoundedDown);
  EndAt(text, out);
  if (precision > 0 && (showFraction || time.fraction != 0)) {
    *out++ = '.';
    out = PutField(out, time.fraction / hidden, precision, fits);
    EndAt(text, out);
    text.minLength -= precision;
  }
  text.onTruncation = MAKE_FRACTIONAL_TRUNCATION(kRoundedDown);
  // When fetching, the application must learn that its buffer holds only a part of the string.
  text.canLoseZeros = format.direction != Direction::SqlToC;
  if (!fits) text.report = MAKE_DATETIME_FIELD_OVERFLOW();
}

// Makes truncation an error if the value is a parameter.
void ForbidTruncation(FormattedText& text, const Format& format) {
  if (format.direction != Direction::CToSql) return;
  // Overrides the smaller minimum set earlier, so this has to run after the fraction was written.
  // A buffer too small for the whole string then gets the rejection report.
  text.minLength = text.length;
  text.onRejection = MAKE_STRING_RIGHT_TRUNCATION_ERROR();
}

template <int kDigits>
std::size_t WriteDigits(double value, char* out) {
  return NumberConverter::ConvertDoubleToString(value, out, kDigits);
}

}  // namespace

FormattedText FormatFloatingPoint(double value, std::size_t (*write)(double value, char* out)) {
  FormattedText text;
  if (!std::isfinite(value)) {
    const std::string_view name = std::isnan(value) ? "NaN" : value < 0 ? "-INFINITY" : "INFINITY";
    EndAt(text, std::copy(name.begin(), name.end(), text.chars));
    return text;
  }
  const std::size_t length = write(value, text.chars);
  EndAt(text, text.chars + length);
  // A number with an exponent must not be truncated. The exponent has a sign and two or three digits.
  const bool hasExponent = length > 4 && (text.chars[length - 4] == 'e' || text.chars[length - 5] == 'e');
  const std::size_t point = std::string_view(text.chars, length).find('.');
  if (!hasExponent && point < length) {
    // Only the digits before the point are required: 12.5 may be cut to 12 but not to 1. Cutting
    // moves the value towards zero, so the sign decides which direction is reported.
    text.minLength = static_cast<std::uint32_t>(point);
    text.onTruncation = FractionalTruncation(value < 0);
    text.canTruncateWide = true;
    text.mayEndInPoint = true;
  }
  return text;
}

FormattedText FormatInteger(std::int64_t value) {
  FormattedText text;
  EndAt(text, std::to_chars(text.chars, std::end(text.chars), value).ptr);
  return text;
}

FormattedText FormatInteger(std::uint64_t value) {
  FormattedText text;
  EndAt(text, std::to_chars(text.chars, std::end(text.chars), value).ptr);
  return text;
}

FormattedText FormatValue(float value, const Format&) {
  // From one million upward, seven significant digits leave no fraction. std::round makes a value that ends
  // in .5 round away from zero instead of to an even number.
  return FormatFloatingPoint(std::fabs(value) >= 1e6F ? std::round(value) : value, WriteDigits<7>);
}

FormattedText FormatValue(double value, const Format&) { return FormatFloatingPoint(value, WriteDigits<15>); }

// Writes the digits first and then puts the point, the leading zero and the sign in front by
// moving the start backwards. The scale decides the layout: 12345 with scale 2 gives 123.45, 5
// with scale 3 gives 0.005, and 12 with scale -3 gives 12000.
FormattedText FormatValue(const TDWExactNumericType& value, const Format& format) {
  FormattedText text;
  if (!value.IsValid()) {
    text.report = MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection);
    return text;
  }

  // Leave space in front for a sign, a leading zero and the decimal point.
  constexpr std::uint8_t kFirstDigit = 3;
  char* const digits = text.chars + kFirstDigit;
  const LargeInteger& magnitude = value.GetMagnitude();
  char* const end = magnitude.FitsInWord()
                        ? std::to_chars(digits, std::end(text.chars), magnitude.GetWords()[0]).ptr
                        : magnitude.ToString(digits);
  std::int32_t scale = value.GetScale();
  if (value.IsZero() && (scale < 0 || format.text.numericOmitScaleZeros)) scale = 0;
  const std::int32_t wholeDigits = static_cast<std::int32_t>(end - digits) - scale;
  const bool isNegative = !value.IsNonNegative();
  char* begin = digits;
  if (scale > 0 && wholeDigits > 0) {
    --begin;
    std::memmove(begin, digits, wholeDigits);
    begin[wholeDigits] = '.';
  } else if (scale > 0) {
    *--begin = '.';
    if (format.text.numericLeadingZero) *--begin = '0';
    // For 5 with scale 3, wholeDigits is -2, so two zeros go between the point and the 5. Their
    // position already counts the sign, which is written further down.
    text.zeros = -wholeDigits;
    text.zerosAt = digits - begin + isNegative;
  } else {
    text.zeros = -scale;
    text.zerosAt = end - begin + isNegative;
  }
  if (isNegative) *--begin = '-';

  text.first = begin - text.chars;
  text.length = end - begin;
  // If no digit precedes the decimal point, at least one digit after it must fit.
  const bool hasWholeDigits = wholeDigits > 0 || format.text.numericLeadingZero;
  // -123.45 needs 4 characters. 0.005 needs 1, or 2 if the leading zero is left out.
  text.minLength = isNegative + (hasWholeDigits ? std::max(wholeDigits, 1) : 2);
  text.onTruncation = MAKE_STRING_RIGHT_TRUNCATION();
  return text;
}

FormattedText FormatValue(const TDWDate& value, const Format&) {
  FormattedText text;
  bool fits = true;
  EndAt(text, PutDate(text.chars, value, fits));
  if (!value.IsValid()) text.report = MAKE_DATETIME_FIELD_OVERFLOW();
  text.report.stored = fits;
  return text;
}

FormattedText FormatValue(const TDWTime& value, const Format& format) {
  FormattedText text;
  PutTime(text, text.chars, value, format, format.text.timeFractionAlways, true);
  text.canTruncateWide = true;
  if (format.isSourceChecked && !value.IsValid()) text.report = MAKE_DATETIME_FIELD_OVERFLOW();
  return text;
}

FormattedText FormatValue(const TDWTimestamp& value, const Format& format) {
  FormattedText text;
  bool fits = true;
  char* out = PutDate(text.chars, {value.year, value.month, value.day}, fits);
  *out++ = ' ';
  PutTime(text, out, {value.hour, value.minute, value.second, value.fraction}, format,
          format.text.timestampFractionAlways, fits);
  if (format.isSourceChecked) {
    if (!value.IsValid()) text.report = MAKE_DATETIME_FIELD_OVERFLOW();
    ForbidTruncation(text, format);
  }
  return text;
}

FormattedText FormatValue(const IntervalFields& value, const Format& format) {
  const IntervalFormat& interval = format.sourceInterval;
  FormattedText text;
  bool fits = true;
  char* out = text.chars;
  if (value.isNegative) *out++ = '-';
  const std::uint32_t leading = value[interval.GetLeading()];
  // A 32-bit field has at most 10 digits, so padding stops there. A leading field of 5 with
  // precision 3 gives 005 when padded. Taking the larger count keeps a value that exceeds its
  // precision whole.
  const auto padded = static_cast<int>(std::min(interval.leadingPrecision, 10U));
  out = PutField(
      out, leading,
      std::max(NumberConverter::GetNumberOfDigits(leading), format.text.padLeadingIntervalField ? padded : 0),
      fits);
  // The separator depends on the field just written, which gives 1-06 for year to month and 3
  // 04:05:06 for day to second.
  for (IntervalField field = interval.GetLeading(); field != interval.GetTrailing();) {
    *out++ = field == IntervalField::Year ? '-' : field == IntervalField::Day ? ' ' : ':';
    field = GetNextField(field);
    out = PutField(out, value[field], fits);
  }
  EndAt(text, out);
  if (interval.HasSeconds() && interval.precision > 0) {
    *out++ = '.';
    // An interval's fraction is already in units of its precision, so unlike in PutTime no
    // division is needed: 25 with precision 3 gives 025.
    out = PutField(out, value[IntervalField::Fraction], interval.precision, fits);
    // Computed before EndAt resets the minimum. The fraction may be cut, but the buffer must also
    // have room for the leading precision plus one: 5.25 with a leading precision of 2 needs 3
    // characters.
    const std::uint32_t minLength = std::max(text.minLength, interval.leadingPrecision + 1);
    EndAt(text, out);
    text.minLength = minLength;
    text.onTruncation = FractionalTruncation(value.isNegative);
    text.canTruncateWide = true;
    text.mayEndInPoint = true;
  }
  if (!fits) text.report = IntervalFieldOverflow(value.isNegative);
  if (format.isSourceChecked) {
    if (!AreFieldsValid(value, interval.GetLeading(), interval.GetLast()))
      text.report = MAKE_INTERVAL_FIELD_OVERFLOW(kNoDirection);
    else if (ExceedsPrecision(leading, interval))
      text.report = MAKE_INVALID_LEADING_PRECISION();
    ForbidTruncation(text, format);
  }
  return text;
}

FormattedText FormatValue(const TDWGuid& value, const Format&) {
  FormattedText text;
  const auto chars = value.ToString();
  EndAt(text, std::copy(chars.begin(), chars.end(), text.chars));
  return text;
}

std::byte* PutCharacters(std::byte* out, const char* chars, std::size_t count, EncodingType encoding) {
  const auto widen = [&]<class Unit>(Unit, int shift) {
    for (std::size_t i = 0; i < count; ++i) {
      // On a little-endian machine, the shift moves the ASCII code into the byte that big-endian
      // order puts last: 0x41 becomes 0x4100, which is stored as 00 41. Copying with memcpy allows
      // for an output address that isn't aligned.
      const auto unit = static_cast<Unit>(static_cast<Unit>(chars[i]) << shift);
      std::memcpy(out + i * sizeof(Unit), &unit, sizeof(Unit));
    }
    return out + count * sizeof(Unit);
  };
  switch (encoding) {
    case EncodingType::Utf16LE:
      return widen(std::uint16_t(), 0);
    case EncodingType::Utf16BE:
      return widen(std::uint16_t(), 8);
    case EncodingType::Utf32LE:
      return widen(std::uint32_t(), 0);
    case EncodingType::Utf32BE:
      return widen(std::uint32_t(), 24);
    default:
      std::memcpy(out, chars, count);
      return out + count;
  }
}

std::size_t FormattedText::Truncate(std::size_t available, bool isWide, Report& out) const {
  if (!report.stored) return 0;
  if (available < minLength || (isWide && !canTruncateWide)) {
    out = onRejection;
    return 0;
  }
  std::size_t firstLost = available;
  // Skips zeros behind the cut. If 12:00:00.500 has room for 10 characters, only 00 is lost and
  // the report set by Fit stays. With .550, the lost 5 is reported.
  if (canLoseZeros)
    while (firstLost < GetLength() && GetCharacter(firstLost) == '0') ++firstLost;
  if (firstLost < GetLength()) out = onTruncation;
  // If a DECIMAL of 123.45 has room for 4 characters, the cut falls right behind the point, so
  // only 3 are written.
  return mayEndInPoint || GetCharacter(available - 1) != '.' ? available : available - 1;
}

std::byte* FormattedText::Write(std::size_t count, EncodingType encoding, std::byte* out) const {
  const char* const text = chars + first;
  if (zeros == 0) return PutCharacters(out, text, count, encoding);
  // The stored characters are split around the inserted zeros. For 0.005 they are 0.5, with two
  // zeros inserted at position 2, so a count of 4 takes two characters from the front, both zeros
  // and nothing from the rest.
  const std::size_t before = std::min<std::size_t>(count, zerosAt);
  out = PutCharacters(out, text, before, encoding);
  std::size_t rest = std::min<std::size_t>(count - before, zeros);
  const std::size_t after = count - before - rest;
  for (constexpr std::string_view kZeros = "00000000000000000000000000000000"; rest > 0;) {
    const std::size_t step = std::min(rest, kZeros.size());
    out = PutCharacters(out, kZeros.data(), step, encoding);
    rest -= step;
  }
  return PutCharacters(out, text + before, after, encoding);
}

Report PutText(const FormattedText& text, EncodingType encoding, TargetBuffer target,
               std::int64_t& fullLength) {
  const std::size_t unitSize = EncodingTraits::GetCodeUnitSize(encoding);
  // Set before the first return, so that a caller can ask for the length without a buffer.
  fullLength = static_cast<std::int64_t>(text.GetLength() * unitSize);
  if (target.data == nullptr) return text.report.IsError() ? text.report : Report();

  const std::size_t units = target.capacity / unitSize;
  Report report;
  // One unit is kept for the terminator: 11 bytes of UTF-16 hold 5 whole units, so 4 characters
  // are available. A buffer smaller than one unit gets neither characters nor a terminator.
  const std::size_t count = text.Fit(units - (units > 0), unitSize > 1, report);
  std::byte* const end = text.Write(count, encoding, target.data);
  if (units > 0) PutCharacters(end, "", 1, encoding);
  return report;
}

}  // namespace Kovra::Support
