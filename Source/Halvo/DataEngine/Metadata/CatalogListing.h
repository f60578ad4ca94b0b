#pragma once

#include "DSI/Client/DSIDataEngine.h"
#include "Halvo/Core/HVStatement.h"
#include "Halvo/DataEngine/Metadata/RecordMetadataSource.h"

// Lists the catalogs, schemas, tables and columns of a Drill server. Each function waits for the complete
// response, and returns the records in the order that ODBC requires. It uses the server's metadata requests
// if possible. It queries INFORMATION_SCHEMA instead if the server lacks them, or if GetMetadataWithQueries,
// IncludedSchemas or ExcludedSchemas requires it.
namespace Kovra::Halvo::CatalogListing {

Records<Drill::meta::CatalogMetadata> ListCatalogs(HVStatement& statement,
                                                   const DSI::MetadataRequest& request);
Records<Drill::meta::SchemaMetadata> ListSchemas(HVStatement& statement, const DSI::MetadataRequest& request);
Records<Drill::meta::TableMetadata> ListTables(HVStatement& statement, const DSI::MetadataRequest& request);
Records<Drill::meta::ColumnMetadata> ListColumns(HVStatement& statement, const DSI::MetadataRequest& request);

// Returns one record for each of Drill's table types, without a request to the server.
Records<Drill::meta::TableMetadata> ListTableTypes();
// Returns a table's type, spelled as in ListTableTypes.
std::optional<std::string_view> GetTableType(const Drill::meta::TableMetadata& table);

}  // namespace Kovra::Halvo::CatalogListing
