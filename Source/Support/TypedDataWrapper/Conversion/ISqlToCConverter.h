#pragma once

#include "Support/TypedDataWrapper/Conversion/ConversionResult.h"

namespace Kovra::Support {

class SqlCData;
class SqlData;

// Converts the values of one column to one C type. SqlConverterFactory creates it once for each column
// binding, and the caller owns it. Not thread-safe.
class ISqlToCConverter {
 public:
  virtual ~ISqlToCConverter() = default;

  // Writes as much of the value as fits into the target's buffer. Sets the target's null flag and its
  // converted length, which is the untruncated length in bytes without a terminator. If the target has no
  // buffer, only those two are set. Every call starts at the beginning of the value; use DataWriter to
  // retrieve a value in parts.
  //
  // Returns null on success, or a warning or error that the caller must not delete. Throws ErrorException if
  // character data is invalid in its encoding.
  virtual const ConversionResult* Convert(const SqlData& source, SqlCData& target) = 0;
};

}  // namespace Kovra::Support
