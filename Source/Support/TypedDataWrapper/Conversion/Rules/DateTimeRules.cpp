/*
 * Copies the fields that two date and time types share, and reports a truncation if the target
 * can't hold the rest.
 */
#include "Support/TypedDataWrapper/Conversion/Rules/DateTimeRules.h"

namespace Kovra::Support {

Report ConvertDateTime(const TDWTimestamp& value, std::int16_t, TDWDate& out) {
  out = {value.year, value.month, value.day};
  // The date is stored in any case. 2020-02-29 00:00:00 converts without a warning, but a single
  // nonzero nanosecond causes one.
  const bool hasTime = value.hour != 0 || value.minute != 0 || value.second != 0 || value.fraction != 0;
  return hasTime ? MAKE_FRACTIONAL_TRUNCATION(kRoundedDown) : Report();
}

Report ConvertDateTime(const TDWTimestamp& value, std::int16_t precision, TDWTime& out) {
  out = {value.hour, value.minute, value.second, value.fraction};
  return TruncateFraction(out.fraction, precision);
}

Report ConvertDateTime(const TDWDate& value, std::int16_t, TDWTimestamp& out) {
  out = {value.year, value.month, value.day};
  return {};
}

Report ConvertDateTime(const TDWTime& value, std::int16_t precision, TDWTimestamp& out) {
  // The date is read once, so year, month and day stay consistent even if midnight passes
  // meanwhile.
  const TDWDate today = TDWDate::GetToday();
  out = {today.year, today.month, today.day, value.hour, value.minute, value.second, value.fraction};
  return TruncateFraction(out.fraction, precision);
}

}  // namespace Kovra::Support
