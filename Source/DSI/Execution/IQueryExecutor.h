#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <stop_token>

#include "DSI/Execution/ParameterSets.h"
#include "DSI/Results/DSIResults.h"

namespace Kovra::DSI {

// One prepared SQL statement or catalog function. A statement handle owns the executor and calls it under the
// statement lock, so it needs no locking of its own. The only concurrent access is cancellation through the
// stop token.
class IQueryExecutor {
 public:
  virtual ~IQueryExecutor() = default;

  // Runs the query and makes its first result current. It may be called repeatedly. Errors are thrown, and
  // warnings are posted to the statement's listener.
  //
  // SQLCancel may request a stop on the token at any time, from another thread. Execute, or a later call that
  // reads the results, must then throw HY008 promptly. A std::stop_callback must neither block nor throw.
  virtual void Execute(std::stop_token stop) = 0;

  // Returns the results of the last execution. Before the first execution, they hold the metadata that
  // preparing has produced.
  virtual DSIResults& GetResults() = 0;
  // Returns the columns that an execution will produce, or null if there are none or they aren't known yet.
  virtual std::shared_ptr<const DSIResultSetColumns> GetPrepareMetadata();
  // Is called when the application closes the cursor.
  virtual void NotifyCursorClosed() {}

  // The remaining functions apply to queries with parameters.

  virtual std::uint16_t GetNumParams() { return 0; }
  // Registers the descriptions of the parameters, as far as the data source knows them. It is called after
  // preparing.
  virtual void PopulateParameters(IParameterRegistrar&) {}
  // Is called instead of PopulateParameters if the application describes the parameters itself. The
  // descriptions may be registered later; the registrar stays valid as long as this executor exists.
  virtual void SetParameterLookup(IParameterRegistrar&) {}

  // Like Execute, but runs all parameter sets, whose results together form one execution. A query without
  // parameters runs once, regardless of what the application has bound.
  virtual void ExecuteSets(const ParameterSets& sets, std::stop_token stop);

  // Some data sources learn the statuses of the sets and the output values only after the results have been
  // read. Their GetOutcome returns Pending or PendingWithInfo, and the ODBC layer then calls ContinueSets
  // each time it advances to the next result.
  enum class Outcome { Known = 0, Pending = 1, PendingWithInfo = 2 };
  virtual Outcome GetOutcome() { return Outcome::Known; }
  virtual void ContinueSets(const ParameterSets&) {}

  // Specifies when data-at-execution values (SQLPutData) arrive. With BeforeExecution, all of them are pushed
  // before ExecuteSets. With DuringExecution, ExecuteSets comes first, and the executor then requests the
  // values one by one through GetNextPushedParamRequested.
  enum class DataInputMode { BeforeExecution = 0, DuringExecution = 1 };
  virtual DataInputMode GetDataInputMode() { return DataInputMode::BeforeExecution; }
  struct PushedValue {
    std::uint64_t set;
    std::uint16_t parameter;
  };
  // Returns the next value that the executor needs, or nullopt if it needs no more. The values of one
  // parameter must be requested in the order of their sets.
  virtual std::optional<PushedValue> GetNextPushedParamRequested();
  // Delivers the next part of a value. Character and binary values may arrive in many parts, split at any
  // byte.
  virtual void PushParamData(std::uint64_t set, const IParameterSource& part);
  // Is called after the last value has been pushed.
  virtual void FinalizePushedParamData() {}
  // Discards the values that have been pushed.
  virtual void ClearPushedParamData() {}
};

}  // namespace Kovra::DSI
