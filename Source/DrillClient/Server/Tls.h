#pragma once

#include <memory>
#include <string>

#include "DrillClient/Server/Transport.h"

namespace Drill {

/// Throws a ConnectionFailure if `options.protocol` isn't a known TLS version.
void CheckTlsProtocol(const TlsOptions& options);

/// Performs the TLS handshake and returns the layer that encrypts the connection. Throws a ConnectionFailure.
/// For common failures, its message begins with a code such as "[30028]", which the driver maps to its own
/// message.
std::unique_ptr<EncryptionLayer> StartTls(Socket& socket, const std::string& host, const TlsOptions& options,
                                          const TimeLimit& limit);

}  // namespace Drill
