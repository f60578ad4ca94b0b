#pragma once

#include <cstdint>
#include <string>

namespace Kovra::DriverSupport {

// The lowest protocol version that a secure connection may have.
enum class TlsVersion { Tls10 = 0, Tls11 = 1, Tls12 = 2, Unrestricted = 3 };

namespace DSSslUtils {

// "1.2", or nothing when there is no restriction.
std::string TlsVersionToString(TlsVersion version);
// Understands "1.2", "2" and "unrestricted"; a text that names no version leaves it as it is.
void ParseTlsVersion(const std::string& text, TlsVersion& version);
// The product may set another default.
void GetMinTlsFromProductSettings(TlsVersion& version);

// Says that the server offers no version that high.
[[noreturn]] void ThrowTlsVersionError(TlsVersion minimum);

}  // namespace DSSslUtils

}  // namespace Kovra::DriverSupport
