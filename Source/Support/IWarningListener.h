#pragma once

#include "Support/Exceptions/ErrorException.h"

namespace Kovra::Support {

// Takes what the application shall read as diagnostic records of a handle. May be called from any thread.
// An ErrorException carries everything that a record can hold; its state says which SQLSTATE it gets.
class IWarningListener {
 public:
  virtual ~IWarningListener() = default;
  virtual void PostError(const ErrorException& error) = 0;
  virtual void PostWarning(const ErrorException& warning) = 0;
};

}  // namespace Kovra::Support
