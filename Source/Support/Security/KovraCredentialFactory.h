#pragma once

#include "Support/ILogger.h"
#include "Support/Security/ICredentials.h"

namespace Kovra::Support {

// Creates Kerberos credentials with the system's GSSAPI library. The library is loaded when credentials are
// first used, so it needs to be installed only for Kerberos. GSSAPI failures throw SupportException with the
// reason. Any thread may call the factory.
class KovraCredentialFactory : public ICredentialFactory {
 public:
  // The log must outlive the factory and all credentials and security contexts that it creates.
  explicit KovraCredentialFactory(ILogger& log) : m_log(log) {}

  std::unique_ptr<ICredentials> GetLocalCredentials() override;
  // Never returns null: Kerberos needs only one token from the client, so each call is a complete
  // authentication.
  std::unique_ptr<ICredentials> GetAuthenticatedCredentials(const SecurityToken& input,
                                                            SecurityToken& output) override;

 private:
  ILogger& m_log;
};

}  // namespace Kovra::Support
