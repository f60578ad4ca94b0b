#pragma once

#include "Support/ILogger.h"
#include "Support/Security/ICredentials.h"

namespace Kovra::Support {

// Kerberos, by the system's GSSAPI library. That is loaded when the first credentials are used, so nobody
// else needs it. What it refuses is a SupportException with its reason.
class KovraCredentialFactory : public ICredentialFactory {
 public:
  // The log must outlive all that comes from here.
  explicit KovraCredentialFactory(ILogger& log) : m_log(log) {}

  std::unique_ptr<ICredentials> GetLocalCredentials() override;
  // Kerberos is through after one token, so this never answers null, and every call is a login of its own.
  std::unique_ptr<ICredentials> GetAuthenticatedCredentials(const SecurityToken& input,
                                                            SecurityToken& output) override;

 private:
  ILogger& m_log;
};

}  // namespace Kovra::Support
