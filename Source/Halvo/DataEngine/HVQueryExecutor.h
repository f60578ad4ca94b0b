#pragma once

#include "DSI/Execution/IDataEngine.h"
#include "Halvo/DataEngine/HVResultSet.h"

namespace Kovra::Halvo {

// Executes a prepared Drill statement any number of times. It owns the statement's only result set. The ODBC
// statement owns the executor and calls it under the statement's lock.
class HVQueryExecutor : public DSI::IQueryExecutor {
 public:
  HVQueryExecutor(HVStatement& statement, std::unique_ptr<HVResultSet> result,
                  DSI::IDataEngine::Purpose purpose)
      : m_statement(statement), m_purpose(purpose), m_result(*result) {
    m_results.AddResult(std::move(result));
  }

  void Execute(std::stop_token stop) override {
    // SQLExecDirect has a single time limit, which HVDataEngine::Prepare has started.
    if (m_purpose == DSI::IDataEngine::Purpose::Prepare) m_statement.StartTimeout();
    m_results.Reset();
    m_result.Execute(std::move(stop));
  }
  DSI::DSIResults& GetResults() override { return m_results; }

 private:
  HVStatement& m_statement;
  const DSI::IDataEngine::Purpose m_purpose;
  DSI::DSIResults m_results;
  HVResultSet& m_result;  // owned by m_results
};

}  // namespace Kovra::Halvo
