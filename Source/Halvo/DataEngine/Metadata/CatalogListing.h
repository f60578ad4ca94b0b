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

}  // namespace Kovra::Halvo::CatalogListing
