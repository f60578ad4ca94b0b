#pragma once

#include <cstdint>

#include "DSI/Execution/DSIParameter.h"

namespace Kovra::Support {
class SqlData;
}

namespace Kovra::DSI {

// One parameter of the set that is being executed. Belongs to the ODBC layer; its values stay until the next
// set. What it can't give is refused with HY000.
class IParameterSource {
 public:
  virtual ~IParameterSource() = default;

  virtual std::uint16_t GetParameterNumber() const = 0;    // from 1
  virtual const DSIParameter& GetDescription() const = 0;  // with another type object when it has changed

  // Of input parameters. A value is either here, or it comes in pieces (IQueryExecutor::PushParamData), or
  // the parameter's default is wanted.
  virtual bool IsPushedValue() const = 0;
  virtual bool IsDefaultValue() const = 0;
  virtual const Support::SqlData& GetInputData() const = 0;

  // Of output parameters: takes the value, which is NULL when it comes.
  virtual Support::SqlData& GetOutputData() = 0;
};

}  // namespace Kovra::DSI
