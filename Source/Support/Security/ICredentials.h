#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "Support/kovra_wstring.h"

// GSSAPI's credential type, for data sources that call GSSAPI directly.
struct gss_cred_id_struct;

namespace Kovra::Support {

// One message of the authentication exchange between a client and a server. An empty token means that there
// is nothing to send.
using SecurityToken = std::string;

// The client's side of one authentication exchange. It must not outlive the ICredentials that created it. One
// thread at a time may use it.
class ISecurityContext {
 public:
  virtual ~ISecurityContext() = default;

  // Requests that the server also proves its identity. Throws "SecurityContextInProgress" after the first
  // token.
  virtual void SetRequestMutualAuthentication(bool isRequested) = 0;
  virtual bool GetRequestMutualAuthentication() const = 0;
  // Allows the server to act on behalf of the user. Throws "SecurityContextInProgress" after the first token.
  virtual void SetRequestDelegation(bool isRequested) = 0;
  virtual bool GetRequestDelegation() const = 0;

  // Processes the server's answer and returns the next token to send.
  virtual SecurityToken UpdateToken(const SecurityToken& answer) = 0;
  // Returns the first token to send.
  SecurityToken GetToken() { return UpdateToken({}); }
};

// The identity of the user of this process, or of a client that has authenticated to this process. One thread
// at a time may use it.
class ICredentials {
 public:
  virtual ~ICredentials() = default;

  // Returns the user's name, such as "alice@REALM".
  virtual kovra_wstring GetName() const = 0;
  // Runs the task as this user and returns its result. Throws if the user can't be impersonated.
  virtual std::int32_t ExecuteAs(const std::function<std::int32_t()>& task) const = 0;

  // Starts authenticating to the server whose principal is `targetName`, such as "drill/host". A NULL
  // `principal` selects the user's default principal. Throws unless these are the credentials of this
  // process.
  virtual std::unique_ptr<ISecurityContext> GetSecurityContext(const kovra_wstring& targetName,
                                                               const kovra_wstring& principal = {}) = 0;
  // Returns the GSSAPI handle, which this object owns. Throws unless these are the credentials of this
  // process.
  virtual gss_cred_id_struct* GetCredentialHandle(const kovra_wstring& principal = {}) = 0;
};

// Creates the credentials for one authentication mechanism.
class ICredentialFactory {
 public:
  virtual ~ICredentialFactory() = default;

  // Returns the credentials of the user of this process.
  virtual std::unique_ptr<ICredentials> GetLocalCredentials() = 0;
  // Performs the server's side of an authentication exchange: checks the client's token and writes the answer
  // to `output`. Returns the client's credentials, or null if the client must send another token.
  virtual std::unique_ptr<ICredentials> GetAuthenticatedCredentials(const SecurityToken& input,
                                                                    SecurityToken& output) = 0;
};

}  // namespace Kovra::Support
