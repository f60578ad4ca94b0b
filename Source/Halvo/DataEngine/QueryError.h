#pragma once

#include <string>

#include "DrillClient/DrillClient.h"
#include "Halvo/Core/HVStatement.h"

namespace Kovra::Halvo {

// Throws what the application shall read of a request that didn't end well. `request` is its SQL, or empty;
// `failureKey` the message for requests that the server refused.
[[noreturn]] void ThrowQueryError(Drill::status_t status, const std::string& errorText,
                                  const Support::kovra_wstring& request, HVStatement& statement,
                                  const char16_t* failureKey = u"HVQueryExecFailure");

}  // namespace Kovra::Halvo
