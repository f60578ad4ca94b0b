#pragma once

#include <cstdint>
#include <memory>
#include <stop_token>

#include "DSI/DSIResults.h"

namespace Kovra::DSI {

// One prepared SQL text. Used under the statement's lock.
class IQueryExecutor {
 public:
  virtual ~IQueryExecutor() = default;

  // Runs the query, again if it ran before, and makes the first of its results current. Errors are thrown,
  // warnings posted to the statement's listener.
  //
  // SQLCancel stops the token, from another thread and at any time. Execute, and whoever reads the results
  // afterwards, then throw HY008 soon. What a std::stop_callback does must neither wait nor throw.
  virtual void Execute(std::stop_token stop) = 0;

  // The results of the last execution; before the first one, what preparing has learnt of them.
  virtual DSIResults& GetResults() = 0;
  // The columns that an execution will give; null when it gives none or they aren't known yet.
  virtual std::shared_ptr<const DSIResultSetColumns> GetPrepareMetadata();
  virtual std::uint16_t GetNumParams() { return 0; }
  // The application closed the results.
  virtual void NotifyCursorClosed() {}
};

}  // namespace Kovra::DSI
