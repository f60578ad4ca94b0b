#pragma once

#include <cstdint>
#include <span>

#include "DSI/Execution/IParameterSource.h"

namespace Kovra::DSI {

// Goes through the parameter sets of an execution, once and in order. Sets count from 1, like the rows of
// diagnostics; those that the application leaves out don't count.
class IParameterSetIterator {
 public:
  virtual ~IParameterSetIterator() = default;

  // False after the last set. For input, this reads and converts the application's values; when one of them
  // is wrong it throws, which ends the execution. For output, it first writes those of the set before.
  virtual bool MoveToNextSet() = 0;
  // Those of this direction, in ascending order: the same objects for every set.
  virtual std::span<IParameterSource* const> GetParameters() const = 0;
};

// What has become of each set.
class IParameterSetStatuses {
 public:
  enum class Status { Success = 0, SuccessWithInfo = 1, Unused = 2, Unavailable = 3, Error = 4 };

  virtual ~IParameterSetStatuses() = default;
  virtual std::uint64_t GetSetCount() const = 0;
  virtual Status GetStatus(std::uint64_t set) const = 0;
  // An error stays, and so does "with info" when a success follows. Tell of each set before you ask for the
  // next one: if that can't be read, this one has been executed.
  virtual void SetStatus(std::uint64_t set, Status status) = 0;
  virtual void SetAllStatuses(Status status) = 0;
};

// What an execution works on.
struct ParameterSets {
  IParameterSetIterator& inputs;
  IParameterSetIterator& outputs;
  IParameterSetStatuses& statuses;
};

}  // namespace Kovra::DSI
