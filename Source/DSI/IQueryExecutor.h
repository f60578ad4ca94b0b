#pragma once

#include <cstdint>
#include <memory>

#include "DSI/DSIResults.h"

namespace Kovra::DSI {

// One prepared SQL text. Used under the statement's lock, but for CancelExecute.
class IQueryExecutor {
 public:
  virtual ~IQueryExecutor() = default;

  // Runs the query, again if it ran before, and makes the first of its results current. Errors are thrown,
  // warnings posted to the statement's listener.
  virtual void Execute() = 0;
  // Ends Execute and the reading of its results soon; they then throw HY008. Comes from any thread at any
  // time and never waits.
  virtual void CancelExecute() = 0;
  // Forgets that, before the next execution.
  virtual void ClearCancel() = 0;

  // The results of the last execution; before the first one, what preparing has learnt of them.
  virtual DSIResults& GetResults() = 0;
  // The columns that an execution will give; null when it gives none or they aren't known yet.
  virtual std::shared_ptr<const DSIResultSetColumns> GetPrepareMetadata();
  virtual std::uint16_t GetNumParams() { return 0; }
  // The application closed the results.
  virtual void NotifyCursorClosed() {}
};

}  // namespace Kovra::DSI
