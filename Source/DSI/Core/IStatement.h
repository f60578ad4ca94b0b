#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <stop_token>
#include <vector>

#include "DSI/Core/IPropertySource.h"
#include "DSI/Core/IWarningSource.h"
#include "DSI/Execution/Batch.h"
#include "Support/AttributeData.h"
#include "Support/ILogger.h"

namespace Kovra::DSI {

class IConnection;
class IDataEngine;

// The data source's side of a statement handle, which owns it and whose lock is held while it creates
// something. Properties may be read and set from any thread.
class IStatement : public IWarningSource, public IAttributeSource {
 public:
  virtual std::unique_ptr<IDataEngine> CreateDataEngine() = 0;
  virtual IConnection& GetParentConnection() = 0;
  virtual Support::ILogger& GetLog() = 0;

  // Told of the name that the ODBC layer has made for the cursor, then of each that the application sets.
  virtual void OnCursorNameChanged(const Support::kovra_wstring& /*name*/) {}

  // Executes texts without parameters that give no rows, one after the other. Their errors are in the result;
  // warnings go to the listener while the batch runs. It goes on after a text that failed, unless the
  // connection's DSI_CONN_BATCH_FLAGS have 1. Once the token is stopped no further statement starts, and the
  // result ends with a failed entry: HY008, unless the running statement has failed.
  BatchResult ExecuteBatch(const std::vector<Support::kovra_wstring>& texts, std::stop_token stop = {});
};

}  // namespace Kovra::DSI
