#pragma once

#include "DSI/IDataEngine.h"

namespace Kovra::DSI {

// The data engine that products derive from; they add Prepare.
class DSIDataEngine : public IDataEngine {
 public:
  std::unique_ptr<IQueryExecutor> PrepareCatalogFunction(CatalogCall call) override;
};

}  // namespace Kovra::DSI
