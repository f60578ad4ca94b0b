#pragma once

#include "DSI/Results/IResult.h"

namespace Kovra::DSI {

// The base class for forward-only result sets. IResult describes its ownership and thread safety. A subclass
// must implement GetSelectColumns, Move, RetrieveData and CloseCursor.
class DSISimpleResultSet : public IResult {
 public:
  Type GetResultType() const override { return Type::ResultSet; }
  std::optional<std::uint64_t> GetRowCount() const override { return std::nullopt; }
};

}  // namespace Kovra::DSI
