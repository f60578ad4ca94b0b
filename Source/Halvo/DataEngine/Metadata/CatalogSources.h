#pragma once

#include <memory>

#include "DSI/Client/DSIDataEngine.h"
#include "Halvo/Core/HVStatement.h"

// Creates the row sources of the catalog functions that Drill supports.
namespace Kovra::Halvo {

// Creates the source for any catalog function, waiting for the server's complete response. Returns null for a
// function that Drill doesn't support, such as SQLPrimaryKeys, whose result is then empty.
std::unique_ptr<DSI::DSIMetadataSource> CreateCatalogSource(HVStatement& statement,
                                                            const DSI::MetadataRequest& request);

// Creates the source for SQLColumns.
std::unique_ptr<DSI::DSIMetadataSource> CreateColumnsSource(HVStatement& statement,
                                                            const DSI::MetadataRequest& request);
// Creates the source for SQLGetTypeInfo, without a request to the server.
std::unique_ptr<DSI::DSIMetadataSource> CreateTypeInfoSource(const DSI::MetadataRequest& request);

}  // namespace Kovra::Halvo
