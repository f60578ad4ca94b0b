#include "DSI/Client/DSIRowCountResult.h"

#include "DSI/DSIException.h"
#include "Support/Tools/Trace.h"

namespace Kovra::DSI {

void DSIRowCountResult::ThrowNoRows() {
  KOVRA_THROW(DSIException(u"CannotPerformCursorOrDataRetrievalOperationOnRowCountResult"));
}

}  // namespace Kovra::DSI
