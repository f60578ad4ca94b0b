#pragma once

#include "ODBC/ODBCTypes.h"
#include "Support/Exceptions/ErrorException.h"

namespace Kovra::ODBC {

// An error that this layer reports about itself: something that callers can't cause.
class ODBCInternalException : public ErrorException {
 public:
  explicit ODBCInternalException(kovra_wstring key, MessageParameters parameters = {})
      : ErrorException(DIAG_GENERAL_ERROR, COMPONENT_ODBC, std::move(key), std::move(parameters)) {}
};

// Ends a call with SQL_NO_DATA and without a diagnostic.
class NoDataException : public ODBCInternalException {
  using ODBCInternalException::ODBCInternalException;
};

// Inside a catch block: the exception being handled as a diagnostic of this layer. Memory exhaustion is
// HY001, and what is not ours a general error that carries its text.
ErrorException TranslateCurrentException();

}  // namespace Kovra::ODBC
