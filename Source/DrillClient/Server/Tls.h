#pragma once

#include <memory>
#include <string>

#include "DrillClient/Server/Transport.h"

struct ssl_ctx_st;

namespace Drill {

// These functions throw a ConnectionFailure. For common failures, its message begins with a code such as
// "[30028]", which the driver maps to its own message.

/// The allowed TLS versions and the trusted certificates. Concurrent handshakes can share them.
using TlsContext = std::shared_ptr<ssl_ctx_st>;
TlsContext MakeTlsContext(const TlsOptions& options);

/// Performs the TLS handshake and returns the layer that encrypts the connection.
std::unique_ptr<EncryptionLayer> StartTls(Socket& socket, const std::string& host, const TlsContext& context,
                                          const TlsOptions& options, const TimeLimit& limit);

}  // namespace Drill
