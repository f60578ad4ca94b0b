/*
 * Pins the exact outcome of single conversions as text: the value, followed by a SQLSTATE if there
 * was a warning, or the SQLSTATE alone after an error. Convert wraps a C++ value in a Column and
 * passes it to Store, which converts it to the target type and returns that text. StoreOptions
 * describe the target and FetchOptions the source column. ConvertInterval adds the precisions that
 * intervals need, and ConvertInSequence chains several conversions for the round trips.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "Fetch.h"
#include "Store.h"
#include "Support/TypedDataWrapper/TDWDateTime.h"
#include "Support/TypedDataWrapper/TDWExactNumericType.h"
#include "Support/TypedDataWrapper/TDWGuid.h"
#include "Support/TypedDataWrapper/TDWInterval.h"

// Tests conversions between SQL types, especially where they differ from fetching.
namespace Kovra::Support {
namespace {

using namespace std::string_literals;

// The temporary Column lives until Store has returned its string, so nothing refers to it
// afterwards.
template <class T>
std::string Convert(std::int16_t from, const T& value, std::int16_t to, const StoreOptions& options = {},
                    const FetchOptions& column = {}) {
  return Store(Column(from, value, column).GetValue(), to, options);
}

TEST(ConvertedValuesTest, Integers) {
  constexpr std::uint8_t kTwo = 2;  // not a valid BIT, but a data source may supply it
  // The targets treat the byte differently: an integer keeps 2, a string shows 1, and binary data
  // keeps the byte itself.
  EXPECT_EQ(Convert(SQL_BIT, kTwo, SQL_INTEGER), "2");
  EXPECT_EQ(Convert(SQL_BIT, kTwo, SQL_VARCHAR), "1");
  EXPECT_EQ(Convert(SQL_BIT, kTwo, SQL_VARBINARY), "02");
  EXPECT_EQ(Convert(SQL_INTEGER, 2, SQL_BIT), "22003");
  // 16777217 needs 25 bits, but a float has 24. It is rounded to the even neighbour, without a
  // warning.
  EXPECT_EQ(Convert(SQL_INTEGER, (1 << 24) + 1, SQL_REAL), "16777216");
  // Integers keep scale 0, and the precision is not checked.
  EXPECT_EQ(Convert(SQL_INTEGER, 123, SQL_NUMERIC, {.precision = 2, .scale = 1}), "123");
  // For an interval target, the length is the number of digits allowed in the leading field.
  EXPECT_EQ(Convert(SQL_INTEGER, 12345, SQL_INTERVAL_DAY, {.length = 5}), "12345");
  // The sign doesn't count as a digit, but 12345 still has one digit too many.
  EXPECT_EQ(Convert(SQL_INTEGER, -12345, SQL_INTERVAL_DAY, {.length = 4}), "22015");
  // Even 0 takes one digit, so a length of 0 accepts no value.
  EXPECT_EQ(Convert(SQL_INTEGER, 0, SQL_INTERVAL_DAY, {.length = 0}), "22015");
  EXPECT_EQ(Convert(SQL_INTEGER, -5, SQL_WCHAR, {.encoding = EncodingType::Utf16BE}), "-5");
  EXPECT_EQ(Convert(SQL_INTEGER, 0x01020304, SQL_BINARY), "04030201");
}

TEST(ConvertedValuesTest, ExactNumerics) {
  // The source precision defaults to 38. It matters because the check below compares the target's
  // precision with it.
  const auto convert = [](const char* text, std::int16_t to, const StoreOptions& options = {},
                          int precision = 38) {
    return Convert(SQL_NUMERIC, TDWExactNumericType(text), to, options, {.columnPrecision = precision});
  };
  // The fraction is cut before the range check, so 127.9 still fits and -0.5 is accepted as an
  // unsigned 0.
  EXPECT_EQ(convert("127.9", SQL_TINYINT), "127 01S07");
  EXPECT_EQ(convert("-0.5", SQL_TINYINT, {.isUnsigned = true}), "0 01S07");
  EXPECT_EQ(convert("123.45678", SQL_NUMERIC, {.precision = 10, .scale = 2}), "123.45 01S07");
  // The precision is checked only for a NUMERIC target whose precision is lower than the source's.
  EXPECT_EQ(convert("123456.78", SQL_NUMERIC, {.precision = 5, .scale = 2}, 8), "22003");
  EXPECT_EQ(convert("123456.78", SQL_DECIMAL, {.precision = 5, .scale = 2}, 8), "123456.78");
  // The result has six digits although the precision is 4. Source and target precision are equal,
  // so it isn't checked.
  EXPECT_EQ(convert("9999", SQL_NUMERIC, {.precision = 4, .scale = 2}, 4), "9999.00");
  // The largest float is about 3.4e38, while a double holds 1e39 easily.
  EXPECT_EQ(convert("1e39", SQL_REAL), "22003");
  EXPECT_EQ(convert("-1e39", SQL_DOUBLE), "-1e+039");
  // Dropping zeros loses nothing, so there is no warning.
  EXPECT_EQ(convert("1.500", SQL_INTERVAL_SECOND, {.precision = 1}), "1.5");
  EXPECT_EQ(convert("-7.25", SQL_INTERVAL_HOUR), "-7 01S07");
  EXPECT_EQ(convert("1234.5", SQL_WCHAR, {.encoding = EncodingType::Utf32LE}), "1234.5");
}

TEST(ConvertedValuesTest, FloatingPoint) {
  // Here the range check sees the fraction: 2147483647.5 would be cut to the largest INTEGER but
  // is refused, unlike the exact number 127.9 above.
  EXPECT_EQ(Convert(SQL_DOUBLE, 2147483647.5, SQL_INTEGER), "22003");
  EXPECT_EQ(Convert(SQL_DOUBLE, -1.5, SQL_INTEGER), "-1 01S07");
  // As a binary value, 0.1F is slightly more than 0.1. That excess is not reported as lost digits.
  EXPECT_EQ(Convert(SQL_REAL, 0.1F, SQL_NUMERIC, {.scale = 2}), ".10");
  // Six whole digits and two decimals need a precision of 8. For a floating-point source this is
  // checked for DECIMAL too, and the last digit is cut, not rounded to .79.
  EXPECT_EQ(Convert(SQL_DOUBLE, 123456.789, SQL_NUMERIC, {.precision = 5, .scale = 2}), "22003");
  EXPECT_EQ(Convert(SQL_DOUBLE, 123456.789, SQL_DECIMAL, {.precision = 5, .scale = 2}), "22003");
  EXPECT_EQ(Convert(SQL_DOUBLE, 123456.789, SQL_DECIMAL, {.precision = 8, .scale = 2}), "123456.78 01S07");
  for (const double value : {kNaN, kInfinity, -kInfinity, 1e300})
    for (const std::int16_t type : {SQL_BIT, SQL_BIGINT, SQL_NUMERIC})
      EXPECT_EQ(Convert(SQL_DOUBLE, value, type), "22003");
  EXPECT_EQ(Convert(SQL_DOUBLE, 1e300, SQL_REAL), "22003");
  // Intervals report values out of range as 22015, where the numeric targets above use 22003.
  EXPECT_EQ(Convert(SQL_DOUBLE, kNaN, SQL_INTERVAL_DAY), "22015");
  EXPECT_EQ(Convert(SQL_DOUBLE, 2.75, SQL_INTERVAL_SECOND, {.precision = 1}), "2.7 01S07");
  // 12.29 has no exact binary form, yet it must neither turn into 12.28 nor cause a warning.
  EXPECT_EQ(Convert(SQL_DOUBLE, 12.29, SQL_INTERVAL_SECOND, {.precision = 2}), "12.29");
  EXPECT_EQ(Convert(SQL_DOUBLE, -kInfinity, SQL_VARCHAR), "-INFINITY");
}

TEST(ConvertedValuesTest, DatesAndTimes) {
  constexpr TDWTime kTime = {10, 20, 30, 123'456'789};
  constexpr TDWTime kInvalidTime = {25, 0, 0, 0};
  constexpr TDWTimestamp kTimestamp = {2024, 1, 31, 10, 20, 30, 123'456'789};
  // A time keeps its fraction and is not validated.
  EXPECT_EQ(Convert(SQL_TYPE_TIME, kTime, SQL_TYPE_TIME, {.precision = 3}), "10:20:30.123 01S07");
  EXPECT_EQ(Convert(SQL_TYPE_TIME, kTime, SQL_TYPE_TIME, {.precision = 9}), "10:20:30.123456789");
  EXPECT_EQ(Convert(SQL_TYPE_TIME, kInvalidTime, SQL_TYPE_TIME), "25:00:00");
  EXPECT_EQ(Convert(SQL_TYPE_TIMESTAMP, kTimestamp, SQL_TYPE_TIME, {.precision = 1}), "10:20:30.1 01S07");
  EXPECT_EQ(Convert(SQL_TYPE_TIMESTAMP, kTimestamp, SQL_TYPE_TIMESTAMP, {.precision = 2}),
            "2024-01-31 10:20:30.12 01S07");
  // Dropping a time of day that isn't midnight counts as lost data.
  EXPECT_EQ(Convert(SQL_TYPE_TIMESTAMP, kTimestamp, SQL_TYPE_DATE), "2024-01-31 01S07");
  EXPECT_EQ(Convert(SQL_TYPE_DATE, TDWDate{2024, 1, 31}, SQL_TYPE_TIMESTAMP), "2024-01-31 00:00:00");

  const FetchOptions milliseconds = {.columnPrecision = 3};
  // The column's precision of 3 cuts the remaining six digits. The loss is reported as 01004 for a
  // time but as 01S07 for a timestamp.
  EXPECT_EQ(Convert(SQL_TYPE_TIME, kTime, SQL_VARCHAR, {}, milliseconds), "10:20:30.123 01004");
  EXPECT_EQ(Convert(SQL_TYPE_TIMESTAMP, kTimestamp, SQL_VARCHAR, {}, milliseconds),
            "2024-01-31 10:20:30.123 01S07");
  // The hour 100 is refused in a string, although a TIME target passes 25 through.
  EXPECT_EQ(Convert(SQL_TYPE_TIME, TDWTime{100, 0, 0, 0}, SQL_VARCHAR), "22008");
  EXPECT_EQ(Convert(SQL_TYPE_DATE, TDWDate{-44, 3, 15}, SQL_WVARCHAR), "-0044-03-15");
  // Year 0 is rejected, while negative years are written with a minus sign and four digits.
  EXPECT_EQ(Convert(SQL_TYPE_DATE, TDWDate{0, 3, 15}, SQL_VARCHAR), "22008");
  // Three 16-bit fields and a 32-bit fraction, each with its low byte first.
  EXPECT_EQ(Convert(SQL_TYPE_TIME, TDWTime{1, 2, 3, 4}, SQL_VARBINARY), "01000200030004000000");
}

template <class T>
std::string ConvertInterval(std::int16_t from, const T& value, std::int16_t to, StoreOptions options = {},
                            int precision = -1, int leadingPrecision = 9) {
  // A negative length means that the caller gave none. Conversions within one type keep it that
  // way, and a length of 0 also stays as it is.
  if (options.length < 0 && from != to) options.length = 9;
  return Convert(from, value, to, options,
                 {.columnPrecision = precision, .columnLeadingPrecision = leadingPrecision});
}

TEST(ConvertedValuesTest, Intervals) {
  constexpr TDWDayHourInterval kDayHour = {{3, 5}};
  // 3 days of 24 hours and 5 hours make 77 hours.
  EXPECT_EQ(ConvertInterval(SQL_INTERVAL_DAY_TO_HOUR, kDayHour, SQL_INTERVAL_HOUR), "77");
  // Losing a field is an error, while losing fractional digits is a warning.
  EXPECT_EQ(ConvertInterval(SQL_INTERVAL_DAY_TO_HOUR, kDayHour, SQL_INTERVAL_DAY), "22015");
  // 90,061 seconds are 1 day, 1 hour, 1 minute and 1 second. With a source precision of 6 the
  // fraction is .123456, of which the first conversion below keeps three digits.
  constexpr TDWSecondInterval kSeconds = {{90'061, 123'456}, true};
  EXPECT_EQ(ConvertInterval(SQL_INTERVAL_SECOND, kSeconds, SQL_INTERVAL_DAY_TO_SECOND, {.precision = 3}, 6),
            "-1 01:01:01.123 01S07");
  // The 1 second left over after 25 hours and 1 minute has no field to go to.
  EXPECT_EQ(ConvertInterval(SQL_INTERVAL_SECOND, kSeconds, SQL_INTERVAL_HOUR_TO_MINUTE), "22015");
  // The leading precision is checked for every type. The number of seconds in 50,000 days doesn't fit in 32
  // bits.
  constexpr TDWSingleFieldInterval kDays = {{50'000}};
  EXPECT_EQ(ConvertInterval(SQL_INTERVAL_DAY, kDays, SQL_INTERVAL_DAY, {.length = 4}), "22015");
  // 50,000 times 86,400 is 4,320,000,000, above the 32-bit limit of 4,294,967,295.
  EXPECT_EQ(ConvertInterval(SQL_INTERVAL_DAY, kDays, SQL_INTERVAL_SECOND), "22015");
  // Months above 11 are carried even within one type: 1 year and 13 months are 25 months, or 2
  // years and 1 month.
  EXPECT_EQ(ConvertInterval(SQL_INTERVAL_YEAR_TO_MONTH, TDWYearMonthInterval{{1, 13}},
                            SQL_INTERVAL_YEAR_TO_MONTH, {.length = 9}),
            "2-01");

  // Conversions between numbers and multi-field intervals always fail.
  EXPECT_EQ(ConvertInterval(SQL_INTERVAL_DAY_TO_HOUR, kDayHour, SQL_INTEGER, {.length = 0}), "07006");
  EXPECT_EQ(Convert(SQL_INTEGER, 1, SQL_INTERVAL_DAY_TO_HOUR), "22015");

  constexpr TDWDaySecondInterval kAll = {{3, 4, 5, 6, 7}, true};
  // The fraction counts units of the source's last digit, so 7 with a precision of 3 is .007.
  EXPECT_EQ(ConvertInterval(SQL_INTERVAL_DAY_TO_SECOND, kAll, SQL_VARCHAR, {}, 3), "-3 04:05:06.007");
  // Hours above 23 are not carried for a string, unlike the months above.
  EXPECT_EQ(ConvertInterval(SQL_INTERVAL_DAY_TO_HOUR, TDWDayHourInterval{{3, 24}}, SQL_VARCHAR), "22015");
  EXPECT_EQ(ConvertInterval(SQL_INTERVAL_DAY, kDays, SQL_VARCHAR, {}, -1, 4), "22015");
  // With a precision of 2 the fraction can be at most 99.
  EXPECT_EQ(ConvertInterval(SQL_INTERVAL_SECOND, TDWSecondInterval{{1, 100}}, SQL_VARCHAR, {}, 2), "22015");
  // The 32-bit fields for days and hours come first, low byte first. The last four bytes are zero
  // for this positive interval.
  EXPECT_EQ(ConvertInterval(SQL_INTERVAL_DAY_TO_HOUR, kDayHour, SQL_VARBINARY), "030000000500000000000000");

  // A negative zero is no obstacle for an unsigned target.
  EXPECT_EQ(ConvertInterval(SQL_INTERVAL_MONTH, TDWSingleFieldInterval{{0}, true}, SQL_TINYINT,
                            {.isUnsigned = true}),
            "0");
  const auto asNumeric = [](std::uint32_t whole, std::uint32_t fraction, int precision, int scale) {
    return ConvertInterval(SQL_INTERVAL_SECOND, TDWSecondInterval{{whole, fraction}}, SQL_NUMERIC,
                           {.length = 0, .precision = precision, .scale = scale}, 6);
  };
  // The value is 1.056789, and the digits after 1.05 are cut, not rounded to 1.06.
  EXPECT_EQ(asNumeric(1, 56'789, 10, 2), "1.05 01S07");
  // Three whole digits and two decimals need a precision of 5.
  EXPECT_EQ(asNumeric(123, 0, 4, 2), "22003");
  EXPECT_EQ(asNumeric(0, 500'000, 3, 3), "22003");  // 0 counts as a digit
  // The ten digits exceed the source's leading precision of 9, which fails as an interval error
  // although 38 digits would hold the number.
  EXPECT_EQ(asNumeric(1'000'000'000, 0, 38, 2), "22015");
  EXPECT_EQ(ConvertInterval(SQL_INTERVAL_DAY, TDWSingleFieldInterval{{123}}, SQL_DECIMAL,
                            {.length = 0, .precision = 5, .scale = 2}),
            "123");
}

// Strings are parsed by the rules of the target type. Spaces around a number are ignored but tabs
// are not, and an odd last hexadecimal digit is dropped without a warning. "123.456" fits NUMERIC
// with precision 5 and scale 2 as 123.45, whereas "1234.56" would need six digits.
TEST(ConvertedValuesTest, Text) {
  struct {
    // Interval text is read by its separators and the target's fields, then carried. In "1
    // 25:61:61", 61 seconds give 1 minute and 1 second, the 62 minutes give 1 hour and 2, and the
    // 26 hours give 1 day and 2, so the result is 2 02:02:01. "5:30" means minutes and seconds for
    // a SECOND target but hours and minutes for a MINUTE target, and both yield 330. "5:" means 5
    // hours, hence 300 minutes. Months are not carried: "1-12" is invalid.
    const char* text;
    std::int16_t type;
    const char* expected;
    // Comes last so that rows without special options can leave it out.
    StoreOptions options = {};
  } const cases[] = {
      {" 42 ", SQL_INTEGER, "42"},
      {"\t42", SQL_INTEGER, "22018"},
      {"\t42", SQL_DOUBLE, "22018"},
      {"", SQL_INTEGER, "22018"},
      {"   ", SQL_BIT, "22003"},
      {"-1.5", SQL_TINYINT, "-1 01S07"},
      {"1e2", SQL_TINYINT, "100"},
      {"-Infinity", SQL_BIGINT, "22003"},
      {"+INF", SQL_DOUBLE, "22018"},
      {"nan", SQL_DOUBLE, "NaN"},
      {"1e-40", SQL_REAL, "0"},
      {"123.456", SQL_NUMERIC, "123.45 01S07", {.precision = 5, .scale = 2}},
      {"1234.56", SQL_NUMERIC, "22003", {.precision = 5, .scale = 2}},
      {"1234.56", SQL_DECIMAL, "1234.56", {.precision = 5, .scale = 2}},
      {"9999", SQL_NUMERIC, "9999.00", {.precision = 4, .scale = 2}},
      {"1e9", SQL_NUMERIC, "1000000000", {.precision = 4, .scale = 0}},  // the mantissa has one digit
      {"0aFf", SQL_VARBINARY, "0AFF"},
      {"ABC", SQL_VARBINARY, "AB"},
      {"0x12", SQL_VARBINARY, "22018"},
      {"0A F0", SQL_VARBINARY, "22018"},
      {"", SQL_VARBINARY, ""},

      {"  2024-02-29  ", SQL_TYPE_DATE, "2024-02-29"},
      {" {d '2024-02-29'}", SQL_TYPE_DATE, "2024-02-29"},
      {"2023-02-29", SQL_TYPE_DATE, "22018"},
      {"{ts '2024-01-31 10:00:00'}", SQL_TYPE_DATE, "2024-01-31 01S07"},
      {"{x}", SQL_TYPE_DATE, "22003"},
      {"", SQL_TYPE_TIMESTAMP, "22003"},
      {"", SQL_TYPE_TIME, "22018"},
      {"2024-01-31", SQL_TYPE_TIME, "22018"},
      {"10:20:30.123456789", SQL_TYPE_TIME, "10:20:30.123 01S07", {.precision = 3}},
      {"2024-01-31 10:20:30.5", SQL_TYPE_TIMESTAMP, "2024-01-31 10:20:30 01S07", {.precision = 0}},

      {"  -5  ", SQL_INTERVAL_DAY, "-5"},
      {"- 5", SQL_INTERVAL_DAY, "22018"},
      {"5", SQL_INTERVAL_HOUR_TO_MINUTE, "5:00"},
      {"1 25:61:61", SQL_INTERVAL_DAY_TO_SECOND, "2 02:02:01", {.precision = 0}},
      {"48:00", SQL_INTERVAL_DAY, "2"},
      {"1 12", SQL_INTERVAL_DAY, "22015"},
      {"1.5", SQL_INTERVAL_DAY, "22015"},
      {"5:30", SQL_INTERVAL_MINUTE_TO_SECOND, "5:30", {.precision = 0}},
      {"5:30", SQL_INTERVAL_SECOND, "330", {.length = 9, .precision = 0}},
      {"5:30", SQL_INTERVAL_MINUTE, "330", {.length = 9}},
      {"0 5", SQL_INTERVAL_SECOND, "18000", {.length = 9, .precision = 0}},
      {"5.", SQL_INTERVAL_SECOND, "5", {.precision = 0}},
      {"5:", SQL_INTERVAL_HOUR, "5"},
      {"5:", SQL_INTERVAL_MINUTE_TO_SECOND, "300:00", {.length = 9, .precision = 0}},
      {"12.0123456", SQL_INTERVAL_SECOND, "12.012345 01S07"},
      {"12.1234567890", SQL_INTERVAL_SECOND, "22015"},
      {"-1234567890", SQL_INTERVAL_DAY, "22015", {.length = 9}},
      {"100", SQL_INTERVAL_DAY, "22015"},
      {"1-6", SQL_INTERVAL_MONTH, "18"},
      {"1-6", SQL_INTERVAL_YEAR, "22015"},
      {"1-0", SQL_INTERVAL_YEAR, "22015"},
      {"1-12", SQL_INTERVAL_YEAR_TO_MONTH, "22018"},
      {"1-", SQL_INTERVAL_YEAR_TO_MONTH, "22018"},
      {"1  2", SQL_INTERVAL_DAY_TO_HOUR, "22018"},
      {"1 2:3:4:5", SQL_INTERVAL_DAY_TO_SECOND, "22018"},
      {"INTERVAL '5' DAY", SQL_INTERVAL_DAY, "22018"},
      {"'5'", SQL_INTERVAL_DAY, "22018"},

      {"{6F9619FF-8B86-D011-B42D-00C04FC964FF}", SQL_GUID, "6F9619FF-8B86-D011-B42D-00C04FC964FF"},
      {"6F9619FF8B86D011B42D00C04FC964FF", SQL_GUID, "22003"},
      {" ", SQL_GUID, "22003"},
  };
  // Each row runs twice, as narrow text and as big-endian UTF-16, and must give the same outcome.
  for (const auto& [text, type, expected, options] : cases) {
    SCOPED_TRACE(testing::Message() << text << " to " << type);
    EXPECT_EQ(Convert(SQL_VARCHAR, text, type, options), expected);
    std::string wide;
    // The zero byte comes first for big-endian order. This simple widening is right only for
    // ASCII, so the texts in the table must stay within it.
    for (const char c : std::string_view(text)) wide += {'\0', c};
    EXPECT_EQ(Convert(SQL_WVARCHAR, wide, type, options, {.encoding = EncodingType::Utf16BE}), expected);
  }
  // The bytes AC 20 are the euro sign U+20AC, which can't be part of a number. The s suffix keeps
  // the zero byte from ending the text.
  EXPECT_EQ(Convert(SQL_WVARCHAR, "1\0\xAC\x20"s, SQL_INTEGER, {}, {.encoding = EncodingType::Utf16LE}),
            "22018");
}

TEST(ConvertedValuesTest, ValuesSurviveARoundTripThroughStrings) {
  // The precision must cover all fractional digits of the text, or the first conversion would
  // already cut some.
  const struct {
    const char* text;
    ConversionStep type;
  } values[] = {
      {"2024-02-29", {SQL_TYPE_DATE}},
      {"-0044-03-15", {SQL_TYPE_DATE}},
      {"23:59:59.000000001", {SQL_TYPE_TIME, {.precision = 9}}},
      {"2024-02-29 23:59:59.123", {SQL_TYPE_TIMESTAMP, {.precision = 3}}},
      {"6F9619FF-8B86-D011-B42D-00C04FC964FF", {SQL_GUID}},
      {"00FF10", {SQL_VARBINARY}},
  };
  constexpr ConversionStep kWide = {SQL_WVARCHAR, {.encoding = EncodingType::Utf32BE}};
  // The text is parsed, written as VARCHAR, parsed again, written as UTF-32 and parsed once more.
  // A loss in any step would change the final text.
  for (const auto& [text, type] : values)
    EXPECT_EQ(ConvertInSequence(text, {type, {SQL_VARCHAR}, type, kWide, type}), text);
}

TEST(ConvertedValuesTest, Bytes) {
  // Each byte becomes two hexadecimal digits, in a narrow as well as a wide string.
  EXPECT_EQ(Convert(SQL_BINARY, "\x01\xAB", SQL_VARCHAR), "01AB");
  EXPECT_EQ(Convert(SQL_BINARY, "\x01\xAB", SQL_WVARCHAR, {.encoding = EncodingType::Utf16LE}), "01AB");
  // The target's declared length of 1 doesn't cut the two bytes.
  EXPECT_EQ(Convert(SQL_BINARY, "\x01\xAB", SQL_VARBINARY, {.length = 1}), "01AB");
}

}  // namespace
}  // namespace Kovra::Support
