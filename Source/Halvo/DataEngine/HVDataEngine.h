#pragma once

#include "DSI/Client/DSIDataEngine.h"
#include "Halvo/Core/HVStatement.h"
#include "Halvo/DataEngine/HVResultSet.h"
#include "Halvo/DataEngine/Metadata/CatalogSources.h"
#include "Halvo/DataEngine/SqlText.h"

namespace Kovra::Halvo {

// Prepares SQL text for a Drill server: learns what columns it will give, if somebody wants to know, and
// rewrites it where the settings ask for that.
class HVDataEngine : public DSI::DSIDataEngine {
 public:
  explicit HVDataEngine(HVStatement& statement) : DSIDataEngine(statement), m_statement(statement) {}

  std::unique_ptr<DSI::IQueryExecutor> Prepare(const Support::kovra_wstring& sql, Purpose purpose,
                                               std::stop_token stop) override;

 private:
  std::unique_ptr<DSI::DSIMetadataSource> MakeNewMetadataTable(const DSI::MetadataRequest& request) override {
    return CreateCatalogSource(m_statement, request);
  }

  std::unique_ptr<HVResultSet> CreateResult(const Support::kovra_wstring& sql) const;
  void Describe(HVResultSet& result, Purpose purpose, const std::stop_token& stop) const;
  void LearnColumns(HVResultSet& result, const std::stop_token& stop) const;
  bool IsValidQuery(const Support::kovra_wstring& sql, const std::stop_token& stop) const;

  HVStatement& m_statement;
};

}  // namespace Kovra::Halvo
