#pragma once

#include <sqlext.h>

#include <cstdint>
#include <memory>
#include <optional>

#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::DSI {

// Describes a parameter: its SQL type, its direction and its other attributes.
struct DSIParameter {
  enum class Direction : std::int16_t {
    Input = SQL_PARAM_INPUT,
    InputOutput = SQL_PARAM_INPUT_OUTPUT,
    Output = SQL_PARAM_OUTPUT
  };

  std::shared_ptr<const Support::SqlTypeMetadata> type;
  Direction direction = Direction::Input;
  std::int16_t nullable = SQL_NULLABLE;
  Support::kovra_wstring name = u"";
  bool isUnnamed = true;
  bool isCaseSensitive = false;

  bool IsInput() const { return direction != Direction::Output; }
  bool IsOutput() const { return direction != Direction::Input; }
};

// Lets an executor read and complete the descriptions of a statement's parameters, which are numbered from 1.
// The ODBC layer owns the registrar. The executor uses it under the statement lock.
class IParameterRegistrar {
 public:
  virtual ~IParameterRegistrar() = default;
  // Returns the description of the parameter, or nullopt if there is none.
  virtual std::optional<DSIParameter> GetParameter(std::uint16_t number) const = 0;
  // Replaces the description of the parameter, even one that the application has supplied.
  virtual void RegisterParameter(std::uint16_t number, DSIParameter parameter) = 0;
};

}  // namespace Kovra::DSI
