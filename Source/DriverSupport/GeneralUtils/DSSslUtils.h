#pragma once

#include <cstdint>
#include <string>

namespace Kovra::DriverSupport {

// The lowest protocol version that a secure connection may have.
enum class TlsVersion { Tls10 = 0, Tls11 = 1, Tls12 = 2, Unrestricted = 3, Tls13 = 4 };

namespace DSSslUtils {

// Understands "1.2", "2" and "unrestricted". `otherwise` is the answer to a text that names no version.
TlsVersion ParseTlsVersion(const std::string& text, TlsVersion otherwise);

// Returns "1.2", for example, or an empty string for Unrestricted.
std::string TlsVersionToString(TlsVersion version);

// Says that the server offers no version that high. The messages of that component have the text.
[[noreturn]] void ThrowTlsVersionError(TlsVersion minimum, std::int32_t component);

}  // namespace DSSslUtils

}  // namespace Kovra::DriverSupport
