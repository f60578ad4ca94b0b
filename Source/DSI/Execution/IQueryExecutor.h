#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <stop_token>

#include "DSI/Execution/ParameterSets.h"
#include "DSI/Results/DSIResults.h"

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
  // The application closed the results.
  virtual void NotifyCursorClosed() {}

  // The rest is for queries with parameters.

  virtual std::uint16_t GetNumParams() { return 0; }
  // After preparing: describes the parameters as far as the data source knows them,
  virtual void PopulateParameters(IParameterRegistrar&) {}
  // or, if the application wants to do that alone, only learns where its descriptions will be. They may come
  // later, and the registrar lives as long as this object.
  virtual void SetParameterLookup(IParameterRegistrar&) {}

  // As Execute, for all parameter sets together: their results are those of one execution. Without parameters
  // the query runs once, whatever the application has bound.
  virtual void ExecuteSets(const ParameterSets& sets, std::stop_token stop);

  // Some data sources know the outcome of all sets, and the output values, only after the results. They are
  // then asked after each step to another result.
  enum class Outcome { Known = 0, Pending = 1, PendingWithInfo = 2 };
  virtual Outcome GetOutcome() { return Outcome::Known; }
  virtual void ContinueSets(const ParameterSets&) {}

  // Values that the application sends in pieces when the execution has begun. Either all come before
  // ExecuteSets, or that comes first, and then the executor asks for one after the other; a parameter's
  // values must be asked for in the order of their sets.
  enum class DataInputMode { BeforeExecution = 0, DuringExecution = 1 };
  virtual DataInputMode GetDataInputMode() { return DataInputMode::BeforeExecution; }
  struct PushedValue {
    std::uint64_t set;
    std::uint16_t parameter;
  };
  virtual std::optional<PushedValue> GetNextPushedParamRequested();  // not set when it needs no more
  // The next piece of a value. Text and bytes may come in many pieces, which end anywhere.
  virtual void PushParamData(std::uint64_t set, const IParameterSource& piece);
  virtual void FinalizePushedParamData() {}  // all values are there
  virtual void ClearPushedParamData() {}     // they aren't wanted any more
};

}  // namespace Kovra::DSI
