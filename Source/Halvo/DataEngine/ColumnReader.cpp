/*
 * Decodes single values of a batch's column into the ODBC representation held by an SqlData.
 * BatchReader chooses one of these functions for each column, and ColumnConversion.cpp uses them
 * to read values before it converts them. Dates and timestamps arrive as milliseconds since 1970,
 * times as milliseconds since midnight, and intervals as text. Values beyond ODBC's ranges throw
 * instead of being cut to fit, so range checks come before the narrowing casts.
 */
#include "Halvo/DataEngine/ColumnReader.h"

#include <ctime>

#include "Halvo/Core/HVException.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/LargeInteger.h"
#include "Support/TypedDataWrapper/SqlData.h"
#include "Support/TypedDataWrapper/TDWDateTime.h"
#include "Support/TypedDataWrapper/TDWExactNumericType.h"
#include "Support/TypedDataWrapper/TDWInterval.h"

namespace Kovra::Halvo {
namespace {

using Support::IntervalField;
using Support::SqlData;

constexpr std::uint32_t kNanosecondsPerMillisecond = 1'000'000;
constexpr std::int64_t kMillisecondsPerDay = 86'400'000;
// A day count of at most nine digits also fits the 32-bit field to which ReadGeneralInterval casts
// it.
constexpr std::size_t kMaxDayDigits = 9;

// Drill's types have wider ranges than ODBC's.
[[noreturn]] void ThrowDatetimeOverflow() { KOVRA_THROW(HVException(HVErrors::kDatetimeOverflow)); }
[[noreturn]] void ThrowIntervalOverflow() { KOVRA_THROW(HVException(HVErrors::kIntervalOverflow)); }

// Returns its argument, or throws 22008 if the year is outside ODBC's range.
std::int64_t CheckYear(std::int64_t epochMilliseconds) {
  using std::chrono::sys_days;
  // Astronomical year -9998 is -9999 in ODBC's numbering, because there is no year 0. The range
  // thus runs from -9999 to 9999, which ToYear can cast to 16 bits.
  static constexpr std::int64_t kFirst =
      sys_days(std::chrono::year(-9998) / 1 / 1).time_since_epoch().count() * kMillisecondsPerDay;
  static constexpr std::int64_t kEnd =
      sys_days(std::chrono::year(10'000) / 1 / 1).time_since_epoch().count() * kMillisecondsPerDay;
  if (epochMilliseconds < kFirst || epochMilliseconds >= kEnd) ThrowDatetimeOverflow();
  return epochMilliseconds;
}

// Converts an astronomical year to ODBC's numbering, in which the year before 1 is -1.
std::int16_t ToYear(std::int32_t year) { return static_cast<std::int16_t>(year > 0 ? year : year - 1); }

template <class Value>
void SetDate(const Drill::DateHolder& date, Value& target) {
  target.year = ToYear(date.year);
  target.month = static_cast<std::uint16_t>(date.month);
  target.day = static_cast<std::uint16_t>(date.day);
}

template <class Value>
void SetTime(const Drill::TimeHolder& time, Value& target) {
  target.hour = static_cast<std::uint16_t>(time.hour);
  target.minute = static_cast<std::uint16_t>(time.minute);
  target.second = static_cast<std::uint16_t>(time.second);
  // 123 milliseconds become 123,000,000. Unlike the fraction of an interval, this one stays in
  // nanoseconds whatever the column's precision.
  target.fraction = time.millisecond * kNanosecondsPerMillisecond;
}

void SetTimestamp(std::int64_t epochMilliseconds, SqlData& target) {
  // The year is checked before the value is split into its parts.
  const Drill::DateTimeHolder value(CheckYear(epochMilliseconds));
  auto& timestamp = target.GetValue<Support::TDWTimestamp>();
  SetDate(value, timestamp);
  SetTime(value, timestamp);
}

// Returns a TIMETZ or TIMESTAMPTZ value as milliseconds since 1970 in UTC, ignoring its offset.
std::int64_t GetInstant(const ColumnReader& column, std::size_t row) {
  // An element also holds an offset, so the width of the whole element is passed rather than that
  // of the 64-bit number read from it.
  return column.Get<std::int64_t>(row, Drill::GetValueWidth(Drill::MinorType::TIMESTAMPTZ));
}

// Stores the fraction of an interval, scaled from nanoseconds to the column's seconds precision.
void SetFraction(std::uint32_t nanoseconds, SqlData& target) {
  // Half a second is 500,000,000 nanoseconds. Precision 3 divides by 10^6 and stores 500, and
  // precision 0 divides by 10^9 and stores 0. Excess digits are cut off, not rounded. The
  // precision must be from 0 to 9, or the index leaves the table.
  target.GetValue<Support::TDWDaySecondInterval>().Get<IntervalField::Fraction>() =
      nanoseconds /
      static_cast<std::uint32_t>(Support::kPowersOfTen[9 - target.GetMetadata().GetPrecision()]);
}

}  // namespace

// BatchReader also compares against this function's address to recognize columns that can't be
// read.
void ReadNull(const ColumnReader&, std::size_t, SqlData& target) { target.SetNull(true); }

void ReadDecimal(const ColumnReader& column, std::size_t row, SqlData& target) {
  target.GetValue<Support::TDWExactNumericType>().Set(column.GetBytes(row), true);
}

void ReadBytes(const ColumnReader& column, std::size_t row, SqlData& target) {
  const std::string_view value = column.GetBytes(row);
  // The bytes still belong to the vector, so it must outlive the use of the target, and nothing
  // may write through the target's buffer.
  target.AttachBuffer(const_cast<char*>(value.data()), value.size());
}

void ReadDate(const ColumnReader& column, std::size_t row, SqlData& target) {
  SetDate(Drill::DateHolder(CheckYear(column.Get<std::int64_t>(row))), target.GetValue<Support::TDWDate>());
}

void ReadTime(const ColumnReader& column, std::size_t row, SqlData& target) {
  const auto milliseconds = column.Get<std::int32_t>(row);
  // The last valid value is 86,399,999, which is 23:59:59.999. 24:00:00 is rejected.
  if (milliseconds < 0 || milliseconds >= kMillisecondsPerDay) ThrowDatetimeOverflow();
  SetTime(Drill::TimeHolder(milliseconds), target.GetValue<Support::TDWTime>());
}

void ReadTimestamp(const ColumnReader& column, std::size_t row, SqlData& target) {
  SetTimestamp(column.Get<std::int64_t>(row), target);
}

void ReadZonedTimestampInUtc(const ColumnReader& column, std::size_t row, SqlData& target) {
  SetTimestamp(GetInstant(column, row), target);
}

void ReadZonedTimestamp(const ColumnReader& column, std::size_t row, SqlData& target) {
  const std::int64_t milliseconds = GetInstant(column, row);
  // Rounding down matters before 1970: -1 millisecond belongs to second -1, but a plain division
  // would give 0 and could pick the offset from the wrong side of a clock change.
  const std::time_t seconds =
      std::chrono::floor<std::chrono::seconds>(std::chrono::milliseconds(milliseconds)).count();
  std::tm local{};
  const std::int64_t offset = localtime_r(&seconds, &local) ? local.tm_gmtoff : 0;
  // The offset is in seconds and applies to this instant, including daylight saving time. The year
  // is checked after the shift: 9999-12-31 23:30 UTC overflows in a zone one hour ahead.
  SetTimestamp(milliseconds + offset * 1000, target);
}

void ReadYearInterval(const ColumnReader& column, std::size_t row, SqlData& target) {
  target.GetValue<Support::TDWYearMonthInterval>().Set(column.GetBytes(row), true);
}

void ReadDayInterval(const ColumnReader& column, std::size_t row, SqlData& target) {
  const std::string_view text = column.GetBytes(row);
  // Takes the digits before the first space, without a minus sign: "-12 10:20:30.5" gives "12".
  // Text without a space is taken whole.
  const std::string_view days = text.substr(0, text.find(' ')).substr(text.starts_with('-'));
  if (days.size() > kMaxDayDigits) ThrowIntervalOverflow();
  auto& value = target.GetValue<Support::TDWDaySecondInterval>();
  value.Set(text, true);
  // Rescales the fraction in place, so this must run exactly once after the text is parsed.
  SetFraction(value.Get<IntervalField::Fraction>(), target);
}

// Reads an interval of years, months, days and a time, such as "1-2-3 10:20:30.5". ODBC has no such type, so
// years and months are converted to days.
void ReadGeneralInterval(const ColumnReader& column, std::size_t row, SqlData& target) {
  using enum IntervalField;
  Support::TDWInterval<Support::QK_ERR_INVALID_DAYSECOND_INTERVAL_VALUE, Year, Month, Day, Hour, Minute,
                       Second, Fraction>
      general;
  general.Set(column.GetBytes(row), true);
  // "1-2-3" gives 1 * 12 + 2 = 14 months, whose days are then added to the 3. Widening the year
  // first keeps the product from overflowing.
  const std::int64_t months = std::int64_t{general.Get<Year>()} * 12 + general.Get<Month>();
  const std::uint64_t days = Drill::MonthsToDays(months) + general.Get<Day>();
  if (days >= Support::kPowersOfTen[kMaxDayDigits]) ThrowIntervalOverflow();
  // The fields hold magnitudes, and one sign applies to the whole interval. This assignment
  // replaces the entire value, so the fraction has to be set after it.
  target.GetValue<Support::TDWDaySecondInterval>() = {
      {static_cast<std::uint32_t>(days), general.Get<Hour>(), general.Get<Minute>(), general.Get<Second>()},
      general.isNegative};
  SetFraction(general.Get<Fraction>(), target);
}

}  // namespace Kovra::Halvo
