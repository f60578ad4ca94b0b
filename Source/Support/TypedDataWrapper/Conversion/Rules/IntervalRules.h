#pragma once

#include <sqlext.h>

#include <array>
#include <cmath>
#include <concepts>
#include <cstdint>
#include <span>

#include "Support/TypedDataWrapper/Conversion/Rules/Report.h"
#include "Support/TypedDataWrapper/TDWExactNumericType.h"
#include "Support/TypedDataWrapper/TDWInterval.h"

// How intervals become intervals of another type, and how numbers become intervals. SQLINTERVAL names the
// thirteen types; all that tells them apart is where their fields begin and end.
namespace Kovra::Support {

// An interval of any type: the fields that the type has; the others are 0.
struct IntervalFields {
  std::array<std::uint32_t, 8> values{};  // one for each IntervalField
  bool isNegative = false;

  constexpr std::uint32_t& operator[](IntervalField field) { return values[static_cast<int>(field)]; }
  constexpr std::uint32_t operator[](IntervalField field) const { return values[static_cast<int>(field)]; }
};

struct IntervalFormat {
  SQLINTERVAL type = SQL_IS_SECOND;
  std::uint32_t leadingPrecision = 9;  // digits that the leading field may have
  std::int16_t precision = 0;          // the fraction counts units of 10^-precision seconds

  constexpr IntervalField GetLeading() const { return kFields[type][0]; }
  constexpr IntervalField GetTrailing() const { return kFields[type][1]; }  // a fraction follows SECOND
  constexpr IntervalField GetLast() const { return HasSeconds() ? IntervalField::Fraction : GetTrailing(); }
  constexpr std::size_t GetFieldCount() const {  // with the fraction
    return static_cast<std::size_t>(GetLast()) - static_cast<std::size_t>(GetLeading()) + 1;
  }
  constexpr bool HasSingleField() const { return GetLeading() == GetTrailing(); }
  constexpr bool HasSeconds() const { return GetTrailing() == IntervalField::Second; }
  constexpr bool HasValidFraction(const IntervalFields& value) const {  // below a second
    return value[IntervalField::Fraction] < kPowersOfTen[precision];
  }

 private:
  using enum IntervalField;
  static constexpr IntervalField kFields[][2] = {
      {},
      {Year, Year},
      {Month, Month},
      {Day, Day},
      {Hour, Hour},
      {Minute, Minute},
      {Second, Second},
      {Year, Month},
      {Day, Hour},
      {Day, Minute},
      {Day, Second},
      {Hour, Minute},
      {Hour, Second},
      {Minute, Second},
  };
};

constexpr IntervalField GetNextField(IntervalField field) {
  return static_cast<IntervalField>(static_cast<int>(field) + 1);
}

// Whether the fields from `first` to `last` can be those of an interval: only the first may be 60 or more.
constexpr bool AreFieldsValid(const IntervalFields& value, IntervalField first, IntervalField last) {
  using enum IntervalField;
  constexpr IntervalField kAll[] = {Single, Year, Month, Day, Hour, Minute, Second, Fraction};
  const auto begin = static_cast<std::size_t>(first);
  const std::span fields = std::span(kAll).subspan(begin, static_cast<std::size_t>(last) - begin + 1);
  return AreIntervalFieldsValid(fields, &value.values[begin]);
}

// Whether the leading field has more digits than it may have; 0 has one.
bool ExceedsPrecision(std::uint32_t leadingField, const IntervalFormat& format);

// Both are of the same class: years and months, or days to seconds. The length of time stays the same, but
// for what is smaller than the last field. An overflow of the leading precision is reported and stored.
Report ConvertInterval(const IntervalFields& value, const IntervalFormat& from, const IntervalFormat& to,
                       IntervalFields& out);

// A number of years, days, seconds and so on. Only an interval of one field can be made from a number.
inline constexpr std::uint32_t kLargestIntervalField = 999'999'999;
Report ConvertToInterval(const TDWExactNumericType& value, const IntervalFormat& to, IntervalFields& out);
template <std::floating_point T>
Report ConvertToInterval(T value, const IntervalFormat& to, IntervalFields& out) {
  out = {.isNegative = value < 0};
  if (std::isnan(value)) return MAKE_INTERVAL_FIELD_OVERFLOW(2);
  if (std::fabs(static_cast<double>(value)) > kLargestIntervalField) return IntervalFieldOverflow(value < 0);
  return ConvertToInterval(TDWExactNumericType(value), to, out);
}

// The other way round, for an interval of one field.
TDWExactNumericType ConvertToExactNumeric(const IntervalFields& value, const IntervalFormat& from);

}  // namespace Kovra::Support
