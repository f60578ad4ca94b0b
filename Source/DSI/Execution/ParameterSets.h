#pragma once

#include <cstdint>
#include <span>

#include "DSI/Execution/IParameterSource.h"

namespace Kovra::DSI {

// Iterates once, in order, over the parameter sets of an execution. Sets are numbered from 1, like the rows
// of diagnostic records. Sets that the application excludes with SQL_PARAM_IGNORE are skipped and have no
// number. Errors and warnings use these numbers too; the ODBC layer translates them for the application.
class IParameterSetIterator {
 public:
  virtual ~IParameterSetIterator() = default;

  // Advances to the next set. Returns false after the last one. An input iterator reads and converts the
  // application's values; it throws if one is invalid, which ends the execution. An output iterator first
  // writes the previous set's values to the application.
  virtual bool MoveToNextSet() = 0;
  // Returns the input or output parameters in ascending order. The same objects are reused for every set.
  virtual std::span<IParameterSource* const> GetParameters() const = 0;
};

// Records the outcome of each parameter set. The ODBC layer copies it to the application's parameter status
// array.
class IParameterSetStatuses {
 public:
  enum class Status { Success = 0, SuccessWithInfo = 1, Unused = 2, Unavailable = 3, Error = 4 };

  virtual ~IParameterSetStatuses() = default;
  virtual std::uint64_t GetSetCount() const = 0;
  virtual Status GetStatus(std::uint64_t set) const = 0;
  // Records the status of a set. Error is never overwritten, and Success doesn't overwrite SuccessWithInfo.
  // Call this before advancing to the next set: advancing may throw after this set has been executed.
  virtual void SetStatus(std::uint64_t set, Status status) = 0;
  virtual void SetAllStatuses(Status status) = 0;
};

// The parameter sets of one execution. The ODBC layer owns the three objects. The executor uses them during
// ExecuteSets and ContinueSets, under the statement lock.
struct ParameterSets {
  IParameterSetIterator& inputs;
  IParameterSetIterator& outputs;
  IParameterSetStatuses& statuses;
};

}  // namespace Kovra::DSI
