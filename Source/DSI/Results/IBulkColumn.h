#pragma once

#include <cstdint>

namespace Kovra::Support {
struct SqlToCBulkSource;
}

namespace Kovra::DSI {

// The destination of one bound column during a bulk fetch. The caller of IResult::BulkFetch owns it, and the
// result may use it only during that call.
class IBulkColumn {
 public:
  virtual ~IBulkColumn() = default;
  // Returns the index of the result column, counted from 0.
  virtual std::uint16_t GetColumnIndex() const = 0;
  // Converts the next rows of the column into the application's buffers and returns their number. It keeps no
  // reference to `source`. Conversion errors of single values are reported to the application as diagnostics,
  // not thrown.
  virtual std::uint32_t Convert(const Support::SqlToCBulkSource& source) = 0;
};

}  // namespace Kovra::DSI
