#pragma once

#include <cstdint>
#include <string_view>

namespace Kovra::Halvo {

// The numeric code at the start of some error messages of the Drill client library, as in "[30028] ...". Only
// the codes that the driver handles individually have a name.
enum class ClientErrorCode : std::int32_t {
  Malformed = -1,  // the message begins with brackets that don't hold a number
  None = 0,        // the message doesn't begin with brackets
  TlsConnectionLost = 30007,
  TrustedCertsUnreadable = 30022,
  NoCommonTlsVersion = 30026,
  CertificateHostMismatch = 30027,
  CertificateNotTrusted = 30028,
  TlsVersionTooLow = 30029,
};

// Returns the code at the start of a message. Leading white space is ignored.
ClientErrorCode ParseClientErrorCode(std::string_view message);

// Returns whether a code means that the connection to the server is unusable.
bool IsConnectionFailure(ClientErrorCode code);

}  // namespace Kovra::Halvo
