#pragma once

#include "DSI/Execution/IQueryExecutor.h"
#include "Halvo/DataEngine/HVResultSet.h"

namespace Kovra::Halvo {

// A query with its only result, which it runs as often as it is asked to.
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
  HVResultSet& m_result;  // one of them
};

}  // namespace Kovra::Halvo
