#include "DSI/Client/DSIDataEngine.h"

#include "DSI/DSIException.h"
#include "Support/Tools/Trace.h"

namespace Kovra::DSI {

std::unique_ptr<IQueryExecutor> DSIDataEngine::PrepareCatalogFunction(CatalogCall) {
  KOVRA_THROW(DSIException(Support::DIAG_OPTL_FEAT_NOT_IMPLD, u"FuncNotSupported"));
}

}  // namespace Kovra::DSI
