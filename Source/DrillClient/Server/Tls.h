#pragma once

#include <memory>
#include <string>

#include "DrillClient/Server/Transport.h"

namespace Drill {

/// Throws a ConnectionFailure if the options name no version of TLS.
void CheckTlsProtocol(const TlsOptions& options);

/// Agrees on keys with the server, and leaves the layer that encrypts. Throws a ConnectionFailure, whose text
/// begins with a code if it has one: "[30028] ...".
std::unique_ptr<Layer> StartTls(Socket& socket, const std::string& host, const TlsOptions& options,
                                const TimeLimit& limit);

}  // namespace Drill
