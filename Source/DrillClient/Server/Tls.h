#pragma once

#include <memory>
#include <string>

#include "DrillClient/Server/Transport.h"

namespace Drill {

/// Throws a ConnectionFailure if `options.protocol` isn't a known TLS version.
void CheckTlsProtocol(const TlsOptions& options);

/// Performs the TLS handshake and returns the layer that encrypts the connection. Throws a ConnectionFailure,
/// whose message begins with a code if the driver has a message of its own for the failure: "[30028] ...".
std::unique_ptr<EncryptionLayer> StartTls(Socket& socket, const std::string& host, const TlsOptions& options,
                                          const TimeLimit& limit);

}  // namespace Drill
