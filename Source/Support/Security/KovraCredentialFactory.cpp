#include "Support/Security/KovraCredentialFactory.h"

#include <map>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Security/GssApi.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {

namespace {

using Gss::GetApi, Gss::Status, Gss::Wrap;

// Converts a Kerberos principal, with or without a realm, to a GSSAPI name.
Gss::Name ImportName(ILogger& log, const kovra_wstring& principal) {
  // GSS_KRB5_NT_PRINCIPAL_NAME, 1.2.840.113554.1.2.2.1.
  static gss_OID_desc principalName{10, const_cast<char*>("\x2A\x86\x48\x86\xF7\x12\x01\x02\x02\x01")};
  const std::string text = principal.GetAsUtf8();
  gss_buffer_desc buffer = Wrap(text);
  Gss::Name name;
  Status status;
  status.major = GetApi().importName(&status.minor, &buffer, &principalName, name.GetAddress());
  status.Require(log, "Failed to parse the principal name", QK_ERR_IS_AUTH_FAILED);
  return name;
}

kovra_wstring GetText(ILogger& log, const Gss::Name& name) {
  gss_buffer_desc text{};
  Status status;
  status.major = GetApi().displayName(&status.minor, name.Get(), &text, nullptr);
  status.Require(log, "Failed to get name", QK_ERR_FAILED_GET_USERNAME);
  return Utf8ToWString(Gss::Take(text));
}

class KovraSecurityContext final : public ISecurityContext {
 public:
  KovraSecurityContext(ILogger& log, gss_cred_id_t credential, const kovra_wstring& targetName)
      : m_log(log), m_credential(credential), m_target(ImportName(log, targetName)) {}

  void SetRequestMutualAuthentication(bool isRequested) override { Request(GSS_C_MUTUAL_FLAG, isRequested); }
  bool GetRequestMutualAuthentication() const override { return m_requests & GSS_C_MUTUAL_FLAG; }
  void SetRequestDelegation(bool isRequested) override { Request(GSS_C_DELEG_FLAG, isRequested); }
  bool GetRequestDelegation() const override { return m_requests & GSS_C_DELEG_FLAG; }

  SecurityToken UpdateToken(const SecurityToken& answer) override;

 private:
  void Request(OM_uint32 flag, bool isRequested) {
    if (m_context.Get()) KOVRA_THROW(SupportException(QK_ERR_SECURITY_CONTEXT_IN_PROGRESS));
    m_requests = isRequested ? m_requests | flag : m_requests & ~flag;
  }

  ILogger& m_log;
  const gss_cred_id_t m_credential;
  const Gss::Name m_target;
  OM_uint32 m_requests = 0;
  Gss::Context m_context;
  bool m_isEstablished = false;
};

SecurityToken KovraSecurityContext::UpdateToken(const SecurityToken& answer) {
  if (m_isEstablished) return {};  // The server may send a token although none is needed.
  gss_buffer_desc input = Wrap(answer), output{};
  const bool isFirst = !m_context.Get();
  Status status;
  status.major = GetApi().initSecContext(&status.minor, m_credential, m_context.GetAddress(), m_target.Get(),
                                         &Gss::g_kerberos, m_requests, 0, GSS_C_NO_CHANNEL_BINDINGS,
                                         isFirst ? nullptr : &input, nullptr, &output, nullptr, nullptr);
  const SecurityToken token = Gss::Take(output);
  if (status.IsError() && isFirst) m_context = {};
  status.Require(m_log, "Failed accepting security token", QK_ERR_IS_AUTH_FAILED);
  m_isEstablished = status.major != GSS_S_CONTINUE_NEEDED;
  if (m_isEstablished)
    m_log.Log(LogLevel::Info, "Kovra::Support", "KovraSecurityContext", "UpdateToken",
              "Security context has been established.");
  m_log.Log(LogLevel::Debug, "Kovra::Support", "KovraSecurityContext", "UpdateToken",
            "Output token size: %zu", token.size());
  return token;
}

// The credentials of the user of this process. They are acquired on first use and cached for each principal.
class KovraLocalCredentials final : public ICredentials {
 public:
  explicit KovraLocalCredentials(ILogger& log) : m_log(log) {}

  kovra_wstring GetName() const override { return GetText(m_log, Acquire({}).name); }
  std::int32_t ExecuteAs(const std::function<std::int32_t()>& task) const override { return task(); }
  std::unique_ptr<ISecurityContext> GetSecurityContext(const kovra_wstring& targetName,
                                                       const kovra_wstring& principal) override {
    return std::make_unique<KovraSecurityContext>(m_log, GetCredentialHandle(principal), targetName);
  }
  gss_cred_id_t GetCredentialHandle(const kovra_wstring& principal) override {
    return Acquire(principal).credential.Get();
  }

 private:
  struct User {
    Gss::Credential credential;
    Gss::Name name;
  };
  const User& Acquire(const kovra_wstring& principal) const;

  ILogger& m_log;
  mutable std::map<kovra_wstring, User> m_users;  // Keyed by principal; NULL is the default principal.
};

const KovraLocalCredentials::User& KovraLocalCredentials::Acquire(const kovra_wstring& principal) const {
  if (const auto known = m_users.find(principal); known != m_users.end()) return known->second;
  const Gss::Name wanted = principal.IsNull() ? Gss::Name() : ImportName(m_log, principal);
  gss_OID_set_desc kerberos{1, &Gss::g_kerberos};
  User user;
  Status status;
  status.major = GetApi().acquireCred(&status.minor, wanted.Get(), GSS_C_INDEFINITE, &kerberos,
                                      GSS_C_INITIATE, user.credential.GetAddress(), nullptr, nullptr);
  // gss_acquire_cred can succeed without a ticket, but gss_inquire_cred checks that there is one.
  if (!status.IsError())
    status.major = GetApi().inquireCred(&status.minor, user.credential.Get(), user.name.GetAddress(), nullptr,
                                        nullptr, nullptr);
  status.Require(m_log, "Failed to acquire credentials", QK_ERR_IS_ACQUIRE_CRED_FAILED);
  int isSame = 1;
  OM_uint32 minor;
  if (wanted.Get()) GetApi().compareName(&minor, wanted.Get(), user.name.Get(), &isSame);
  if (!isSame) {
    m_log.Log(LogLevel::Error, "Kovra::Support", "KovraLocalCredentials", "Acquire",
              "Failed to acquire credentials: %s", principal.GetAsUtf8().c_str());
    KOVRA_THROW(SupportException(QK_ERR_IS_ACQUIRE_CRED_FAILED, {principal}));
  }
  m_log.Log(LogLevel::Info, "Kovra::Support", "KovraLocalCredentials", "Acquire",
            "Successfully acquired credentials for current user.");
  return m_users.emplace(principal, std::move(user)).first->second;
}

// The credentials of a client that has authenticated to this process. They provide only the client's name.
class KovraAuthenticatedCredentials final : public ICredentials {
 public:
  KovraAuthenticatedCredentials(ILogger& log, Gss::Name name) : m_log(log), m_name(std::move(name)) {}

  kovra_wstring GetName() const override { return GetText(m_log, m_name); }
  std::int32_t ExecuteAs(const std::function<std::int32_t()>&) const override {
    KOVRA_THROW(SupportException(QK_ERR_IS_IMPERSONATION_FAILED,
                                 {u"A thread can't impersonate another Kerberos user on Linux"}));
  }
  std::unique_ptr<ISecurityContext> GetSecurityContext(const kovra_wstring&, const kovra_wstring&) override {
    ThrowUnsupported("GetSecurityContext", __LINE__);
  }
  gss_cred_id_t GetCredentialHandle(const kovra_wstring&) override {
    ThrowUnsupported("GetCredentialHandle", __LINE__);
  }

 private:
  [[noreturn]] static void ThrowUnsupported(const char* operation, int line) {
    KOVRA_THROW(InvalidOperationException(QK_ERR_INVALID_OPR,
                                          {std::string("KovraAuthenticatedCredentials::") + operation,
                                           u"KovraCredentialFactory.cpp", std::to_string(line)}));
  }

  ILogger& m_log;
  const Gss::Name m_name;
};

}  // namespace

std::unique_ptr<ICredentials> KovraCredentialFactory::GetLocalCredentials() {
  return std::make_unique<KovraLocalCredentials>(m_log);
}

std::unique_ptr<ICredentials> KovraCredentialFactory::GetAuthenticatedCredentials(const SecurityToken& input,
                                                                                  SecurityToken& output) {
  m_log.Log(LogLevel::Debug, "Kovra::Support", "KovraCredentialFactory", "GetAuthenticatedCredentials",
            "The size of received security token from client is : %zu bytes", input.size());
  gss_buffer_desc token = Wrap(input), answer{};
  Gss::Context context;
  Gss::Name client;
  gss_OID mechanism = nullptr;
  Status status;
  // GSS_C_NO_CREDENTIAL accepts a ticket for any service principal in the keytab.
  status.major = GetApi().acceptSecContext(&status.minor, context.GetAddress(), GSS_C_NO_CREDENTIAL, &token,
                                           GSS_C_NO_CHANNEL_BINDINGS, client.GetAddress(), &mechanism,
                                           &answer, nullptr, nullptr, nullptr);
  output = Gss::Take(answer);
  status.Require(m_log, "Failed accepting security token", QK_ERR_IS_AUTH_FAILED);
  // The library may support other mechanisms, some of which need more tokens. Accept only Kerberos.
  if (status.major & GSS_S_CONTINUE_NEEDED || !Gss::IsKerberos(mechanism))
    KOVRA_THROW(SupportException(QK_ERR_IS_AUTH_FAILED,
                                 {u"The client uses an authentication mechanism other than Kerberos"}));
  m_log.Log(LogLevel::Info, "Kovra::Support", "KovraCredentialFactory", "GetAuthenticatedCredentials",
            "Security context has been established.");
  return std::make_unique<KovraAuthenticatedCredentials>(m_log, std::move(client));
}

}  // namespace Kovra::Support
