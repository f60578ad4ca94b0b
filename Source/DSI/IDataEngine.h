#pragma once

#include <memory>

#include "DSI/IQueryExecutor.h"
#include "Support/kovra_wstring.h"

namespace Kovra::DSI {

// Turns SQL text into something that can be executed. Belongs to a statement handle and is used under its
// lock. It outlives its executors.
class IDataEngine {
 public:
  enum class Purpose {
    Prepare,       // the columns are wanted before the first execution
    DirectExecute  // executed at once, and only once
  };

  virtual ~IDataEngine() = default;
  virtual std::unique_ptr<IQueryExecutor> Prepare(const Support::kovra_wstring& sql, Purpose purpose) = 0;
};

}  // namespace Kovra::DSI
