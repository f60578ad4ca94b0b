#pragma once

#include "Support/Exceptions/ErrorException.h"

namespace Kovra::Support {

// Receives errors and warnings, which become the diagnostic records of an ODBC handle. The ErrorException
// carries the SQLSTATE and the other fields of the record. Any thread may call a listener.
class IWarningListener {
 public:
  virtual ~IWarningListener() = default;
  virtual void PostError(const ErrorException& error) = 0;
  virtual void PostWarning(const ErrorException& warning) = 0;
};

}  // namespace Kovra::Support
