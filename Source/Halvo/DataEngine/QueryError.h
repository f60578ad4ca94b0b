#pragma once

#include <string>

#include "DrillClient/DrillClient.h"
#include "Halvo/Core/HVStatement.h"

namespace Kovra::Halvo {

inline constexpr const char16_t* kQueryRefused = u"HVQueryExecFailure";

// Throws what the application shall read of a request that didn't end well. `request` is its SQL, or empty;
// `failureKey` the message for requests that the server refused.
[[noreturn]] void ThrowQueryError(Drill::status_t status, const std::string& errorText,
                                  const Support::kovra_wstring& request, HVStatement& statement,
                                  const char16_t* failureKey = kQueryRefused);

// Whether that was an answer of the server, which doesn't want such a request, and nothing that may be gone
// at the next one: a cancel, a time-out or a lost connection.
bool IsRefusal(const Support::ErrorException& error);

}  // namespace Kovra::Halvo
