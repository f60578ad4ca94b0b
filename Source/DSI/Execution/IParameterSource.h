#pragma once

#include <cstdint>

#include "DSI/Execution/DSIParameter.h"

namespace Kovra::Support {
class SqlData;
}

namespace Kovra::DSI {

// One parameter of the parameter set that is being executed. The ODBC layer owns it, and the executor uses it
// under the statement lock. Its values stay valid until the next set. Requesting data that the parameter
// doesn't have throws.
class IParameterSource {
 public:
  virtual ~IParameterSource() = default;

  // Returns the number of the parameter, counted from 1.
  virtual std::uint16_t GetParameterNumber() const = 0;
  // Returns the description. When the type changes, `type` points to a new object, so callers can detect a
  // change by comparing pointers.
  virtual const DSIParameter& GetDescription() const = 0;

  // An input value has one of three forms. It arrives in parts through IQueryExecutor::PushParamData
  // (IsPushedValue), the application requests the parameter's default (IsDefaultValue), or GetInputData
  // returns it.
  virtual bool IsPushedValue() const = 0;
  virtual bool IsDefaultValue() const = 0;
  virtual const Support::SqlData& GetInputData() const = 0;

  // Returns the buffer in which the executor stores the value of an output parameter, and clears its NULL
  // flag. If the executor never calls this function, the output is NULL.
  virtual Support::SqlData& GetOutputData() = 0;
};

}  // namespace Kovra::DSI
