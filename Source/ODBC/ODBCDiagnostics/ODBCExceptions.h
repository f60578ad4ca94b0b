#pragma once

#include "ODBC/ODBCTypes.h"
#include "Support/Exceptions/ErrorException.h"

namespace Kovra::ODBC {

// The errors of this layer.
class ODBCException : public ErrorException {
 public:
  ODBCException(DiagState state, kovra_wstring key, MessageParameters parameters = {})
      : ErrorException(state, COMPONENT_ODBC, std::move(key), std::move(parameters)) {}
};

// One that this layer reports about itself: something that callers can't cause.
class ODBCInternalException : public ODBCException {
 public:
  explicit ODBCInternalException(kovra_wstring key, MessageParameters parameters = {})
      : ODBCException(DIAG_GENERAL_ERROR, std::move(key), std::move(parameters)) {}
};

// Ends a call with SQL_NO_DATA and without a diagnostic.
class NoDataException : public ODBCInternalException {
  using ODBCInternalException::ODBCInternalException;
};

// Inside a catch block: the exception being handled as a diagnostic of this layer. Memory exhaustion is
// HY001, and what is not ours a general error that carries its text.
ErrorException TranslateCurrentException();

}  // namespace Kovra::ODBC
