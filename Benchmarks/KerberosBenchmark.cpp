// Measures mutual Kerberos authentication with client and server in one process, compared with direct GSSAPI
// calls.

#include <benchmark/benchmark.h>

#include "ServerProcess.h"
#include "Support/Security/GssApi.h"
#include "Support/Security/KovraCredentialFactory.h"

namespace Kovra::Support {
namespace {

// Times one complete mutual login per iteration in two ways, both for the service name
// drill/localhost: through the credential factory with its security contexts, and through the
// GSSAPI function table. One thread plays client and server by turns: the client's first token
// goes to the accepting side, and the reply goes back to the client, which then finishes its
// context. The user's credentials are obtained before the timed loop. The server object is created
// during static initialization, so it is in place before either loop asks for the service.
const KerberosServer kServer({"drill/localhost"});

// Write does nothing, so log output doesn't add to the measured time.
struct NullLogger : ILogger {
  NullLogger() : ILogger(LogLevel::Off) {}
  void Write(LogLevel, const char*, const char*, const char*, const std::string&) override {}
} g_log;

void Login(benchmark::State& state) {
  KovraCredentialFactory factory(g_log);
  const auto user = factory.GetLocalCredentials();
  for (auto _ : state) {
    const auto context = user->GetSecurityContext(u"drill/localhost");
    // Matches GSS_C_MUTUAL_FLAG in BareCalls, so that the client needs the server's reply in both
    // benchmarks.
    context->SetRequestMutualAuthentication(true);
    SecurityToken response;
    // This is the server's half of the login. It fills the response that UpdateToken hands back to
    // the client.
    const auto client = factory.GetAuthenticatedCredentials(context->GetToken(), response);
    context->UpdateToken(response);
    benchmark::DoNotOptimize(client->GetName());
  }
}
BENCHMARK(Login)->Unit(benchmark::kMicrosecond);

void BareCalls(benchmark::State& state) {
  const Gss::Api& api = Gss::GetApi();
  // The length 10 counts the bytes of the literal without its terminating null.
  static gss_OID_desc principalName{10, const_cast<char*>("\x2A\x86\x48\x86\xF7\x12\x01\x02\x02\x01")};
  gss_OID_set_desc kerberos{1, &Gss::g_kerberos};
  OM_uint32 minor;
  gss_cred_id_t user = nullptr;
  api.acquireCred(&minor, nullptr, GSS_C_INDEFINITE, &kerberos, GSS_C_INITIATE, &user, nullptr, nullptr);
  for (auto _ : state) {
    // The length 15 is "drill/localhost" without the null. Buffers and handles start empty in each
    // iteration, so every login builds new contexts.
    gss_buffer_desc target{15, const_cast<char*>("drill/localhost")}, request{}, response{}, lastToken{},
        text{};
    gss_name_t server = nullptr, client = nullptr;
    gss_ctx_id_t clientContext = nullptr, serverContext = nullptr;
    api.importName(&minor, &target, &principalName, &server);
    api.initSecContext(&minor, user, &clientContext, server, &Gss::g_kerberos, GSS_C_MUTUAL_FLAG, 0, nullptr,
                       nullptr, nullptr, &request, nullptr, nullptr);
    api.acceptSecContext(&minor, &serverContext, nullptr, &request, nullptr, &client, nullptr, &response,
                         nullptr, nullptr, nullptr);
    // The second call continues the same client context with the server's reply. Mutual
    // authentication isn't complete before that.
    if (api.initSecContext(&minor, user, &clientContext, server, &Gss::g_kerberos, GSS_C_MUTUAL_FLAG, 0,
                           nullptr, &response, nullptr, &lastToken, nullptr, nullptr) != GSS_S_COMPLETE)
      state.SkipWithError("The login failed");
    api.displayName(&minor, client, &text, nullptr);
    // GSSAPI allocated these buffers, names and contexts, so each iteration must release them or
    // memory would grow with the iteration count. SkipWithError doesn't leave the loop body, so
    // this also runs after a failed login.
    for (gss_buffer_desc* buffer : {&request, &response, &lastToken, &text})
      api.releaseBuffer(&minor, buffer);
    for (gss_name_t* name : {&server, &client}) api.releaseName(&minor, name);
    for (gss_ctx_id_t* context : {&clientContext, &serverContext})
      api.deleteSecContext(&minor, context, nullptr);
  }
  api.releaseCred(&minor, &user);
}
BENCHMARK(BareCalls)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace Kovra::Support
