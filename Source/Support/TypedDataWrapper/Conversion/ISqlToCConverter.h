#pragma once

#include "Support/TypedDataWrapper/Conversion/ConversionResult.h"

namespace Kovra::Support {

class SqlCData;
class SqlData;

// Turns the values of one column into one C type. Made once, when the application binds the column, and used
// by one thread at a time.
class ISqlToCConverter {
 public:
  virtual ~ISqlToCConverter() = default;

  // Writes the source's value into the target's buffer, never beyond its length, and sets the target's null
  // flag and converted length (the whole value's length in bytes, without a terminator, even when less was
  // written). A target without a buffer only gets the length. Answers what there is to tell, or null; the
  // result isn't the caller's to delete. Always starts at the beginning of the value: pieces are the caller's
  // business. Throws an ErrorException for text that is broken.
  virtual const ConversionResult* Convert(const SqlData& source, SqlCData& target) = 0;
};

}  // namespace Kovra::Support
