#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <vector>

#include "DSI/Results/IResult.h"

namespace Kovra::DSI {

// Owns the results of one execution, in order, and tracks the current one. It belongs to an IQueryExecutor
// and is used under the statement lock.
class DSIResults {
 public:
  void AddResult(std::unique_ptr<IResult> result) { m_results.push_back(std::move(result)); }
  void Clear() {
    m_results.clear();
    m_position = 0;
  }

  std::size_t GetCount() const { return m_results.size(); }
  // Returns the current result, or null after the last one.
  IResult* GetCurrentResult() const {
    return m_position < m_results.size() ? m_results[m_position].get() : nullptr;
  }
  // Advances to the next result. Returns false if there is none.
  bool MoveToNextResult() {
    if (m_position < m_results.size()) ++m_position;
    return m_position < m_results.size();
  }
  // Returns true if every result is a row count of zero, or if there are no results.
  bool HasOnlyZeroRowCounts() const {
    return std::ranges::all_of(m_results, [](const auto& result) {
      return result->GetResultType() != IResult::Type::ResultSet && result->GetRowCount() == 0;
    });
  }
  // Makes the first result current again.
  void Reset() { m_position = 0; }

 private:
  std::vector<std::unique_ptr<IResult>> m_results;
  std::size_t m_position = 0;
};

}  // namespace Kovra::DSI
