/*
 * Converts intervals to other interval types and to and from exact numbers. Between intervals, the
 * fields are summed in one small unit, months or seconds, and split again from the largest target
 * field down, while the fraction is rescaled separately. What doesn't fit is reported as an
 * overflow or a truncation.
 */
#include "Support/TypedDataWrapper/Conversion/Rules/IntervalRules.h"

#include <cstdlib>
#include <limits>

#include "Support/NumberConverter.h"

namespace Kovra::Support {
namespace {

// Returns the unit of a field in months (year-month fields) or seconds (day-time fields).
constexpr std::uint64_t GetSize(IntervalField field) {
  constexpr std::uint64_t kSizes[] = {0, 12, 1, 86'400, 3'600, 60, 1};
  return kSizes[static_cast<int>(field)];
}

}  // namespace

bool ExceedsPrecision(std::uint32_t leadingField, const IntervalFormat& format) {
  return static_cast<std::uint32_t>(NumberConverter::GetNumberOfDigits(leadingField)) >
         format.leadingPrecision;
}

// Both intervals must be year-month or both day-time, because a month and a second each have size
// 1. One day and 12 hours sum to 129,600 seconds, which gives 36 hours, or 1 day with 43,200 left
// over and reported as truncation.
Report ConvertInterval(const IntervalFields& value, const IntervalFormat& from, const IntervalFormat& to,
                       IntervalFields& out) {
  std::uint64_t rest = 0;
  for (IntervalField field = from.GetLeading(); field <= from.GetTrailing(); field = GetNextField(field))
    rest += value[field] * GetSize(field);

  // A fraction of one second or more, which only an invalid value has, carries into the seconds.
  const std::uint64_t second = kPowersOfTen[from.precision];
  rest += value[IntervalField::Fraction] / second;
  std::uint64_t fraction = value[IntervalField::Fraction] % second;

  out = {.isNegative = value.isNegative};
  for (IntervalField field = to.GetLeading(); field <= to.GetTrailing(); field = GetNextField(field)) {
    const std::uint64_t count = rest / GetSize(field);
    if (count > std::numeric_limits<std::uint32_t>::max()) return IntervalFieldOverflow(value.isNegative);
    out[field] = static_cast<std::uint32_t>(count);
    rest %= GetSize(field);
  }
  if (to.HasSeconds()) {
    // The product stays below 10^18, which fits in 64 bits. A fraction of 250 with precision 3
    // becomes 2 at precision 1, and the remainder marks the loss.
    const std::uint64_t scaled = fraction * kPowersOfTen[to.precision];
    out[IntervalField::Fraction] = static_cast<std::uint32_t>(scaled / second);
    fraction = scaled % second;
  }

  if (ExceedsPrecision(out[to.GetLeading()], to)) {
    Report report = IntervalFieldOverflow(value.isNegative);
    report.stored = true;
    return report;
  }
  return rest != 0 || fraction != 0 ? FractionalTruncation(value.isNegative) : Report();
}

Report ConvertToInterval(const TDWExactNumericType& value, const IntervalFormat& to, IntervalFields& out) {
  if (!value.IsValid() || !to.HasSingleField()) return MAKE_INTERVAL_FIELD_OVERFLOW(kNoDirection);
  const bool isNegative = !value.IsNonNegative();
  out = {.isNegative = isNegative};
  bool overflow = false;
  // Held in 64 bits so that std::abs can negate the lowest 32-bit value.
  const std::int64_t whole = value.Get<std::int32_t>(overflow);
  const auto field = static_cast<std::uint32_t>(std::abs(whole));
  if (overflow || field > kLargestIntervalField || ExceedsPrecision(field, to))
    return IntervalFieldOverflow(isNegative);

  out[to.GetLeading()] = field;
  bool truncated = false;
  if (to.HasSeconds())
    out[IntervalField::Fraction] = value.GetFraction(to.precision, truncated);
  else
    truncated = value.HasFraction();
  return truncated ? FractionalTruncation(isNegative) : Report();
}

TDWExactNumericType ConvertToExactNumeric(const IntervalFields& value, const IntervalFormat& from) {
  const std::uint64_t whole = value[from.GetLeading()];
  // Only the leading field is read, so the interval must have a single one. 5 seconds with a
  // fraction of 25 at precision 2 give 525 with scale 2.
  return {whole * kPowersOfTen[from.precision] + value[IntervalField::Fraction], from.precision,
          value.isNegative};
}

}  // namespace Kovra::Support
