/*
 * Checks how connection settings from three places, the application, the data source and the
 * driver-wide file, turn into a request to the client library or into an error. Tests compare
 * either the text of DescribeRequest or the start of the error that TryToConnect returns, where an
 * empty text means success. Product supplies the configuration of the driver and has to exist
 * before the environments and connections that use it. Many cases guard one rule: a setting that
 * asks for protection is either applied or refused, never dropped silently.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "Halvo/API/DrillConnect.h"
#include "Product.h"
#include "Support/PlatformAbstraction/Platform.h"

namespace Kovra::Halvo {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// Returns the arguments of DrillClient::connect as "address key=value ...", omitting three default
// properties.
std::string DescribeRequest(const HVConnectionSettings& settings) {
  std::string text = GetDrillAddress(settings);
  const Drill::DrillUserProperties properties = GetDrillUserProperties(settings);
  // The map sorts the properties by key, so the text doesn't depend on the library's order.
  // Uppercase letters sort before lowercase ones, which puts TLSProtocol ahead of certFilePath.
  for (const auto& [key, value] :
       std::map(properties.getProperties().begin(), properties.getProperties().end())) {
    // Left out only while they have these values: support_complex_types=true still appears in the
    // text.
    const bool isDefault = (key == "schema" && value.empty()) ||
                           (key == "support_complex_types" && value == "false") ||
                           (key == "enableTLS" && value == "false");
    if (!isDefault) text += ' ' + key + '=' + value;
  }
  return text;
}

struct RequestCase {
  std::string settings, expected;
};

// The first rows show what each authentication type sends. Without authentication, UID, PWD and
// DelegationUID are ignored and the user is anonymous. Username sends the name but not the
// password, and Plain sends all three, with the spaces and separators of the password intact. The
// names of the types are matched regardless of case.
TEST(Connect, PassesTheSettingsToTheClientLibrary) {
  // The certificate file defaults to cacerts.pem in this folder if neither TrustedCerts nor
  // CertFilePath has a value.
  const std::string folder = Support::Platform::GetModuleFolder();
  // These fragments are inserted into the expected texts, so their keys have to stay in sorted
  // order, with the certificate path before them and the user name at the end.
  const std::string tls = " disableCertVerification=false disableHostVerification=false enableTLS=true";
  const std::string usual = " useSystemTrustStore=false userName=anonymous";
  const std::string none = "AuthenticationType=No Authentication|";
  // A filled Min_TLS wins over TLSProtocol, and an empty one counts as absent. Min_TLS=1.0 becomes
  // tlsv1+, where the plus sign allows newer versions, while TLSProtocol=tlsv13 alone is passed on
  // as exactly that version. TrustedCerts wins over CertFilePath, Server over Host, and SSL=0 over
  // EnableTLS=1. A cluster ID without slashes is placed below /drill, but /a/b replaces that path.
  // Among the advanced properties, names differ only by more than case, so x=1 stays and X=2 is
  // dropped; y has no value and is dropped too.
  const RequestCase cases[] = {
      // Authentication.
      {none + "UID=u|PWD=p|DelegationUID=d", "local=embedded:1 userName=anonymous"},
      {"AuthenticationType=USERNAME|UID=Zoë|PWD=p", "local=embedded:1 userName=Zoë"},
      {"AuthenticationType=Plain|UID=u|PWD= p;=|DelegationUID=d",
       "local=embedded:1 auth=PLAIN impersonation_target=d password= p;= userName=u"},
      {"AuthenticationType=basic authentication|UID=u|PWD=",
       "local=embedded:1 auth=PLAIN password= userName=u"},
      {"AuthenticationType=Kerberos", "local=embedded:1 auth=KERBEROS sasl_encrypt=false service_name=drill"},
      {"AuthenticationType=Kerberos|krbSpnConfigurationsRequired=1|KrbServiceHost=h|KrbServiceName=n|"
       "AdvancedProperties=EnforceSaslEncrypt=1",
       "local=embedded:1 auth=KERBEROS sasl_encrypt=true service_host=h service_name=n"},
      {"AuthenticationType=QorvSASL", "local=embedded:1 auth=QORVSASL sasl_encrypt=false"},
      // TLS.
      {none + "SSL=1",
       "local=embedded:1 TLSProtocol=tlsv11+ certFilePath=" + folder + "cacerts.pem" + tls + usual},
      {none + "EnableTLS=yes|Min_TLS=1.0|CertFilePath=/a|TrustedCerts=",
       "local=embedded:1 TLSProtocol=tlsv1+ certFilePath=/a" + tls + usual},
      {none + "SSL=1|Min_TLS= 1|TLSProtocol=tlsv13|CertFilePath=/a|TrustedCerts=/b",
       "local=embedded:1 TLSProtocol=tlsv11+ certFilePath=/b" + tls + usual},
      {none + "SSL=1|Min_TLS=unrestricted|TrustedCerts=/b",
       "local=embedded:1 TLSProtocol=tlsv12+ certFilePath=/b" + tls + usual},
      {none + "SSL=1|TLSProtocol=tlsv13|TrustedCerts=/b",
       "local=embedded:1 TLSProtocol=tlsv13 certFilePath=/b" + tls + usual},
      {none + "SSL=1|UseExactTLSProtocolVersion=1|Min_TLS=1.3|TrustedCerts=/b",
       "local=embedded:1 TLSProtocol=tlsv13+ certFilePath=/b" + tls + usual},
      {none + "SSL=1|Min_TLS=|TLSProtocol=tlsv13|UseExactTLSProtocolVersion=|TrustedCerts=/b",
       "local=embedded:1 TLSProtocol=tlsv13 certFilePath=/b" + tls + usual},
      {none + "SSL=0|Min_TLS=tlsv13", "local=embedded:1 userName=anonymous"},
      {none + "SSL=1|TLSProtocol=tlsv12+|TrustedCerts=/b", "local=embedded:1 certFilePath=/b" + tls + usual},
      {none + "SSL=1|DisableHostVerification=1|DisableCertificateVerification=1|UseSystemTrustStore=1|"
              "TrustedCerts=/b",
       "local=embedded:1 TLSProtocol=tlsv11+ certFilePath=/b disableCertVerification=true "
       "disableHostVerification=true"
       " enableTLS=true useSystemTrustStore=true userName=anonymous"},
      {none + "SSL=0|EnableTLS=1|DisableHostVerification=1", "local=embedded:1 userName=anonymous"},
      // Address and schema.
      {none + "Server=embedded|Host=elsewhere", "local=embedded:1 userName=anonymous"},
      {none + "ConnectionType=standalone", "local=embedded:1 userName=anonymous"},
      {none + "Server=|Schema=cp", "local=embedded:1 schema=cp userName=anonymous"},
      {none + "ConnectionType=zookeeper|ZKQuorum=embedded:2181|ZKClusterID=id",
       "zk=embedded:2181/drill/id userName=anonymous"},
      {none + "ConnectionType=ZooKeeper|Server=embedded|ZKClusterID=/a/b",
       "zk=embedded/a/b userName=anonymous"},
      // Advanced properties that are passed to the client library.
      {none + "EnforceSaslEncrypt=0|AdvancedProperties= ;own key = a=b ; "
              "QueryTimeout=1;x=1;X=2;enableTLS=false;UseComplexTypeToJson=0;y",
       "local=embedded:1 own key=a=b support_complex_types=true userName=anonymous x=1"},
      {none + "AdvancedProperties=StringColumnLength=7;CustomServerVersion=2",
       "local=embedded:1 CustomServerVersion=2 StringColumnLength=7 userName=anonymous"},
      {none + "AdvancedProperties=StringColumnLength=0", "local=embedded:1 userName=anonymous"},
  };
  // The rows depend on both entries. The first one permits the authentication type that a default
  // product refuses, and the second explains tlsv11+ in rows that name no version.
  Product product("<qorv-sasl-auth-support>1</qorv-sasl-auth-support><min-tls>1.1</min-tls>");
  const auto environment = product.CreateEnvironment();
  for (const RequestCase& row : cases) {
    // A new connection for each row, so that no row can benefit from the settings of another.
    TestConnection connection(*environment);
    EXPECT_EQ(connection.TryToConnect(kDirect + row.settings), "") << row.settings;
    EXPECT_EQ(DescribeRequest(connection.GetSettings()), row.expected) << row.settings;
  }
}

struct ErrorCase {
  std::string settings, expected;
};

// A required setting that is absent gives 28000 with code 20005, whereas one that is present but
// empty gives HY000 with code 40015. The two come from different checks, so both kinds need rows.
TEST(Connect, FailsWithTheReason) {
  // The advanced properties connectStatus and connectError determine the failure that the client
  // library reports in these tests.
  const std::string client = std::string(kSample) + "AdvancedProperties=connectStatus=";
  // The status is the same in all of these rows, and only the error text differs. A row continues
  // the text after "connectError=", and a "|" ends it so that more settings can follow.
  const std::string tls = std::string(kSample) + "SSL=1|AdvancedProperties=connectStatus=1;connectError=";
  // A number in brackets at the start of the client's text selects a specific TLS message, and a
  // leading space doesn't matter. Text without such a number falls back to the general code 40008,
  // as does any text once EnableErrorMessageStandardization is 0. For 30026, the message depends
  // on the settings: it names the protocol if TLSProtocol was given and the minimum version if
  // Min_TLS was.
  const ErrorCase cases[] = {
      // Failures that the client library reports.
      {client + "1;connectError=gone",
       "08S01 [Kovra][Drill] (40008) The Drill server at embedded:1 can't be"},
      {client + "2;connectError=gone", "08S01 [Kovra][Drill] (40009)"},
      {client + "4", "08S01 [Kovra][Drill] (40013)"},
      {client + "5;HandshakeTimeout=7",
       "HYT00 [Kovra][Drill] (40010) The Drill server at embedded:1 didn't respond within 7 seconds"},
      {client + "6", "08S01 [Kovra][Drill] (40011) The host 'embedded' can't be found"},
      {client + "7;connectError=no", "28000 [Kovra][Drill] (40006)"},
      {client + "8", "08S01 [Kovra][Drill] (40007)"},
      {client + "99", "08S01 [Kovra][Drill] (40016)"},
      {"ConnectionType=ZooKeeper|ZKQuorum=embedded:2181|ZKClusterID=x|AuthenticationType=No "
       "Authentication|"
       "AdvancedProperties=connectStatus=6",
       "08S01 [Kovra][Drill] (40011) The host 'embedded' can't be found"},
      // TLS failures with an error code.
      {tls + "[30007] x", "08S01 [Kovra][Drill] (40002)"},
      {tls + " [30022] x", "08S01 [Kovra][Drill] (40001)"},
      {tls + "[30027] x", "08S01 [Kovra][Drill] (40003)"},
      {tls + "[30028] x", "08S01 [Kovra][Drill] (40004)"},
      {tls + "[30026] x|TLSProtocol=tlsv13",
       "08S01 [Kovra][Drill] (40022) No secure connection with the protocol tlsv13"},
      {tls + "[30026] x|Min_TLS=1.1", "HY000 [Kovra][Drill] (40029) The server does not support TLS 1.1"},
      {tls + "[30029] x", "HY000 [Kovra][Drill] (40029) The server does not support TLS 1.2"},
      {tls + "[30029] x|Min_TLS=unrestricted", "HY000 [Kovra][Drill] (40030)"},
      {tls + "[30028] x|EnableErrorMessageStandardization=0", "08S01 [Kovra][Drill] (40008)"},
      {tls + "[x] x", "08S01 [Kovra][Drill] (40008)"},
      // Missing or invalid settings.
      {"ConnectionType=Direct|Port=1", "28000 [Kovra][DSI] (20005) The setting 'Host' is missing"},
      {"ConnectionType=Direct|Host=|Port=1",
       "HY000 [Kovra][Drill] (40015) The connection settings are incomplete: HOST"},
      {"ConnectionType=ZooKeeper|ZKQuorum=a|ZKClusterID=", "HY000 [Kovra][Drill] (40015)"},
      {"Host=embedded|Port=1", "28000 [Kovra][DSI] (20005) The setting 'ConnectionType' is missing"},
      {kDirect, "28000 [Kovra][DSI] (20005) The setting 'AuthenticationType' is missing"},
      {std::string(kDirect) + "AuthenticationType=Plain|UID=u",
       "28000 [Kovra][DSI] (20005) The setting 'PWD' is missing"},
      {std::string(kDirect) + "AuthenticationType=QorvSASL",
       "HY000 [Kovra][Drill] (40024) The authentication type 'QorvSASL' is not supported by this driver. Set "
       "AuthenticationType to one of these: No Authentication, Username, Kerberos, Plain."},
      {"ConnectionType=ZK|ZKQuorum=a:1|ZKClusterID=x|AuthenticationType=No Authentication",
       "HY000 [Kovra][Drill] (40071) A connection setting has an invalid value: ConnectionType can't be "
       "\"ZK\"; use Direct or ZooKeeper."},
      {std::string(kDirect) +
           "AuthenticationType=Kerberos|krbSpnConfigurationsRequired=1|KrbServiceHost=|KrbServiceName=n",
       "HY000 [Kovra][Drill] (40015)"},
      {std::string(kSample) + "AdvancedProperties=QueryTimeout=soon",
       "HY000 [Kovra][Support] (30084) 'QueryTimeout=soon' is not a number"},
  };
  Product product;
  const auto environment = product.CreateEnvironment();
  for (const ErrorCase& row : cases) {
    TestConnection connection(*environment);
    // Only the start is compared, so a row may stop after the code where the wording doesn't
    // matter.
    EXPECT_THAT(connection.TryToConnect(row.settings), StartsWith(row.expected)) << row.settings;
  }
}

TEST(Connect, ExplainsMissingQorvSaslInTheQorvBrandedDriver) {
  // The vendor name alone selects the other message: the same settings give code 40024 with the
  // default product.
  Product product("<vendor-name>Qorv</vendor-name>");
  const auto environment = product.CreateEnvironment();
  EXPECT_THAT(TestConnection(*environment).TryToConnect(std::string(kDirect) + "AuthenticationType=QorvSASL"),
              HasSubstr("(40028) This driver does not support QorvSASL"));
}

TEST(Connect, WritesTheClientLogToTheDriversLogFolder) {
  const TemporaryFolder folder;
  const std::filesystem::path before = std::filesystem::current_path();
  // The driver gets a log level but no folder, so its logs are expected in the current one. A
  // fresh folder ensures that the count below includes no other files.
  std::filesystem::current_path(folder.GetPath(""));
  {
    Product product("", "LogLevel=4\n");
    const auto environment = product.CreateEnvironment();
    // The block ends after this line, so the product has shut down before the files are counted.
    EXPECT_EQ(TestConnection(*environment).TryToConnect(kSample), "");
  }
  // Restored before the temporary folder goes away, and for the tests that run later in this
  // process.
  std::filesystem::current_path(before);
  int logs = 0, clientLogs = 0;
  for (const auto& file : std::filesystem::directory_iterator(folder.GetPath(""))) {
    ++logs;
    clientLogs += file.path().filename().string().starts_with("drillclient");
  }
  EXPECT_EQ(clientLogs, 1);
  // More than one file means that the driver wrote its own log next to that of the client library.
  EXPECT_GT(logs, 1);
}

// Otherwise, the password would be sent in clear text although the settings ask for encryption.
TEST(Connect, RefusesEncryptionThatItCannotProvide) {
  Product product;
  const auto environment = product.CreateEnvironment();
  TestConnection connection(*environment);
  // Ends with the key of the authentication type, so that each check only appends a value.
  const std::string settings =
      std::string(kDirect) + "UID=u|PWD=p|AdvancedProperties=EnforceSaslEncrypt=1|AuthenticationType=";
  for (const std::string type : {"Plain", "Username", "No Authentication"}) {
    EXPECT_THAT(connection.TryToConnect(settings + type),
                StartsWith("HY000 [Kovra][Drill] (40075) EnforceSaslEncrypt=1 requires encryption, which the "
                           "authentication type '" +
                           type + "'"));
  }
  // Kerberos can encrypt by itself, and TLS encrypts the connection for Plain, so both satisfy the
  // demand.
  EXPECT_EQ(connection.TryToConnect(settings + "Kerberos"), "");
  EXPECT_EQ(connection.TryToConnect(settings + "Plain|SSL=1"), "");

  // A new product changes the configuration for the existing connection too, so the checks that
  // need the usual one have to come first.
  Product withoutTls("<ssl-support>yes</ssl-support>");  // only 1 turns it on
  EXPECT_THAT(connection.TryToConnect(std::string(kSample) + "SSL=1"),
              StartsWith("HY000 [Kovra][Drill] (40026) The connection can't be encrypted"));
  EXPECT_EQ(connection.TryToConnect(std::string(kSample) + "SSL=0"), "");
}

// Otherwise, the connection would silently lack the protection that these settings ask for.
TEST(Connect, RefusesProtectionThatWouldBeIgnored) {
  // `inside` is for a connection setting that was put into AdvancedProperties, and `outside` for
  // an advanced property that was put among the connection settings. `misspelled` is for lists
  // that mention the property without setting it.
  const std::string inside = "HY000 [Kovra][Drill] (40076) The setting ",
                    outside = "HY000 [Kovra][Drill] (40077) The setting ",
                    misspelled =
                        "HY000 [Kovra][Drill] (40071) A connection setting has an invalid value: "
                        "AdvancedProperties names EnforceSaslEncrypt but doesn't set it";
  // A misplaced SSL=1 is refused even if SSL=0 stands in the right place. In
  // "QueryTimeout=5,EnforceSaslEncrypt=1" the comma makes the rest part of the timeout's value, so
  // nothing would be enforced. The last row fails because Min_TLS expects 1.3, not tlsv13; with
  // SSL=0, the same value is accepted, because nothing depends on it.
  const ErrorCase cases[] = {
      {"AdvancedProperties=SSL=1|SSL=0", inside + "SSL"},
      {"AdvancedProperties=QueryTimeout=5;enabletls=true", inside + "EnableTLS"},
      {"AdvancedProperties=CertFilePath=/a|SSL=1", inside + "CertFilePath"},
      {"AdvancedProperties=Min_TLS=1.3|SSL=1", inside + "Min_TLS"},
      {"AdvancedProperties=TLSProtocol=tlsv13|SSL=1", inside + "TLSProtocol"},
      {"AdvancedProperties=KrbServiceHost=h", inside + "KrbServiceHost"},
      {"AdvancedProperties=DelegationUID=bob", inside + "DelegationUID"},
      {"EnforceSaslEncrypt=1", outside + "EnforceSaslEncrypt"},
      {"AdvancedProperties={EnforceSaslEncrypt=1", misspelled},
      {"AdvancedProperties=QueryTimeout=5,EnforceSaslEncrypt=1", misspelled},
      {"AdvancedProperties=enforcesaslencrypt", misspelled},
      {"SSL=1|Min_TLS=tlsv13",
       "HY000 [Kovra][Drill] (40071) A connection setting has an invalid value: Min_TLS"},
  };
  Product product;
  const auto environment = product.CreateEnvironment();
  for (const ErrorCase& row : cases) {
    TestConnection connection(*environment);
    EXPECT_THAT(connection.TryToConnect(kSample + row.settings), StartsWith(row.expected)) << row.settings;
  }
}

TEST(Connect, RefusesProtectionThatOnlyTheDriverWideSettingsAskFor) {
  const std::string ssl = "HY000 [Kovra][Drill] (40078) The setting SSL has no effect in kovra.ini",
                    sasl = "HY000 [Kovra][Drill] (40078) The setting EnforceSaslEncrypt",
                    advanced = "HY000 [Kovra][Drill] (40078) The setting AdvancedProperties";
  // A protection in the driver-wide file isn't applied, so the connection fails unless its own
  // settings ask for at least as much. SSL=true satisfies SSL=1, but Min_TLS=1.2 doesn't satisfy
  // 1.3. An AdvancedProperties entry that names EnforceSaslEncrypt is refused whatever its value,
  // even if the connection sets the property itself. An empty entry is harmless.
  const struct {
    std::string driverWide, connection, error;
  } cases[] = {
      {"SSL=1", "", ssl},
      {"SSL=1", "SSL=0", ssl},
      {"SSL=1", "SSL=true", ""},
      {"SSL=0", "", ""},
      {"SSL=1\nMin_TLS=1.3", "SSL=1|Min_TLS=1.2", "HY000 [Kovra][Drill] (40078) The setting Min_TLS"},
      {"enforcesaslencrypt=1", "SSL=1", sasl},
      {"enforcesaslencrypt=1", "SSL=1|AdvancedProperties=EnforceSaslEncrypt=1", ""},
      {"AdvancedProperties={QueryTimeout=600;EnforceSaslEncrypt=1}",
       "SSL=1|AdvancedProperties=EnforceSaslEncrypt=1", advanced},
      {"AdvancedProperties=EnforceSaslEncrypt=0", "", advanced},
      {"AdvancedProperties=", "", ""},
  };
  for (const auto& [driverWide, settings, expected] : cases) {
    SCOPED_TRACE(driverWide + " and " + settings);
    // Created for each row, because the driver-wide settings are given to the product.
    Product product("", driverWide + "\n");
    const auto environment = product.CreateEnvironment();
    const std::string error = TestConnection(*environment).TryToConnect(kSample + settings);
    EXPECT_THAT(error, StartsWith(expected));
    // Needed because any text starts with an empty one: without this line, a row that expects
    // success would also accept an error.
    EXPECT_EQ(error.empty(), expected.empty());
  }
}

// Applications fill templates with empty values.
TEST(Connect, KeepsTheDataSourcesProtectionUnlessTheApplicationReplacesIt) {
  // Almost every entry is a protection that an empty value from the application could remove. In
  // `merged`, entries appended to this text replace the earlier ones with the same key.
  const std::string dataSource =
      "ConnectionType=Direct|Host=embedded|Port=1|AuthenticationType=Username|UID=u|DelegationUID=d|SSL=1|"
      "TrustedCerts=/a|UseExactTLSProtocolVersion=0|Min_TLS=1.3";
  // `merged` is a single connection string that has to lead to the same request as the
  // application's settings combined with the data source. Empty values change nothing, and SSL=0
  // switches TLS off. The older name EnableTLS can switch TLS on against SSL=0 in the data source,
  // but EnableTLS=0 doesn't switch it off, as the last row shows.
  const struct {
    std::string application, dataSource, merged;
  } cases[] = {
      {"AuthenticationType=|DelegationUID=|SSL=|TrustedCerts=|UseExactTLSProtocolVersion=|Min_TLS=",
       dataSource, dataSource},
      {"SSL=0", dataSource, dataSource + "|SSL=0"},
      // The older name of a setting replaces the newer one.
      {"EnableTLS=1|CertFilePath=/b", dataSource + "|SSL=0", dataSource + "|TrustedCerts=/b"},
      {"SSL=|EnableTLS=1", dataSource + "|SSL=0", dataSource},
      {"EnableTLS=0", dataSource, dataSource},
  };
  Product product;
  const auto environment = product.CreateEnvironment();
  TestConnection connection(*environment);
  for (const auto& [application, dataSource, merged] : cases) {
    auto settings = ParseSettings(application), entries = ParseSettings(dataSource);
    // Completes `settings` with the entries of the data source, so it has to run before Connect.
    connection.AddDataSourceEntries(settings, entries);
    connection.Connect(settings);
    // Saved before the next attempt, which replaces the settings of the connection.
    const std::string actual = DescribeRequest(connection.GetSettings());
    EXPECT_EQ(connection.TryToConnect(merged), "");
    EXPECT_EQ(actual, DescribeRequest(connection.GetSettings())) << application;
  }
}

TEST(Connect, RequiresTheEncryptionThatTheDataSourceDemands) {
  // The advanced properties are merged one by one, not as a whole list: an application that sets
  // only QueryTimeout keeps the encryption that the data source demands. Braces, quotes and spaces
  // around the data source's list must not hide the property. Only an explicit 0 from the
  // application lifts the demand, and an empty value doesn't.
  const struct {
    std::string application, dataSource;
    bool requiresEncryption;
  } cases[] = {
      {"", "EnforceSaslEncrypt=1", true},
      {"", "{EnforceSaslEncrypt=1};", true},
      {"", " 'EnforceSaslEncrypt=1'", true},
      {"AdvancedProperties=QueryTimeout=600", "EnforceSaslEncrypt=1", true},
      {"AdvancedProperties=", "\"QueryTimeout=5; enforcesaslencrypt = 1\"", true},
      {"AdvancedProperties=EnforceSaslEncrypt=", "EnforceSaslEncrypt=1", true},
      {"AdvancedProperties=EnforceSaslEncrypt=0", "EnforceSaslEncrypt=1", false},
      {"AdvancedProperties=QueryTimeout=600", "QueryTimeout=5", false},
  };
  Product product;
  const auto environment = product.CreateEnvironment();
  for (const auto& [application, dataSource, requiresEncryption] : cases) {
    TestConnection connection(*environment);
    // Kerberos is used because it can encrypt without TLS. With Plain or Username, the demand
    // would make the connection fail.
    auto settings = ParseSettings(std::string(kDirect) + "AuthenticationType=Kerberos|" + application),
         entries = ParseSettings("AdvancedProperties=" + dataSource);
    connection.AddDataSourceEntries(settings, entries);
    connection.Connect(settings);
    EXPECT_EQ(connection.GetSettings().enforceSaslEncrypt, requiresEncryption)
        << application << " and " << dataSource;
  }
}

TEST(Connect, WarnsOfAnUnknownDisplayTimezone) {
  Product product;
  const auto environment = product.CreateEnvironment();
  TestConnection connection(*environment);
  EXPECT_EQ(
      connection.TryToConnect(std::string(kSample) + "AdvancedProperties=TimestampTZDisplayTimezone=CET"),
      "");
  // An unknown value doesn't prevent the connection. It causes a warning, and timestamps are shown
  // in local time.
  EXPECT_THAT(connection.GetWarnings(),
              StartsWith("HY000 [Kovra][Drill] (40017) TimestampTZDisplayTimezone can't be 'CET'"));
  EXPECT_FALSE(connection.GetSettings().DisplaysInUtc());
  EXPECT_EQ(
      connection.TryToConnect(std::string(kSample) + "AdvancedProperties=TimestampTZDisplayTimezone=UTC"),
      "");
  // The second attempt starts without the warning of the first.
  EXPECT_EQ(connection.GetWarnings(), "");
  EXPECT_TRUE(connection.GetSettings().DisplaysInUtc());
}

// A handle may reconnect as another user, who must not inherit the first user's settings.
TEST(Connect, KeepsNoSettingsFromThePreviousConnection) {
  Product product;
  const auto environment = product.CreateEnvironment();
  // `fresh` connects only with the second settings and supplies the request that a reused handle
  // has to match.
  TestConnection connection(*environment), fresh(*environment);
  // Sets as many optional settings as possible, so that any one left over would show up in the
  // comparisons below.
  ASSERT_EQ(
      connection.TryToConnect(
          std::string(kDirect) +
          "AuthenticationType=Plain|UID=u|PWD=p|DelegationUID=d|SSL=1|Min_TLS=1.0|TLSProtocol=x"
          "|UseExactTLSProtocolVersion=1|DisableHostVerification=1|"
          "DisableCertificateVerification=1|UseSystemTrustStore=1|TrustedCerts=/a|CastIntervalToVarchar=1|"
          "AdvancedProperties=QueryTimeout=9;token=t"),
      "");
  connection.Disconnect();
  // SSL stays on, because otherwise leftover certificate and protocol settings wouldn't appear in
  // the request at all.
  const std::string again = std::string(kDirect) + "AuthenticationType=Username|UID=v|SSL=1";
  ASSERT_EQ(connection.TryToConnect(again), "");
  ASSERT_EQ(fresh.TryToConnect(again), "");
  EXPECT_EQ(DescribeRequest(connection.GetSettings()), DescribeRequest(fresh.GetSettings()));
  // The request can't reveal these three: Username sends no password, and the timeout and the cast
  // stay in the driver. 180 is the timeout that applies when none is set.
  EXPECT_EQ(connection.GetSettings().password, "");
  EXPECT_EQ(connection.GetSettings().queryTimeout, 180);
  EXPECT_FALSE(connection.GetSettings().castIntervalToVarchar);
}

// Returns the required keys that are missing from `settings`, separated by spaces.
std::string DescribeMissing(TestConnection& connection, const std::string& settings) {
  DSI::DSIConnSettingResponseMap response;
  // Only asks which settings are needed and doesn't connect. The response also holds optional
  // settings, which the loop skips.
  connection.UpdateConnectionSettings(ParseSettings(settings), response);
  std::string text;
  for (auto& [key, setting] : response) {
    if (setting.kind == DSI::DSIConnSetting::Kind::Required)
      text += (text.empty() ? "" : " ") + key.GetAsUtf8();
  }
  return text;
}

TEST(Connect, ReportsMissingRequiredSettings) {
  // Which settings are required depends on those already given: Host and Port are requested once
  // the connection type is Direct, and UID once the authentication type is Username. Only the
  // presence of a key counts here, so "Server=|Port=" is complete, although connecting with an
  // empty host fails later. The expected keys follow the order of the response, which is
  // alphabetical.
  const RequestCase cases[] = {
      {"", "AuthenticationType ConnectionType"},
      {"ConnectionType=direct", "AuthenticationType Host Port"},
      {"ConnectionType=Direct|Server=|Port=", "AuthenticationType"},
      {kSample, ""},
      {"ConnectionType=ZK|AuthenticationType=No Authentication", ""},  // TryToConnect names the valid types.
      {std::string(kDirect) + "AuthenticationType=Username", "UID"},
      {std::string(kDirect) + "AuthenticationType=Basic Authentication", "PWD UID"},
      {std::string(kDirect) + "AuthenticationType=Kerberos", ""},
      {std::string(kDirect) + "AuthenticationType=Kerberos|krbSpnConfigurationsRequired=1",
       "KrbServiceHost KrbServiceName"},
  };
  Product product;
  const auto environment = product.CreateEnvironment();
  TestConnection connection(*environment);
  for (const RequestCase& row : cases)
    EXPECT_EQ(DescribeMissing(connection, row.settings), row.expected) << row.settings;

  // As above, the existing connection picks up the new product's configuration. The two default
  // types then no longer count as missing, but the settings that they depend on do, which gives
  // "Host Port UID".
  Product withDefaults(
      "<default-connection-type>Direct</default-connection-type><default-auth-type>Username</"
      "default-auth-type>");
  EXPECT_EQ(DescribeMissing(connection, ""), "Host Port UID");
  // The defaults have to work for connecting too, not just for the list of missing settings.
  EXPECT_EQ(connection.TryToConnect("Host=embedded|Port=1|UID=u"), "");
}

}  // namespace
}  // namespace Kovra::Halvo
