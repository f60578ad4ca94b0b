#include "Support/TypedDataWrapper/Conversion/CEdge.h"
#include "Support/TypedDataWrapper/Conversion/SqlEdge.h"

namespace Kovra::Support {

void CEdge<IntervalFields>::Store(const IntervalFields& value, const Format& format, void* target) {
  SQL_INTERVAL_STRUCT out;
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

IntervalFields SqlEdge<IntervalFields>::Load(const void* source, std::size_t, const Format& format) {
  const IntervalFormat& interval = format.sourceInterval;
  const auto first = static_cast<std::size_t>(interval.GetLeading());
  const std::size_t size = (static_cast<std::size_t>(interval.GetLast()) - first + 1) * sizeof(std::uint32_t);
  IntervalFields value;
  std::memcpy(&value.values[first], source, size);
  value.isNegative = static_cast<const char*>(source)[size] != 0;
  return value;
}

}  // namespace Kovra::Support
