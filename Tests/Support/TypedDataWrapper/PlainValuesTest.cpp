/*
 * Checks the small value types for dates, intervals and GUIDs, the interval literal parser and the
 * hash function. Set fills a value from text; on malformed text its second argument chooses
 * between returning false and throwing, and StateOf turns the exception into an SQLSTATE to
 * compare. Being well-formed and being in range are separate questions, so many checks ask IsValid
 * after Set. The last test uses the allocation counter to show that these types work without the
 * heap.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <ctime>
#include <string>
#include <type_traits>

#include "AllocationCounter.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/IntervalParser/IntervalParser.h"
#include "Support/TypedDataWrapper/TDWDateTime.h"
#include "Support/TypedDataWrapper/TDWExactNumericType.h"
#include "Support/TypedDataWrapper/TDWGuid.h"
#include "Support/TypedDataWrapper/TDWInterval.h"

namespace Kovra::Support {
namespace {

// Returns the SQLSTATE of the error that `action` throws, or an empty string.
std::string StateOf(auto action) {
  try {
    action();
    return "";
  } catch (const SupportException& exception) {
    return std::string(exception.GetSqlState());
  }
}

TEST(TimestampTest, ParsesStrings) {
  // Set succeeds for well-formed dates that don't exist, and only IsValid tells them apart. There
  // is no year 0, so year -1 comes right before year 1 and takes the place of year 0 in the
  // leap-year rule: -1 is a leap year and -4 is not. Seconds may go up to 61.
  const struct {
    const char* text;
    TDWTimestamp value;
    bool isValid;
  } kCases[] = {
      {"2020-02-29 10:11:12", {2020, 2, 29, 10, 11, 12, 0}, true},
      {"2019-02-29", {2019, 2, 29}, false},
      {"1900-02-29", {1900, 2, 29}, false},
      {"2000-02-29 ", {2000, 2, 29}, true},
      {"-0001-02-29", {-1, 2, 29}, true},
      {"-0004-02-29", {-4, 2, 29}, false},
      {"0000-01-01", {0, 1, 1}, false},
      {"-9999-12-31 23:59:61.999999999", {-9999, 12, 31, 23, 59, 61, 999999999}, true},
      {"2020-01-01 24:00:00", {2020, 1, 1, 24}, false},
      {"2020-13-01", {2020, 13, 1}, false},
      {"2020-01-00", {2020, 1, 0}, false},
      {"2020-01-01 00:00:00.5", {2020, 1, 1, 0, 0, 0, 500000000}, true},
      {"2020-01-01 00:00:07.", {2020, 1, 1, 0, 0, 7}, true},
  };
  // One object serves all rows, so Set must also overwrite the fields that the text leaves out.
  TDWTimestamp value;
  for (const auto& [text, expected, isValid] : kCases) {
    EXPECT_TRUE(value.Set(text, true)) << text;
    EXPECT_EQ(value, expected) << text;
    EXPECT_EQ(value.IsValid(), isValid) << text;
  }
  for (const char* text :
       {"", "12:00", "2020-1-01", "2020-01-1", "2020-01-01T00:00:00", "2020/01/01", "+020-01-01",
        "20x0-01-01", "2020-+1-01", "--01-01-01", "2020-01-01 1:00:00", "2020-01-01 10:00", "12:00:00,5",
        "12:00:00.-5", "12:-1:00", "12:00:00.1234567890", "-12:00:00"}) {
    EXPECT_FALSE(value.Set(text, false)) << text;
    EXPECT_FALSE(value.IsValid()) << text;
    EXPECT_EQ(StateOf([&] { value.Set(text, true); }), "22007") << text;
  }
}

TEST(TimestampTest, TimeWithoutDateGetsTodaysDate) {
  const auto today = [] {
    const std::time_t now = std::time(nullptr);
    char text[11];
    // Uses local time, since the date that Set fills in is expected to be the local one.
    std::strftime(text, sizeof(text), "%Y-%m-%d", std::localtime(&now));
    return std::string(text);
  };
  std::string before;
  TDWTimestamp value;
  do {  // retry if the date changes meanwhile
    before = today();
    ASSERT_TRUE(value.Set("12:34:56.123", true));
  } while (before != today());
  TDWTimestamp expected;
  expected.Set(before + " 12:34:56.123", true);
  EXPECT_EQ(value, expected);
}

TEST(DateTest, AcceptsExactlyTheDaysOfTheCalendar) {
  using namespace std::chrono;
  std::int64_t days = 0;
  // Year 0 must add no days. The sum therefore covers 19998 years, as many as the std::chrono
  // range below.
  for (int year = -9999; year <= 9999; ++year) {
    // Jumps from 14 to 256 to catch a month that is narrowed to 8 bits: 257 would then pass as
    // January.
    for (unsigned month = 0; month <= 260; month = month == 14 ? 256 : month + 1) {
      for (unsigned day = 0; day <= 33; ++day) days += TDWDate::IsValid(year, month, day);
    }
  }
  // The range is from our year -9999, which is year -9998 in std::chrono, to the end of year 9999.
  EXPECT_EQ(
      days,
      (sys_days(std::chrono::year(10000) / 1 / 1) - sys_days(std::chrono::year(-9998) / 1 / 1)).count());
  EXPECT_FALSE(TDWDate::IsValid(10000, 1, 1));
}

TEST(IntervalTest, ParsesStrings) {
  TDWDaySecondInterval value;
  // The fields hold magnitudes and the sign is kept apart. A zero interval is not negative even if
  // written with a minus. The fraction is in nanoseconds, so ".5" is 500000000.
  const struct {
    const char* text;
    TDWDaySecondInterval value;
  } kCases[] = {
      {"5 10:20:30.5", {{5, 10, 20, 30, 500000000}, false}},
      {"-5 10:20:30", {{5, 10, 20, 30, 0}, true}},
      {"+999999999 23:59:59.000000001", {{999999999, 23, 59, 59, 1}, false}},
      {"-0 00:00:00.000", {{0, 0, 0, 0, 0}, false}},
  };
  for (const auto& [text, expected] : kCases) {
    EXPECT_TRUE(value.Set(text, true)) << text;
    EXPECT_EQ(value, expected) << text;
    EXPECT_TRUE(value.IsValid()) << text;
  }
  for (const char* text : {"", "-", "5", "5 10:20", "5 10:20:30.1234567890", "5 10:20:30 ", "5-10:20:30",
                           "5 10:20:30.-1", "5 -1:20:30", "99999999999 00:00:00"}) {
    EXPECT_FALSE(value.Set(text, false)) << text;
    EXPECT_FALSE(value.IsValid()) << text;
    EXPECT_EQ(StateOf([&] { value.Set(text, true); }), "22007") << text;
  }

  EXPECT_TRUE(value.Set("1 24:00:00", false));  // well-formed, but out of range
  EXPECT_FALSE(value.IsValid());
  // Unlike TDWTimestamp, which accepts "2019-02-29" with the same argument, an interval throws for
  // a value out of range.
  EXPECT_EQ(StateOf([&] { value.Set("1 24:00:00", true); }), "22007");

  TDWYearMonthInterval months;
  // The first minus is the sign, the second separates years from months.
  EXPECT_TRUE(months.Set("-1-6", true));
  EXPECT_EQ(months, (TDWYearMonthInterval{{1, 6}, true}));
  EXPECT_EQ(StateOf([&] { months.Set("1-12", true); }), "22007");
  // The third argument limits the digits of the leading field. Exceeding it has an SQLSTATE of its
  // own, distinct from the one for a month out of range.
  EXPECT_EQ(StateOf([&] { months.Set("12-3", true, 1); }), "22015");
  EXPECT_TRUE(months.Set("12-3", true, 2));
  EXPECT_EQ(months.Get<IntervalField::Month>(), 3u);
}

TEST(IntervalTest, ValidatesTheRangeOfEachField) {
  // The leading field may have up to nine digits, while later ones keep to their natural range.
  // Hours thus reach 999999999 here but stop at 23 in a day-to-hour interval.
  EXPECT_TRUE(TDWHourSecondInterval::IsValid({999999999, 59, 59, 999999999}));
  EXPECT_FALSE(TDWHourSecondInterval::IsValid({1000000000, 0, 0, 0}));
  EXPECT_FALSE(TDWHourSecondInterval::IsValid({0, 60, 0, 0}));
  EXPECT_FALSE(TDWHourSecondInterval::IsValid({0, 0, 60, 0}));
  EXPECT_FALSE(TDWHourSecondInterval::IsValid({0, 0, 0, 1000000000}));
  // The non-static IsValid doesn't check the fraction.
  EXPECT_TRUE((TDWHourSecondInterval{{0, 0, 0, 1000000000}}.IsValid()));
  EXPECT_TRUE(TDWSecondInterval::IsValid({999999999, 0}));
  EXPECT_FALSE(TDWDayHourInterval::IsValid({0, 24}));
  EXPECT_FALSE(TDWYearMonthInterval::IsValid({0, 12}));
}

TEST(IntervalParserTest, ParsesLiterals) {
  using enum IntervalField;
  // The quoted text is returned as written, doubled quotes included, and isn't checked against the
  // fields. A single field appears as both first and last. Text after a complete literal is
  // ignored, and so is a precision on a last field such as MINUTE. A precision too large for 32
  // bits is capped: 4294967298 becomes 4294967295 and doesn't wrap to 2.
  const struct {
    const char* text;
    IntervalLiteral literal;
  } kCases[] = {
      {"INTERVAL '1' DAY", {Day, Day, "1", false, {}, {}}},
      {"{interval -'1 2:3:4.5' day(3) to second(4)}", {Day, Second, "1 2:3:4.5", true, 3, 4}},
      {"INTERVAL+'1'SECOND(3,4)", {Second, Second, "1", false, 3, 4}},
      {"INTERVAL '1' SECOND ( 5 )", {Second, Second, "1", false, 5, {}}},
      {" \tInterval '1' Hour To Second", {Hour, Second, "1", false, {}, {}}},
      {"INTERVAL 'it''s' DAY junk", {Day, Day, "it''s", false, {}, {}}},
      {"INTERVAL '1' HOUR(2) TO MINUTE(3)}", {Hour, Minute, "1", false, 2, {}}},
      {"INTERVAL '' YEAR(4294967298) TO MONTH", {Year, Month, "", false, 4294967295, {}}},
  };
  for (const auto& [text, expected] : kCases) {
    const std::optional<IntervalLiteral> literal = ParseIntervalLiteral(text);
    // Must be an ASSERT, because the next check dereferences the optional.
    ASSERT_TRUE(literal) << text;
    EXPECT_EQ(*literal, expected) << text;
  }
  // An opening brace needs its closing one. After TO, the field must be finer than the first and
  // of the same kind, year-month or day-time. Two numbers in parentheses are for a lone SECOND
  // only.
  for (const char* text :
       {"", "  ", "'1' DAY", "{INTERVAL '1' DAY", "INTERVAL '1' DAY(2,3)", "INTERVAL '1' DAY TO SECOND(2,3)",
        "INTERVAL \"1\" DAY", "INTERVAL '1 DAY", "INTERVAL '1'' DAY", "INTERVAL '1'", "INTERVAL '1' DAY(",
        "INTERVAL '1' DAY(-3)", "INTERVAL '1' DAY TO", "INTERVALS '1' DAY", "[INTERVAL '1' DAY]",
        "INTERVAL '1' MONTH TO DAY", "INTERVAL '1' YEAR TO SECOND", "INTERVAL '1' DAY TO DAY",
        "INTERVAL '1' MINUTE TO HOUR"})
    EXPECT_FALSE(ParseIntervalLiteral(text)) << text;
}

TEST(GuidTest, ParsesAndFormatsStrings) {
  const std::string text = "6F9619FF-8B86-D011-B42D-00C04FC964FF";
  // The first three groups are read as integers, the last two byte by byte in written order.
  const TDWGuid expected = {
      0x6F9619FF, 0x8B86, 0xD011, {0xB4, 0x2D, 0x00, 0xC0, 0x4F, 0xC9, 0x64, 0xFF}, true};
  TDWGuid guid;
  for (const std::string& form :
       {text, "{" + text + "}", "  {" + text + "} ", std::string("6f9619ff-8b86-d011-b42d-00c04fc964ff")}) {
    EXPECT_TRUE(guid.Set(form, true)) << form;
    EXPECT_EQ(guid, expected) << form;
  }
  // The array has exactly 36 characters and no terminator, so the string is built from its range.
  const std::array<char, 36> written = guid.ToString();
  EXPECT_EQ(std::string(written.begin(), written.end()), text);

  // Braces must come in pairs. The last two texts put a digit where the dash at index 18 belongs
  // and a dash in place of the digit at index 14.
  for (const std::string& bad : {std::string(), std::string("   "), std::string("{"), "{" + text, text + "}",
                                 text + "0", "G" + text.substr(1), text.substr(0, 18) + "0" + text.substr(19),
                                 text.substr(0, 14) + "-" + text.substr(15)}) {
    EXPECT_FALSE(guid.Set(bad, false)) << bad;
    EXPECT_FALSE(guid.isValid);
    EXPECT_EQ(StateOf([&] { guid.Set(bad, true); }), "22018") << bad;
  }
}

TEST(HashTest, MatchesReferenceValues) {
  const std::string_view text = "The quick brown fox jumps over the lazy dog";
  // Only the first 64 of the 128 bits are returned. The 43 bytes make two full 16-byte blocks and
  // a tail of 11, so both parts of the algorithm are used.
  EXPECT_EQ(MurmurHash3_x64_128(text.data(), text.size(), 0), 0xe34bbc7bbc071b6c);
  EXPECT_EQ(MurmurHash3_x64_128("", 0, 0), 0u);
  // A null pointer gives back the seed, whatever the length.
  EXPECT_EQ(MurmurHash3_x64_128(nullptr, 5, 42), 42u);
}

TEST(HashTest, CoversEveryFieldAndTheSign) {
  const TDWDaySecondInterval interval{{1, 2, 3, 4, 5}, false};
  TDWDaySecondInterval other = interval;
  EXPECT_EQ(interval.GetHashCode(1), other.GetHashCode(1));
  other.isNegative = true;
  EXPECT_NE(interval.GetHashCode(1), other.GetHashCode(1));
  EXPECT_NE((TDWDate{2020, 1, 1}.GetHashCode(1)), (TDWDate{2020, 1, 2}.GetHashCode(1)));
  // Only the fraction differs, by one nanosecond.
  EXPECT_NE((TDWTimestamp{2020, 1, 1}.GetHashCode(1)), (TDWTimestamp{2020, 1, 1, 0, 0, 0, 1}.GetHashCode(1)));
}

template <class... T>
constexpr bool kAreTrivial = (std::is_trivially_copyable_v<T> && ...);
// Trivially copyable values can be copied with memcpy; a member such as std::string would break
// the build here.
static_assert(kAreTrivial<TDWExactNumericType, TDWDate, TDWTime, TDWTimestamp, TDWGuid,
                          TDWSingleFieldInterval, TDWDaySecondInterval>);

TEST(PlainValueTest, AllocatesNothing) {
  // Built before the first count, as 120 characters don't fit into the string object and need the
  // heap.
  const std::string digits(120, '7');
  const std::size_t before = CountAllocations();
  TDWExactNumericType number(digits);
  number.SetScale(2);
  const TDWExactNumericType copy = number;
  bool overflow;
  const double value = copy.Get<double>(overflow);
  TDWTimestamp timestamp;
  timestamp.Set("2020-02-29 10:11:12.5", false);
  TDWDaySecondInterval interval;
  interval.Set("5 10:20:30.5", false);
  TDWGuid guid;
  // Fails on purpose: reporting an error by return value must not allocate either.
  guid.Set("none", false);
  (void)ParseIntervalLiteral("INTERVAL '1' DAY");
  // Read before the expectations, so that nothing they allocate is counted.
  const std::size_t after = CountAllocations();
  EXPECT_EQ(after - before, 0u);
  EXPECT_GT(value, 7e119);
}

}  // namespace
}  // namespace Kovra::Support
