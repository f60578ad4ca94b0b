#pragma once

#include <memory>
#include <stop_token>

#include "DSI/Execution/CatalogFunction.h"
#include "DSI/Execution/IQueryExecutor.h"
#include "Support/kovra_wstring.h"

namespace Kovra::DSI {

// Turns a SQL statement or a catalog function into an IQueryExecutor. A statement handle owns the engine and
// calls it under the statement lock. The engine outlives the executors that it creates.
class IDataEngine {
 public:
  enum class Purpose {
    Prepare,       // SQLPrepare: the application may request the columns before executing
    DirectExecute  // SQLExecDirect: the statement is executed immediately, and only once
  };

  virtual ~IDataEngine() = default;
  // Prepares a SQL statement. Throws HY008 if a stop is requested while it waits for the server; see
  // IQueryExecutor::Execute.
  virtual std::unique_ptr<IQueryExecutor> Prepare(const Support::kovra_wstring& sql, Purpose purpose,
                                                  std::stop_token stop) = 0;
  // Prepares a catalog function. The executor produces one result set, with the columns that ODBC defines for
  // the function. Its Execute waits for the complete response, so fetching neither blocks nor fails.
  virtual std::unique_ptr<IQueryExecutor> PrepareCatalogFunction(CatalogCall call) = 0;
};

}  // namespace Kovra::DSI
