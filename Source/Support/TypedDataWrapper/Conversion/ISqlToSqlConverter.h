#pragma once

#include "Support/TypedDataWrapper/Conversion/ConversionResult.h"

namespace Kovra::Support {

class SqlData;

// Turns values of one SQL type into values of another one, or of the same with another length, precision or
// encoding. Made once for both types. Any number of threads may use it at once, unless it re-encodes text.
class ISqlToSqlConverter {
 public:
  virtual ~ISqlToSqlConverter() = default;

  // Stores the source's value in the target: its null flag, its value and its length. Answers what there is
  // to tell, or null; the result isn't the caller's to delete. After an error the target's value means
  // nothing; text and bytes are empty. Throws an ErrorException for text that is broken in its encoding.
  virtual const ConversionResult* Convert(const SqlData& source, SqlData& target) = 0;
};

}  // namespace Kovra::Support
