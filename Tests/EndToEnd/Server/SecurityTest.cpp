/*
 * Checks that the driver refuses a connection, or ends it with the right diagnostic, when the
 * server's certificate, its Kerberos exchange or its encryption falls short of the settings. Each
 * test starts a server double whose options choose a certificate, a protocol version or a fault,
 * and then looks for a text in the outcome of the attempt. The Kerberos tests also start a
 * KerberosServer, which comes before the server double. Where the outcome can't show whether a
 * password was sent, a second connection reads the server's own counters.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <openssl/err.h>

#include "Connecting.h"

namespace Kovra {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

// The options are taken by value, so the caller's list stays as it is and can serve several cases.
Options WithVersion(Options server, const char* version) {
  server.insert(server.end(), {"--tls-version", version});
  return server;
}

TEST(Security, TlsIsNoWeakerThanConfigured) {
  const Certificates& ca = GetCertificates();
  const Options good = ca.Issue(), foreign = ca.Issue("DNS:elsewhere"),
                rsa = ca.Issue(Certificates::kLocalHosts, Certificates::kValid, "-newkey rsa:2048 -nodes "),
                shortKey =
                    ca.Issue(Certificates::kLocalHosts, Certificates::kValid, "-newkey rsa:768 -nodes "),
                weakDigest =
                    ca.Issue(Certificates::kLocalHosts, Certificates::kValid, Certificates::kNewKey, "sha1");
  // This makes a chain: `ca` signs the certificate of `issuingCa`, which signs `issued`. `otherCa`
  // has no part in it.
  const Certificates otherCa, issuingCa(&ca);
  const Options issued = issuingCa.Issue();
  const TemporaryFolder folder;
  const std::string trusting = "SSL=1;TrustedCerts=" + ca.GetCaFile() + ";",
                    distrusting = "SSL=1;TrustedCerts=" + otherCa.GetCaFile() + ";";
  // Each case changes one thing against a connection that works. The options that switch off a
  // check have no effect inside AdvancedProperties, and as settings of their own they need a value
  // such as "Yes", while "off" and "never" leave the check on. A lower Min_TLS admits old protocol
  // versions, but neither a short key nor a SHA-1 signature. Trusting the server's own certificate
  // doesn't replace the check of its host name.
  const struct {
    Options server;
    std::string settings;
    const char* outcome;
  } cases[] = {
      {{}, trusting + "AdvancedProperties={EnableTLS=false}", "TLS"},
      {good, distrusting + "AdvancedProperties={DisableCertVerification=true}", "not trusted"},
      {foreign, trusting + "AdvancedProperties={DISABLEHOSTVERIFICATION=true}", "another host"},
      {good, distrusting + "DisableCertificateVerification=off", "not trusted"},
      {good, distrusting + "DisableCertificateVerification=Yes", "connected"},
      {foreign, trusting + "DisableHostVerification=never", "another host"},
      {good, trusting + "UseSystemTrustStore=none", "connected"},
      {WithVersion(good, "TLSv1_2"), trusting + "Min_TLS=1.3", "TLS"},
      {WithVersion(good, "TLSv1_3"), trusting + "Min_TLS=1.3", "connected"},
      {WithVersion(rsa, "TLSv1"), trusting + "Min_TLS=1.0", "connected"},
      {WithVersion(good, "TLSv1_1"), trusting + "TLSProtocol=tlsv11", "connected"},
      {WithVersion(rsa, "TLSv1"), trusting + "Min_TLS=1.1", "TLS"},
      {shortKey, trusting + "Min_TLS=1.0", "too weak"},
      {weakDigest, trusting + "Min_TLS=1.0", "too weak"},
      {WithVersion(shortKey, "TLSv1"), trusting + "Min_TLS=1.0", "too weak"},
      {issued, "SSL=1;TrustedCerts=" + issuingCa.GetCaFile(), "connected"},
      {issued, trusting, "not trusted"},  // the server doesn't send the issuing CA's certificate
      {foreign, "SSL=1;TrustedCerts=" + foreign[1], "another host"},
      {good, "SSL=1;TrustedCerts=/nowhere", "'/nowhere' could not be read"},
      {good, "SSL=1;TrustedCerts=" + folder.Write("empty.pem", ""),
       "needs a file with certificates in PEM format"},
      {good, "SSL=1;TrustedCerts=" + folder.Write("ca.der", "0\x82\x01\x02"), "ca.der\" contains none"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(testing::PrintToString(test.server) + " " + test.settings);
    const ServerDouble server(test.server);
    EXPECT_THAT(TryConnect(LocalConnectionString(server.port, test.settings)), HasSubstr(test.outcome));
    // An error that is left in OpenSSL's error queue would fail the application's next call on its own TLS
    // socket.
    EXPECT_EQ(ERR_peek_error(), 0u);
  }
}

// The number in a fault counts the server's messages: 1 is the handshake response, and 2 to 4 are the SASL
// exchange.
TEST(Security, KerberosTrustsOnlyWhatTheServerProves) {
  const KerberosServer kerberos({"drill/localhost"});
  // The first server isn't told to offer Kerberos, so it has no way to prove who it is. A success
  // that is announced at message 2 or 3 comes before the exchange is complete, and must not count
  // as a login. The empty texts match any message, so those two cases check the state alone.
  const struct {
    Options server;
    const char *state, *partOfMessage;
  } cases[] = {
      {{}, "28000", "can't prove its identity"},
      {{"--mechanisms", "KERBEROS", "--fault", "success@2"}, "28000", ""},
      {{"--mechanisms", "KERBEROS", "--fault", "success@3"}, "28000", ""},
      {{"--mechanisms", "KERBEROS", "--encrypt", "--fault", "reframe@3"}, "08S01", "damaged"},
      {{"--mechanisms", "KERBEROS", "--encrypt", "--fault", "inject@4"},
       "08S01",
       "before the encryption began"},
      // The client's next message is too long to be encrypted.
      {{"--mechanisms", "KERBEROS", "--encrypt", "--max-wrapped-size", "10"}, "08S01", "SASL(-1)"},
  };
  for (const auto& test : cases) {
    const ServerDouble server(test.server);
    EXPECT_THAT(TryConnect(LocalConnectionString(server.port, "AuthenticationType=Kerberos;Host=localhost")),
                AllOf(StartsWith(test.state), HasSubstr(test.partOfMessage)))
        << testing::PrintToString(test.server);
  }
}

// The server's tenth message is one of five record batches. An attacker needs no key to repeat or remove it.
TEST(Security, KerberosEncryptionDetectsRepeatedAndRemovedMessages) {
  const KerberosServer kerberos({"drill/localhost"});
  for (const char* fault : {"replay@10", "drop@10"}) {
    const ServerDouble server(
        {"--mechanisms", "KERBEROS", "--encrypt", "--rowsPerBatch", "200", "--fault", fault});
    Application application(LocalConnectionString(server.port, "AuthenticationType=Kerberos;Host=localhost"));
    // The fault may surface in the execution or in a later fetch, so `result` carries the outcome
    // of either. The rows are counted for the failure message and not checked, because some
    // batches may arrive before the error.
    SQLRETURN result = application.Execute("SELECT full_name FROM cp.`employee.json`");
    int rows = 0;
    while (result == SQL_SUCCESS && (result = SQLFetch(application.statement)) == SQL_SUCCESS) ++rows;
    EXPECT_THAT(application.GetError(), AllOf(StartsWith("08S01"), HasSubstr("out of sequence")))
        << fault << " gave " << rows << " rows";
  }
}

TEST(Security, BytesAfterTheEndOfTlsEndTheConnection) {
  Options options = GetCertificates().Issue();
  // The bytes that follow the end of TLS must not be taken for a message. The driver has to report
  // a closed connection instead.
  options.insert(options.end(), {"--fault", "endtls@1"});
  const ServerDouble server(options);
  EXPECT_THAT(
      TryConnect(LocalConnectionString(server.port, "SSL=1;TrustedCerts=" + GetCertificates().GetCaFile())),
      AllOf(StartsWith("08S01"), HasSubstr("closed the connection")));
}

// An attacker can imitate a server older than 1.10, which receives the password in a second handshake.
TEST(Security, AnOldServerGetsNoPasswordIfEncryptionIsRequired) {
  const ServerDouble old({"--user", "ada:secret", "--version", "1.9.0"});
  // The first of two equal keywords counts, so PWD=wrong overrides the password in kPlainLogin. If
  // the driver sent it, the server would count a refused login. The observer below logs in with
  // the right password and doesn't require encryption, so it can read that count.
  EXPECT_THAT(TryConnect(LocalConnectionString(
                  old.port, "AdvancedProperties={sasl_encrypt=true};PWD=wrong;" + kPlainLogin)),
              HasSubstr("doesn't encrypt"));
  Application observer(LocalConnectionString(old.port, kPlainLogin));
  ASSERT_EQ(observer.Execute("SELECT * FROM protocol.counters"), SQL_SUCCESS);
  ASSERT_EQ(SQLFetch(observer.statement), SQL_SUCCESS);
  EXPECT_EQ(observer.GetText(2), "0") << "refused logins";
}

TEST(Security, ANulInAHostNameFromZooKeeperIsRefused) {
  const ServerDouble server(GetCertificates().Issue("DNS:elsewhere"));
  // %00 stands for a NUL in the host name. Code that stops at the NUL would see just "localhost".
  // The test expects the error to name the NUL, so a complaint about the certificate, which is for
  // another host, isn't enough.
  const ZooKeeperServer zooKeeper({"/drill/forged=localhost%00.example:" + server.port + ":1"});
  EXPECT_THAT(TryConnect(zooKeeper.GetConnectionString(
                  "forged", "SSL=1;TrustedCerts=" + GetCertificates().GetCaFile())),
              HasSubstr("NUL"));
}

}  // namespace
}  // namespace Kovra
