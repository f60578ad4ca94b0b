/*
 * Plays client and server of a Kerberos login in one process. The local user's credentials create
 * a security context, whose token goes to the factory. The factory returns the credentials of the
 * authenticated client and an answer, which goes back to the context. The tests cover this
 * exchange with all combinations of mutual authentication and delegation, the lookup of
 * principals, and the errors for unknown servers, damaged tokens and missing tickets.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "ServerProcess.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Security/KovraCredentialFactory.h"

namespace Kovra::Support {
namespace {

struct Logger : ILogger {
  Logger() : ILogger(LogLevel::Trace) {}
  void Write(LogLevel, const char*, const char*, const char*, const std::string& message) override {
    lines += message + '\n';
  }
  std::string lines;
};

// Runs both sides of Kerberos authentication in this process, against a temporary key distribution center
// (KDC).
class Security : public testing::Test {
 protected:
  // One server is shared by all tests of the suite. It knows drill/localhost but not
  // drill/nowhere, and the tests rely on both.
  static void SetUpTestSuite() { s_kerberos = new KerberosServer({"drill/localhost", "drill/elsewhere"}); }
  static void TearDownTestSuite() { delete s_kerberos; }

  // Returns the message key and the GSSAPI reason of the exception that `body` throws.
  template <class Body>
  static std::pair<kovra_wstring, std::string> GetError(Body&& body) {
    try {
      body();
    } catch (const ErrorException& error) {
      return {error.GetMessageKey(), error.HasParameters() ? error.GetMessageParams()[0].GetAsUtf8() : ""};
    }
    // If nothing was thrown, the pair is default-constructed, so a caller that expects a key
    // reports a failure. Exceptions of other types pass through to the test framework.
    return {};
  }

  // The log must be declared before the factory, which receives a reference to it. Members are
  // destroyed in reverse order, so the log also outlives the factory.
  Logger m_log;
  KovraCredentialFactory m_factory{m_log};

 private:
  inline static KerberosServer* s_kerberos = nullptr;
};

TEST_F(Security, AuthenticatesTheClientToTheServer) {
  std::size_t plainSize = 0;
  for (const bool isMutual : {false, true}) {
    for (const bool delegates : {false, true}) {
      const auto user = m_factory.GetLocalCredentials();
      const auto context = user->GetSecurityContext(u"drill/localhost");
      context->SetRequestMutualAuthentication(isMutual);
      context->SetRequestDelegation(delegates);
      const SecurityToken request = context->GetToken();
      // The first pass uses neither option, so its token size is the baseline for the other three.
      if (plainSize == 0) plainSize = request.size();
      EXPECT_EQ(request.size() > plainSize + 500, delegates)
          << "Only a delegating token contains the user's ticket";
      // Once a token has been created, the options are fixed.
      EXPECT_EQ(GetError([&] { context->SetRequestDelegation(true); }).first, u"SecurityContextInProgress");

      SecurityToken answer;
      const auto client = m_factory.GetAuthenticatedCredentials(request, answer);
      // Without mutual authentication there is no answer, and the context must accept the empty
      // token as the end of the exchange.
      EXPECT_EQ(answer.empty(), !isMutual);
      EXPECT_EQ(context->UpdateToken(answer), "");
      EXPECT_EQ(client->GetName(), u"ada@TEST.EXAMPLE");
      EXPECT_EQ(user->GetName(), client->GetName());
      EXPECT_EQ(user->ExecuteAs([] { return 7; }), 7);
      // Credentials that come from a token can neither run code as the client nor provide a
      // handle, even if the client delegated its ticket.
      EXPECT_EQ(GetError([&] { client->ExecuteAs([] { return 7; }); }).first, u"ThreadImpersonationFailed");
      EXPECT_EQ(GetError([&] { client->GetCredentialHandle(); }).first, u"InvalidOperation");
    }
  }
  EXPECT_THAT(m_log.lines, testing::HasSubstr("Security context has been established."));
}

TEST_F(Security, AcceptsPrincipalsWithoutARealm) {
  const auto user = m_factory.GetLocalCredentials();
  EXPECT_NE(user->GetCredentialHandle(u"ada"), nullptr);
  EXPECT_EQ(user->GetCredentialHandle(u"ada"), user->GetCredentialHandle(u"ada"));
  EXPECT_NE(user->GetCredentialHandle(u"ada@TEST.EXAMPLE"), nullptr);
  EXPECT_EQ(GetError([&] { user->GetCredentialHandle(u"eve"); }).first, u"FailedToAcquireCredentials");
}

TEST_F(Security, ReportsTheReasonOfKerberosFailures) {
  const auto user = m_factory.GetLocalCredentials();
  const auto context = user->GetSecurityContext(u"drill/nowhere");
  // A failed first step must leave no context behind, so the options can be changed and the step repeated.
  for (int i = 0; i < 2; ++i) {
    const auto [key, reason] = GetError([&] { context->GetToken(); });
    EXPECT_EQ(key, u"IntegratedSecurityAuthFailed");
    EXPECT_THAT(reason,
                testing::HasSubstr("Server drill/nowhere@TEST.EXAMPLE not found in Kerberos database"));
    // This call throws while a context is in progress, so it also verifies that the failed step
    // left none.
    context->SetRequestMutualAuthentication(true);
  }

  SecurityToken request = user->GetSecurityContext(u"drill/localhost")->GetToken(), answer;
  // The last token keeps its full length: its final nine bytes are replaced by the nine letters of
  // "different", so only the content is wrong.
  for (const SecurityToken& invalid : {SecurityToken(), SecurityToken("hello"), request.substr(0, 200),
                                       request.substr(0, request.size() - 9) + "different"}) {
    const auto [key, reason] = GetError([&] { m_factory.GetAuthenticatedCredentials(invalid, answer); });
    EXPECT_EQ(key, u"IntegratedSecurityAuthFailed");
    EXPECT_NE(reason, "");
  }

  // The value is copied because setenv may invalidate the pointer from getenv. It is restored at
  // the end, since the environment belongs to the whole process.
  const std::string tickets = std::getenv("KRB5CCNAME");
  setenv("KRB5CCNAME", "FILE:/nowhere/tickets", 1);
  const auto userWithoutTicket = m_factory.GetLocalCredentials();
  // Creating the credentials above succeeds even without a ticket. The error appears only when a
  // context is requested.
  const auto [key, reason] = GetError([&] { userWithoutTicket->GetSecurityContext(u"drill/localhost"); });
  EXPECT_EQ(key, u"FailedToAcquireCredentials");
  EXPECT_THAT(reason, testing::HasSubstr("No Kerberos credentials available"));
  setenv("KRB5CCNAME", tickets.c_str(), 1);
}

}  // namespace
}  // namespace Kovra::Support
