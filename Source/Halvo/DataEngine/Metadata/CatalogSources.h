#pragma once

#include <memory>

#include "DSI/Client/DSIDataEngine.h"
#include "Halvo/Core/HVStatement.h"

// The rows of the catalog functions that Drill has an answer to.
namespace Kovra::Halvo {

// Waits for the server's whole answer. Null for a function whose result is empty.
std::unique_ptr<DSI::DSIMetadataSource> CreateCatalogSource(HVStatement& statement,
                                                            const DSI::MetadataRequest& request);

std::unique_ptr<DSI::DSIMetadataSource> CreateColumnsSource(HVStatement& statement,
                                                            const DSI::MetadataRequest& request);
std::unique_ptr<DSI::DSIMetadataSource> CreateTypeInfoSource(const DSI::MetadataRequest& request);

}  // namespace Kovra::Halvo
