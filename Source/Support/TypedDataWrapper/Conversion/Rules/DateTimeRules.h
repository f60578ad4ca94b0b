#pragma once

#include <cstdint>

#include "Support/TypedDataWrapper/Conversion/Rules/Report.h"
#include "Support/TypedDataWrapper/LargeInteger.h"
#include "Support/TypedDataWrapper/TDWDateTime.h"

// How dates, times and timestamps become each other. Fields are taken over as they are; a fraction is cut to
// `precision` digits.
namespace Kovra::Support {

// The fraction is in nanoseconds.
inline Report CutFraction(std::uint32_t& fraction, std::int16_t precision) {
  const std::uint32_t lost = fraction % static_cast<std::uint32_t>(kPowersOfTen[9 - precision]);
  if (lost == 0) return {};
  fraction -= lost;
  return MAKE_FRACTIONAL_TRUNCATION(1);
}

template <class T>
Report ConvertDateTime(const T& value, std::int16_t precision, T& out) {
  out = value;
  if constexpr (requires { out.fraction; }) return CutFraction(out.fraction, precision);
  return {};
}
Report ConvertDateTime(const TDWTimestamp& value, std::int16_t precision, TDWDate& out);
Report ConvertDateTime(const TDWTimestamp& value, std::int16_t precision, TDWTime& out);
Report ConvertDateTime(const TDWDate& value, std::int16_t precision, TDWTimestamp& out);
Report ConvertDateTime(const TDWTime& value, std::int16_t precision, TDWTimestamp& out);  // of today

}  // namespace Kovra::Support
