#pragma once

#include "DSI/Client/Metadata/DSIMetadataSource.h"
#include "DSI/Core/IStatement.h"
#include "DSI/Execution/IDataEngine.h"

namespace Kovra::DSI {

// A call of a catalog function, in the form that a data source receives.
struct MetadataRequest {
  CatalogFunction function;
  MetadataRestrictions restrictions;
  bool argumentsAreIdentifiers;  // if true, the restrictions are identifiers instead of patterns
  bool isOdbc3;
  std::stop_token stop;  // cancels the request; see IQueryExecutor::Execute
};

// The base class for a data source's engine. IDataEngine describes its ownership and thread safety. This
// class implements the columns, arguments and filtering of the catalog functions. A subclass implements
// Prepare, and supplies the catalog rows through MakeNewMetadataTable.
class DSIDataEngine : public IDataEngine {
 public:
  explicit DSIDataEngine(IStatement& statement);

  std::unique_ptr<IQueryExecutor> PrepareCatalogFunction(CatalogCall call) override;

 protected:
  // Returns the rows of a catalog function, or null if there are none. It may wait for the server.
  virtual std::unique_ptr<DSIMetadataSource> MakeNewMetadataTable(const MetadataRequest&) { return nullptr; }
  // Creates the filter for one argument. A data source with different matching rules overrides it.
  virtual std::shared_ptr<const DSIMetadataFilter> MakeNewMetadataFilter(
      const MetadataFilterArgument& argument) {
    return CreateMetadataFilter(argument);
  }

 private:
  class CatalogExecutor;
  std::unique_ptr<IResult> MakeNewMetadataResult(const CatalogCall& call, std::stop_token stop);
  // Creates the filters for the call's arguments, and fills `restrictions` for the data source.
  MetadataFilters MakeFilters(const CatalogCall& call, bool filtersRows, MetadataRestrictions& restrictions);
  // Returns whether the values of a result are converted for OLE DB. An OLE DB client always gets OLE DB's
  // columns, but it gets converted values only if the arguments are identifiers.
  bool IsForOleDb(const CatalogCall& call) const { return m_client.isOleDb && call.argumentsAreIdentifiers; }

  IStatement& m_statement;
  const CatalogClient m_client;
};

}  // namespace Kovra::DSI
