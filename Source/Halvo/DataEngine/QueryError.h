#pragma once

#include <string>

#include "DrillClient/DrillClient.h"
#include "Halvo/Core/HVStatement.h"

namespace Kovra::Halvo {

// Whether the text of a client library's error begins with a code that tells of a lost connection.
bool IsServerCommunicationError(Drill::status_t status, const std::string& errorText);

// Throws what the application shall read of a request that didn't end well. `request` is its SQL, or empty;
// `failureKey` the message for requests that the server refused.
[[noreturn]] void ThrowQueryError(Drill::status_t status, const std::string& errorText,
                                  const Support::kovra_wstring& request, HVStatement& statement,
                                  const char16_t* failureKey = u"HVQueryExecFailure");

}  // namespace Kovra::Halvo
