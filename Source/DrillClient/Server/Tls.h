#pragma once

#include <memory>
#include <string>

#include "DrillClient/Server/Transport.h"

namespace Drill {

/// Agrees on keys with the server, and leaves the layer that encrypts. Throws a ConnectionFailure, whose text
/// begins with a code if it has one: "[30028] ...".
std::unique_ptr<Layer> StartTls(Socket& socket, const std::string& host, const TlsOptions& options,
                                Deadline deadline);

}  // namespace Drill
