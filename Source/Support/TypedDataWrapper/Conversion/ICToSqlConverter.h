#pragma once

#include "Support/TypedDataWrapper/Conversion/ConversionResult.h"

namespace Kovra::Support {

class SqlCData;
class SqlData;

// Turns the application's values into values of one parameter's SQL type. Made once for a C type and a SQL
// type, and used by one thread at a time.
class ICToSqlConverter {
 public:
  virtual ~ICToSqlConverter() = default;

  // Reads the value that the source points at, of which text and bytes are as long as the source's length
  // says, and stores it in the target: its null flag, its value and its length. Answers what there is to
  // tell, or null; the result isn't the caller's to delete. After an error the target's value means nothing.
  // Throws an ErrorException for text that is broken in its encoding.
  virtual const ConversionResult* Convert(const SqlCData& source, SqlData& target) = 0;
};

}  // namespace Kovra::Support
