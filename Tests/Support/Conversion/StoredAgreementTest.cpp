/*
 * Checks conversions of integers, decimals, timestamps and intervals against expected strings that
 * don't come from the converters. The references are 128-bit arithmetic, included vector tables
 * and FormatInterval. Store covers the path from an application buffer to a parameter, while
 * ConvertInSequence covers chains of SQL types, including round trips through narrow and wide
 * text. The random tests use fixed seeds, so a failure can be repeated.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <random>
#include <vector>

#include "Integers.h"
#include "Store.h"
#include "Support/TypedDataWrapper/TDWExactNumericType.h"

// Compares the parameter values that a data source receives with independently computed references.
namespace Kovra::Support {
namespace {

constexpr ConversionStep kWide = {SQL_WVARCHAR, {.encoding = EncodingType::Utf16LE}};

// Tries the values within 2 of each limit of both types, as far as the source type holds them.
// From SQL_C_SSHORT to SQL_C_STINYINT, for example, 127 is kept and 128 must give "22003".
TEST(StoredAgreementTest, IntegersAtTheLimitsOfEachType) {
  for (const IntegerType& from : kIntegers) {
    if (from.code == SQL_C_BIT) continue;
    for (const IntegerType& to : kIntegers) {
      // A lower limit of 0 marks the unsigned types, and also SQL_C_BIT.
      const StoreOptions options = {.isUnsigned = to.smallest == 0};
      for (const Int128 limit : {from.smallest, from.largest, to.smallest, to.largest}) {
        for (Int128 value = limit - 2; value <= limit + 2; ++value) {
          if (!from.Holds(value)) continue;
          SCOPED_TRACE(ToString(value) + " from " + std::to_string(from.code) + " to " +
                       std::to_string(to.code));
          // Uses the first from.size bytes of the 128-bit value as the application's buffer. This
          // relies on little-endian order, where the low bytes come first, and on the Holds check
          // above, which ensures that the dropped bytes carry no information.
          const std::string_view bytes(reinterpret_cast<const char*>(&value), from.size);
          const std::string expected = to.Holds(value) ? ToString(value) : "22003";
          EXPECT_EQ(Store(from.code, bytes, to.sqlType, options), expected);
          EXPECT_EQ(Store(SQL_C_CHAR, ToString(value), to.sqlType, options), expected);
          const ConversionStep first = {from.sqlType, {.isUnsigned = from.smallest == 0}};
          EXPECT_EQ(ConvertInSequence(ToString(value), {first, {to.sqlType, options}}), expected);
          // Going through wide text and back must not change a value that the source type holds.
          EXPECT_EQ(ConvertInSequence(ToString(value), {first, kWide, first}), ToString(value));
          EXPECT_EQ(Store(from.code, bytes, SQL_NUMERIC), ToString(value));
          EXPECT_EQ(Store(from.code, bytes, SQL_WVARCHAR), ToString(value));
        }
      }
    }
  }
}

// Contrasts two rules for excess digits: a chain of SQL types truncates them, while a parameter
// rejects them. With 1.29 and scale 1, the chain gives 1.2 and the parameter gives "22003".
TEST(StoredAgreementTest, ExactNumericsMatchPythonDecimal) {
  const struct {
    std::string operation, a, b, expected;
  } vectors[] = {
#include "Support/TypedDataWrapper/DecimalVectors.inc"
  };
  for (const auto& [operation, a, b, truncated] : vectors) {
    // A scale of -1 can't be requested, because StoreOptions reads it as the type's default.
    if (operation != "truncate" || b == "-1") continue;
    SCOPED_TRACE(a + " with scale " + b);
    const std::string stored = Store(SQL_C_CHAR, a, SQL_NUMERIC, {.precision = 38, .scale = std::stoi(b)});
    TDWExactNumericType expected;
    const bool isNumber = expected.Set(truncated, false);
    // True if truncation lost nothing: 1.20 at scale 1 still equals 1.2, but 1.29 doesn't.
    const bool isWhole = isNumber && expected == TDWExactNumericType(a);
    const ConversionStep decimal = {SQL_DECIMAL, {.precision = 38, .scale = std::stoi(b)}};
    // The first step truncates, and the later ones must keep the result. As the last step loses
    // nothing, the outcome has no warning suffix and can be parsed as a number below.
    const std::string converted = ConvertInSequence(a, {decimal, {SQL_VARCHAR}, decimal, kWide, decimal});
    EXPECT_EQ(converted == "22003", !isNumber);
    if (isNumber) {
      EXPECT_EQ(TDWExactNumericType(converted), expected);
    }
    // For a parameter, losing a digit is an error, and so is having more than 38 digits.
    const bool fits = isWhole && expected.GetPrecision() <= 38;
    EXPECT_EQ(stored != "22003", fits);
    if (fits) {
      EXPECT_EQ(TDWExactNumericType(stored), expected);
    }
  }
}

TEST(StoredAgreementTest, DatesMatchPythonDatetime) {
  const struct {
    SQL_TIMESTAMP_STRUCT fields;
    std::string text;  // empty if the timestamp is invalid
  } vectors[] = {
#include "DateVectors.inc"
  };
  for (const auto& [fields, text] : vectors) {
    char written[80];
    // The fraction is in nanoseconds, so dividing by 1000 leaves the six digits printed here:
    // 500,000,000 becomes "500000".
    const int length = std::snprintf(written, sizeof written, "%04d-%02d-%02d %02d:%02d:%02d.%06d",
                                     fields.year, fields.month, fields.day, fields.hour, fields.minute,
                                     fields.second, static_cast<int>(fields.fraction / 1000));
    const std::string all(written, static_cast<std::size_t>(length));
    SCOPED_TRACE(all);
    // The same invalid timestamp has a different state for each source: 22018 for text and 22008
    // for a structure.
    EXPECT_EQ(Store(SQL_C_CHAR, all, SQL_TYPE_TIMESTAMP), text.empty() ? "22018" : text);
    EXPECT_EQ(Store(SQL_C_TYPE_TIMESTAMP, fields, SQL_VARCHAR), text.empty() ? "22008" : text);
    // A date can't hold a time of day, so a valid timestamp converts only at midnight. The first
    // 10 characters of its text are the date.
    const bool isMidnight = all.ends_with(" 00:00:00.000000");
    EXPECT_EQ(Store(SQL_C_TYPE_TIMESTAMP, fields, SQL_TYPE_DATE),
              isMidnight && !text.empty() ? text.substr(0, 10) : "22008");
  }
}

// An interval type: its ODBC code, and its leading and trailing fields as indexes into kSizes.
struct IntervalType {
  std::int16_t code;
  // The range includes both ends, and a type with a single field has equal indexes. Indexes below
  // 2 belong to the year-month types.
  int first, last;
};
// The unit of each field: YEAR and MONTH in months, and DAY to SECOND in microseconds.
constexpr Int128 kSizes[] = {12, 1, 86'400'000'000, 3'600'000'000, 60'000'000, 1'000'000};
constexpr IntervalType kIntervals[] = {{SQL_INTERVAL_YEAR, 0, 0},
                                       {SQL_INTERVAL_MONTH, 1, 1},
                                       {SQL_INTERVAL_YEAR_TO_MONTH, 0, 1},
                                       {SQL_INTERVAL_DAY, 2, 2},
                                       {SQL_INTERVAL_HOUR, 3, 3},
                                       {SQL_INTERVAL_MINUTE, 4, 4},
                                       {SQL_INTERVAL_SECOND, 5, 5},
                                       {SQL_INTERVAL_DAY_TO_HOUR, 2, 3},
                                       {SQL_INTERVAL_DAY_TO_MINUTE, 2, 4},
                                       {SQL_INTERVAL_DAY_TO_SECOND, 2, 5},
                                       {SQL_INTERVAL_HOUR_TO_MINUTE, 3, 4},
                                       {SQL_INTERVAL_HOUR_TO_SECOND, 3, 5},
                                       {SQL_INTERVAL_MINUTE_TO_SECOND, 4, 5}};

// Formats `total` months or microseconds as an interval of `type`. Returns "22015" if the type cannot
// represent it.
std::string FormatInterval(Int128 total, const IntervalType& type, bool isNegative) {
  // The sign comes from the flag and the total is expected to be non-negative. A negative zero
  // therefore keeps its "-".
  std::string text = isNegative ? "-" : "";
  // Each field takes as many whole units as fit and passes on the remainder. For example,
  // 5,400,000,000 microseconds are "1:30" as hour to minute, but "22015" as hour, since 30 minutes
  // remain.
  for (int field = type.first; field <= type.last; ++field) {
    const std::string digits = ToString(total / kSizes[field]);
    total %= kSizes[field];
    // The leading field may have up to nine digits, which matches the length of 9 that the tests
    // request.
    if (field == type.first && digits.size() > 9) return "22015";
    if (field > type.first) text += field == 1 ? "-" : field == 3 ? " " : ":";
    text += (field > type.first && digits.size() == 1 ? "0" : "") + digits;
  }
  // Adding 1,000,000 and dropping the first digit keeps the leading zeros: 5,000 becomes 1005000,
  // then "005000".
  if (type.last == 5) return text + "." + ToString(1'000'000 + total).substr(1);
  return total == 0 ? text : "22015";
}

TEST(StoredAgreementTest, SqlToSqlIntervalsKeepTheirDuration) {
  std::mt19937_64 random(1);
  int pairs = 0;
  for (const IntervalType& from : kIntervals) {
    for (const IntervalType& to : kIntervals) {
      // Months have no fixed length in days, so the two families don't convert into each other.
      if ((from.first < 2) != (to.first < 2)) continue;
      ++pairs;
      for (int i = 0; i < 60; ++i) {
        // Use 50 random values, then 10 values around the point where the target's leading field overflows 32
        // bits.
        const Int128 unit = from.last == 5 ? Int128{1} : kSizes[from.last];
        // Counted in the source's smallest unit. From day to second this is 4,294,967,296 / 86,400
        // = 49,710 days, so the last ten values run from 49,705 to 49,714.
        const Int128 limit = (Int128{1} << 32) * kSizes[to.first] / unit;
        // Shifting a 54-bit number right by 0 to 49 bits mixes small and large magnitudes.
        const Int128 count = i < 50 ? Int128{random() >> 10 >> random() % 50} : limit + i - 55;
        const std::string text = FormatInterval(count * unit, from, i % 2 == 1);
        // The source type itself can't hold this value, so there is nothing to convert.
        if (text == "22015") continue;
        SCOPED_TRACE(testing::Message() << text << " from " << from.code << " to " << to.code);
        const ConversionStep first = {from.code, {.length = 9}}, second = {to.code, {.length = 9}};
        EXPECT_EQ(ConvertInSequence(text, {first, second}), FormatInterval(count * unit, to, i % 2 == 1));
        EXPECT_EQ(ConvertInSequence(text, {first, {SQL_VARCHAR}, first, kWide, first}), text);
      }
    }
  }
  // 3 year-month types and 10 day-time types give 3 * 3 + 10 * 10 pairs.
  EXPECT_EQ(pairs, 109);
}

TEST(StoredAgreementTest, IntervalParametersKeepTheirDuration) {
  std::mt19937 random(1);
  int pairs = 0;
  for (const IntervalType& from : kIntervals) {
    for (const IntervalType& to : kIntervals) {
      if ((from.first < 2) != (to.first < 2)) continue;
      ++pairs;
      for (int i = 0; i < 60; ++i) {
        SCOPED_TRACE(testing::Message() << from.code << " to " << to.code << ", " << i);
        // Indexes 0 to 5 match kSizes, and index 6 holds the microseconds.
        std::uint32_t fields[7]{};
        Int128 total = 0;
        // Leave the trailing fields of many values at zero, so that types with fewer fields can hold them.
        const int lastUsed = from.first + i % (from.last - from.first + 1);
        for (int field = from.first; field <= lastUsed; ++field) {
          // The last 20 values have a leading field of up to nine digits.
          const bool isLong = field == from.first && i >= 40;
          fields[field] = random() % (isLong ? 1'000'000'000 : field == 1 ? 12 : field == 3 ? 24 : 60);
          // Multiples of 24 make exact conversions to larger units more frequent: 50 hours become
          // 48, which are 2 whole days.
          if (i % 4 == 0) fields[field] = fields[field] / 24 * 24;
          total += fields[field] * kSizes[field];
        }
        // The total is already in microseconds, so the fraction is added unscaled.
        if (lastUsed == 5) total += fields[6] = i % 3 == 0 ? 0 : random() % 1'000'000;

        SQL_INTERVAL_STRUCT value{};
        value.interval_sign = i % 2 == 1;
        if (from.first < 2)
          value.intval.year_month = {fields[0], fields[1]};
        else
          value.intval.day_second = {fields[2], fields[3], fields[4], fields[5], fields[6]};
        EXPECT_EQ(Store(from.code, value, to.code, {.length = 9}),
                  FormatInterval(total, to, value.interval_sign == 1));
      }
    }
  }
  EXPECT_EQ(pairs, 109);
}

}  // namespace
}  // namespace Kovra::Support
