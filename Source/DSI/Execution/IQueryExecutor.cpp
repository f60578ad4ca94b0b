/*
 * Implements the defaults for executors without parameters, where requesting or pushing a value
 * throws.
 */
#include "DSI/Execution/IQueryExecutor.h"

#include "DSI/Core/DSIException.h"

namespace Kovra::DSI {

std::shared_ptr<const DSIResultSetColumns> IQueryExecutor::GetPrepareMetadata() {
  const IResult* result = GetResults().GetCurrentResult();
  return result ? result->GetSelectColumns() : nullptr;
}

// Runs the query once, however many sets there are, and then marks them all Success. If Execute
// throws, no status is set.
void IQueryExecutor::ExecuteSets(const ParameterSets& sets, std::stop_token stop) {
  Execute(std::move(stop));
  sets.statuses.SetAllStatuses(IParameterSetStatuses::Status::Success);
}

std::optional<IQueryExecutor::PushedValue> IQueryExecutor::GetNextPushedParamRequested() {
  throw DSIException(u"FuncNotSupported");
}

void IQueryExecutor::PushParamData(std::uint64_t, const IParameterSource&) {
  throw DSIException(u"FuncNotSupported");
}

}  // namespace Kovra::DSI
