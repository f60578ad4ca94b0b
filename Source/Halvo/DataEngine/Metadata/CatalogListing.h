#pragma once

#include "DSI/Client/DSIDataEngine.h"
#include "Halvo/Core/HVStatement.h"
#include "Halvo/DataEngine/Metadata/RecordMetadataSource.h"

// What a Drill server has: each function asks it and waits for the whole answer. They take the server's
// metadata calls or, where there are none or the settings want something else, queries over
// INFORMATION_SCHEMA; the records are the same, in the order that ODBC wants.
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
