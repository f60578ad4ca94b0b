#pragma once

#include <cstdint>
#include <vector>

#include "DSI/Results/DSIColumn.h"

namespace Kovra::DSI {

// The columns of a result set, indexed from 0. The data source fills the list once and then shares it as
// const between the result, the cursor and the implementation row descriptor. From then on, any thread may
// read it.
class DSIResultSetColumns {
 public:
  void AddColumn(DSIColumn column) { m_columns.push_back(std::move(column)); }

  std::uint16_t GetColumnCount() const { return static_cast<std::uint16_t>(m_columns.size()); }
  // Returns the column at the index. Throws DSIException if the index is out of range.
  const DSIColumn& GetColumn(std::uint16_t index) const;
  // Returns the first column with this name, compared case-sensitively. Throws DSIException if there is none.
  const DSIColumn& GetColumn(const Support::kovra_wstring& name) const {
    return GetColumn(GetColumnIndex(name));
  }
  // Like GetColumn, but returns the index of the column.
  std::uint16_t GetColumnIndex(const Support::kovra_wstring& name) const;

  // Logs every column at trace level. A null logger is allowed.
  void LogColumns(Support::ILogger* log) const;

 private:
  std::vector<DSIColumn> m_columns;
};

}  // namespace Kovra::DSI
