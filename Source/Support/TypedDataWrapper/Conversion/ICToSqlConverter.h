#pragma once

#include "Support/TypedDataWrapper/Conversion/ConversionResult.h"

namespace Kovra::Support {

class SqlCData;
class SqlData;

// Converts the values of one parameter from a C type to a SQL type. SqlConverterFactory creates it, and the
// caller owns it. Not thread-safe.
class ICToSqlConverter {
 public:
  virtual ~ICToSqlConverter() = default;

  // Converts the value that `source` points at and sets the null flag, value and length of `target`. For
  // character and binary data, source.GetLength() gives the input length.
  //
  // Returns null on success, or a warning or error that the caller must not delete. After an error, the
  // target's value is unspecified. Throws ErrorException if character data is invalid in its encoding.
  virtual const ConversionResult* Convert(const SqlCData& source, SqlData& target) = 0;
};

}  // namespace Kovra::Support
