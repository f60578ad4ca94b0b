#pragma once

#include "DSI/Results/IResult.h"

namespace Kovra::DSI {

// The base of result sets that are read from the first row to the last. A product adds GetSelectColumns,
// Move, RetrieveData and CloseCursor.
class DSISimpleResultSet : public IResult {
 public:
  Type GetResultType() const override { return Type::ResultSet; }
  std::optional<std::uint64_t> GetRowCount() const override { return std::nullopt; }
};

}  // namespace Kovra::DSI
