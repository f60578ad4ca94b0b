#pragma once

#include "DSI/Client/DSIDataEngine.h"
#include "Halvo/Core/HVStatement.h"
#include "Halvo/DataEngine/HVResultSet.h"
#include "Halvo/DataEngine/Metadata/CatalogSources.h"
#include "Halvo/DataEngine/SqlText.h"

namespace Kovra::Halvo {

// Prepares statements and catalog functions for a Drill server. It determines a statement's columns for
// SQLPrepare. The statement's QueryManager owns it and calls it under the statement's lock.
class HVDataEngine : public DSI::DSIDataEngine {
 public:
  explicit HVDataEngine(HVStatement& statement) : DSIDataEngine(statement), m_statement(statement) {}

  std::unique_ptr<DSI::IQueryExecutor> Prepare(const Support::kovra_wstring& text, Purpose purpose,
                                               std::stop_token stop) override;

 private:
  std::unique_ptr<DSI::DSIMetadataSource> MakeNewMetadataTable(const DSI::MetadataRequest& request) override {
    return CreateCatalogSource(m_statement, request);
  }

  std::unique_ptr<HVResultSet> CreateResult(const Support::kovra_wstring& sql) const;
  void Describe(HVResultSet& result, const std::stop_token& stop) const;
  void DetermineColumns(HVResultSet& result, const std::stop_token& stop) const;
  bool IsValidQuery(const Support::kovra_wstring& sql, const std::stop_token& stop) const;

  HVStatement& m_statement;
};

}  // namespace Kovra::Halvo
