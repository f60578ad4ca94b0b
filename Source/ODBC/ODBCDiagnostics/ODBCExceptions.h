#pragma once

#include "ODBC/ODBCDiagnostics/DiagCondition.h"
#include "ODBC/ODBCTypes.h"

namespace Kovra::ODBC {

// The errors of this layer.
class ODBCException : public ErrorException {
 public:
  explicit ODBCException(const DiagCondition& condition, MessageParameters parameters = {},
                         std::int32_t row = kUnknown, std::int32_t column = kUnknown)
      : ErrorException(condition.state, COMPONENT_ODBC, condition.key, std::move(parameters), row, column) {}
};

// Ends a call with SQL_NO_DATA and without a diagnostic.
class NoDataException : public ODBCException {
  using ODBCException::ODBCException;
};

// Inside a catch block: the exception being handled as a diagnostic of this layer. Memory exhaustion is
// HY001, and what is not ours a general error that carries its text.
ErrorException TranslateCurrentException();

}  // namespace Kovra::ODBC
