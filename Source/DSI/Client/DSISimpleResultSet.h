#pragma once

#include <vector>

#include "DSI/IResult.h"

namespace Kovra::DSI {

// The base of result sets that are read from the first row to the last. A product adds GetSelectColumns,
// Move, RetrieveData and CloseCursor.
class DSISimpleResultSet : public IResult {
 public:
  Type GetResultType() const override { return Type::ResultSet; }
  std::optional<std::uint64_t> GetRowCount() const override { return std::nullopt; }
  void SetDataNeeded(std::uint16_t column, bool needed) override;

 protected:
  // False for columns that nobody asked for.
  bool IsDataNeeded(std::uint16_t column) const {
    return column < m_isDataNeeded.size() && m_isDataNeeded[column];
  }

 private:
  std::vector<bool> m_isDataNeeded;
};

}  // namespace Kovra::DSI
