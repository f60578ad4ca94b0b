/*
 * Raises the error shared by the row and cursor functions of a row-count result.
 */
#include "DSI/Client/DSIRowCountResult.h"

#include "DSI/Core/DSIException.h"
#include "Support/Tools/Trace.h"

namespace Kovra::DSI {

void DSIRowCountResult::ThrowNoRows() {
  KOVRA_THROW(DSIException(u"CannotPerformCursorOrDataRetrievalOperationOnRowCountResult"));
}

}  // namespace Kovra::DSI
