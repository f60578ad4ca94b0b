#pragma once

#include "Support/Exceptions/ErrorException.h"

namespace Kovra::Halvo {

// What this product reports: errors when thrown, warnings when posted. The texts are in HVMessages.xml.
class HVException : public Support::ErrorException {
 public:
  explicit HVException(Support::kovra_wstring key, Support::MessageParameters parameters = {})
      : HVException(Support::DIAG_GENERAL_ERROR, std::move(key), std::move(parameters)) {}
  HVException(Support::DiagState state, Support::kovra_wstring key,
              Support::MessageParameters parameters = {}, std::int32_t column = kUnknown)
      : ErrorException(state, Support::COMPONENT_PRODUCT, std::move(key), std::move(parameters), kUnknown,
                       column) {}
};

}  // namespace Kovra::Halvo
