#pragma once

#include "Support/Exceptions/ErrorException.h"

namespace Kovra::DSI {

// Errors of the data-source layer. Products use it too, for its message keys.
class DSIException : public Support::ErrorException {
 public:
  explicit DSIException(Support::kovra_wstring key, Support::MessageParameters parameters = {})
      : DSIException(Support::DIAG_GENERAL_ERROR, std::move(key), std::move(parameters)) {}
  DSIException(Support::DiagState state, Support::kovra_wstring key,
               Support::MessageParameters parameters = {})
      : ErrorException(state, Support::COMPONENT_DSI, std::move(key), std::move(parameters)) {}
};

}  // namespace Kovra::DSI
