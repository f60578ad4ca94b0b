#include "Halvo/DataEngine/ColumnReader.h"

#include <algorithm>
#include <cstring>
#include <ctime>

#include "Halvo/DataEngine/BatchReader.h"
#include "Support/Exceptions/SupportExceptions.h"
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
using Support::SupportException;

void Attach(std::string_view value, SqlData& target) {
  static char empty;
  target.AttachBuffer(value.empty() ? &empty : const_cast<char*>(value.data()), value.size());
}

// The bytes that so many characters of UTF-8 take.
std::size_t GetLengthInBytes(std::string_view text, std::size_t characters) {
  const auto isFirstByte = [](char c) { return (c & 0xC0) != 0x80; };
  return std::ranges::find_if(text, [&](char c) { return isFirstByte(c) && characters-- == 0; }) -
         text.begin();
}

constexpr std::uint32_t kNanosecondsPerMillisecond = 1'000'000;
constexpr std::int64_t kMillisecondsPerDay = 86'400'000;

// Throws 22008 for a moment of a year that ODBC doesn't have.
std::int64_t CheckYear(std::int64_t epochMilliseconds) {
  using std::chrono::sys_days;
  static constexpr std::int64_t kFirst =
      sys_days(std::chrono::year(-9998) / 1 / 1).time_since_epoch().count() * kMillisecondsPerDay;
  static constexpr std::int64_t kEnd =
      sys_days(std::chrono::year(10'000) / 1 / 1).time_since_epoch().count() * kMillisecondsPerDay;
  if (epochMilliseconds < kFirst || epochMilliseconds >= kEnd)
    KOVRA_THROW(SupportException(Support::QK_ERR_DATETIME_FIELD_OVERFLOW));
  return epochMilliseconds;
}

// ODBC has no year 0: the year before 1 is -1.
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
  target.fraction = time.millisecond * kNanosecondsPerMillisecond;
}

void SetTimestamp(std::int64_t epochMilliseconds, SqlData& target) {
  const Drill::DateTimeHolder value(CheckYear(epochMilliseconds));
  auto& timestamp = target.GetValue<Support::TDWTimestamp>();
  SetDate(value, timestamp);
  SetTime(value, timestamp);
}

// A column counts fractions in the units of its precision.
void SetFraction(std::uint32_t nanoseconds, SqlData& target) {
  target.GetValue<Support::TDWDaySecondInterval>().Get<IntervalField::Fraction>() =
      nanoseconds /
      static_cast<std::uint32_t>(Support::kPowersOfTen[9 - target.GetMetadata().GetPrecision()]);
}

}  // namespace

void ColumnReader::TellCut() const { owner->WarnOfCutValue(*this); }

void ColumnReader::ReadNothing(const ColumnReader&, std::size_t, SqlData& target) { target.SetNull(true); }

void ReadDecimal(const ColumnReader& column, std::size_t row, SqlData& target) {
  target.GetValue<Support::TDWExactNumericType>().Set(column.vector->getValue(row), true);
}

void ReadBytes(const ColumnReader& column, std::size_t row, SqlData& target) {
  const std::string_view value = column.vector->getValue(row);
  Attach(value.substr(0, column.maxLength), target);
  if (value.size() > column.maxLength) column.TellCut();
}

void ReadText(const ColumnReader& column, std::size_t row, SqlData& target) {
  const std::string_view value = column.vector->getValue(row);
  if (value.size() <= column.maxLength) return Attach(value, target);
  const std::size_t length = GetLengthInBytes(value, column.maxLength);
  Attach(value.substr(0, length), target);
  if (length < value.size()) column.TellCut();
}

void ReadDate(const ColumnReader& column, std::size_t row, SqlData& target) {
  SetDate(Drill::DateHolder(CheckYear(column.vector->get<std::int64_t>(row))),
          target.GetValue<Support::TDWDate>());
}

void ReadTime(const ColumnReader& column, std::size_t row, SqlData& target) {
  const auto milliseconds = column.vector->get<std::int32_t>(row);
  if (milliseconds < 0 || milliseconds >= kMillisecondsPerDay)
    KOVRA_THROW(SupportException(Support::QK_ERR_DATETIME_FIELD_OVERFLOW));
  SetTime(Drill::TimeHolder(milliseconds), target.GetValue<Support::TDWTime>());
}

void ReadTimestamp(const ColumnReader& column, std::size_t row, SqlData& target) {
  SetTimestamp(column.vector->get<std::int64_t>(row), target);
}

// The moment is that in UTC; the zone that it was written with doesn't show.
void ReadZonedTimestamp(const ColumnReader& column, std::size_t row, SqlData& target) {
  std::int64_t milliseconds;
  std::memcpy(&milliseconds, column.vector->getValue(row).data(), sizeof(milliseconds));
  std::int64_t offset = 0;
  if (!column.displaysInUtc) {
    const std::time_t seconds =
        std::chrono::floor<std::chrono::seconds>(std::chrono::milliseconds(milliseconds)).count();
    std::tm local{};
    if (localtime_r(&seconds, &local)) offset = local.tm_gmtoff;
  }
  SetTimestamp(milliseconds + offset * 1000, target);
}

void ReadYearInterval(const ColumnReader& column, std::size_t row, SqlData& target) {
  target.GetValue<Support::TDWYearMonthInterval>().Set(column.vector->getValue(row), true);
}

void ReadDayInterval(const ColumnReader& column, std::size_t row, SqlData& target) {
  auto& value = target.GetValue<Support::TDWDaySecondInterval>();
  value.Set(column.vector->getValue(row), true);
  SetFraction(value.Get<IntervalField::Fraction>(), target);
}

// Years, months, days and a time, as in 1-2-3 10:20:30.5. ODBC has no such interval: months become days.
void ReadGeneralInterval(const ColumnReader& column, std::size_t row, SqlData& target) {
  using enum IntervalField;
  static constexpr double kDaysPerMonth = 30.436875;
  Support::TDWInterval<Support::QK_ERR_INVALID_DAYSECOND_INTERVAL_VALUE, Year, Month, Day, Hour, Minute,
                       Second, Fraction>
      general;
  general.Set(column.vector->getValue(row), true);
  const double days =
      (general.Get<Year>() * 12.0 + general.Get<Month>()) * kDaysPerMonth + general.Get<Day>();
  if (days >= 1e9) KOVRA_THROW(SupportException(Support::QK_ERR_LEADING_PRECISION_EXCEEDED, {u"9"}));
  target.GetValue<Support::TDWDaySecondInterval>() = {
      {static_cast<std::uint32_t>(days), general.Get<Hour>(), general.Get<Minute>(), general.Get<Second>()},
      general.isNegative};
  SetFraction(general.Get<Fraction>(), target);
}

}  // namespace Kovra::Halvo
