/*
 * Sweeps conversions over type limits, stored vectors and random values, and compares each outcome
 * with one computed in another way. Most checks go through Fetch, which returns the outcome as
 * text: the converted value, followed by a warning such as 01S07, or just an error such as 22003.
 * The interval test calls ConvertInterval directly and compares total lengths. The random
 * generators have fixed seeds, so a failure can be repeated.
 */
#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <limits>
#include <random>

#include "Fetch.h"
#include "Integers.h"
#include "Support/TypedDataWrapper/Conversion/Rules/IntervalRules.h"
#include "Support/TypedDataWrapper/TDWDateTime.h"
#include "Support/TypedDataWrapper/TDWExactNumericType.h"
#include "Support/TypedDataWrapper/TDWInterval.h"

// Compares fetched values with independent references: 128-bit arithmetic for integers, Python's decimal
// module for exact numerics, total seconds or months for intervals, and round trips for strings.
namespace Kovra::Support {
namespace {

// Returns the expected outcome: the integer part, with a warning if a fraction was lost, or the out-of-range
// error.
std::string Expect(const IntegerType& type, Int128 whole, bool hasFraction) {
  // The range comes first: a value whose integer part doesn't fit gives only the error, even if it
  // also has a fraction.
  if (!type.Holds(whole)) return "22003";
  return ToString(whole) + (hasFraction ? " 01S07" : "");
}

TEST(AgreementTest, IntegersAtTheLimitsOfEachType) {
  for (const IntegerType& type : kIntegers) {
    // Each type is tried near the limits of all the types, not just its own. This also reaches
    // values far outside a narrow type, where a plain cast would wrap around to a valid number.
    for (const IntegerType& near : kIntegers) {
      for (const Int128 limit : {near.smallest, near.largest}) {
        for (int step = -2; step <= 2; ++step) {
          // In 128 bits, two steps beyond a 64-bit limit are still exact.
          const Int128 value = limit + step;
          SCOPED_TRACE(ToString(value) + " to " + std::to_string(type.code));
          const std::string expected = Expect(type, value, false);
          // SQL_BIGINT can carry the value only if it fits into 64 bits, signed here and unsigned
          // below. The string and the DECIMAL have no such limit and are checked for each value.
          if (value >= INT64_MIN && value <= INT64_MAX) {
            EXPECT_EQ(Fetch(SQL_BIGINT, static_cast<std::int64_t>(value), type.code), expected);
          }
          if (value >= 0 && value <= UINT64_MAX) {
            EXPECT_EQ(Fetch(SQL_BIGINT, static_cast<std::uint64_t>(value), type.code, {.isUnsigned = true}),
                      expected);
          }
          EXPECT_EQ(Fetch(SQL_VARCHAR, ToString(value), type.code), expected);
          EXPECT_EQ(Fetch(SQL_DECIMAL, TDWExactNumericType(ToString(value)), type.code), expected);
          // For a DECIMAL with a fraction, only the integer part must be in range.
          const std::string withFraction = ToString(value) + ".5";
          // Appending the fraction to the text moves the value away from zero, so its integer part
          // is still `value`. With a range of -128 to 127, -128.5 gives "-128 01S07", while -129.5
          // gives "22003".
          EXPECT_EQ(Fetch(SQL_DECIMAL, TDWExactNumericType(withFraction), type.code),
                    Expect(type, value, true));
        }
      }
    }
  }
}

TEST(AgreementTest, FloatingPointAtTheLimitsOfEachType) {
  for (const IntegerType& type : kIntegers) {
    for (const Int128 limit : {type.smallest, type.largest}) {
      double value = static_cast<double>(limit);
      // Goes back three representable doubles. The loop below then visits seven: three below the
      // limit, the limit as a double, and three above it. The 1e30 only gives the direction.
      for (int i = 0; i < 3; ++i) value = std::nextafter(value, -1e30);
      for (int i = 0; i < 7; ++i, value = std::nextafter(value, 1e30)) {
        SCOPED_TRACE(testing::Message() << value << " to " << type.code);
        // The cast truncates toward zero, so converting back gives a different number exactly if
        // there was a fraction.
        const Int128 whole = static_cast<Int128>(value);
        const bool hasFraction = static_cast<double>(whole) != value;
        // The range check includes the fraction. Only SQL_C_BIT truncates a value slightly above its maximum.
        const bool isBeyond = hasFraction && ((value < 0 && whole == type.smallest) ||
                                              (value > 0 && whole == type.largest && type.code != SQL_C_BIT));
        // Expect alone looks at the integer part and would accept these values. For a type that
        // starts at 0, the double just below 0 has the integer part 0 but must give "22003",
        // whereas the one just above 0 gives "0 01S07".
        EXPECT_EQ(Fetch(SQL_DOUBLE, value, type.code), isBeyond ? "22003" : Expect(type, whole, hasFraction));
      }
    }
  }
}

TEST(AgreementTest, ExactNumericsMatchPythonDecimal) {
  const struct {
    std::string operation, a, b, expected;
  } vectors[] = {
#include "Support/TypedDataWrapper/DecimalVectors.inc"
  };
  // The vectors are shared with other operations; those that are neither "text" nor "truncate" are
  // passed over.
  for (const auto& [operation, a, b, expected] : vectors) {
    SCOPED_TRACE(operation + " " + a + " " + b);
    const TDWExactNumericType value(a);
    if (operation == "text") {
      // By default, the driver omits the zero before the decimal point and formats 0.00 as "0".
      std::string text = expected;
      // The zero goes only if it is the first digit. "-0.05" becomes "-.05", but "10.5" stays,
      // because its "0." isn't at the first digit.
      if (value.IsZero())
        text = "0";
      else if (const std::size_t zero = text.find("0."); zero == text.find_first_of("0123456789"))
        text.erase(zero, 1);
      EXPECT_EQ(Fetch(SQL_DECIMAL, value, SQL_C_CHAR, {.capacity = 1000}), text);
    } else if (operation == "truncate") {
      const int scale = std::stoi(b);
      // Here b is the number of decimals to keep. Negative scales aren't tried with SQL_C_NUMERIC.
      if (scale < 0) continue;
      std::string digits = expected;
      std::erase(digits, '.');
      // The sign must be read before the next line strips it together with the leading zeros. That
      // line keeps at least one digit, so "000" becomes "0".
      const bool isNegative = digits[0] == '-';
      digits.erase(0, std::min(digits.find_first_not_of("-0"), digits.size() - 1));
      const bool fits = expected != "overflow" && digits.size() <= 38;
      // Testing `fits` first keeps the word "overflow" from being parsed as a number. As an
      // example, 1.239 with scale 2 has the expected value "1.23", which differs from the
      // original, so the result is "123 (38,2) 01S07".
      const bool isWhole = fits && TDWExactNumericType(expected) == value;
      const std::string whole =
          (isNegative ? "-" : "") + digits + " (38," + b + ")" + (isWhole ? "" : " 01S07");
      EXPECT_EQ(Fetch(SQL_DECIMAL, value, SQL_C_NUMERIC, {.precision = 38, .scale = scale}),
                fits ? whole : "22003");
    }
  }
}

TEST(AgreementTest, IntervalsKeepTheirTotalSecondsOrMonths) {
  using enum IntervalField;
  // The size of each field, indexed by IntervalField: year and month in months, day to second in
  // seconds. Index 0 isn't a field.
  constexpr std::uint64_t kSizes[] = {0, 12, 1, 86'400, 3'600, 60, 1};
  std::mt19937 random(1);
  int pairs = 0;
  for (int from = SQL_IS_YEAR; from <= SQL_IS_MINUTE_TO_SECOND; ++from) {
    for (int to = SQL_IS_YEAR; to <= SQL_IS_MINUTE_TO_SECOND; ++to) {
      // The source counts its fraction in thousandths of a second and the target in tenths, so
      // even a conversion to the same fields can lose digits.
      const IntervalFormat source{static_cast<SQLINTERVAL>(from), 10, 3};
      const IntervalFormat target{static_cast<SQLINTERVAL>(to), 10, 1};
      // Months have no fixed number of days, so year-month and day-time intervals don't convert
      // into each other.
      if ((source.GetLeading() <= Month) != (target.GetLeading() <= Month)) continue;
      ++pairs;
      // Returns the length of an interval in months or milliseconds.
      const auto getTotal = [&](const IntervalFields& fields, const IntervalFormat& format) {
        std::uint64_t total = 0;
        for (int field = 1; field < 7; ++field)
          total += fields.values[static_cast<std::size_t>(field)] * kSizes[field];
        return format.GetLeading() <= Month
                   ? total
                   : total * 1000 + fields[Fraction] * (format.precision == 3 ? 1 : 100);
      };
      // The smallest step that the target can express, in the unit of getTotal: months, or
      // milliseconds. It is 100 for a target with seconds and 60,000 for one that ends with
      // minutes.
      const std::uint64_t unit = target.GetLeading() <= Month ? kSizes[static_cast<int>(target.GetTrailing())]
                                 : target.HasSeconds()
                                     ? 100
                                     : kSizes[static_cast<int>(target.GetTrailing())] * 1000;
      for (int i = 0; i < 200; ++i) {
        SCOPED_TRACE(testing::Message() << from << " to " << to << ", " << i);
        IntervalFields value, converted;
        value.isNegative = i % 2 == 1;
        // Fields after the leading one go up to 59 even for hours and months, so the conversion
        // has to carry the excess. The leading field is small in the first 100 rounds and can be
        // huge in the others, which provokes overflow.
        for (IntervalField field = source.GetLeading(); field <= source.GetTrailing();
             field = GetNextField(field))
          value[field] = random() % (field != source.GetLeading() ? 60 : i < 100 ? 100 : 1'000'000'000);
        if (source.HasSeconds()) value[Fraction] = random() % 1000;

        const std::uint64_t total = getTotal(value, source);
        const Report report = ConvertInterval(value, source, target, converted);
        // The leading field holds 32 bits. From days to seconds, 49,710 days give 4,294,944,000
        // and fit, but 49,711 give 4,295,030,400 and overflow. A unit of at least 100 marks a
        // day-time target, whose total is in milliseconds.
        if (total / kSizes[static_cast<int>(target.GetLeading())] / (unit >= 100 ? 1000 : 1) > 0xFFFFFFFF) {
          EXPECT_EQ(report, IntervalFieldOverflow(value.isNegative));
          continue;
        }
        // The excess is cut off, not rounded: 90 seconds as minutes are 90,000 ms, of which 60,000
        // remain, with a truncation warning. The sign is kept apart, so negative intervals shrink
        // toward zero too.
        EXPECT_EQ(getTotal(converted, target), total - total % unit);
        EXPECT_EQ(report, total % unit == 0 ? Report() : FractionalTruncation(value.isNegative));
        EXPECT_EQ(converted.isNegative, value.isNegative);
        // Each field after the leading one must stay below the ratio of the sizes, such as 86,400
        // / 3,600 = 24 for hours after days.
        for (IntervalField field = target.GetLeading(); field != target.GetTrailing();) {
          const std::uint64_t size = kSizes[static_cast<int>(field)];
          field = GetNextField(field);
          EXPECT_LT(converted[field], size / kSizes[static_cast<int>(field)]);
        }
      }
    }
  }
  // Three year-month types give 9 pairs and ten day-time types give 100. The count guards against
  // a filter that skips too much.
  EXPECT_EQ(pairs, 109);
}

// Checks that fetching a value's string form as `cType` gives the same result as fetching the value itself.
void ExpectSameResultViaString(std::int16_t sqlType, const auto& value, std::int16_t cType,
                               FetchOptions options = {}) {
  const std::string text = Fetch(sqlType, value, SQL_C_CHAR, options);
  const std::string direct = Fetch(sqlType, value, cType, options);
  EXPECT_EQ(Fetch(SQL_VARCHAR, text, cType, options), direct) << text;
  // The wide string must contain the same text as the narrow one.
  EXPECT_EQ(Fetch(sqlType, value, SQL_C_WCHAR, options), text);
}

TEST(AgreementTest, ValuesSurviveARoundTripThroughStrings) {
  std::mt19937_64 random(1);
  for (int i = 0; i < 2'000; ++i) {
    // The random shift of 0 to 63 bits varies the magnitude. Without it, nearly all numbers would
    // have 18 to 20 digits.
    const std::uint64_t bits = random() >> random() % 64;
    ExpectSameResultViaString(SQL_BIGINT, static_cast<std::int64_t>(bits), SQL_C_SBIGINT);
    ExpectSameResultViaString(
        SQL_DECIMAL, TDWExactNumericType(static_cast<std::int64_t>(bits), static_cast<std::int16_t>(i % 38)),
        SQL_C_NUMERIC, {.scale = i % 38});

    const auto number = std::bit_cast<double>(random());
    // Random bits can also form infinities, NaNs, zeros and subnormal numbers, for which a
    // relative error isn't useful.
    if (std::isnormal(number)) {
      const double read = std::strtod(Fetch(SQL_DOUBLE, number, SQL_C_CHAR).c_str(), nullptr);
      // Text with 15 significant digits can be off by 5e-15 of the value, so the test allows that
      // instead of asking for equality. For SQL_REAL, 5e-7 corresponds to 7 digits.
      EXPECT_LE(std::fabs(read / number - 1), 5e-15) << number;
      // Keeps the digits but moves the binary exponent into -20 to 39, since random exponents
      // mostly give extreme numbers. The result also fits into a float.
      const double moderate = std::ldexp(number, 10 - std::ilogb(number) + i % 60 - 30);
      EXPECT_LE(
          std::fabs(std::strtod(Fetch(SQL_DOUBLE, moderate, SQL_C_CHAR).c_str(), nullptr) / moderate - 1),
          5e-15)
          << moderate;
      const auto real = static_cast<float>(moderate);
      EXPECT_LE(std::fabs(std::strtod(Fetch(SQL_REAL, real, SQL_C_CHAR).c_str(), nullptr) / real - 1), 5e-7)
          << real;
    }

    const auto take = [&](unsigned count) { return static_cast<std::uint16_t>(random() % count); };
    // Days stop at 28, so that each date exists in any month. The fraction is in whole
    // milliseconds, which a column precision of 3 can show without loss.
    const TDWTimestamp timestamp = {static_cast<std::int16_t>(take(9999) + 1),
                                    static_cast<std::uint16_t>(take(12) + 1),
                                    static_cast<std::uint16_t>(take(28) + 1),
                                    take(24),
                                    take(60),
                                    take(60),
                                    static_cast<std::uint32_t>(random() % 1'000 * 1'000'000)};
    ExpectSameResultViaString(SQL_TYPE_TIMESTAMP, timestamp, SQL_C_TYPE_TIMESTAMP, {.columnPrecision = 3});
    ExpectSameResultViaString(SQL_TYPE_DATE, TDWDate{timestamp.year, timestamp.month, timestamp.day},
                              SQL_C_TYPE_DATE);

    const bool isNegative = i % 2 == 1;
    ExpectSameResultViaString(
        SQL_INTERVAL_DAY_TO_SECOND,
        TDWDaySecondInterval{{take(100), take(24), take(60), take(60), take(1000)}, isNegative},
        SQL_C_INTERVAL_DAY_TO_SECOND, {.columnPrecision = 3});
    ExpectSameResultViaString(SQL_INTERVAL_MINUTE_TO_SECOND,
                              TDWMinuteSecondInterval{{take(100), take(60), take(1000)}, isNegative},
                              SQL_C_INTERVAL_MINUTE_TO_SECOND, {.columnPrecision = 3});
    ExpectSameResultViaString(SQL_INTERVAL_HOUR_TO_MINUTE,
                              TDWHourMinuteInterval{{take(100), take(60)}, isNegative},
                              SQL_C_INTERVAL_HOUR_TO_MINUTE);
    ExpectSameResultViaString(SQL_INTERVAL_YEAR_TO_MONTH,
                              TDWYearMonthInterval{{take(100), take(12)}, isNegative},
                              SQL_C_INTERVAL_YEAR_TO_MONTH);
  }
}

}  // namespace
}  // namespace Kovra::Support
