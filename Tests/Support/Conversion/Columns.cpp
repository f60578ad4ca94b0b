/*
 * Builds the source values that the conversion tests run over. MakeColumns fills one deque group
 * by group, from strings and numbers to dates, intervals and GUIDs, and gives each Column its SQL
 * type and fetch options. Two templates derive boundary values for numbers and intervals from the
 * C++ type. The deque keeps earlier columns in place while it grows, and each call builds a fresh
 * set, so a test may modify its own columns.
 */
#include <limits>

#include "Fetch.h"
#include "Support/TypedDataWrapper/TDWDateTime.h"
#include "Support/TypedDataWrapper/TDWExactNumericType.h"
#include "Support/TypedDataWrapper/TDWGuid.h"
#include "Support/TypedDataWrapper/TDWInterval.h"

namespace Kovra::Support {
namespace {

template <class T>
void AddNumbers(std::deque<Column>& columns, std::int16_t sqlType, bool isUnsigned = false) {
  using Limits = std::numeric_limits<T>;
  // For floating-point types min() is the smallest positive normal value, so lowest() supplies the
  // most negative one. For integers the two are equal, and that value is added twice.
  for (const T value : {T(0), T(1), T(100), Limits::min(), Limits::max(), Limits::lowest()})
    columns.emplace_back(sqlType, value, FetchOptions{.isUnsigned = isUnsigned});
  // The branch is discarded for integers, where infinity() and quiet_NaN() return 0 and -1234567.5
  // may be out of range.
  if constexpr (std::is_floating_point_v<T>) {
    for (const T value :
         {T(0.1), T(-1234567.5), T(1e-7), Limits::denorm_min(), Limits::infinity(), Limits::quiet_NaN()})
      columns.emplace_back(sqlType, value, FetchOptions{});
  }
}

template <class T>
void AddIntervals(std::deque<Column>& columns, std::int16_t sqlType) {
  T ordinary, largest, invalid;
  for (std::size_t i = 0; i < T::kFields.size(); ++i) {
    const bool isFraction = T::kFields[i] == IntervalField::Fraction;
    ordinary.values[i] = isFraction ? 5 : 7;
    // For an interval from days to fractional seconds this gives 999999999 11:11:11.999999. The
    // leading field fills the nine digits of the leading precision below, and 11 is valid in all
    // later fields, months included.
    largest.values[i] = isFraction ? 999'999 : i == 0 ? 999'999'999 : 11;
    // 4294967295 has ten digits, one more than the leading precision allows. IsValid in
    // ConvertedAgreementTest.cpp recognizes the interval by this value.
    invalid.values[i] = 0xFFFFFFFF;
  }
  largest.isNegative = true;
  for (const T& value : {T(), ordinary, largest, invalid})
    columns.emplace_back(sqlType, value, FetchOptions{.columnLeadingPrecision = 9});
}

}  // namespace

std::deque<Column> MakeColumns() {
  std::deque<Column> columns;
  const std::string_view texts[] = {"",
                                    "0",
                                    "-12345.678",
                                    "1e300",
                                    "nan",
                                    "2020-02-29 13:45:07.123456789",
                                    "{d '2020-02-29'}",
                                    "3 12:30:15.5",
                                    "INTERVAL '1-6' YEAR TO MONTH",
                                    "{00112233-4455-6677-8899-AABBCCDDEEFF}",
                                    "\u00e4\u00f6\u00fc\u20ac\U0001F600 and more letters than fit"};
  for (const std::int16_t type : {SQL_CHAR, SQL_VARCHAR, SQL_LONGVARCHAR, SQL_WCHAR, SQL_WVARCHAR,
                                  SQL_WLONGVARCHAR, SQL_BINARY, SQL_VARBINARY, SQL_LONGVARBINARY})
    for (const std::string_view text : texts) columns.emplace_back(type, text, FetchOptions{});
  for (const std::string_view text : texts) {
    std::string wide;
    // Each byte becomes one UTF-16 code unit, low byte first. ASCII keeps its meaning, but the
    // UTF-8 bytes C3 A4 that start the last text become U+00C3 and U+00A4.
    for (const char c : text) wide += {c, '\0'};
    columns.emplace_back(SQL_WVARCHAR, wide, FetchOptions{.encoding = EncodingType::Utf16LE});
  }

  for (const std::uint8_t bit : {0, 1, 255}) columns.emplace_back(SQL_BIT, bit, FetchOptions{});
  AddNumbers<std::int8_t>(columns, SQL_TINYINT);
  // Both signs share one SQL type, so the flag must match T: the byte 0xFF is 255 here and -1 in
  // the signed columns.
  AddNumbers<std::uint8_t>(columns, SQL_TINYINT, true);
  AddNumbers<std::int16_t>(columns, SQL_SMALLINT);
  AddNumbers<std::uint16_t>(columns, SQL_SMALLINT, true);
  AddNumbers<std::int32_t>(columns, SQL_INTEGER);
  AddNumbers<std::uint32_t>(columns, SQL_INTEGER, true);
  AddNumbers<std::int64_t>(columns, SQL_BIGINT);
  AddNumbers<std::uint64_t>(columns, SQL_BIGINT, true);
  AddNumbers<float>(columns, SQL_REAL);
  AddNumbers<double>(columns, SQL_FLOAT);
  AddNumbers<double>(columns, SQL_DOUBLE);
  const std::string nines(134, '9');
  for (const std::int16_t type : {SQL_NUMERIC, SQL_DECIMAL}) {
    for (const std::string& text : {std::string("0.00"), std::string("-123.45"), std::string("-.05"),
                                    std::string("1e32767"), std::string("-1e-32767"), nines, "-." + nines})
      columns.emplace_back(type, TDWExactNumericType(text), FetchOptions{});
    TDWExactNumericType invalid;
    invalid.Set("x", false);
    columns.emplace_back(type, invalid, FetchOptions{});
  }

  // 2024 is a leap year and 2023 is not, so only the first February 29 exists. The last date has
  // the highest value of each 16-bit field.
  for (const TDWDate& date :
       {TDWDate{2024, 2, 29}, TDWDate{-9999, 12, 31}, TDWDate{2023, 2, 29}, TDWDate{32767, 65535, 65535}})
    columns.emplace_back(SQL_TYPE_DATE, date, FetchOptions{});
  // Each time is added with 0, 3 and 9 fractional digits, so the lower precisions meet nanoseconds
  // that they can't hold.
  for (const TDWTime& time :
       {TDWTime{}, TDWTime{23, 59, 61, 999'999'999}, TDWTime{65535, 65535, 65535, 0xFFFFFFFF}})
    for (const int precision : {0, 3, 9})
      columns.emplace_back(SQL_TYPE_TIME, time, FetchOptions{.columnPrecision = precision});
  for (const TDWTimestamp& timestamp : {TDWTimestamp{}, TDWTimestamp{-9999, 12, 31, 23, 59, 61, 999'999'999},
                                        TDWTimestamp{32767, 65535, 65535, 65535, 65535, 65535, 0xFFFFFFFF}})
    for (const int precision : {0, 3, 9})
      columns.emplace_back(SQL_TYPE_TIMESTAMP, timestamp, FetchOptions{.columnPrecision = precision});

  // One class serves five types, so only the SQL type tells whether a value counts years or
  // minutes.
  for (const std::int16_t type :
       {SQL_INTERVAL_YEAR, SQL_INTERVAL_MONTH, SQL_INTERVAL_DAY, SQL_INTERVAL_HOUR, SQL_INTERVAL_MINUTE})
    AddIntervals<TDWSingleFieldInterval>(columns, type);
  AddIntervals<TDWSecondInterval>(columns, SQL_INTERVAL_SECOND);
  AddIntervals<TDWYearMonthInterval>(columns, SQL_INTERVAL_YEAR_TO_MONTH);
  AddIntervals<TDWDayHourInterval>(columns, SQL_INTERVAL_DAY_TO_HOUR);
  AddIntervals<TDWDayMinuteInterval>(columns, SQL_INTERVAL_DAY_TO_MINUTE);
  AddIntervals<TDWDaySecondInterval>(columns, SQL_INTERVAL_DAY_TO_SECOND);
  AddIntervals<TDWHourMinuteInterval>(columns, SQL_INTERVAL_HOUR_TO_MINUTE);
  AddIntervals<TDWHourSecondInterval>(columns, SQL_INTERVAL_HOUR_TO_SECOND);
  AddIntervals<TDWMinuteSecondInterval>(columns, SQL_INTERVAL_MINUTE_TO_SECOND);

  TDWGuid guid;
  // All sixteen bytes differ, so a byte in the wrong place changes the result.
  guid.Set("00112233-4455-6677-8899-AABBCCDDEEFF", false);
  for (const TDWGuid& value : {guid, TDWGuid()}) columns.emplace_back(SQL_GUID, value, FetchOptions{});
  return columns;
}

}  // namespace Kovra::Support
