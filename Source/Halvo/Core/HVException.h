#pragma once

#include "Halvo/Core/HVErrors.h"
#include "Support/Exceptions/ErrorException.h"

namespace Kovra::Halvo {

// One of HVErrors with the parameters of its message. It is an error when it is thrown, and a warning when it
// is passed to PostWarning.
class HVException : public Support::ErrorException {
 public:
  explicit HVException(const HVError& error, Support::MessageParameters parameters = {},
                       std::int32_t column = kUnknown)
      : ErrorException(error.state, Support::COMPONENT_PRODUCT, error.key, std::move(parameters), kUnknown,
                       column) {}
};

}  // namespace Kovra::Halvo
