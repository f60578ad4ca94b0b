/*
 * Turns numbers, dates, times, intervals, GUIDs and raw bytes into text for a buffer of a given
 * encoding. The FormatValue overloads build their text without knowing the buffer, and PutText
 * later decides from `mustFit` and its companions whether a text that is too long is cut or
 * refused. Finish sets the strictest policy, so an overload that permits a cut has to loosen it
 * afterwards. PutHexText skips the intermediate text, and both writers emit code units through
 * PutCharacters. The layout of exact numerics, times and intervals also depends on g_textOptions
 * at the moment of formatting.
 */
#include "Support/TypedDataWrapper/Conversion/FormattedText.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

#include "Support/NumberConverter.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/TypedDataWrapper/TextOptions.h"

namespace Kovra::Support {
namespace {

// Text that tells nothing unless it is whole.
void Finish(FormattedText& text, const char* end) {
  text.length = static_cast<std::uint8_t>(end - text.chars - text.first);
  // By default nothing may be cut. Each call resets this, so callers adjust `mustFit` after their
  // last Finish.
  text.mustFit = text.length;
}

// Writes a field with two digits, or with as many as told. One that has more of them clears `fits`.
char* PutField(char* out, std::uint32_t value, bool& fits) {
  // `fits` is only ever cleared, so one flag can collect the result of a whole chain of fields.
  fits = fits && value < 100;
  out[0] = static_cast<char>('0' + value / 10 % 10);
  out[1] = static_cast<char>('0' + value % 10);
  return out + 2;
}
char* PutField(char* out, std::uint32_t value, int digits, bool& fits) {
  // Fills the field from its last digit, which gives leading zeros: 45 in three digits is 045.
  // Whatever is left of the value afterwards didn't fit.
  for (int i = digits; i-- > 0; value /= 10) out[i] = static_cast<char>('0' + value % 10);
  fits = fits && value == 0;
  return out + digits;
}

char* PutDate(char* out, const TDWDate& date, bool& fits) {
  if (date.year < 0) *out++ = '-';
  const auto year = static_cast<std::uint32_t>(std::abs(date.year));
  // The year takes four digits as two fields. 12345 gives 123 for the first one, which clears
  // `fits`.
  out = PutField(out, year / 100, fits);
  out = PutField(out, year % 100, fits);
  *out++ = '-';
  out = PutField(out, date.month, fits);
  *out++ = '-';
  return PutField(out, date.day, fits);
}

// Writes the time behind what the text already has. The fraction is shown if it isn't zero or always.
void PutTime(FormattedText& text, char* out, const TDWTime& time, std::int16_t precision, bool showFraction,
             bool fits) {
  out = PutField(out, time.hour, fits);
  *out++ = ':';
  out = PutField(out, time.minute, fits);
  *out++ = ':';
  out = PutField(out, time.second, fits);

  // The fraction counts billionths, and `hidden` is the weight of the digits that aren't shown, so
  // the precision can't exceed 9. With precision 3 it is 1000000: 123456789 shows 123, and the
  // remainder 456789 causes the warning.
  const auto hidden = static_cast<std::uint32_t>(kPowersOfTen[9 - precision]);
  if (time.fraction % hidden != 0) text.report = MAKE_STRING_RIGHT_TRUNCATION();
  Finish(text, out);
  if (precision > 0 && (showFraction || time.fraction != 0)) {
    *out++ = '.';
    out = PutField(out, time.fraction / hidden, precision, fits);
    Finish(text, out);
    text.mustFit -= precision;
  }
  text.whenCut = MAKE_STRING_RIGHT_TRUNCATION();
  // Comes last because an overflow must replace the truncation warning from above. For a
  // timestamp, `fits` may already be false because of the date.
  if (!fits) text.report = MAKE_DATETIME_FIELD_OVERFLOW();
}

FormattedText FormatFloatingPoint(double value, int significantDigits) {
  FormattedText text;
  // These names have no part that could be dropped, so they keep the policy of Finish.
  if (!std::isfinite(value)) {
    const std::string_view name = std::isnan(value) ? "NaN" : value < 0 ? "-INFINITY" : "INFINITY";
    Finish(text, std::copy(name.begin(), name.end(), text.chars));
    return text;
  }
  const std::size_t length = NumberConverter::ConvertDoubleToString(value, text.chars, significantDigits);
  Finish(text, text.chars + length);
  // An exponent, which has three digits, is no use without its end.
  const bool hasExponent = length > 5 && text.chars[length - 5] == 'e';
  const std::size_t point = std::string_view(text.chars, length).find('.');
  // Only digits behind the point may be lost. For -12.5 the point is at index 3, so -12 must fit.
  // Without a point, `find` returns npos and the whole text must fit.
  if (!hasExponent && point < length) {
    text.mustFit = static_cast<std::uint32_t>(point);
    text.whenCut = FractionalTruncation(value < 0);
    text.wideMayBeCut = true;
    text.mayEndInPoint = true;
  }
  return text;
}

// Writes ASCII characters as code units and returns their end.
std::byte* PutCharacters(std::byte* out, const char* chars, std::size_t count, EncodingType encoding) {
  // Shifting the character into the top byte yields big-endian units, which presumes a
  // little-endian host: 'A' becomes 0x4100 and is stored as 00 41. The copy uses memcpy because
  // the target may be unaligned.
  const auto widen = [&]<class Unit>(Unit, int shift) {
    for (std::size_t i = 0; i < count; ++i) {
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
    // All other encodings get the bytes unchanged, which relies on them representing ASCII as
    // single bytes.
    default:
      std::memcpy(out, chars, count);
      return out + count;
  }
}

}  // namespace

FormattedText FormatValue(std::int64_t value) {
  FormattedText text;
  Finish(text, std::to_chars(text.chars, std::end(text.chars), value).ptr);
  return text;
}

FormattedText FormatValue(std::uint64_t value) {
  FormattedText text;
  Finish(text, std::to_chars(text.chars, std::end(text.chars), value).ptr);
  return text;
}

// std::round takes halves away from zero, so 1234567.5 becomes 1234568 and -1234567.5 becomes
// -1234568. NaN fails the comparison and passes through unchanged.
FormattedText FormatValue(float value) {
  // From a million on seven digits leave no fraction, and a half rounds up.
  return FormatFloatingPoint(std::fabs(value) >= 1e6F ? std::round(value) : value, 7);
}

FormattedText FormatValue(double value) { return FormatFloatingPoint(value, 15); }

// Writes the digits of the magnitude first, then works leftwards from them to add the point, a
// leading zero and the sign. Zeros implied by the scale are only counted, not written to `chars`.
FormattedText FormatValue(const TDWExactNumericType& value) {
  FormattedText text;
  if (!value.IsValid()) {
    text.report = MAKE_NUMERIC_OUT_OF_RANGE(2);
    return text;
  }

  // There is room in front for a sign, a leading zero and the point.
  constexpr std::uint8_t kFirstDigit = 3;
  char* const digits = text.chars + kFirstDigit;
  const LargeInteger& magnitude = value.GetMagnitude();
  char* const end = magnitude.FitsInWord()
                        ? std::to_chars(digits, std::end(text.chars), magnitude.GetWords()[0]).ptr
                        : magnitude.ToString(digits);
  // With the option set, a zero of scale 2 reads 0 instead of 0.00.
  const std::int32_t scale = value.IsZero() && g_textOptions.numericOmitScaleZeros ? 0 : value.GetScale();
  const std::int32_t wholeDigits = static_cast<std::int32_t>(end - digits) - scale;
  const bool isNegative = !value.IsNonNegative();
  char* begin = digits;
  // Moves the whole digits one place left to make a gap for the point. 12345 with scale 2 has
  // three whole digits, so 123 moves and the text becomes 123.45.
  if (scale > 0 && wholeDigits > 0) {
    --begin;
    std::memmove(begin, digits, wholeDigits);
    begin[wholeDigits] = '.';
  } else if (scale > 0) {
    *--begin = '.';
    if (g_textOptions.numericLeadingZero) *--begin = '0';
    // 5 with scale 3 has -2 whole digits, so two zeros stand between the point and the 5: 0.005,
    // or .005 without the leading zero. `zerosAt` already counts the sign, which is written only
    // below.
    text.zeros = -wholeDigits;
    text.zerosAt = digits - begin + isNegative;
  } else {
    // A negative scale appends zeros: 5 with scale -3 is 5000. They count as whole digits, so
    // `mustFit` becomes 4.
    text.zeros = -scale;
    text.zerosAt = end - begin + isNegative;
  }
  if (isNegative) *--begin = '-';

  text.first = begin - text.chars;
  text.length = end - begin;
  // Without a digit before the point, the first one behind it must be there.
  const bool hasWholeDigits = wholeDigits > 0 || g_textOptions.numericLeadingZero;
  text.mustFit = isNegative + (hasWholeDigits ? std::max(wholeDigits, 1) : 2);
  text.whenCut = MAKE_STRING_RIGHT_TRUNCATION();
  return text;
}

FormattedText FormatValue(const TDWDate& value) {
  FormattedText text;
  bool fits = true;
  Finish(text, PutDate(text.chars, value, fits));
  if (!value.IsValid()) text.report = MAKE_DATETIME_FIELD_OVERFLOW();
  // Set after the report is assigned, as that would overwrite it. A date that is invalid but fits
  // its digits is thus still written, together with the error.
  text.report.stored = fits;
  return text;
}

FormattedText FormatValue(const TDWTime& value, std::int16_t precision) {
  FormattedText text;
  PutTime(text, text.chars, value, precision, g_textOptions.timeFractionAlways, true);
  // Timestamps don't set this, so their fraction can be cut only in encodings with single-byte
  // units.
  text.wideMayBeCut = true;
  return text;
}

FormattedText FormatValue(const TDWTimestamp& value, std::int16_t precision) {
  FormattedText text;
  bool fits = true;
  char* out = PutDate(text.chars, {value.year, value.month, value.day}, fits);
  *out++ = ' ';
  PutTime(text, out, {value.hour, value.minute, value.second, value.fraction}, precision,
          g_textOptions.timestampFractionAlways, fits);
  return text;
}

FormattedText FormatValue(const IntervalFields& value, const IntervalFormat& format) {
  FormattedText text;
  bool fits = true;
  char* out = text.chars;
  if (value.isNegative) *out++ = '-';
  const std::uint32_t leading = value[format.GetLeading()];
  const auto padded = static_cast<int>(std::min(format.leadingPrecision, 10U));
  // The leading field gets at least as many digits as it has, so an overflow can only come from
  // the later fields. Padding is capped at 10, the most digits a 32-bit value can have.
  out = PutField(out, leading,
                 std::max(NumberConverter::GetNumberOfDigits(leading),
                          g_textOptions.padLeadingIntervalField ? padded : 0),
                 fits);
  for (IntervalField field = format.GetLeading(); field != format.GetTrailing();) {
    *out++ = field == IntervalField::Year ? '-' : field == IntervalField::Day ? ' ' : ':';
    field = GetNextField(field);
    out = PutField(out, value[field], fits);
  }
  Finish(text, out);
  if (format.HasSeconds() && format.precision > 0) {
    *out++ = '.';
    // Unlike in PutTime, the fraction already counts units of the precision. With precision 3, 45
    // reads .045, and 1000 overflows.
    out = PutField(out, value[IntervalField::Fraction], format.precision, fits);
    // Has to be computed before the next Finish, which would raise `mustFit` to the full length.
    // For 12.345 with leading precision 2 it is max(2, 3), so 12. must fit.
    const std::uint32_t mustFit = std::max(text.mustFit, format.leadingPrecision + 1);
    Finish(text, out);
    text.mustFit = mustFit;
    text.whenCut = FractionalTruncation(value.isNegative);
    text.wideMayBeCut = true;
    text.mayEndInPoint = true;
  }
  if (!fits) text.report = IntervalFieldOverflow(value.isNegative);
  return text;
}

FormattedText FormatValue(const TDWGuid& value) {
  FormattedText text;
  const auto chars = value.ToString();
  Finish(text, std::copy(chars.begin(), chars.end(), text.chars));
  return text;
}

Report PutText(const FormattedText& text, EncodingType encoding, Room target, bool terminate,
               std::int64_t& fullLength) {
  const std::size_t unitSize = EncodingTraits::GetCodeUnitSize(encoding);
  const std::size_t length = std::size_t{text.length} + text.zeros;
  fullLength = static_cast<std::int64_t>(length * unitSize);
  // A call that only measures cuts nothing, so it reports errors but no warnings.
  if (target.data == nullptr) return text.report.IsError() ? text.report : Report();

  const std::size_t units = target.capacity / unitSize;
  Report report = text.report;
  std::size_t count = report.stored ? length : 0;
  if (report.stored && length + terminate > units) {
    // A buffer without a single unit has no place for a terminator either; the check keeps the
    // subtraction from wrapping around.
    const std::size_t room = units - (terminate && units > 0);
    const bool mayBeCut = unitSize == 1 || text.wideMayBeCut;
    count = mayBeCut && room >= text.mustFit ? room : 0;
    report = count > 0 ? text.whenCut : MAKE_NUMERIC_OUT_OF_RANGE(2);
    // 123.45 in a five-byte buffer with terminator leaves room for 123. and is stored as 123.
    if (count > 0 && !text.mayEndInPoint && text.GetCharacter(count - 1) == '.') --count;
  }

  const char* chars = text.chars + text.first;
  std::byte* out = target.data;
  if (text.zeros == 0) {
    out = PutCharacters(out, chars, count, encoding);
  } else {
    const std::size_t before = std::min<std::size_t>(count, text.zerosAt);
    out = PutCharacters(out, chars, before, encoding);
    std::size_t zeros = std::min<std::size_t>(count - before, text.zeros);
    const std::size_t after = count - before - zeros;
    for (constexpr std::string_view kZeros = "00000000000000000000000000000000"; zeros > 0;) {
      const std::size_t step = std::min(zeros, kZeros.size());
      out = PutCharacters(out, kZeros.data(), step, encoding);
      zeros -= step;
    }
    // If anything is left here, `before` equals `zerosAt`, so this continues with the character
    // behind the zeros.
    out = PutCharacters(out, chars + before, after, encoding);
  }
  // The empty literal supplies the null character. A refused value has written nothing by now, so
  // this makes it an empty string.
  if (terminate && units > 0) PutCharacters(out, "", 1, encoding);
  return report;
}

Report PutHexText(const void* bytes, std::size_t size, EncodingType encoding, Room target, bool terminate,
                  std::int64_t& fullLength) {
  const std::size_t unitSize = EncodingTraits::GetCodeUnitSize(encoding);
  fullLength = static_cast<std::int64_t>(size * 2 * unitSize);
  if (target.data == nullptr) return {};

  const std::size_t units = target.capacity / unitSize;
  // Rounds down to whole bytes. Three bytes in a six-byte buffer with terminator give (6 - 1) / 2
  // = 2 bytes, or four digits, and a truncation warning because 7 units were needed.
  const std::size_t written = std::min(size, (units - (terminate && units > 0)) / 2);
  const auto* byte = static_cast<const std::uint8_t*>(bytes);
  std::byte* out = target.data;
  for (const std::uint8_t* end = byte + written; byte != end; ++byte) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    const char digits[] = {kDigits[*byte >> 4], kDigits[*byte & 15]};
    out = PutCharacters(out, digits, 2, encoding);
  }
  if (terminate && units > 0) PutCharacters(out, "", 1, encoding);
  return size * 2 + terminate > units ? MAKE_STRING_RIGHT_TRUNCATION() : Report();
}

}  // namespace Kovra::Support
