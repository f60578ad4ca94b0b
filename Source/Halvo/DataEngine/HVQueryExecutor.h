#pragma once

#include "DSI/Execution/IQueryExecutor.h"
#include "Halvo/DataEngine/HVResultSet.h"

namespace Kovra::Halvo {

// Executes a prepared Drill statement any number of times. It owns the statement's only result set. The ODBC
// statement owns the executor and calls it under the statement's lock.
class HVQueryExecutor : public DSI::IQueryExecutor {
 public:
  explicit HVQueryExecutor(std::unique_ptr<HVResultSet> result) : m_result(*result) {
    m_results.AddResult(std::move(result));
  }

  void Execute(std::stop_token stop) override {
    m_results.Reset();
    m_result.Execute(std::move(stop));
  }
  DSI::DSIResults& GetResults() override { return m_results; }

 private:
  DSI::DSIResults m_results;
  HVResultSet& m_result;  // owned by m_results
};

}  // namespace Kovra::Halvo
