#pragma once

#include <cstdint>

#include "Support/EncodingType.h"
#include "Support/TypedDataWrapper/Conversion/IntervalRules.h"

namespace Kovra::Support {

class SqlCTypeMetadata;
class SqlTypeMetadata;

// What the conversions of a column need to know of its type and of the type it is bound to, gathered once.
struct SqlToCFormat {
  SqlToCFormat(const SqlTypeMetadata& source, const SqlCTypeMetadata& target);

  EncodingType sourceEncoding;
  EncodingType targetEncoding;
  std::int16_t sourcePrecision;  // digits of the fraction of a time or a timestamp
  std::int16_t targetPrecision;  // the same, or the digits of a number
  std::int16_t targetScale;
  IntervalFormat sourceInterval;
  IntervalFormat targetInterval;
};

}  // namespace Kovra::Support
