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

// The rules for converting between interval types, and between numbers and intervals. The thirteen types of
// SQLINTERVAL differ only in their leading and trailing fields.
namespace Kovra::Support {

// An interval value of any type. Fields that the type doesn't have are 0.
struct IntervalFields {
  std::array<std::uint32_t, 8> values{};  // one for each IntervalField
  bool isNegative = false;

  constexpr std::uint32_t& operator[](IntervalField field) { return values[static_cast<int>(field)]; }
  constexpr std::uint32_t operator[](IntervalField field) const { return values[static_cast<int>(field)]; }
};

// An interval type with its precisions.
struct IntervalFormat {
  SQLINTERVAL type = SQL_IS_SECOND;
  std::uint32_t leadingPrecision = 9;  // the maximum number of digits in the leading field
  std::int16_t precision = 0;          // the fraction counts units of 10^-precision seconds

  constexpr IntervalField GetLeading() const { return kFields[type][0]; }
  constexpr IntervalField GetTrailing() const { return kFields[type][1]; }  // never Fraction, unlike GetLast
  constexpr IntervalField GetLast() const { return HasSeconds() ? IntervalField::Fraction : GetTrailing(); }
  constexpr std::size_t GetFieldCount() const {  // including the fraction
    return static_cast<std::size_t>(GetLast()) - static_cast<std::size_t>(GetLeading()) + 1;
  }
  constexpr bool HasSingleField() const { return GetLeading() == GetTrailing(); }
  constexpr bool HasSeconds() const { return GetTrailing() == IntervalField::Second; }
  constexpr bool HasValidFraction(const IntervalFields& value) const {  // less than one second
    return value[IntervalField::Fraction] < kPowersOfTen[precision];
  }

 private:
  using enum IntervalField;
  // The leading and trailing field of each type, indexed by SQLINTERVAL.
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

// Returns true if the fields from `first` to `last` are in range; see AreIntervalFieldsValid.
constexpr bool AreFieldsValid(const IntervalFields& value, IntervalField first, IntervalField last) {
  using enum IntervalField;
  constexpr IntervalField kAll[] = {Single, Year, Month, Day, Hour, Minute, Second, Fraction};
  const auto begin = static_cast<std::size_t>(first);
  const std::span fields = std::span(kAll).subspan(begin, static_cast<std::size_t>(last) - begin + 1);
  return AreIntervalFieldsValid(fields, &value.values[begin]);
}

// Returns true if the leading field has more digits than the leading precision allows. Zero counts as one
// digit.
bool ExceedsPrecision(std::uint32_t leadingField, const IntervalFormat& format);

// Converts between two year-month types or two day-time types. Any remainder smaller than the target's last
// field is truncated. If the result exceeds the leading precision, it is stored anyway and an overflow is
// reported.
Report ConvertInterval(const IntervalFields& value, const IntervalFormat& from, const IntervalFormat& to,
                       IntervalFields& out);

inline constexpr std::uint32_t kLargestIntervalField = 999'999'999;
// Converts a number to a single-field interval. Reports an overflow if the target has several fields.
Report ConvertToInterval(const TDWExactNumericType& value, const IntervalFormat& to, IntervalFields& out);
template <std::floating_point T>
Report ConvertToInterval(T value, const IntervalFormat& to, IntervalFields& out) {
  out = {.isNegative = value < 0};
  if (std::isnan(value)) return MAKE_INTERVAL_FIELD_OVERFLOW(kNoDirection);
  if (std::fabs(static_cast<double>(value)) > kLargestIntervalField) return IntervalFieldOverflow(value < 0);
  return ConvertToInterval(TDWExactNumericType(value), to, out);
}

// Converts a single-field interval to a number.
TDWExactNumericType ConvertToExactNumeric(const IntervalFields& value, const IntervalFormat& from);

}  // namespace Kovra::Support
