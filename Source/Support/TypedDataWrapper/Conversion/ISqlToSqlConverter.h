#pragma once

#include "Support/TypedDataWrapper/Conversion/ConversionResult.h"

namespace Kovra::Support {

class SqlData;

// Converts values from one SQL type to another, or to the same type with a different length, precision or
// encoding. SqlConverterFactory creates it, and the caller owns it. Several threads may use it concurrently,
// unless it re-encodes character data.
class ISqlToSqlConverter {
 public:
  virtual ~ISqlToSqlConverter() = default;

  // Converts `source` and sets the null flag, value and length of `target`.
  //
  // Returns null on success, or a warning or error that the caller must not delete. After an error, a
  // character or binary target is empty and any other target is unspecified. Throws ErrorException if
  // character data is invalid in its encoding.
  virtual const ConversionResult* Convert(const SqlData& source, SqlData& target) = 0;
};

}  // namespace Kovra::Support
