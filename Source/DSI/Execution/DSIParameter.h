#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::DSI {

// What is known of a parameter: its SQL type, and which way its values go. The numbers are ODBC's.
struct DSIParameter {
  enum class Direction : std::int16_t { Input = 1, InputOutput = 2, Output = 4 };

  std::shared_ptr<const Support::SqlTypeMetadata> type;
  Direction direction = Direction::Input;
  std::int16_t nullable = 1;  // SQL_NULLABLE
  Support::kovra_wstring name = u"";
  bool isUnnamed = true;
  bool isCaseSensitive = false;

  bool IsInput() const { return direction != Direction::Output; }
  bool IsOutput() const { return direction != Direction::Input; }
};

// The descriptions of a statement's parameters, for the executor to read and to complete. Parameters count
// from 1.
class IParameterRegistrar {
 public:
  virtual ~IParameterRegistrar() = default;
  virtual std::optional<DSIParameter> GetParameter(std::uint16_t number) const = 0;  // if anything is known
  // Replaces what was known, also what the application has said.
  virtual void RegisterParameter(std::uint16_t number, DSIParameter parameter) = 0;
};

}  // namespace Kovra::DSI
