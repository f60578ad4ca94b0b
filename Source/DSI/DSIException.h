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

// A current catalog that the data source refuses.
class InvalidCatalogException : public Support::ErrorException {
 public:
  InvalidCatalogException(std::int32_t componentId, Support::kovra_wstring key,
                          Support::MessageParameters parameters)
      : ErrorException(Support::DIAG_3D000, componentId, std::move(key), std::move(parameters)) {}
};

// SQLCancel or a time-out ended the operation.
class OperationCanceledException : public Support::ErrorException {
 public:
  OperationCanceledException(std::int32_t componentId, Support::kovra_wstring key,
                             Support::MessageParameters parameters = {})
      : ErrorException(Support::DIAG_HY008, componentId, std::move(key), std::move(parameters)) {}
};

[[noreturn]] void ThrowRequiredSettingNotFound(const Support::kovra_wstring& key);

}  // namespace Kovra::DSI
