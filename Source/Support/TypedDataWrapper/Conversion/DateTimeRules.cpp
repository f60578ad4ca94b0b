/*
 * Converts between date, time and timestamp structures by copying the fields that both sides
 * share. A nonzero time or fraction that the target can't hold is reported as fractional
 * truncation, but the shortened value is still written.
 */
#include "Support/TypedDataWrapper/Conversion/DateTimeRules.h"

namespace Kovra::Support {

Report ConvertDateTime(const TDWTimestamp& value, TDWDate& out) {
  out = {value.year, value.month, value.day};
  const bool hasTime = value.hour != 0 || value.minute != 0 || value.second != 0 || value.fraction != 0;
  return hasTime ? MAKE_FRACTIONAL_TRUNCATION(1) : Report();
}

// The date is dropped without a report; only a nonzero fraction counts as truncation.
Report ConvertDateTime(const TDWTimestamp& value, SQL_TIME_STRUCT& out) {
  out = {value.hour, value.minute, value.second};
  return value.fraction != 0 ? MAKE_FRACTIONAL_TRUNCATION(1) : Report();
}

Report ConvertDateTime(const TDWDate& value, TDWTimestamp& out) {
  out = {value.year, value.month, value.day};
  return {};
}

Report ConvertDateTime(const TDWTime& value, SQL_TIME_STRUCT& out) {
  // Checked before the assignment, so `out` keeps its old value on overflow.
  if (!TDWTime::IsValid(value.hour, value.minute, value.second, 0)) return MAKE_DATETIME_FIELD_OVERFLOW();
  out = {value.hour, value.minute, value.second};
  return value.fraction != 0 ? MAKE_FRACTIONAL_TRUNCATION(1) : Report();
}

Report ConvertDateTime(const TDWTime& value, TDWTimestamp& out) {
  // The current date is read on each call, so the result depends on the day of the conversion.
  const TDWDate today = TDWDate::GetToday();
  out = {today.year, today.month, today.day, value.hour, value.minute, value.second, value.fraction};
  return {};
}

}  // namespace Kovra::Support
