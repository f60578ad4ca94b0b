#pragma once

#include <memory>
#include <stop_token>

#include "DSI/Execution/CatalogFunction.h"
#include "DSI/Execution/IQueryExecutor.h"
#include "Support/kovra_wstring.h"

namespace Kovra::DSI {

// Turns SQL text or a catalog function into something that can be executed. Belongs to a statement handle and
// is used under its lock. It outlives its executors.
class IDataEngine {
 public:
  enum class Purpose {
    Prepare,       // the columns are wanted before the first execution
    DirectExecute  // executed at once, and only once
  };

  virtual ~IDataEngine() = default;
  // The token ends what this waits for, with HY008; see IQueryExecutor::Execute.
  virtual std::unique_ptr<IQueryExecutor> Prepare(const Support::kovra_wstring& sql, Purpose purpose,
                                                  std::stop_token stop) = 0;
  // Executing it gives one result set, with the columns that ODBC names for the function, and waits for the
  // whole answer: no row comes late or fails.
  virtual std::unique_ptr<IQueryExecutor> PrepareCatalogFunction(CatalogCall call) = 0;
};

}  // namespace Kovra::DSI
