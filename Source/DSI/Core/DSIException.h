#pragma once

#include "Support/Exceptions/ErrorException.h"

namespace Kovra::DSI {

// An error whose message key belongs to the DSI component. Data sources may throw it too. The SQLSTATE is
// HY000 unless another one is given.
class DSIException : public Support::ErrorException {
 public:
  explicit DSIException(Support::kovra_wstring key, Support::MessageParameters parameters = {})
      : DSIException(Support::DIAG_GENERAL_ERROR, std::move(key), std::move(parameters)) {}
  DSIException(Support::DiagState state, Support::kovra_wstring key,
               Support::MessageParameters parameters = {})
      : ErrorException(state, Support::COMPONENT_DSI, std::move(key), std::move(parameters)) {}
};

}  // namespace Kovra::DSI
