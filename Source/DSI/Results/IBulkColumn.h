#pragma once

#include <cstdint>

namespace Kovra::Support {
struct SqlToCBulkSource;
}

namespace Kovra::DSI {

// A column of a rowset, while a result writes many rows of it at once. It belongs to the caller of BulkFetch.
class IBulkColumn {
 public:
  virtual ~IBulkColumn() = default;
  virtual std::uint16_t GetColumnIndex() const = 0;  // from 0
  // Brings the next rows of the column to the application and answers how many. The source is free again when
  // this returns. What is wrong with single values is told to the application, not to the result.
  virtual std::uint32_t Convert(const Support::SqlToCBulkSource& source) = 0;
};

}  // namespace Kovra::DSI
