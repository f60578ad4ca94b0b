#pragma once

#include <sqltypes.h>

#include <cstdint>

#include "Support/TypedDataWrapper/Conversion/Report.h"
#include "Support/TypedDataWrapper/LargeInteger.h"
#include "Support/TypedDataWrapper/TDWDateTime.h"

// How dates, times and timestamps become each other. Fields are taken over as they are.
namespace Kovra::Support {

// Cuts a fraction in nanoseconds to so many digits.
inline Report CutFraction(std::uint32_t& fraction, std::int16_t precision) {
  const std::uint32_t lost = fraction % static_cast<std::uint32_t>(kPowersOfTen[9 - precision]);
  if (lost == 0) return {};
  fraction -= lost;
  return MAKE_FRACTIONAL_TRUNCATION(1);
}

Report ConvertDateTime(const TDWTimestamp& value, TDWDate& out);
Report ConvertDateTime(const TDWTimestamp& value, SQL_TIME_STRUCT& out);
Report ConvertDateTime(const TDWDate& value, TDWTimestamp& out);
Report ConvertDateTime(const TDWTime& value, SQL_TIME_STRUCT& out);  // refuses what is no time
Report ConvertDateTime(const TDWTime& value, TDWTimestamp& out);     // of today

}  // namespace Kovra::Support
