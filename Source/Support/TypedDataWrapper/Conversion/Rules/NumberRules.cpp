/*
 * Fits an exact numeric value to the scale and digit limit of a NUMERIC target, in place.
 */
#include "Support/TypedDataWrapper/Conversion/Rules/NumberRules.h"

namespace Kovra::Support {

Report FitNumeric(TDWExactNumericType& value, const NumericFormat& format) {
  if (!value.IsValid()) return MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection);
  const bool isNegative = !value.IsNonNegative();
  const Rescaled result = format.isRescaled ? value.TrySetScale(format.scale) : Rescaled::Exact;
  // Digits are counted after rescaling: with scale 1 and maxPrecision 3, 12.345 becomes 12.3 and
  // passes with a truncation warning.
  if (result == Rescaled::Overflow || value.GetPrecision() > format.maxPrecision)
    return NumericOutOfRange(isNegative);
  return result == Rescaled::Truncated ? FractionalTruncation(isNegative) : Report();
}

}  // namespace Kovra::Support
