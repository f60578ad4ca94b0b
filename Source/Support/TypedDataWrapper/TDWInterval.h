#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "Support/Exceptions/SupportError.h"
#include "Support/TypedDataWrapper/MurmurHash3.h"

namespace Kovra::Support {

enum class IntervalField : std::uint8_t {
  Single,  // the field of a YEAR, MONTH, DAY, HOUR or MINUTE interval; the metadata gives its unit
  Year,
  Month,
  Day,
  Hour,
  Minute,
  Second,
  Fraction,  // nanoseconds after parsing; units of 10^-precision seconds in a SqlData
};

// Returns true if every value is in range for its field. The leading field and the fraction may have up to
// nine digits. The remaining fields must be less than 12 months, 24 hours, 60 minutes and 60 seconds.
constexpr bool AreIntervalFieldsValid(std::span<const IntervalField> fields, const std::uint32_t* values) {
  constexpr std::uint32_t kNineDigits = 1'000'000'000;
  constexpr std::uint32_t kLimits[] = {kNineDigits, kNineDigits, 12, kNineDigits, 24, 60, 60, kNineDigits};
  if (values[0] >= kNineDigits) return false;
  for (std::size_t i = 1; i < fields.size(); ++i) {
    if (values[i] >= kLimits[static_cast<std::size_t>(fields[i])]) return false;
  }
  return true;
}

// Implements TDWInterval::Set for any list of fields.
bool ParseInterval(std::string_view text, std::uint32_t leadingPrecision, SupportErrorId error,
                   bool throwOnError, std::span<const IntervalField> fields, std::uint32_t* values,
                   bool& isNegative);

// An interval value: its fields, largest unit first, and a sign. The interval types differ only in their list
// of fields. kError is the error that Set throws for a malformed string.
template <SupportErrorId kError, IntervalField... kFieldList>
struct TDWInterval {
  static constexpr std::array kFields = {kFieldList...};

  std::array<std::uint32_t, kFields.size()> values{};  // in the order of kFields
  bool isNegative = false;

  template <IntervalField kField>
  constexpr std::uint32_t& Get() {
    static_assert(((kField == kFieldList) || ...), "This interval type has no such field");
    return values[std::find(kFields.begin(), kFields.end(), kField) - kFields.begin()];
  }
  template <IntervalField kField>
  constexpr std::uint32_t Get() const {
    return const_cast<TDWInterval*>(this)->template Get<kField>();
  }

  static constexpr bool IsValid(const std::array<std::uint32_t, kFields.size()>& values) {
    return AreIntervalFieldsValid(kFields, values.data());
  }
  // Checks the ranges of this value's fields, except for the fraction, whose unit depends on the precision.
  constexpr bool IsValid() const {
    constexpr std::size_t kWithoutFraction = kFields.size() - (kFields.back() == IntervalField::Fraction);
    return AreIntervalFieldsValid(std::span(kFields).first(kWithoutFraction), values.data());
  }

  // Parses the fields in SQL notation, such as "1-6" or "5 10:20:30.25". The fraction is optional and may
  // have up to nine digits.
  //
  // If the string is malformed or the leading field exceeds `leadingPrecision`, the value becomes invalid,
  // and Set throws SupportException or returns false. The ranges of the other fields are checked only if
  // `throwOnError` is true; otherwise call IsValid afterwards.
  bool Set(std::string_view text, bool throwOnError, std::uint32_t leadingPrecision = 9) {
    return ParseInterval(text, leadingPrecision, kError, throwOnError, kFields, values.data(), isNegative);
  }

  std::uint64_t GetHashCode(std::uint32_t seed) const {
    // The fields and the sign are contiguous. The padding after them must not be hashed.
    return MurmurHash3_x64_128(this, sizeof(values) + sizeof(isNegative), seed);
  }
  bool operator==(const TDWInterval&) const = default;
};

using TDWSingleFieldInterval = TDWInterval<QK_ERR_INVALID_SINGLE_FIELD_INTERVAL_VALUE, IntervalField::Single>;
using TDWYearMonthInterval =
    TDWInterval<QK_ERR_INVALID_YEARMONTH_INTERVAL_VALUE, IntervalField::Year, IntervalField::Month>;
using TDWDayHourInterval =
    TDWInterval<QK_ERR_INVALID_DAY_HOUR_INTERVAL_VALUE, IntervalField::Day, IntervalField::Hour>;
using TDWDayMinuteInterval = TDWInterval<QK_ERR_INVALID_DAY_MINUTE_INTERVAL_VALUE, IntervalField::Day,
                                         IntervalField::Hour, IntervalField::Minute>;
using TDWDaySecondInterval =
    TDWInterval<QK_ERR_INVALID_DAYSECOND_INTERVAL_VALUE, IntervalField::Day, IntervalField::Hour,
                IntervalField::Minute, IntervalField::Second, IntervalField::Fraction>;
using TDWHourMinuteInterval =
    TDWInterval<QK_ERR_INVALID_HOUR_MINUTE_INTERVAL_VALUE, IntervalField::Hour, IntervalField::Minute>;
using TDWHourSecondInterval =
    TDWInterval<QK_ERR_INVALID_HOUR_SECOND_INTERVAL_VALUE, IntervalField::Hour, IntervalField::Minute,
                IntervalField::Second, IntervalField::Fraction>;
using TDWMinuteSecondInterval =
    TDWInterval<QK_ERR_INVALID_MINUTE_SECOND_INTERVAL_VALUE, IntervalField::Minute, IntervalField::Second,
                IntervalField::Fraction>;
using TDWSecondInterval =
    TDWInterval<QK_ERR_INVALID_SECOND_INTERVAL_VALUE, IntervalField::Second, IntervalField::Fraction>;

// Removes leading spaces and an optional sign from `text`. Returns true if the sign is "-".
bool TakeIntervalSign(std::string_view& text);

}  // namespace Kovra::Support
