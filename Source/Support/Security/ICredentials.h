#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "Support/kovra_wstring.h"

// GSSAPI's own type of credentials, for those who call it themselves.
struct gss_cred_id_struct;

namespace Kovra::Support {

// The bytes that client and server send to each other until both know who the other one is. Empty: nothing is
// to be sent.
using SecurityToken = std::string;

// The client's side of a login. For one thread at a time, like all of these.
class ISecurityContext {
 public:
  virtual ~ISecurityContext() = default;

  // Asks for these in the first token; later they throw "SecurityContextInProgress".
  virtual void SetRequestMutualAuthentication(bool isRequested) = 0;  // the server proves itself, too
  virtual bool GetRequestMutualAuthentication() const = 0;
  virtual void SetRequestDelegation(bool isRequested) = 0;  // the server may act for the user
  virtual bool GetRequestDelegation() const = 0;

  // What to send to the server, first and after each of its answers.
  virtual SecurityToken UpdateToken(const SecurityToken& answer) = 0;
  SecurityToken GetToken() { return UpdateToken({}); }
};

// Who somebody is: the user of this process, or a client that has logged in here.
class ICredentials {
 public:
  virtual ~ICredentials() = default;

  // The user, such as "alice@REALM".
  virtual kovra_wstring GetName() const = 0;
  // Runs the task in the user's name and returns what it does.
  virtual std::int32_t ExecuteAs(const std::function<std::int32_t()>& task) const = 0;

  // Only the user of this process can log in elsewhere; others throw. `targetName` is the server's principal,
  // such as "drill/host". Without a principal the user's usual one counts.
  virtual std::unique_ptr<ISecurityContext> GetSecurityContext(const kovra_wstring& targetName,
                                                               const kovra_wstring& principal = {}) = 0;
  virtual gss_cred_id_struct* GetCredentialHandle(const kovra_wstring& principal = {}) = 0;
};

class ICredentialFactory {
 public:
  virtual ~ICredentialFactory() = default;

  virtual std::unique_ptr<ICredentials> GetLocalCredentials() = 0;
  // The server's side of a login: takes a client's token and makes the answer to it. Null while the client
  // has to send more.
  virtual std::unique_ptr<ICredentials> GetAuthenticatedCredentials(const SecurityToken& input,
                                                                    SecurityToken& output) = 0;
};

}  // namespace Kovra::Support
