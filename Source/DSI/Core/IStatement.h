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

// The data source's part of a statement handle. The handle owns this object, and its IConnection outlives it.
// The ODBC layer holds the statement lock when it calls CreateDataEngine. Any thread may read and set the
// properties.
class IStatement : public IWarningSource, public IAttributeSource {
 public:
  // Creates an engine that prepares SQL statements and catalog functions. The statement must outlive it.
  virtual std::unique_ptr<IDataEngine> CreateDataEngine() = 0;
  virtual IConnection& GetParentConnection() = 0;
  virtual Support::ILogger& GetLog() = 0;

  // Is called first with the cursor name that the ODBC layer generates, then with each name that the
  // application sets.
  virtual void OnCursorNameChanged(const Support::kovra_wstring& /*name*/) {}

  // Starts the time that SQL_ATTR_QUERY_TIMEOUT gives to an ODBC call. The ODBC layer calls this function
  // under the statement lock, before it prepares or executes anything. ExecuteBatch calls it for each
  // statement, and a data source may call it when a fetch waits for rows.
  virtual void StartTimeout() {}

  // Executes SQL statements in order. They must have no parameters and produce no result set. Errors are
  // returned in the result, and warnings go to the warning listener as they occur. The batch continues after
  // an error unless DSI_CONN_BATCH_FLAGS contains kBatchStopsAtError.
  //
  // Once a stop is requested, no further statement starts. If statements remain, the result ends with a
  // failed entry: the error of the statement that was running, or otherwise HY008.
  BatchResult ExecuteBatch(const std::vector<Support::kovra_wstring>& statements, std::stop_token stop = {});
};

}  // namespace Kovra::DSI
