#pragma once

#include "DSI/Client/Metadata/DSIMetadataSource.h"
#include "DSI/Core/IStatement.h"
#include "DSI/Execution/IDataEngine.h"

namespace Kovra::DSI {

// A catalog function as a data source gets it.
struct MetadataRequest {
  CatalogFunction function;
  MetadataRestrictions restrictions;
  bool argumentsAreIdentifiers;  // the restrictions are names, not patterns
  bool isOdbc3;
  std::stop_token stop;  // ends what the data source waits for; see IQueryExecutor::Execute
};

// The data engine that products derive from. They add Prepare, and what they know of their catalog.
class DSIDataEngine : public IDataEngine {
 public:
  explicit DSIDataEngine(IStatement& statement);

  std::unique_ptr<IQueryExecutor> PrepareCatalogFunction(CatalogCall call) override;

 protected:
  // The rows of a catalog function; null when there are none. May wait for them.
  virtual std::unique_ptr<DSIMetadataSource> MakeNewMetadataTable(const MetadataRequest&) { return nullptr; }
  // For products whose rows are selected in another way.
  virtual std::shared_ptr<const DSIMetadataFilter> MakeNewMetadataFilter(
      const MetadataFilterArgument& argument) {
    return CreateMetadataFilter(argument);
  }

 private:
  class CatalogExecutor;
  std::unique_ptr<IResult> MakeNewMetadataResult(const CatalogCall& call, std::stop_token stop);
  MetadataFilters MakeFilters(const CatalogCall& call, bool filtersRows, MetadataRestrictions& restrictions);
  // The columns of the results are OLE DB's for its layer in any case, the values only with this flag.
  bool IsForOleDb(const CatalogCall& call) const { return m_client.isOleDb && call.argumentsAreIdentifiers; }

  IStatement& m_statement;
  const CatalogClient m_client;
};

}  // namespace Kovra::DSI
