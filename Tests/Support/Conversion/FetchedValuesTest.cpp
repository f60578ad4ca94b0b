/*
 * Pins down, case by case, what each kind of column yields for the C types an application may
 * bind. Most checks go through Fetch, whose string combines the value, the full length if it was
 * cut, and the SQLSTATE. Recurring themes are the smallest buffer that still works, whether lost
 * digits give a warning or an error, and the limits of each numeric range. The text options and
 * the character data encoding are global, so the test that changes them also puts them back.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "Fetch.h"
#include "Store.h"
#include "Support/Exceptions/ErrorException.h"
#include "Support/TypedDataWrapper/TDWDateTime.h"
#include "Support/TypedDataWrapper/TDWExactNumericType.h"
#include "Support/TypedDataWrapper/TDWGuid.h"
#include "Support/TypedDataWrapper/TDWInterval.h"
#include "Support/TypedDataWrapper/TextOptions.h"

// Tests the value and the SQLSTATE that an application receives when it fetches a single value.
namespace Kovra::Support {
namespace {

using namespace std::string_literals;

TDWExactNumericType Exact(std::string_view text) { return TDWExactNumericType(text); }

TEST(FetchedValuesTest, Integers) {
  // A negative number must not wrap around to a huge unsigned one.
  EXPECT_EQ(Fetch(SQL_TINYINT, std::int8_t{-1}, SQL_C_UBIGINT), "22003");
  EXPECT_EQ(Fetch(SQL_TINYINT, std::uint8_t{200}, SQL_C_STINYINT, {.isUnsigned = true}), "22003");
  // 2147483648 is one more than a signed 32-bit integer can hold; the next line uses the largest
  // value that fits.
  EXPECT_EQ(Fetch(SQL_INTEGER, 2147483648U, SQL_C_SLONG, {.isUnsigned = true}), "22003");
  EXPECT_EQ(Fetch(SQL_INTEGER, 2147483647U, SQL_C_SLONG, {.isUnsigned = true}), "2147483647");
  EXPECT_EQ(Fetch(SQL_BIGINT, std::int64_t{-2147483648}, SQL_C_SLONG), "-2147483648");
  EXPECT_EQ(Fetch(SQL_SMALLINT, std::int16_t{1}, SQL_C_BIT), "1");
  EXPECT_EQ(Fetch(SQL_SMALLINT, std::int16_t{2}, SQL_C_BIT), "22003");
  // 2^53 + 1 has no exact double and becomes 2^53, without a warning.
  EXPECT_EQ(Fetch(SQL_BIGINT, (std::int64_t{1} << 53) + 1, SQL_C_DOUBLE), "9007199254740992");
  // A 64-bit integer is rounded twice, first to double and then to float.
  EXPECT_EQ(Fetch(SQL_BIGINT, (std::int64_t{1} << 60) + (std::int64_t{1} << 36) + 1, SQL_C_FLOAT),
            "1.1529215e+18");
  // Three digits don't fit a precision of 2. Below, scale 2 turns 123 into 12300, which fills the
  // precision of 5 exactly.
  EXPECT_EQ(Fetch(SQL_INTEGER, -123, SQL_C_NUMERIC, {.precision = 2, .scale = 0}), "22003");
  EXPECT_EQ(Fetch(SQL_INTEGER, -123, SQL_C_NUMERIC, {.precision = 5, .scale = 2}), "-12300 (5,2)");
  // 258 is 0x0102, and its low byte comes first. An integer is never cut to a shorter binary
  // buffer, so 7 bytes are an error.
  EXPECT_EQ(Fetch(SQL_BIGINT, std::int64_t{258}, SQL_C_BINARY, {.capacity = 8}), "0201000000000000");
  EXPECT_EQ(Fetch(SQL_BIGINT, std::int64_t{258}, SQL_C_BINARY, {.capacity = 7}), "22003");

  // Four characters and the terminator need 5 bytes. Dropping a digit of an integer would change
  // its value, hence an error and not a truncation warning.
  EXPECT_EQ(Fetch(SQL_TINYINT, std::int8_t{-128}, SQL_C_CHAR, {.capacity = 5}), "-128");
  EXPECT_EQ(Fetch(SQL_TINYINT, std::int8_t{-128}, SQL_C_CHAR, {.capacity = 4}), "22003");
  EXPECT_EQ(Fetch(SQL_BIGINT, INT64_MIN, SQL_C_CHAR, {.capacity = 21}), "-9223372036854775808");
  EXPECT_EQ(Fetch(SQL_BIGINT, UINT64_MAX, SQL_C_WCHAR, {.isUnsigned = true}), "18446744073709551615");

  EXPECT_EQ(Fetch(SQL_INTEGER, -12, SQL_C_INTERVAL_HOUR), "-0d 12h 0m 0s 0");
  // The leading field of an interval has two digits by default, so 123 is too long. The next case
  // has ten digits and is refused even with a leading precision of 10.
  EXPECT_EQ(Fetch(SQL_INTEGER, 123, SQL_C_INTERVAL_MINUTE), "22015");
  EXPECT_EQ(Fetch(SQL_INTEGER, 1000000000, SQL_C_INTERVAL_SECOND, {.leadingPrecision = 10}), "22015");
  // A plain integer converts only to an interval with a single field.
  EXPECT_EQ(Fetch(SQL_BIGINT, std::int64_t{7}, SQL_C_INTERVAL_HOUR_TO_MINUTE), "22015");
}

TEST(FetchedValuesTest, Bits) {
  EXPECT_EQ(Fetch(SQL_BIT, '\1', SQL_C_CHAR, {.capacity = 2}), "1");
  // In UTF-16 the digit and the terminator take 4 bytes.
  EXPECT_EQ(Fetch(SQL_BIT, '\1', SQL_C_WCHAR, {.capacity = 2}), "22003");
  // The requested precision and scale are not used for a bit; the result describes itself as one
  // digit without decimals.
  EXPECT_EQ(Fetch(SQL_BIT, '\1', SQL_C_NUMERIC, {.precision = 10, .scale = 2}), "1 (1,0)");
  EXPECT_EQ(Fetch(SQL_BIT, '\1', SQL_C_INTERVAL_SECOND), "0d 0h 0m 1s 0");
  // With a leading precision of 0 not even a single digit is allowed.
  EXPECT_EQ(Fetch(SQL_BIT, '\1', SQL_C_INTERVAL_SECOND, {.leadingPrecision = 0}), "22015");
  EXPECT_EQ(Fetch(SQL_BIT, '\1', SQL_C_INTERVAL_DAY_TO_SECOND), "22015");
}

TEST(FetchedValuesTest, Bytes) {
  const std::string_view bytes("\1\xAB");
  EXPECT_EQ(Fetch(SQL_BINARY, bytes, SQL_C_CHAR, {.capacity = 5}), "01AB");
  // Three characters would fit, but a byte is written as two hex digits or not at all. The same
  // holds below, where 9 bytes make four UTF-16 units.
  EXPECT_EQ(Fetch(SQL_BINARY, bytes, SQL_C_CHAR, {.capacity = 4}), "01 (4) 01004");
  EXPECT_EQ(Fetch(SQL_BINARY, bytes, SQL_C_WCHAR, {.capacity = 9}), "01 (8) 01004");
  EXPECT_EQ(Fetch(SQL_BINARY, bytes, SQL_C_BINARY, {.capacity = 2}), "01AB");
  // Binary data has no terminator, so one byte of buffer receives one byte of data.
  EXPECT_EQ(Fetch(SQL_BINARY, bytes, SQL_C_BINARY, {.capacity = 1}), "01 (2) 01004");
  EXPECT_EQ(Fetch(SQL_VARCHAR, "ab", SQL_C_BINARY), "6162");
}

TEST(FetchedValuesTest, FloatingPoint) {
  // The range is checked before the fraction is dropped: 127.5 is too large although 127 would
  // fit, and -0.5 is too small for an unsigned type.
  EXPECT_EQ(Fetch(SQL_DOUBLE, 127.5, SQL_C_STINYINT), "22003");
  EXPECT_EQ(Fetch(SQL_DOUBLE, -128.0, SQL_C_STINYINT), "-128");
  EXPECT_EQ(Fetch(SQL_DOUBLE, -0.5, SQL_C_UTINYINT), "22003");
  EXPECT_EQ(Fetch(SQL_DOUBLE, -2.7, SQL_C_SLONG), "-2 01S07");
  EXPECT_EQ(Fetch(SQL_REAL, 2147483648.0F, SQL_C_SLONG), "22003");
  // 2^63 is one above the largest signed 64-bit integer but well within the unsigned range.
  EXPECT_EQ(Fetch(SQL_DOUBLE, 0x1p63, SQL_C_SBIGINT), "22003");
  EXPECT_EQ(Fetch(SQL_DOUBLE, 0x1p63, SQL_C_UBIGINT), "9223372036854775808");
  EXPECT_EQ(Fetch(SQL_DOUBLE, 1.9, SQL_C_BIT), "1 01S07");
  EXPECT_EQ(Fetch(SQL_DOUBLE, 1e39, SQL_C_FLOAT), "22003");
  EXPECT_EQ(Fetch(SQL_DOUBLE, kNaN, SQL_C_FLOAT), "nan");
  // 0.29 * 100 is 28.999999999999996 in binary arithmetic, so simply cutting the product would
  // give 28. The digits must come from the rounded decimal form.
  EXPECT_EQ(Fetch(SQL_DOUBLE, 0.29, SQL_C_NUMERIC, {.precision = 5, .scale = 2}), "29 (5,2)");
  EXPECT_EQ(Fetch(SQL_REAL, 0.1F, SQL_C_NUMERIC, {.precision = 5, .scale = 1}), "1 (5,1)");
  // The fraction counts microseconds by default, so .1 is shown as 100000. The seventh digit of
  // the next value is lost and causes the warning.
  EXPECT_EQ(Fetch(SQL_DOUBLE, 12.1, SQL_C_INTERVAL_SECOND), "0d 0h 0m 12s 100000");
  EXPECT_EQ(Fetch(SQL_DOUBLE, 12.1234567, SQL_C_INTERVAL_SECOND), "0d 0h 0m 12s 123456 01S07");
  EXPECT_EQ(Fetch(SQL_DOUBLE, -5.75, SQL_C_INTERVAL_YEAR), "-5Y 0M 01S07");
  // Rejected although the whole part, 999999999, has just nine digits.
  EXPECT_EQ(Fetch(SQL_DOUBLE, 999999999.5, SQL_C_INTERVAL_DAY, {.leadingPrecision = 9}), "22015");
  // NaN and infinity have no counterpart in these types. Intervals report the same condition as
  // 22015, while a float keeps the NaN.
  for (const std::int16_t cType : {SQL_C_BIT, SQL_C_SBIGINT, SQL_C_UTINYINT, SQL_C_NUMERIC}) {
    EXPECT_EQ(Fetch(SQL_DOUBLE, kNaN, cType), "22003");
    EXPECT_EQ(Fetch(SQL_DOUBLE, -kInfinity, cType), "22003");
  }
  EXPECT_EQ(Fetch(SQL_DOUBLE, kNaN, SQL_C_INTERVAL_DAY), "22015");
}

TEST(FetchedValuesTest, FloatingPointAsText) {
  // 0.1 + 0.2 is really 0.30000000000000004 but must print as "0.3". Small numbers stay in fixed
  // notation while 15 decimal places suffice, as for 1.5e-14; others switch to an exponent of at
  // least three digits. Negative zero loses its sign.
  struct {
    double value;
    const char* expected;
  } const doubles[] = {
      {0.1 + 0.2, "0.3"},
      {-0.0, "0"},
      {2147483647.5, "2147483647.5"},
      {1e15, "1e+015"},
      {1e-8, "0.00000001"},
      {9.9e-16, "9.9e-016"},
      {1.5e-14, "0.000000000000015"},
      {3e20, "3e+020"},
      {kNaN, "NaN"},
      {-kInfinity, "-INFINITY"},
  };
  for (const auto& [value, expected] : doubles) EXPECT_EQ(Fetch(SQL_DOUBLE, value, SQL_C_CHAR), expected);
  // A real shows at most seven significant digits, so 1234566.5 is rounded to 1234567 and 2^31
  // needs an exponent.
  struct {
    float value;
    const char* expected;
  } const reals[] = {
      {0.1F, "0.1"},    {123456.7F, "123456.7"},    {1234566.5F, "1234567"}, {1.4e-7F, "0.00000014"},
      {3e9F, "3e+009"}, {0x1p31F, "2.147484e+009"}, {1e-8F, "1e-008"},
  };
  for (const auto& [value, expected] : reals) EXPECT_EQ(Fetch(SQL_REAL, value, SQL_C_CHAR), expected);

  // Only digits after the decimal point may be dropped. Four characters hold "-123", but not the
  // five whole digits of 12345.5 in the next case.
  EXPECT_EQ(Fetch(SQL_REAL, -123.456F, SQL_C_CHAR, {.capacity = 5}), "-123 (8) 01S07");
  EXPECT_EQ(Fetch(SQL_DOUBLE, 12345.5, SQL_C_CHAR, {.capacity = 5}), "22003");
  EXPECT_EQ(Fetch(SQL_DOUBLE, 1.25, SQL_C_WCHAR, {.capacity = 8}), "1.2 (8) 01S07");
  // Truncating "3e+020" to "3e+02" would change its value.
  EXPECT_EQ(Fetch(SQL_DOUBLE, 3e20, SQL_C_CHAR, {.capacity = 6}), "22003");
  // "-INFINITY" has nine characters and needs a tenth byte for the terminator; a shortened word is
  // not acceptable.
  EXPECT_EQ(Fetch(SQL_DOUBLE, -kInfinity, SQL_C_CHAR, {.capacity = 9}), "22003");
}

TEST(FetchedValuesTest, ExactNumerics) {
  // Unlike a double, a decimal loses its fraction before the range check. So -0.7 becomes 0 with a
  // warning, while -1.2 becomes -1 and is out of range.
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("200.7"), SQL_C_UTINYINT), "200 01S07");
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("-0.7"), SQL_C_UTINYINT), "0 01S07");
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("-1.2"), SQL_C_UTINYINT), "22003");
  // A bit is stricter than an unsigned integer and refuses negative values even if they would
  // truncate to 0.
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("-0.5"), SQL_C_BIT), "22003");
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("0.5"), SQL_C_BIT), "0 01S07");
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("1e40"), SQL_C_FLOAT), "22003");
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("123.456"), SQL_C_NUMERIC, {.precision = 5, .scale = 2}),
            "12345 (5,2) 01S07");
  // For an interval, the precision of the C type is the number of fractional digits of the
  // seconds: .3456 is cut to 345 thousandths.
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("-12.3456"), SQL_C_INTERVAL_SECOND, {.precision = 3}),
            "-0d 0h 0m 12s 345 01S07");
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("5.5"), SQL_C_INTERVAL_HOUR), "0d 5h 0m 0s 0 01S07");
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("-2"), SQL_C_BINARY),
            "00000000"
            "02000000" +
                std::string(104, '0') + "01000000FF000000");
}

TEST(FetchedValuesTest, ExactNumericsAsText) {
  // By default, zeros that belong to the scale are kept, the zero before the decimal point is left
  // out, and a zero value is just "0".
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("1.50"), SQL_C_CHAR), "1.50");
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("-0.05"), SQL_C_CHAR), "-.05");
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("0.000"), SQL_C_CHAR), "0");
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("12000"), SQL_C_CHAR), "12000");
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("123.45"), SQL_C_CHAR, {.capacity = 6}), "123.4 (6) 01004");
  // Four characters would end in "123.", so the dangling decimal point is dropped too. The whole
  // digits still fit into 4 bytes but not into 3.
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("123.45"), SQL_C_CHAR, {.capacity = 5}), "123 (6) 01004");
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("123.45"), SQL_C_CHAR, {.capacity = 4}), "123 (6) 01004");
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("123.45"), SQL_C_CHAR, {.capacity = 3}), "22003");
  // Six UTF-16 units would hold "123.4", but wide text is not shortened here and the full string
  // needs 14 bytes.
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("123.45"), SQL_C_WCHAR, {.capacity = 12}), "22003");
  // All digits before the decimal point must fit, including zeros that are stored as an exponent.
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("12000"), SQL_C_CHAR, {.capacity = 4}), "22003");
  // The string must not be truncated to a lone decimal point.
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact(".05"), SQL_C_CHAR, {.capacity = 2}), "22003");
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact(".05"), SQL_C_CHAR, {.capacity = 3}), ".0 (3) 01004");

  // Text that isn't a number leaves the object in an invalid state, which the conversions report
  // as out of range.
  TDWExactNumericType invalid;
  invalid.Set("x", false);
  EXPECT_EQ(Fetch(SQL_DECIMAL, invalid, SQL_C_CHAR), "22003");
  EXPECT_EQ(Fetch(SQL_DECIMAL, invalid, SQL_C_SLONG), "22003");
}

TEST(FetchedValuesTest, DatesAndTimes) {
  constexpr TDWTime time = {12, 34, 56, 123'456'789};
  constexpr TDWTimestamp timestamp = {2024, 2, 29, 10, 20, 30, 120'000'000};
  EXPECT_EQ(Fetch(SQL_TYPE_DATE, TDWDate{-44, 3, 15}, SQL_C_CHAR), "-0044-03-15");
  // Ten characters need 11 bytes, and a date has no part that could be cut.
  EXPECT_EQ(Fetch(SQL_TYPE_DATE, TDWDate{2024, 2, 29}, SQL_C_CHAR, {.capacity = 10}), "22003");
  // The 29th of February exists only in leap years, and 2023 is none.
  EXPECT_EQ(Fetch(SQL_TYPE_DATE, TDWDate{2023, 2, 29}, SQL_C_CHAR), "22008");
  EXPECT_EQ(Fetch(SQL_TYPE_DATE, TDWDate{32767, 65535, 65535}, SQL_C_CHAR), "22008");
  EXPECT_EQ(Fetch(SQL_TYPE_DATE, TDWDate{2024, 2, 29}, SQL_C_TYPE_TIMESTAMP), "2024-2-29 0:0:0 0");

  // SQL_TIME_STRUCT has no field for a fraction, so the nanoseconds are lost with a warning.
  EXPECT_EQ(Fetch(SQL_TYPE_TIME, time, SQL_C_TYPE_TIME), "12:34:56 01S07");
  EXPECT_EQ(Fetch(SQL_TYPE_TIME, TDWTime{24, 0, 0, 0}, SQL_C_TYPE_TIME), "22008");
  // Seconds up to 61 are accepted to allow for leap seconds, whereas hour 24 in the case above is
  // not.
  EXPECT_EQ(Fetch(SQL_TYPE_TIME, TDWTime{23, 59, 61, 0}, SQL_C_TYPE_TIME), "23:59:61");
  // A fraction of zero is left out by default, even if the column has a precision of 3.
  EXPECT_EQ(Fetch(SQL_TYPE_TIME, TDWTime{12, 34, 56, 0}, SQL_C_CHAR, {.columnPrecision = 3}), "12:34:56");
  // The buffers hold 9, 10 and 11 characters. Nine would end in the decimal point, which is
  // therefore removed.
  const char* const truncated[] = {"12:34:56", "12:34:56.1", "12:34:56.12"};
  for (int i = 0; i < 3; ++i)
    EXPECT_EQ(Fetch(SQL_TYPE_TIME, time, SQL_C_CHAR, {.capacity = 10 + i, .columnPrecision = 3}),
              truncated[i] + std::string(" (12) 01004"));
  // Nine bytes would hold "12:34:56" with its terminator but are refused; ten is the smallest size
  // that works.
  EXPECT_EQ(Fetch(SQL_TYPE_TIME, time, SQL_C_CHAR, {.capacity = 9, .columnPrecision = 3}), "22003");
  // The whole text fits, so no length is shown. The warning comes from the column's precision,
  // which cuts 123456789 nanoseconds to .123.
  EXPECT_EQ(Fetch(SQL_TYPE_TIME, time, SQL_C_CHAR, {.capacity = 13, .columnPrecision = 3}),
            "12:34:56.123 01004");
  // Three 16-bit fields are followed by the 32-bit fraction, low byte first: 0x075BCD15 is
  // 123456789.
  EXPECT_EQ(Fetch(SQL_TYPE_TIME, time, SQL_C_BINARY, {.capacity = 10}),
            "0C0022003800"
            "15CD5B07");

  EXPECT_EQ(Fetch(SQL_TYPE_TIMESTAMP, timestamp, SQL_C_CHAR, {.columnPrecision = 3}),
            "2024-02-29 10:20:30.120");
  EXPECT_EQ(Fetch(SQL_TYPE_TIMESTAMP, timestamp, SQL_C_CHAR, {.capacity = 23, .columnPrecision = 3}),
            "2024-02-29 10:20:30.12 (23) 01004");
  EXPECT_EQ(Fetch(SQL_TYPE_TIMESTAMP, timestamp, SQL_C_CHAR, {.capacity = 21, .columnPrecision = 3}),
            "2024-02-29 10:20:30 (23) 01004");
  // The text has 23 characters and needs 48 bytes in UTF-16. As with decimals, wide text is not
  // shortened.
  EXPECT_EQ(Fetch(SQL_TYPE_TIMESTAMP, timestamp, SQL_C_WCHAR, {.capacity = 47, .columnPrecision = 3}),
            "22003");
  EXPECT_EQ(Fetch(SQL_TYPE_TIMESTAMP, timestamp, SQL_C_TYPE_DATE), "2024-2-29 01S07");
  // The column's precision of 1 keeps only the first digit of .12.
  EXPECT_EQ(Fetch(SQL_TYPE_TIMESTAMP, timestamp, SQL_C_TYPE_TIMESTAMP, {.columnPrecision = 1}),
            "2024-2-29 10:20:30 100000000 01S07");
  // A precision far beyond nanoseconds must not overflow the scaling; the nine available digits
  // come through unchanged.
  EXPECT_EQ(Fetch(SQL_VARCHAR, "2024-02-29 12:34:56.123456789", SQL_C_TYPE_TIMESTAMP, {.precision = 32000}),
            "2024-2-29 12:34:56 123456789");
  // A time without a date takes the current date, so the expected value can't be a literal and two
  // conversions are compared with each other.
  const std::string today = Fetch(SQL_VARCHAR, "12:34:56", SQL_C_TYPE_TIMESTAMP);
  EXPECT_EQ(Fetch(SQL_TYPE_TIME, TDWTime{12, 34, 56, 0}, SQL_C_TYPE_TIMESTAMP), today);
}

TEST(FetchedValuesTest, Intervals) {
  const TDWDaySecondInterval interval = {{1, 2, 3, 4, 5}, true};
  // The fraction counts units of the last decimal place: 5 with six places is .000005.
  EXPECT_EQ(Fetch(SQL_INTERVAL_DAY_TO_SECOND, interval, SQL_C_CHAR), "-1 02:03:04.000005");
  EXPECT_EQ(Fetch(SQL_INTERVAL_DAY_TO_SECOND, interval, SQL_C_CHAR, {.columnPrecision = 0}), "-1 02:03:04");
  // Only the fractional digits of an interval may be truncated.
  EXPECT_EQ(Fetch(SQL_INTERVAL_DAY_TO_SECOND, interval, SQL_C_CHAR, {.capacity = 12}),
            "-1 02:03:04 (18) 01S07");
  // "-1 02:03:04" has 11 characters, so the terminator no longer fits.
  EXPECT_EQ(Fetch(SQL_INTERVAL_DAY_TO_SECOND, interval, SQL_C_CHAR, {.capacity = 11}), "22003");
  EXPECT_EQ(Fetch(SQL_INTERVAL_DAY_TO_SECOND, interval, SQL_C_BINARY),
            "01000000"
            "02000000"
            "03000000"
            "04000000"
            "05000000"
            "01000000");
  // Fields after the first are padded to two digits, but the leading one is not.
  EXPECT_EQ(Fetch(SQL_INTERVAL_YEAR_TO_MONTH, TDWYearMonthInterval{{3, 7}}, SQL_C_CHAR), "3-07");
  EXPECT_EQ(Fetch(SQL_INTERVAL_DAY_TO_HOUR, TDWDayHourInterval{{12, 5}}, SQL_C_CHAR, {.capacity = 5}),
            "22003");

  EXPECT_EQ(Fetch(SQL_INTERVAL_HOUR, TDWSingleFieldInterval{{200}}, SQL_C_STINYINT), "22003");
  EXPECT_EQ(Fetch(SQL_INTERVAL_DAY, TDWSingleFieldInterval{{5}, true}, SQL_C_SBIGINT), "-5");
  // A negative zero is still zero and therefore fits an unsigned type.
  EXPECT_EQ(Fetch(SQL_INTERVAL_DAY, TDWSingleFieldInterval{{0}, true}, SQL_C_ULONG), "0");
  EXPECT_EQ(
      Fetch(SQL_INTERVAL_YEAR, TDWSingleFieldInterval{{25}}, SQL_C_NUMERIC, {.precision = 10, .scale = 3}),
      "25 (2,0)");
  // With a column precision of 3 the fraction 50 means .050 seconds, not .5.
  constexpr TDWSecondInterval seconds = {{7, 50}};
  EXPECT_EQ(Fetch(SQL_INTERVAL_SECOND, seconds, SQL_C_SSHORT, {.columnPrecision = 3}), "7 01S07");
  const auto asNumeric = [&](const TDWSecondInterval& value, int precision, int scale) {
    return Fetch(SQL_INTERVAL_SECOND, value, SQL_C_NUMERIC,
                 {.precision = precision, .scale = scale, .columnPrecision = 3});
  };
  // 7.050 at scale 2 is 705 with nothing lost. Scale 1 drops the digit 5 and leaves 70 with a
  // warning.
  EXPECT_EQ(asNumeric(seconds, 10, 2), "705 (10,2)");
  EXPECT_EQ(asNumeric(seconds, 10, 1), "70 (10,1) 01S07");
  EXPECT_EQ(asNumeric({{7, 0}}, 10, 2), "700 (10,2)");
  // The largest 32-bit number of seconds times 10^20 has 30 digits, which calls for arithmetic
  // beyond 64 bits.
  EXPECT_EQ(asNumeric({{4294967295, 0}}, 38, 20), "429496729500000000000000000000 (38,20)");
  EXPECT_EQ(asNumeric({{0, 500}}, 2, 2), "22003");
}

TEST(FetchedValuesTest, IntervalsAsOtherIntervals) {
  // 90061 seconds are 86400 + 3600 + 60 + 1, one of each unit.
  EXPECT_EQ(Fetch(SQL_INTERVAL_SECOND, TDWSecondInterval{{90061, 5}}, SQL_C_INTERVAL_DAY_TO_SECOND),
            "1d 1h 1m 1s 5");
  // Even between identical types, the leading field must fit the target's precision, and 150 days
  // have three digits.
  EXPECT_EQ(Fetch(SQL_INTERVAL_DAY_TO_HOUR, TDWDayHourInterval{{150, 4}}, SQL_C_INTERVAL_DAY_TO_HOUR),
            "22015");
  // 150 days and 4 hours are 150 * 24 + 4 = 3604 hours.
  EXPECT_EQ(Fetch(SQL_INTERVAL_DAY_TO_HOUR, TDWDayHourInterval{{150, 4}}, SQL_C_INTERVAL_HOUR),
            "0d 3604h 0m 0s 0");
  // Three days are 259200 seconds. Those six digits need an explicit leading precision, as the
  // next case shows.
  EXPECT_EQ(Fetch(SQL_INTERVAL_DAY, TDWSingleFieldInterval{{3}}, SQL_C_INTERVAL_SECOND), "22015");
  EXPECT_EQ(
      Fetch(SQL_INTERVAL_DAY, TDWSingleFieldInterval{{3}}, SQL_C_INTERVAL_SECOND, {.leadingPrecision = 6}),
      "0d 0h 0m 259200s 0");
  EXPECT_EQ(Fetch(SQL_INTERVAL_YEAR_TO_MONTH, TDWYearMonthInterval{{2, 3}, true}, SQL_C_INTERVAL_YEAR),
            "-2Y 0M 01S07");
  // Multiplied by 1440, this many days gives about 1.4 * 10^12 minutes, more than a 32-bit field
  // can hold.
  EXPECT_EQ(Fetch(SQL_INTERVAL_DAY, TDWSingleFieldInterval{{999999999}}, SQL_C_INTERVAL_MINUTE), "22015");
  // The fraction is rescaled to the target's precision, so it remains half a second.
  EXPECT_EQ(
      Fetch(SQL_INTERVAL_SECOND, TDWSecondInterval{{1, 500}}, SQL_C_INTERVAL_SECOND, {.columnPrecision = 3}),
      "0d 0h 0m 1s 500000");
  // The target keeps one fractional digit, so .555 becomes 5 tenths and the rest is reported as
  // lost.
  EXPECT_EQ(Fetch(SQL_INTERVAL_SECOND, TDWSecondInterval{{1, 555}}, SQL_C_INTERVAL_MINUTE_TO_SECOND,
                  {.precision = 1, .columnPrecision = 3}),
            "0d 0h 0m 1s 5 01S07");
  // The default C type keeps the column's precision, so the fraction stays at 500 thousandths
  // instead of becoming 500000.
  EXPECT_EQ(Fetch(SQL_INTERVAL_SECOND, TDWSecondInterval{{1, 500}}, SQL_C_DEFAULT, {.columnPrecision = 3}),
            "0d 0h 0m 1s 500");
}

TEST(FetchedValuesTest, Guids) {
  TDWGuid guid;
  ASSERT_TRUE(guid.Set("00112233-4455-6677-8899-aabbccddeeff", false));
  // The 36 characters and the terminator need 37 bytes, and the hex digits come out in upper case.
  EXPECT_EQ(Fetch(SQL_GUID, guid, SQL_C_CHAR, {.capacity = 37}), "00112233-4455-6677-8899-AABBCCDDEEFF");
  EXPECT_EQ(Fetch(SQL_GUID, guid, SQL_C_CHAR, {.capacity = 36}), "22003");
  EXPECT_EQ(Fetch(SQL_GUID, guid, SQL_C_GUID), "00112233 4455 6677 88..FF");
  // The first three fields are stored with their low byte first, whereas the last eight bytes keep
  // the order of the text.
  EXPECT_EQ(Fetch(SQL_GUID, guid, SQL_C_BINARY, {.capacity = 20}),
            "3322110055447766"
            "8899AABBCCDDEEFF"
            "01000000");
}

TEST(FetchedValuesTest, StringsFollowTheTextOptions) {
  // The options are global and affect later tests until they are reset below. The checks use
  // EXPECT, which carries on after a failure, so the reset is still reached.
  g_textOptions = {.numericLeadingZero = true,
                   .numericOmitScaleZeros = false,
                   .timestampFractionAlways = true,
                   .timeFractionAlways = true,
                   .padLeadingIntervalField = true};
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("-.05"), SQL_C_CHAR), "-0.05");
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("0.000"), SQL_C_CHAR), "0.000");
  // This zero has no decimal places, so there are no scale zeros to show.
  EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("0e3"), SQL_C_CHAR), "0");
  EXPECT_EQ(Fetch(SQL_TYPE_TIME, TDWTime{1, 2, 3, 0}, SQL_C_CHAR, {.columnPrecision = 3}), "01:02:03.000");
  // Only a fetch reports that zeros were truncated.
  EXPECT_EQ(Fetch(SQL_TYPE_TIME, TDWTime{1, 2, 3, 0}, SQL_C_CHAR, {.capacity = 11, .columnPrecision = 3}),
            "01:02:03.0 (12) 01004");
  // The same text cut to ten characters, but here the loss of zeros goes unreported.
  EXPECT_EQ(Store(SQL_C_TYPE_TIME, SQL_TIME_STRUCT{1, 2, 3}, SQL_VARCHAR, {.length = 10, .cPrecision = 3}),
            "01:02:03.0");
  EXPECT_EQ(Fetch(SQL_TYPE_TIMESTAMP, TDWTimestamp(), SQL_C_CHAR, {.columnPrecision = 1}),
            "1900-01-01 00:00:00.0");
  EXPECT_EQ(Fetch(SQL_INTERVAL_MONTH, TDWSingleFieldInterval{{4}, true}, SQL_C_CHAR), "-04");
  // The assignment also returns the other options to their defaults.
  g_textOptions = {.recodeTextAsBinary = true};
  const EncodingType original = kovra_wstring::GetSqlCharDataEncoding();
  kovra_wstring::SetSqlCharDataEncoding(EncodingType::Latin1);
  // The text is converted to Latin-1 before its bytes are copied, so each umlaut takes one byte.
  // Once the option is off again, the UTF-8 bytes C3 A4 appear.
  EXPECT_EQ(Fetch(SQL_VARCHAR, "\u00e4\u00f6", SQL_C_BINARY), "E4F6");
  EXPECT_EQ(Fetch(SQL_VARCHAR, "\u00e4\u00f6", SQL_C_BINARY, {.capacity = 1}), "E4 (2) 01004");
  kovra_wstring::SetSqlCharDataEncoding(original);
  g_textOptions = {};
  EXPECT_EQ(Fetch(SQL_VARCHAR, "\u00e4", SQL_C_BINARY), "C3A4");
}

TEST(FetchedValuesTest, TextInEveryWideEncoding) {
  for (const auto encoding :
       {EncodingType::Utf16LE, EncodingType::Utf16BE, EncodingType::Utf32LE, EncodingType::Utf32BE}) {
    // 1e99 has 100 digits; with the terminator that makes 101 units of up to 4 bytes, or 404
    // bytes.
    const FetchOptions options = {.capacity = 404, .wide = encoding};
    EXPECT_EQ(Fetch(SQL_INTEGER, -12345, SQL_C_WCHAR, options), "-12345");
    EXPECT_EQ(Fetch(SQL_DECIMAL, Exact("1e99"), SQL_C_WCHAR, options), "1" + std::string(99, '0'));
    EXPECT_EQ(Fetch(SQL_BINARY, "\xAB", SQL_C_WCHAR, options), "AB");
    EXPECT_EQ(Fetch(SQL_VARCHAR, "\u20ac", SQL_C_WCHAR, options), "\u20ac");
  }
}

TEST(FetchedValuesTest, TextAsText) {
  const std::string umlauts = "\u00e4\u00f6\u00fc";
  EXPECT_EQ(Fetch(SQL_VARCHAR, "abc", SQL_C_CHAR, {.capacity = 4}), "abc");
  EXPECT_EQ(Fetch(SQL_VARCHAR, "abc", SQL_C_CHAR, {.capacity = 3}), "ab (3) 01004");
  // With no room even for a terminator nothing is written, yet the length is still reported.
  EXPECT_EQ(Fetch(SQL_VARCHAR, "abc", SQL_C_CHAR, {.capacity = 0}), "none (3) 01004");
  EXPECT_EQ(Fetch(SQL_WVARCHAR, umlauts, SQL_C_WCHAR, {.capacity = 8}), umlauts);
  // Seven bytes contain three whole UTF-16 units, one of which is the terminator.
  EXPECT_EQ(Fetch(SQL_WVARCHAR, umlauts, SQL_C_WCHAR, {.capacity = 7}), "\u00e4\u00f6 (6) 01004");
  // A string that is re-encoded must not end inside a character, and none may end inside a code unit.
  EXPECT_THROW(Fetch(SQL_VARCHAR, "caf\xE9", SQL_C_WCHAR), ErrorException);
  // Three bytes end in the middle of a UTF-16 unit. The s suffix is needed to keep the embedded
  // zero byte in the string.
  EXPECT_THROW(Fetch(SQL_WVARCHAR, "a\0b"s, SQL_C_WCHAR, {.encoding = EncodingType::Utf16LE}),
               ErrorException);
  // The reported length covers the whole string, even a long one.
  std::string text;
  // In UTF-8 as well as in UTF-16 this character takes two bytes, so 600 of them make 1200.
  for (int i = 0; i < 600; ++i) text += "\u00e4";
  EXPECT_EQ(Fetch(SQL_VARCHAR, text, SQL_C_WCHAR, {.capacity = 4}), "\u00e4 (1200) 01004");
  EXPECT_EQ(Fetch(SQL_VARCHAR, text + text, SQL_C_WCHAR, {.capacity = 0}), "none (2400) 01004");
}

TEST(FetchedValuesTest, TextAsNumbers) {
  // Malformed text gives 22018 and a number out of range 22003. The parsers differ in detail:
  // leading tabs are accepted for floating-point types but not for integers, and an empty string
  // is 22018 for an integer but 22003 for a bit. Values too small for a floating-point type become
  // 0 without a warning. A numeric defaults to precision 38 and scale 0, so "123.456" loses its
  // fraction.
  struct {
    const char* text;
    std::int16_t cType;
    const char* expected;
  } const cases[] = {
      {"  42  ", SQL_C_SLONG, "42"},
      {"42.5", SQL_C_SLONG, "42 01S07"},
      {"5.00", SQL_C_SLONG, "5"},
      {"+7", SQL_C_SLONG, "7"},
      {"+-7", SQL_C_SLONG, "22018"},
      {"300", SQL_C_STINYINT, "22003"},
      {"-1", SQL_C_UTINYINT, "22003"},
      {"-0.5", SQL_C_UTINYINT, "0 01S07"},
      {"1e3", SQL_C_SSHORT, "1000"},
      {"", SQL_C_SLONG, "22018"},
      {"-", SQL_C_SLONG, "22018"},
      {" + ", SQL_C_BIT, "22018"},
      {"+", SQL_C_NUMERIC, "22018"},
      {"-", SQL_C_DOUBLE, "22018"},
      {"1\t2", SQL_C_SLONG, "22018"},
      {"\t12", SQL_C_SLONG, "22018"},
      {"\t1.5", SQL_C_DOUBLE, "1.5"},
      {"\r\n1.5 ", SQL_C_FLOAT, "1.5"},
      {"1.5\t", SQL_C_DOUBLE, "22018"},
      {"\t", SQL_C_DOUBLE, "22018"},
      {"Infinity", SQL_C_SBIGINT, "22003"},
      {" nan", SQL_C_SBIGINT, "22003"},
      {"", SQL_C_BIT, "22003"},
      {"0.5", SQL_C_BIT, "0 01S07"},
      {"2", SQL_C_BIT, "22003"},
      {"yes", SQL_C_BIT, "22018"},
      {"inf", SQL_C_DOUBLE, "inf"},
      {"-INF", SQL_C_DOUBLE, "-inf"},
      {"NAN", SQL_C_FLOAT, "nan"},
      {"in", SQL_C_DOUBLE, "22018"},
      {"nan(1)", SQL_C_DOUBLE, "22018"},
      {"+1.5", SQL_C_DOUBLE, "1.5"},
      {"1.5x", SQL_C_DOUBLE, "22018"},
      {"1e39", SQL_C_FLOAT, "22003"},
      {"1e-40", SQL_C_FLOAT, "0"},
      {"-1e999", SQL_C_DOUBLE, "22003"},
      {"1e-999", SQL_C_DOUBLE, "0"},
      {"x", SQL_C_NUMERIC, "22018"},
      {"-9e99", SQL_C_NUMERIC, "22003"},
      {"123.456", SQL_C_NUMERIC, "123 (38,0) 01S07"},
  };
  for (const auto& [text, cType, expected] : cases) {
    SCOPED_TRACE(text);
    EXPECT_EQ(Fetch(SQL_VARCHAR, text, cType), expected);
  }
  // 135 digits are far more than the 38 that a numeric can hold.
  EXPECT_EQ(Fetch(SQL_VARCHAR, std::string(135, '7'), SQL_C_NUMERIC), "22003");

  // An octal escape ends after three digits, so "\0002" is a zero byte followed by the character
  // 2.
  EXPECT_EQ(Fetch(SQL_WVARCHAR, "1\0002\0"s, SQL_C_SLONG, {.encoding = EncodingType::Utf16LE}), "12");
  EXPECT_EQ(Fetch(SQL_WVARCHAR, "\0001\0002"s, SQL_C_SLONG, {.encoding = EncodingType::Utf16BE}), "12");
  // These two bytes form the character U+0131. Its low byte equals the digit 1, so a parser that
  // looked only at low bytes would accept it.
  EXPECT_EQ(Fetch(SQL_WVARCHAR, "1\1"s, SQL_C_SLONG, {.encoding = EncodingType::Utf16LE}), "22018");
}

TEST(FetchedValuesTest, TextAsDatesAndTimes) {
  // Plain text and escape sequences fail differently: a bare time is 22018 for a date, but {t
  // '...'} is 22003. A time of day is dropped silently if it is midnight and with 01S07 otherwise.
  // Timestamps keep six fractional digits by default, so 123456789 becomes 123456000.
  struct {
    const char* text;
    std::int16_t cType;
    const char* expected;
  } const cases[] = {
      {" 2020-02-29 ", SQL_C_TYPE_DATE, "2020-2-29"},
      {"2019-02-29", SQL_C_TYPE_DATE, "22018"},
      {"-0044-03-15", SQL_C_TYPE_DATE, "-44-3-15"},
      {"{d '2020-02-29'}", SQL_C_TYPE_DATE, "2020-2-29"},
      {"{ts '2020-02-29 00:00:00'}", SQL_C_TYPE_DATE, "2020-2-29"},
      {"{t '13:45:07'}", SQL_C_TYPE_DATE, "22003"},
      {"2020-02-29 13:45:00", SQL_C_TYPE_DATE, "2020-2-29 01S07"},
      {"13:45:00", SQL_C_TYPE_DATE, "22018"},
      {"  ", SQL_C_TYPE_DATE, "22003"},
      {"13:45:07.25", SQL_C_TYPE_TIME, "13:45:7 01S07"},
      {"13:45:07.000", SQL_C_TYPE_TIME, "13:45:7"},
      {"13:45:07.", SQL_C_TYPE_TIME, "13:45:7"},
      {"{t '13:45:07'}", SQL_C_TYPE_TIME, "13:45:7"},
      {"2020-02-29", SQL_C_TYPE_TIME, "22018"},
      {"2020-02-29 00:00:00", SQL_C_TYPE_TIME, "0:0:0"},
      {"25:00:00", SQL_C_TYPE_TIME, "22018"},
      {"", SQL_C_TYPE_TIME, "22018"},
      {"2020-02-29 13:45:07.123456789", SQL_C_TYPE_TIMESTAMP, "2020-2-29 13:45:7 123456000 01S07"},
      {"2020-02-29", SQL_C_TYPE_TIMESTAMP, "2020-2-29 0:0:0 0"},
      {"{d '2020-02-29'}", SQL_C_TYPE_TIMESTAMP, "22018"},
      {"{xx '2020-02-29 13:45:07'}", SQL_C_TYPE_TIMESTAMP, "22003"},
  };
  for (const auto& [text, cType, expected] : cases) {
    SCOPED_TRACE(text);
    EXPECT_EQ(Fetch(SQL_VARCHAR, text, cType), expected);
  }
}

TEST(FetchedValuesTest, TextAsIntervals) {
  // The target decides how plain text is read: "1:30" is minutes and seconds, hours and minutes,
  // or 90 minutes. Excess units carry over, so "1 25" is two days and one hour. An INTERVAL
  // literal is stricter: its qualifier must match its text and the target, and 25 hours are an
  // error. Two minus signs cancel each other, and a precision in the qualifier applies too, so
  // '15' is too long for DAY(1).
  struct {
    const char* text;
    std::int16_t cType;
    const char* expected;
  } const cases[] = {
      {"5", SQL_C_INTERVAL_DAY, "5d 0h 0m 0s 0"},
      {"-5", SQL_C_INTERVAL_MINUTE, "-0d 0h 5m 0s 0"},
      {"100", SQL_C_INTERVAL_DAY, "22015"},
      {"1234567890", SQL_C_INTERVAL_DAY, "22015"},
      {"1 25", SQL_C_INTERVAL_DAY_TO_HOUR, "2d 1h 0m 0s 0"},
      {"12:30", SQL_C_INTERVAL_DAY_TO_HOUR, "0d 12h 0m 0s 0 01S07"},
      {"3 12:30:15.5", SQL_C_INTERVAL_DAY_TO_SECOND, "3d 12h 30m 15s 500000"},
      {"1:30", SQL_C_INTERVAL_MINUTE_TO_SECOND, "0d 0h 1m 30s 0"},
      {"1:30", SQL_C_INTERVAL_HOUR_TO_MINUTE, "0d 1h 30m 0s 0"},
      {"1:30", SQL_C_INTERVAL_MINUTE, "0d 0h 90m 0s 0"},
      {"1:30.5", SQL_C_INTERVAL_HOUR_TO_SECOND, "0d 0h 1m 30s 500000"},
      {"1.0123456", SQL_C_INTERVAL_SECOND, "0d 0h 0m 1s 12345 01S07"},
      {"1.1234567891", SQL_C_INTERVAL_SECOND, "22015"},
      {"1-6", SQL_C_INTERVAL_YEAR_TO_MONTH, "1Y 6M"},
      {"1-6", SQL_C_INTERVAL_MONTH, "0Y 18M"},
      {"1-6", SQL_C_INTERVAL_YEAR, "1Y 0M 01S07"},
      {"1-12", SQL_C_INTERVAL_YEAR_TO_MONTH, "22018"},
      {"1 day", SQL_C_INTERVAL_DAY, "22018"},
      {"1-6", SQL_C_INTERVAL_DAY, "22018"},
      {"1:", SQL_C_INTERVAL_HOUR, "22018"},
      {"", SQL_C_INTERVAL_HOUR, "22018"},
      {"INTERVAL '3 12:30:15' DAY TO SECOND", SQL_C_INTERVAL_DAY_TO_SECOND, "3d 12h 30m 15s 0"},
      {"INTERVAL '3 12:30:15' DAY TO SECOND", SQL_C_INTERVAL_DAY_TO_MINUTE, "22018"},
      {"INTERVAL '3 25:00:00' DAY TO SECOND", SQL_C_INTERVAL_DAY_TO_SECOND, "22018"},
      {"INTERVAL '12:30' DAY TO SECOND", SQL_C_INTERVAL_DAY_TO_SECOND, "22018"},
      {"INTERVAL -'5' DAY", SQL_C_INTERVAL_DAY, "-5d 0h 0m 0s 0"},
      {"INTERVAL '-5' DAY", SQL_C_INTERVAL_DAY, "-5d 0h 0m 0s 0"},
      {"INTERVAL -'-5' DAY", SQL_C_INTERVAL_DAY, "5d 0h 0m 0s 0"},
      {"INTERVAL '15' DAY(1)", SQL_C_INTERVAL_DAY, "22015"},
      {"INTERVAL '1.25' SECOND(2,1)", SQL_C_INTERVAL_SECOND, "0d 0h 0m 1s 200000 01S07"},
  };
  for (const auto& [text, cType, expected] : cases) {
    SCOPED_TRACE(text);
    EXPECT_EQ(Fetch(SQL_VARCHAR, text, cType), expected);
  }
  // 178,956,971 hours fit. The same number of days must be rejected, and not wrap around to 8 hours in 32-bit
  // arithmetic.
  EXPECT_EQ(Fetch(SQL_VARCHAR, "178956971", SQL_C_INTERVAL_HOUR, {.leadingPrecision = 9}),
            "0d 178956971h 0m 0s 0");
  EXPECT_EQ(Fetch(SQL_VARCHAR, "178956971 00", SQL_C_INTERVAL_HOUR, {.leadingPrecision = 9}), "22015");
}

TEST(FetchedValuesTest, TextAsGuid) {
  constexpr const char* expected = "00112233 4455 6677 88..FF";
  // Surrounding spaces, bare braces and the escape sequence are accepted. The keyword must be in
  // lower case, as the rejected {GUID ...} below shows, while the hex digits may use either case.
  for (const char* text : {"00112233-4455-6677-8899-aabbccddeeff", " {00112233-4455-6677-8899-AABBCCDDEEFF} ",
                           "{guid '00112233-4455-6677-8899-AABBCCDDEEFF'}"})
    EXPECT_EQ(Fetch(SQL_VARCHAR, text, SQL_C_GUID), expected);
  for (const char* text : {"", "00112233", "{GUID '00112233-4455-6677-8899-AABBCCDDEEFF'}"})
    EXPECT_EQ(Fetch(SQL_VARCHAR, text, SQL_C_GUID), "22003");
}

}  // namespace
}  // namespace Kovra::Support
