/*
 * Rescales an exact number into an ODBC numeric struct and translates the outcome into a report:
 * an invalid value or an overflow is out of range, and lost digits give a truncation that carries
 * the sign.
 */
#include "Support/TypedDataWrapper/Conversion/NumberRules.h"

namespace Kovra::Support {

Report ConvertToNumericStruct(const TDWExactNumericType& value, std::int16_t precision, std::int16_t scale,
                              SQL_NUMERIC_STRUCT& out) {
  if (!value.IsValid()) return MAKE_NUMERIC_OUT_OF_RANGE(2);
  const bool isNegative = !value.IsNonNegative();
  switch (value.GetNumericStruct(out, precision, scale)) {
    case Rescaled::Overflow:
      return NumericOutOfRange(isNegative);
    case Rescaled::Truncated:
      return FractionalTruncation(isNegative);
    default:
      return {};
  }
}

}  // namespace Kovra::Support
