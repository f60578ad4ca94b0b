/*
 * Moves interval values between IntervalFields and two buffer layouts: ODBC's SQL_INTERVAL_STRUCT
 * on the C side, and a packed run of fields followed by a sign byte on the SQL side. The interval
 * formats in Format, not the buffer, decide which fields are present. Loads use the source
 * interval and stores use the target interval.
 */
#include "Support/TypedDataWrapper/Conversion/CEdge.h"
#include "Support/TypedDataWrapper/Conversion/SqlEdge.h"

namespace Kovra::Support {

void CEdge<IntervalFields>::Store(const IntervalFields& value, const Format& format, void* target) {
  SQL_INTERVAL_STRUCT out;
  // Clears the padding and the unused part of the union too, as the whole structure is copied to
  // the target.
  std::memset(&out, 0, sizeof(out));
  out.interval_type = format.targetInterval.type;
  out.interval_sign = value.isNegative;
  using enum IntervalField;
  if (format.targetInterval.GetLeading() <= Month)
    out.intval.year_month = {value[Year], value[Month]};
  else
    out.intval.day_second = {value[Day], value[Hour], value[Minute], value[Second], value[Fraction]};
  std::memcpy(target, &out, sizeof(out));
}

IntervalFields CEdge<IntervalFields>::Load(const void* source, std::size_t, const Format& format) {
  const auto in = LoadAs<SQL_INTERVAL_STRUCT>(source);
  const auto& [year, month] = in.intval.year_month;
  const auto& [day, hour, minute, second, fraction] = in.intval.day_second;
  const bool isYearMonth = format.sourceInterval.GetLeading() <= IntervalField::Month;
  // Each field sits at the index of its IntervalField value, with Year at 1, Day at 3 and Fraction
  // at 7. Index 0 is only a filler.
  const std::array<std::uint32_t, 8> all =
      isYearMonth ? std::array<std::uint32_t, 8>{0, year, month}
                  : std::array<std::uint32_t, 8>{0, 0, 0, day, hour, minute, second, fraction};
  IntervalFields value = {.isNegative = in.interval_sign == SQL_TRUE};
  const auto first = static_cast<std::size_t>(format.sourceInterval.GetLeading());
  const auto last = static_cast<std::size_t>(format.sourceInterval.GetLast());
  // Copies the leading through the last field, hence the + 1. HOUR TO MINUTE copies indexes 4 and
  // 5 and ignores whatever the application left in the day or second.
  std::copy(&all[first], &all[last] + 1, &value.values[first]);
  return value;
}

IntervalFields SqlEdge<IntervalFields>::Load(const void* source, std::size_t, const Format& format) {
  const IntervalFormat& interval = format.sourceInterval;
  // The sign byte directly follows the fields: with three fields, they take 12 bytes and the sign
  // is at offset 12.
  const std::size_t size = interval.GetFieldCount() * sizeof(std::uint32_t);
  IntervalFields value;
  std::memcpy(&value[interval.GetLeading()], source, size);
  value.isNegative = static_cast<const char*>(source)[size] != 0;
  return value;
}

void SqlEdge<IntervalFields>::Store(const IntervalFields& value, const Format& format, void* target) {
  const IntervalFormat& interval = format.targetInterval;
  const std::size_t size = interval.GetFieldCount() * sizeof(std::uint32_t);
  // Writes the layout that Load reads, so the target needs room for `size` bytes plus the sign.
  std::memcpy(target, &value.values[static_cast<std::size_t>(interval.GetLeading())], size);
  static_cast<bool*>(target)[size] = value.isNegative;
}

}  // namespace Kovra::Support
