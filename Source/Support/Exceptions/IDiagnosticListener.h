#pragma once

#include "Support/Exceptions/ErrorException.h"

namespace Kovra::Support {

// Where the layers below the handles leave what the application shall read. The diagnostics of a handle
// implement it.
class IDiagnosticListener {
 public:
  virtual ~IDiagnosticListener() = default;
  virtual void PostError(const ErrorException& error) = 0;
  virtual void PostWarning(const ErrorException& warning) = 0;
};

}  // namespace Kovra::Support
