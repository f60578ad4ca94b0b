#pragma once

#include <cstdint>

#include "Support/TypedDataWrapper/Conversion/Rules/Report.h"
#include "Support/TypedDataWrapper/LargeInteger.h"
#include "Support/TypedDataWrapper/TDWDateTime.h"

// The rules for converting between dates, times and timestamps. Fields are copied without validation, and the
// fraction is truncated to `precision` digits.
namespace Kovra::Support {

// Truncates a fraction in nanoseconds to `precision` digits, and reports whether nonzero digits were lost.
inline Report TruncateFraction(std::uint32_t& fraction, std::int16_t precision) {
  const std::uint32_t lost = fraction % static_cast<std::uint32_t>(kPowersOfTen[9 - precision]);
  if (lost == 0) return {};
  fraction -= lost;
  return MAKE_FRACTIONAL_TRUNCATION(kRoundedDown);
}

template <class T>
Report ConvertDateTime(const T& value, std::int16_t precision, T& out) {
  out = value;
  if constexpr (requires { out.fraction; }) return TruncateFraction(out.fraction, precision);
  return {};
}
Report ConvertDateTime(const TDWTimestamp& value, std::int16_t precision, TDWDate& out);
Report ConvertDateTime(const TDWTimestamp& value, std::int16_t precision, TDWTime& out);
Report ConvertDateTime(const TDWDate& value, std::int16_t precision, TDWTimestamp& out);
Report ConvertDateTime(const TDWTime& value, std::int16_t precision, TDWTimestamp& out);  // with today's date

}  // namespace Kovra::Support
