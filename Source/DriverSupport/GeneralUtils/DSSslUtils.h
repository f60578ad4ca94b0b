#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace Kovra::DriverSupport {

// The minimum protocol version of a TLS connection.
enum class TlsVersion { Tls10 = 0, Tls11 = 1, Tls12 = 2, Unrestricted = 3, Tls13 = 4 };

namespace DSSslUtils {

// Parses "1.0" to "1.3", the short forms "0" to "2", or "unrestricted". Returns nullopt for any other string.
std::optional<TlsVersion> ParseTlsVersion(const std::string& text);

// Returns "1.2", for example, or an empty string for Unrestricted.
std::string TlsVersionToString(TlsVersion version);

// Throws the error for a server that doesn't support the minimum version. The message text is looked up in
// the message file of `component`.
[[noreturn]] void ThrowTlsVersionError(TlsVersion minimum, std::int32_t component);

}  // namespace DSSslUtils

}  // namespace Kovra::DriverSupport
