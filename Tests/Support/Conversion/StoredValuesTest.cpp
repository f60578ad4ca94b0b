/*
 * Stores single C values as SQL types and compares the text that Store returns. That text is the
 * stored value, the value followed by a space and a SQLSTATE when the conversion warns, or the
 * SQLSTATE alone when it fails. The options set length, precision and scale for the SQL side, and
 * those with the prefix c for the C side. Small helpers build the ODBC numeric and interval
 * structures. The tests share no state, so they can run in any order.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "Store.h"
#include "Support/PlatformAbstraction/ICU/ICUUtils.h"
#include "Support/TypedDataWrapper/TDWExactNumericType.h"

// Tests the value that a data source receives for a parameter, and the SQLSTATE that the application
// receives.
namespace Kovra::Support {
namespace {

using namespace std::string_literals;

// Keeps the digits and the scale of the text, trailing zeros included. "1234.0" becomes the digits
// 12340 with scale 1, which matters where the scale in the structure is replaced by another one.
SQL_NUMERIC_STRUCT Numeric(std::string_view text, int precision = 38) {
  return TDWExactNumericType(text).GetNumericStruct(static_cast<std::int16_t>(precision));
}

TEST(StoredValuesTest, Integers) {
  // A signed TINYINT ends at 127, so 128 is the first value that must fail.
  EXPECT_EQ(Store(SQL_C_SLONG, 128, SQL_TINYINT), "22003");
  EXPECT_EQ(Store(SQL_C_SLONG, -1, SQL_BIGINT, {.isUnsigned = true}), "22003");
  EXPECT_EQ(Store(SQL_C_TINYINT, std::int8_t{-1}, SQL_TINYINT, {.isUnsigned = true}), "22003");
  EXPECT_EQ(Store(SQL_C_UBIGINT, UINT64_MAX, SQL_BIGINT, {.isUnsigned = true}), "18446744073709551615");
  // An integer source must be exactly 0 or 1 to fit a BIT. The value 2 is not reduced to 1.
  EXPECT_EQ(Store(SQL_C_SSHORT, std::int16_t{2}, SQL_BIT), "22003");
  // A C bit is read as a flag: the bytes 1, 7 and 200 all give 1. If 200 were taken as a number,
  // it would not fit a string of length 1. The result 1 is also accepted by targets that declare
  // no digits at all.
  for (const char* byte : {"\1", "\7", "\xC8"}) {
    EXPECT_EQ(Store(SQL_C_BIT, byte, SQL_BIT), "1");
    EXPECT_EQ(Store(SQL_C_BIT, byte, SQL_NUMERIC, {.precision = 0}), "1");
    EXPECT_EQ(Store(SQL_C_BIT, byte, SQL_VARCHAR, {.length = 1}), "1");
    EXPECT_EQ(Store(SQL_C_BIT, byte, SQL_INTERVAL_DAY, {.length = 0}), "1");
  }
  // An integer keeps scale 0, and only its total number of digits is checked.
  EXPECT_EQ(Store(SQL_C_SLONG, 12345, SQL_DECIMAL, {.precision = 5, .scale = 2}), "12345");
  EXPECT_EQ(Store(SQL_C_SLONG, -12345, SQL_NUMERIC, {.precision = 4}), "22003");
  // Two leading digits fit the default interval precision and three do not, so -99 is stored and
  // 100 overflows. The seconds gain six fractional digits.
  EXPECT_EQ(Store(SQL_C_SLONG, -99, SQL_INTERVAL_SECOND), "-99.000000");
  EXPECT_EQ(Store(SQL_C_SLONG, 100, SQL_INTERVAL_HOUR), "22015");

  // The minus sign counts towards the length: -2147483648 has 11 characters. A number that does
  // not fit reports 22003, not the string truncation state 22001.
  EXPECT_EQ(Store(SQL_C_SLONG, INT32_MIN, SQL_VARCHAR, {.length = 11}), "-2147483648");
  EXPECT_EQ(Store(SQL_C_SLONG, INT32_MIN, SQL_VARCHAR, {.length = 10}), "22003");
  EXPECT_EQ(Store(SQL_C_SLONG, -12, SQL_WVARCHAR, {.encoding = EncodingType::Utf32BE}), "-12");
}

TEST(StoredValuesTest, FloatingPoint) {
  EXPECT_EQ(Store(SQL_C_DOUBLE, -12.9, SQL_INTEGER), "-12");  // without a warning
  // The range is checked before the fraction is dropped. Truncating first would give 127, which
  // fits.
  EXPECT_EQ(Store(SQL_C_DOUBLE, 127.5, SQL_TINYINT), "22003");
  EXPECT_EQ(Store(SQL_C_DOUBLE, 1.5, SQL_BIT), "1 01S07");
  // Surplus fractional digits are cut, not rounded: 123.456 becomes 123.45 with a warning.
  EXPECT_EQ(Store(SQL_C_DOUBLE, 123.456, SQL_NUMERIC, {.precision = 5, .scale = 2}), "123.45 01S07");
  // Precision 4 with scale 2 leaves two digits before the decimal point, but 123 needs three. Lost
  // integer digits are an error, not a warning.
  EXPECT_EQ(Store(SQL_C_DOUBLE, 123.456, SQL_NUMERIC, {.precision = 4, .scale = 2}), "22003");
  EXPECT_EQ(Store(SQL_C_DOUBLE, 12.5, SQL_DECIMAL, {.precision = 5, .scale = 4}), "22003");
  // The float nearest to 0.1 is slightly larger than 0.1. No warning is given, so the digits
  // beyond the precision of a float do not count as lost.
  EXPECT_EQ(Store(SQL_C_FLOAT, 0.1F, SQL_DECIMAL, {.precision = 5, .scale = 1}), ".1");
  EXPECT_EQ(Store(SQL_C_DOUBLE, -42.75, SQL_INTERVAL_DAY), "-42 01S07");
  EXPECT_EQ(Store(SQL_C_DOUBLE, 12.29, SQL_INTERVAL_SECOND, {.precision = 2}), "12.29");
  // The largest finite REAL is about 3.4e38, so 1e39 must fail and not turn into infinity.
  EXPECT_EQ(Store(SQL_C_DOUBLE, 1e39, SQL_REAL), "22003");
  // These targets have no form for NaN or infinity, unlike a string, which takes NaN as text at
  // the end of this test.
  for (const double value : {kNaN, kInfinity, -kInfinity})
    for (const std::int16_t type : {SQL_BIT, SQL_BIGINT, SQL_NUMERIC})
      EXPECT_EQ(Store(SQL_C_DOUBLE, value, type), "22003");

  // Text from a floating-point value may lose digits after the decimal point, even down to the
  // bare point in "123.", but no digit before it. Hence length 2 fails for 123.456.
  EXPECT_EQ(Store(SQL_C_FLOAT, -123.456F, SQL_VARCHAR, {.length = 6}), "-123.4 01S07");
  EXPECT_EQ(Store(SQL_C_FLOAT, 123.456F, SQL_WVARCHAR, {.length = 4, .encoding = EncodingType::Utf16LE}),
            "123. 01S07");
  EXPECT_EQ(Store(SQL_C_FLOAT, 123.456F, SQL_VARCHAR, {.length = 2}), "22003");
  EXPECT_EQ(Store(SQL_C_DOUBLE, kNaN, SQL_VARCHAR, {.length = 3}), "NaN");
}

TEST(StoredValuesTest, NumericStructures) {
  // NUMERIC and DECIMAL targets use the scale from the APD; other targets use the scale in the structure.
  const StoreOptions two = {.precision = 10, .scale = 2, .cPrecision = 10, .cScale = 2};
  // The digits 12345 with the APD scale 2 give 123.45.
  EXPECT_EQ(Store(SQL_C_NUMERIC, Numeric("12345"), SQL_DECIMAL, two), "123.45");
  // The structure says 12.345, but the default APD scale is used, so the digits are read as the
  // whole number 12345.
  EXPECT_EQ(Store(SQL_C_NUMERIC, Numeric("12.345"), SQL_DECIMAL, {.scale = 2}), "12345.00");
  EXPECT_EQ(Store(SQL_C_NUMERIC, Numeric("123.45"), SQL_VARCHAR), "123.45");
  // With scale 3 the value is 12.345, and storing two decimals would lose the 5. In the next case
  // the digits 12340 give 12.340, where only a zero is dropped, so it succeeds.
  EXPECT_EQ(Store(SQL_C_NUMERIC, Numeric("12345"), SQL_DECIMAL, {.scale = 2, .cScale = 3}), "22003");
  EXPECT_EQ(Store(SQL_C_NUMERIC, Numeric("1234.0"), SQL_DECIMAL, {.scale = 2, .cScale = 3}), "12.34");
  // The scale field of the structure has eight bits, in which 258 would wrap to 2. The full value
  // must therefore be checked before it is narrowed.
  EXPECT_EQ(Store(SQL_C_NUMERIC, Numeric("12345"), SQL_DECIMAL, {.scale = 2, .cScale = 258}), "HY104");
  // The precision is checked only for a NUMERIC target whose precision is lower than the APD's.
  EXPECT_EQ(Store(SQL_C_NUMERIC, Numeric("12345"), SQL_NUMERIC, {.precision = 4, .cPrecision = 10}), "22003");
  EXPECT_EQ(Store(SQL_C_NUMERIC, Numeric("12345"), SQL_NUMERIC, {.precision = 4, .cPrecision = 4}), "12345");
  EXPECT_EQ(Store(SQL_C_NUMERIC, Numeric("12345"), SQL_DECIMAL, {.precision = 4, .cPrecision = 10}), "12345");

  SQL_NUMERIC_STRUCT negative = Numeric("300", 0);  // the precision 0 is too small, but is ignored
  // A sign of 1 means positive. The value 2 is stored as negative.
  negative.sign = 2;
  EXPECT_EQ(Store(SQL_C_NUMERIC, negative, SQL_INTEGER), "-300");
  // The fraction is dropped first and without a warning, so 32767.9 fits. This differs from a
  // double source, where 127.5 is rejected for TINYINT.
  EXPECT_EQ(Store(SQL_C_NUMERIC, Numeric("32767.9"), SQL_SMALLINT), "32767");
  EXPECT_EQ(Store(SQL_C_NUMERIC, Numeric("12.3456"), SQL_INTERVAL_SECOND, {.precision = 3}), "12.345 01S07");
  // Four characters would end in a bare decimal point, so the point is dropped as well. A
  // floating-point source keeps it.
  EXPECT_EQ(Store(SQL_C_NUMERIC, Numeric("123.45"), SQL_VARCHAR, {.length = 4}), "123 01004");
  // A wide string is never truncated, whatever its encoding.
  for (const auto encoding : {EncodingType::Utf8, EncodingType::Utf16LE}) {
    EXPECT_EQ(Store(SQL_C_NUMERIC, Numeric("123.45"), SQL_WVARCHAR, {.length = 5, .encoding = encoding}),
              "22003");
  }
}

TEST(StoredValuesTest, DatesAndTimes) {
  // The fraction counts nanoseconds, so this is 0.1234 seconds and needs four fractional digits.
  constexpr SQL_TIMESTAMP_STRUCT timestamp = {2019, 8, 5, 10, 11, 12, 123'400'000};
  constexpr SQL_TIMESTAMP_STRUCT midnight = {2019, 8, 5, 0, 0, 0, 0};
  // The sign of a negative year takes a character of its own, which makes 11 instead of 10.
  EXPECT_EQ(Store(SQL_C_TYPE_DATE, SQL_DATE_STRUCT{-44, 3, 15}, SQL_VARCHAR, {.length = 11}), "-0044-03-15");
  EXPECT_EQ(Store(SQL_C_TYPE_DATE, SQL_DATE_STRUCT{2019, 8, 5}, SQL_VARCHAR, {.length = 9}), "22003");
  EXPECT_EQ(Store(SQL_C_TYPE_DATE, SQL_DATE_STRUCT{2019, 2, 30}, SQL_VARCHAR), "22008");
  EXPECT_EQ(Store(SQL_C_TYPE_DATE, SQL_DATE_STRUCT{2019, 8, 5}, SQL_TYPE_TIMESTAMP), "2019-08-05 00:00:00");
  EXPECT_EQ(Store(SQL_C_TYPE_TIME, SQL_TIME_STRUCT{10, 11, 12}, SQL_TYPE_TIME), "10:11:12");
  EXPECT_EQ(Store(SQL_C_TYPE_TIME, SQL_TIME_STRUCT{25, 0, 0}, SQL_TYPE_TIME), "22008");
  EXPECT_EQ(Store(SQL_C_TYPE_TIME, SQL_TIME_STRUCT{25, 0, 0}, SQL_TYPE_TIMESTAMP), "22008");
  EXPECT_EQ(Store(SQL_C_TYPE_TIME, SQL_TIME_STRUCT{10, 11, 12}, SQL_WVARCHAR, {.length = 8}), "10:11:12");
  EXPECT_EQ(Store(SQL_C_TYPE_TIMESTAMP, midnight, SQL_TYPE_DATE), "2019-08-05");
  // A DATE target accepts a timestamp only if no time of day is lost. Midnight passes in the line
  // above.
  EXPECT_EQ(Store(SQL_C_TYPE_TIMESTAMP, timestamp, SQL_TYPE_DATE), "22008");
  EXPECT_EQ(Store(SQL_C_TYPE_TIMESTAMP, timestamp, SQL_TYPE_TIME, {.precision = 4}), "10:11:12.1234");
  // Three digits would drop the 4 of .1234. A lost fraction is an error for timestamps, not a
  // warning.
  EXPECT_EQ(Store(SQL_C_TYPE_TIMESTAMP, timestamp, SQL_TYPE_TIME, {.precision = 3}), "22008");
  EXPECT_EQ(Store(SQL_C_TYPE_TIMESTAMP, timestamp, SQL_TYPE_TIMESTAMP, {.precision = 3}), "22008");
  // The C precision sets the number of fractional digits in the text, so .1234 is padded to
  // .123400 and the whole text has 26 characters.
  EXPECT_EQ(Store(SQL_C_TYPE_TIMESTAMP, timestamp, SQL_VARCHAR, {.cPrecision = 6}),
            "2019-08-05 10:11:12.123400");
  EXPECT_EQ(Store(SQL_C_TYPE_TIMESTAMP, timestamp, SQL_VARCHAR, {.cPrecision = 3}), "22008");
  EXPECT_EQ(Store(SQL_C_TYPE_TIMESTAMP, timestamp, SQL_VARCHAR, {.length = 25, .cPrecision = 6}), "22001");
}

TEST(StoredValuesTest, InvalidDatesAndTimes) {
  constexpr SQL_DATE_STRUCT date = {2019, 13, 45};
  constexpr SQL_TIMESTAMP_STRUCT badDate = {2019, 2, 30, 0, 0, 0, 0}, badTime = {2019, 8, 5, 99, 99, 99, 0};
  EXPECT_EQ(Store(SQL_C_TYPE_DATE, date, SQL_TYPE_DATE), "22008");
  EXPECT_EQ(Store(SQL_C_TYPE_DATE, date, SQL_TYPE_TIMESTAMP), "22008");
  // The raw bytes of a date structure get the same field checks as a bound date.
  EXPECT_EQ(Store(SQL_C_BINARY, date, SQL_TYPE_DATE), "22008");
  for (const std::int16_t cType : {SQL_C_TYPE_TIMESTAMP, SQL_C_BINARY}) {
    EXPECT_EQ(Store(cType, badDate, SQL_TYPE_TIMESTAMP), "22008");
    EXPECT_EQ(Store(cType, badTime, SQL_TYPE_TIMESTAMP), "22008");
  }
}

TEST(StoredValuesTest, Text) {
  // Three characters that take six bytes in UTF-8 and twelve in UTF-32, so a check that counted
  // bytes would reject them at length 3.
  const std::string umlauts = "\u00e4\u00f6\u00fc";
  for (const std::int16_t cType : {SQL_C_CHAR, SQL_C_WCHAR}) {
    for (const auto encoding : {EncodingType::Utf8, EncodingType::Utf16LE, EncodingType::Utf16BE,
                                EncodingType::Utf32LE, EncodingType::Latin1}) {
      // The declared length counts characters, regardless of the encoding.
      EXPECT_EQ(Store(cType, umlauts, SQL_VARCHAR, {.length = 3, .encoding = encoding}), umlauts);
      EXPECT_EQ(Store(cType, umlauts, SQL_VARCHAR, {.length = 2, .encoding = encoding}), "22001");
      // Length 0 means that no limit is declared, not that the column is empty.
      EXPECT_EQ(Store(cType, umlauts, SQL_VARCHAR, {.length = 0, .encoding = encoding}), umlauts);
      EXPECT_EQ(Store(cType, "", SQL_VARCHAR, {.length = 1, .encoding = encoding}), "");
      // Latin-1 cannot represent the emoji used below.
      if (encoding == EncodingType::Latin1) continue;
      // This character takes two UTF-16 code units or four UTF-8 bytes, yet it must count as one.
      EXPECT_EQ(Store(cType, "\U0001F600", SQL_WVARCHAR, {.length = 1, .encoding = encoding}), "\U0001F600");
    }
  }
  // A stateful encoding needs extra bytes for its shift sequences.
  const std::string shifting = "\u3042a\u3042a\u3042a\u3042";
  // The seven characters take 11 bytes of data, and each change between Japanese and ASCII adds a
  // three-byte escape sequence. A buffer sized from the characters alone would be too small.
  EXPECT_EQ(Store(SQL_C_CHAR, shifting, SQL_VARCHAR, {.encoding = ICUUtils::GetEncodingEnum("ISO-2022-JP")}),
            shifting);
  EXPECT_EQ(Store(SQL_C_BINARY, umlauts, SQL_VARCHAR, {.length = 3}), umlauts);
  EXPECT_EQ(Store(SQL_C_BINARY, umlauts, SQL_VARCHAR, {.length = 2}), "22001");
}

TEST(StoredValuesTest, TextAsOtherValues) {
  // Each row is converted from narrow and from wide text, and both must agree. A fraction that
  // cannot be kept is handled by target: "1.5" fails for SMALLINT, "5.00" passes because only
  // zeros are lost, and "0.5" becomes 0 with a warning for BIT.
  struct {
    // Spaces around a number are skipped. A tab is accepted before a DOUBLE but not before an
    // INTEGER.
    const char* text;
    // The target decides how the text is read. "1:30" is 90 seconds for INTERVAL SECOND, but fails
    // for INTERVAL HOUR because 30 minutes would be lost. "1 02" is one day and two hours, so 24 +
    // 2 = 26 hours.
    std::int16_t sqlType;
    // Hexadecimal text yields one byte for two digits, and an odd last digit is dropped, so "ABC"
    // gives AB. Trailing spaces are allowed, while leading or embedded ones are an error.
    const char* expected;
    // The default lets a row omit its options.
    StoreOptions options = {};
  } const cases[] = {
      {"  42  ", SQL_INTEGER, "42"},
      {"1.5", SQL_SMALLINT, "22001"},
      {"5.00", SQL_SMALLINT, "5"},
      {"0.5", SQL_BIT, "0 01S07"},
      {"", SQL_BIT, "22003"},
      {"", SQL_INTEGER, "22018"},
      {"\t42", SQL_INTEGER, "22018"},
      {" \t42", SQL_DOUBLE, "42"},
      {"abc", SQL_NUMERIC, "22018"},
      {"nan", SQL_NUMERIC, "22003"},
      {"1.200", SQL_NUMERIC, "1.20", {.precision = 5, .scale = 2}},
      {"0.001", SQL_NUMERIC, "22003", {.precision = 5, .scale = 2}},
      {"-1234.5", SQL_NUMERIC, "22003", {.precision = 5, .scale = 2}},
      {"1e-40", SQL_REAL, "0"},
      {"-INF", SQL_DOUBLE, "-INFINITY"},
      {"{d '2024-02-29'}", SQL_TYPE_DATE, "2024-02-29"},
      {" {d '2024-02-29'}", SQL_TYPE_DATE, "2024-02-29"},
      {"{x '2024-02-29'}", SQL_TYPE_DATE, "22018"},
      {"", SQL_TYPE_TIMESTAMP, "22018"},
      {"2024-02-29 10:00:00", SQL_TYPE_DATE, "22008"},
      {"10:11:12.000", SQL_TYPE_TIME, "10:11:12"},
      {"10:11:12.5", SQL_TYPE_TIME, "22008"},
      {"10:11:12.123", SQL_TYPE_TIME, "10:11:12.123", {.precision = 3}},
      {"2024-02-29 10:11:12.1234567", SQL_TYPE_TIMESTAMP, "22008"},
      {"0x0a1B", SQL_VARBINARY, "0A1B", {.length = 2}},
      {"0a1B  ", SQL_VARBINARY, "0A1B"},
      {"ABC", SQL_VARBINARY, "AB"},
      {"0x", SQL_VARBINARY, ""},
      {"0A1B2C", SQL_VARBINARY, "22001", {.length = 2}},
      {"0A 1B", SQL_VARBINARY, "22018"},
      {" 0A", SQL_VARBINARY, "22018"},
      {"0xZZ", SQL_VARBINARY, "22018"},
      {"3 04:05:06.5", SQL_INTERVAL_DAY_TO_SECOND, "3 04:05:06.500000"},
      {"0 00:00:01.0567", SQL_INTERVAL_DAY_TO_SECOND, "22015", {.precision = 3}},
      {"1:30", SQL_INTERVAL_HOUR, "22015"},
      {"1 02", SQL_INTERVAL_HOUR, "26"},
      {"1:30", SQL_INTERVAL_SECOND, "90.00", {.precision = 2}},
      {"1-0", SQL_INTERVAL_YEAR, "22015"},
      {"INTERVAL '5' DAY", SQL_INTERVAL_DAY, "5"},
      {"INTERVAL '5' DAY", SQL_INTERVAL_HOUR, "22018"},
      {"{6F9619FF-8B86-D011-B42D-00C04FC964FF}", SQL_GUID, "6F9619FF-8B86-D011-B42D-00C04FC964FF"},
      {"6F9619FF", SQL_GUID, "22003"},
  };
  for (const auto& [text, sqlType, expected, options] : cases) {
    SCOPED_TRACE(text);
    EXPECT_EQ(Store(SQL_C_CHAR, text, sqlType, options), expected);
    EXPECT_EQ(Store(SQL_C_WCHAR, text, sqlType, options), expected);
  }
  // The euro sign must make the text invalid. Dropping it in a conversion to a narrow encoding
  // would leave a valid 12.
  EXPECT_EQ(Store(SQL_C_WCHAR, "12\u20ac", SQL_INTEGER), "22018");
}

// The fields are day, hour, minute, second and fraction. The interval_type stays 0, since the C
// type code passed to Store says which fields count.
SQL_INTERVAL_STRUCT DaySecond(SQL_DAY_SECOND_STRUCT fields, bool isNegative = false) {
  SQL_INTERVAL_STRUCT value{};
  value.interval_sign = isNegative;
  value.intval.day_second = fields;
  return value;
}
// The fields are year and month. They share a union with the day and second fields, so a value
// holds one group or the other.
SQL_INTERVAL_STRUCT YearMonth(SQL_YEAR_MONTH_STRUCT fields, bool isNegative = false) {
  SQL_INTERVAL_STRUCT value{};
  value.interval_sign = isNegative;
  value.intval.year_month = fields;
  return value;
}

TEST(StoredValuesTest, Intervals) {
  // The fraction 7 is counted in units of the C precision. With the default of six digits it means
  // 0.000007 seconds, and the full text has 18 characters.
  const SQL_INTERVAL_STRUCT all = DaySecond({3, 4, 5, 6, 7}, true);
  EXPECT_EQ(Store(SQL_C_INTERVAL_DAY_TO_SECOND, all, SQL_VARCHAR, {.length = 18}), "-3 04:05:06.000007");
  EXPECT_EQ(Store(SQL_C_INTERVAL_DAY_TO_SECOND, all, SQL_VARCHAR, {.length = 17}), "22001");
  // For a string target, precision 0 leaves the fraction out. An interval target rejects the same
  // combination, as shown further below.
  EXPECT_EQ(Store(SQL_C_INTERVAL_DAY_TO_SECOND, all, SQL_VARCHAR, {.cPrecision = 0}), "-3 04:05:06");
  // A field after the first has its natural limit, so 24 hours beside a day is invalid. As the
  // leading field, 30 hours is fine because only its number of digits is limited.
  EXPECT_EQ(Store(SQL_C_INTERVAL_DAY_TO_HOUR, DaySecond({1, 24, 0, 0, 0}), SQL_VARCHAR), "22015");
  EXPECT_EQ(Store(SQL_C_INTERVAL_HOUR, DaySecond({0, 30, 0, 0, 0}), SQL_VARCHAR), "30");
  EXPECT_EQ(Store(SQL_C_INTERVAL_DAY, DaySecond({123, 0, 0, 0, 0}), SQL_VARCHAR), "22015");
  // With three fractional digits, 12345 means 12.345 seconds, which is more than a fraction can
  // hold.
  EXPECT_EQ(
      Store(SQL_C_INTERVAL_MINUTE_TO_SECOND, DaySecond({0, 0, 1, 2, 12345}), SQL_VARCHAR, {.cPrecision = 3}),
      "22015");

  EXPECT_EQ(
      Store(SQL_C_INTERVAL_DAY, DaySecond({5, 0, 0, 0, 0}, true), SQL_NUMERIC, {.precision = 10, .scale = 2}),
      "-5");
  // Precision 4 with scale 2 leaves two digits before the decimal point, too few for 123.
  EXPECT_EQ(Store(SQL_C_INTERVAL_MONTH, YearMonth({0, 123}), SQL_NUMERIC, {.precision = 4, .scale = 2}),
            "22003");
  // Zero needs no integer digit, so it fits even where precision and scale are equal.
  EXPECT_EQ(Store(SQL_C_INTERVAL_YEAR, YearMonth({0, 0}), SQL_NUMERIC, {.precision = 2, .scale = 2}), "0");
  // The sign must be applied before the range check, because 128 fits a TINYINT only when it is
  // negative.
  EXPECT_EQ(Store(SQL_C_INTERVAL_MINUTE, DaySecond({0, 0, 128, 0, 0}, true), SQL_TINYINT), "-128");
  EXPECT_EQ(Store(SQL_C_INTERVAL_MINUTE, DaySecond({0, 0, 129, 0, 0}, true), SQL_TINYINT), "22003");
  // Fractions passed here are microseconds unless the options set another C precision.
  const auto seconds = [](SQLUINTEGER whole, SQLUINTEGER fraction, std::int16_t type, StoreOptions options) {
    return Store(SQL_C_INTERVAL_SECOND, DaySecond({0, 0, 0, whole, fraction}), type, options);
  };
  // The fraction is dropped without a warning for an integer target, and it is not rounded up to
  // 60.
  EXPECT_EQ(seconds(59, 999'999, SQL_INTEGER, {}), "59");
  EXPECT_EQ(seconds(12, 500'000, SQL_NUMERIC, {.precision = 5, .scale = 1}), "12.5");
  // Five microseconds need six decimals. Scale 5 would lose them, which is an error here and not a
  // warning.
  EXPECT_EQ(seconds(12, 5, SQL_NUMERIC, {.precision = 9, .scale = 5}), "22003");
  EXPECT_EQ(seconds(12, 5, SQL_NUMERIC, {.precision = 9, .scale = 6}), "12.000005");
  EXPECT_EQ(seconds(12, 0, SQL_NUMERIC, {.precision = 2, .scale = 5}), "22003");
  EXPECT_EQ(seconds(12, 1'234'567, SQL_NUMERIC, {.scale = 6}), "22015");

  // A fraction is rejected if it is one second or more, or if its precision exceeds 9.
  EXPECT_EQ(seconds(1, 5, SQL_INTERVAL_SECOND, {.cPrecision = 0}), "22015");
  EXPECT_EQ(seconds(1, 5, SQL_INTERVAL_SECOND, {.cPrecision = 12}), "22015");
  EXPECT_EQ(seconds(1, 5, SQL_VARCHAR, {.cPrecision = 12}), "22015");
  // The fraction .123000 loses only zeros at precision 3, while .123456 in the next line would
  // lose digits and fails.
  EXPECT_EQ(seconds(1, 123'000, SQL_INTERVAL_SECOND, {.precision = 3}), "1.123");
  EXPECT_EQ(seconds(1, 123'456, SQL_INTERVAL_SECOND, {.precision = 3}), "22015");
  EXPECT_EQ(Store(SQL_C_INTERVAL_DAY, DaySecond({100, 0, 0, 0, 0}), SQL_INTERVAL_DAY), "22015");
  // Months beyond 11 carry into years: 30 months are 2 years and 6 months.
  EXPECT_EQ(Store(SQL_C_INTERVAL_YEAR_TO_MONTH, YearMonth({0, 30}), SQL_INTERVAL_YEAR_TO_MONTH), "2-06");
  // The structure's interval_type and the fields outside the bound type are ignored.
  SQL_INTERVAL_STRUCT other = DaySecond({1, 2, 3, 4, 5});
  other.interval_type = SQL_IS_YEAR;
  // Only the sign value 1 is used for negative intervals in these tests. The value 2 is stored as
  // positive, the reverse of the numeric structure.
  other.interval_sign = 2;
  EXPECT_EQ(Store(SQL_C_INTERVAL_HOUR, other, SQL_INTERVAL_HOUR), "2");
}

TEST(StoredValuesTest, BytesAsOtherValues) {
  // The bytes are read in little-endian order: 2 + 1 * 256 = 258. The s suffix keeps the zero
  // bytes, at which a plain literal would end.
  EXPECT_EQ(Store(SQL_C_BINARY, "\2\1\0\0"s, SQL_INTEGER), "258");
  // The number of bytes must match the size of the target. Missing bytes are not filled with
  // zeros.
  EXPECT_EQ(Store(SQL_C_BINARY, "\2\1\0"s, SQL_INTEGER), "22003");
  EXPECT_EQ(Store(SQL_C_BINARY, "\1", SQL_BIT), "1");
  // A byte for a BIT must be exactly 0 or 1 here, whereas a bound C bit accepts 2 or more as 1.
  EXPECT_EQ(Store(SQL_C_BINARY, "\2", SQL_BIT), "22003");
  EXPECT_EQ(Store(SQL_C_BINARY, "\xDE\xAD", SQL_VARBINARY, {.length = 2}), "DEAD");
  EXPECT_EQ(Store(SQL_C_BINARY, "\xDE\xAD", SQL_VARBINARY, {.length = 1}), "22001");
  EXPECT_EQ(Store(SQL_C_BINARY, "", SQL_VARBINARY), "");
  const SQLGUID guid = {1, 2, 3, {4, 5, 6, 7, 8, 9, 10, 11}};
  constexpr const char* expected = "00000001-0002-0003-0405-060708090A0B";
  EXPECT_EQ(Store(SQL_C_GUID, guid, SQL_GUID), expected);
  EXPECT_EQ(Store(SQL_C_GUID, guid, SQL_VARCHAR, {.length = 36}), expected);
  // The text form has 36 characters. A GUID is never cut, so one character less is an error.
  EXPECT_EQ(Store(SQL_C_GUID, guid, SQL_WVARCHAR, {.length = 35}), "22003");
}

}  // namespace
}  // namespace Kovra::Support
