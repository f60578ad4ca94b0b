#pragma once

#include "ODBC/ODBCDiagnostics/DiagCondition.h"
#include "ODBC/ODBCTypes.h"

namespace Kovra::ODBC {

// An error or a warning of the ODBC layer, built from one of the conditions in kErrors.
class ODBCException : public ErrorException {
 public:
  explicit ODBCException(const DiagCondition& condition, MessageParameters parameters = {},
                         std::int32_t row = kUnknown, std::int32_t column = kUnknown)
      : ErrorException(condition.state, COMPONENT_ODBC, condition.key, std::move(parameters), row, column) {}
};

// Makes the ODBC call return SQL_NO_DATA without a diagnostic record.
class NoDataException : public ODBCException {
  using ODBCException::ODBCException;
};

// Returns the current exception as an ErrorException; call it only in a catch block. std::bad_alloc becomes
// HY001. Any other exception that is not an ErrorException becomes HY000 with its description in the message.
ErrorException TranslateCurrentException();

}  // namespace Kovra::ODBC
