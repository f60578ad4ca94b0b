#pragma once

#include <cstdint>
#include <vector>

#include "DSI/Results/DSIColumn.h"

namespace Kovra::DSI {

// The columns of a result set, counted from 0. Filled once, then shared as const: the result, the cursor and
// the row descriptor hold it together.
class DSIResultSetColumns {
 public:
  void AddColumn(DSIColumn column) { m_columns.push_back(std::move(column)); }

  std::uint16_t GetColumnCount() const { return static_cast<std::uint16_t>(m_columns.size()); }
  // Throws a DSIException for a column that isn't there.
  const DSIColumn& GetColumn(std::uint16_t index) const;
  // The first of that name, in that case.
  const DSIColumn& GetColumn(const Support::kovra_wstring& name) const {
    return GetColumn(GetColumnIndex(name));
  }
  std::uint16_t GetColumnIndex(const Support::kovra_wstring& name) const;

  // Logs every column at trace level. A null logger is allowed.
  void LogColumns(Support::ILogger* log) const;

 private:
  std::vector<DSIColumn> m_columns;
};

}  // namespace Kovra::DSI
