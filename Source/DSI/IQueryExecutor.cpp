/*
 * Derives the columns known after preparing from the current result, and gives null without one.
 */
#include "DSI/IQueryExecutor.h"

namespace Kovra::DSI {

std::shared_ptr<const DSIResultSetColumns> IQueryExecutor::GetPrepareMetadata() {
  const IResult* result = GetResults().GetCurrentResult();
  return result ? result->GetSelectColumns() : nullptr;
}

}  // namespace Kovra::DSI
