#pragma once

#include <string>

#include "DrillClient/DrillClient.h"
#include "Halvo/Core/HVErrors.h"
#include "Halvo/Core/HVStatement.h"

namespace Kovra::Halvo {

// Throws the error for a request that failed, timed out or was canceled. `sql` is appended to the message; it
// is empty for a metadata request. `rejection` is the error to throw if the server rejected the request.
[[noreturn]] void ThrowQueryError(Drill::status_t status, const std::string& errorText,
                                  const Support::kovra_wstring& sql, HVStatement& statement,
                                  const HVError& rejection = HVErrors::kQueryRejected);

// Returns whether an error means that the server rejected a query, as opposed to a cancellation, a timeout or
// a lost connection.
bool IsQueryRejected(const Support::ErrorException& error);

}  // namespace Kovra::Halvo
