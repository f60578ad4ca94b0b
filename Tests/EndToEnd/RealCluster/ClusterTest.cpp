/*
 * Starts Drill servers with settings that each test chooses, then checks logins over TLS, Kerberos
 * encryption and the failure of queries whose server dies. RealCluster runs the server command,
 * reads the variables that it reports and builds connection strings from them, so a test needs no
 * fixed address or password. The last test also needs ZooKeeper, through which a connection can
 * reach either of two servers.
 */
#include <netinet/in.h>
#include <signal.h>
#include <sys/socket.h>

#include "Certificates.h"
#include "EndToEnd/RealServer/RealServer.h"

namespace Kovra {
namespace {

// Real Drill servers that run as long as this object lives. `settings` are lines of their configuration.
class RealCluster {
 public:
  explicit RealCluster(const std::vector<std::string>& settings, int servers = 1)
      : m_process(GetCommand(settings, servers)), m_variables(m_process.ReadVariables()) {}

  std::string GetConnectionString(const std::string& settings) const {
    // The caller's settings come before the login. ODBC uses the first of two equal keywords, so a
    // test can override a part of the login, as "PWD=wrong" does.
    return MakeConnectionString(m_variables.at("DRILL_SERVER"),
                                settings + ';' + m_variables.at("DRILL_LOGIN"));
  }
  std::string GetZooKeeperConnectionString() const {
    return GetConnectionString("ConnectionType=ZooKeeper;ZKQuorum=" + m_variables.at("DRILL_ZOOKEEPER") +
                               ";ZKClusterID=" + m_variables.at("DRILL_CLUSTER"));
  }

  // Kills the server that GetConnectionString connects to.
  void KillFirstServer() const { kill(std::stoi(m_variables.at("DRILL_PIDS")), SIGKILL); }
  std::string GetFirstServerPort() const {
    const std::string& address = m_variables.at("DRILL_SERVER");
    // For "localhost:31010" this returns "31010". Without a colon, npos + 1 wraps to 0 and the
    // whole address is returned.
    return address.substr(address.find(':') + 1);
  }

 private:
  static std::vector<std::string> GetCommand(const std::vector<std::string>& settings, int servers) {
    std::vector<std::string> command{PROJECT_FOLDER "/drill-server", "--no-download",
                                     "--servers=" + std::to_string(servers)};
    for (const std::string& setting : settings) command.push_back("--set=" + setting);
    return command;
  }

  // Must be declared before m_variables, whose initializer reads from the running process.
  ServerProcess m_process;
  const std::map<std::string, std::string> m_variables;
};

TEST(RealCluster, PlainLoginOverTlsImpersonatesAnotherUser) {
  const Certificates certificates;
  const std::vector<std::string> issued = certificates.Issue();
  // The certificates and this folder are declared before the cluster, so they are destroyed after
  // it and the key store exists as long as the servers run.
  const TemporaryFolder folder;
  const std::string keyStore = folder.GetPath("server.p12");
  // The export password must equal the keyStorePassword in the settings below, or the server
  // cannot open the key store.
  const std::string command = "openssl pkcs12 -export -passout pass:secret -in " + issued[1] + " -inkey " +
                              issued[2] + " -out " + keyStore;
  ASSERT_EQ(std::system(command.c_str()), 0);
  const RealCluster cluster({
      "security.user.encryption.ssl.enabled: true",
      R"(ssl { keyStoreType: PKCS12, keyStorePassword: secret, protocol: "TLSv1.3" })",
      R"(ssl.keyStorePath: ")" + keyStore + '"',
      "impersonation.enabled: true",
      R"(options.exec.impersonation.inbound_policies: """[{proxy_principals: {users: ["drill"]},)"
      R"( target_principals: {users: ["bob"]}}]""")",
  });
  // Starts with a semicolon so that the checks below can put another value of the same keyword in
  // front of it, where it wins.
  const std::string login = ";DelegationUID=bob;SSL=1;TrustedCerts=" + certificates.GetCaFile();

  Application application(cluster.GetConnectionString(login));
  EXPECT_EQ(application.QueryValue("SELECT SESSION_USER"), "bob");
  EXPECT_THAT(TryConnect(cluster.GetConnectionString("PWD=wrong" + login)), testing::StartsWith("28000"));
  // The password is right here, but the policy lets "drill" act only for "bob".
  EXPECT_THAT(TryConnect(cluster.GetConnectionString("DelegationUID=carol" + login)),
              testing::StartsWith("28000"));
  // The server demands TLS, so a plain connection fails as a communication error and not as a
  // refused login.
  EXPECT_THAT(TryConnect(cluster.GetConnectionString("SSL=0" + login)), testing::StartsWith("08S01"));
}

TEST(RealCluster, KerberosEncryptsTheConnection) {
  // The service name must agree in three places: the principal created here, the one in the
  // server's settings and the host in KrbServiceHost.
  const KerberosServer kerberos({"drill/localhost"});
  const RealCluster cluster({
      R"(security.auth { mechanisms: [KERBEROS], principal: "drill/localhost@TEST.EXAMPLE" })",
      R"(security.auth.keytab: ")" + GetServerVariable("KRB5_KTNAME") + '"',
      "security.user.encryption.sasl.enabled: true",
  });

  Application application(cluster.GetConnectionString(
      "AuthenticationType=Kerberos;KrbServiceHost=localhost;AdvancedProperties={EnforceSaslEncrypt=1}"));
  EXPECT_EQ(application.QueryValue("SELECT SESSION_USER"), "ada");
  // This result is larger than one encrypted chunk.
  for (const Execution execution : kExecutions)
    EXPECT_EQ(Query(application, "SELECT * FROM cp.`employee.json`", execution).rows.size(), 1155u);
}

// Listens on a port of this machine for a moment, as any of its users could. Returns 0 or the error code.
int TryListen(int port) {
  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const int on = 1;
  // Lets bind succeed although old connections of the port are still in TIME_WAIT. Without it,
  // EADDRINUSE would not show that a socket still holds the port.
  setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<std::uint16_t>(port));
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  const bool isListening =
      bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 && listen(listener, 1) == 0;
  // Must be read before close, which may overwrite errno. The && above stops at the first failing
  // call, so the code belongs to that call.
  const int error = isListening ? 0 : errno;
  close(listener);
  return error;
}

// The join keys spread this query's 400 million rows over the fragments of all servers.
const std::string kDistributedQuery =
    "SELECT a.full_name FROM cp.`employee.json` a"
    " LEFT JOIN cp.`employee.json` b ON MOD(a.employee_id, 16) = MOD(b.employee_id, 16)"
    " LEFT JOIN cp.`employee.json` c ON MOD(a.employee_id, 16) = MOD(c.employee_id, 16)"
    " LEFT JOIN cp.`employee.json` d ON MOD(a.employee_id, 16) = MOD(d.employee_id, 16)";

// One query loses the server to which it is connected. The other query loses a server that runs some of its
// fragments.
TEST(RealCluster, AServerThatDiesFailsTheQueriesThatItRuns) {
  const RealCluster cluster({}, 2);
  std::unique_ptr<Application> applications[2];
  // Connects repeatedly until each server has been reached once. A connection to a server that was
  // already reached replaces the earlier one.
  for (int attempt = 0; attempt < 50 && !(applications[0] && applications[1]); ++attempt) {
    auto application = std::make_unique<Application>(cluster.GetZooKeeperConnectionString());
    const std::string port = application->QueryValue("SELECT user_port FROM sys.drillbits WHERE `current`");
    // The comparison serves as the index: slot 1 gets the connection to the server that will be
    // killed, slot 0 the connection to the other one.
    applications[port == cluster.GetFirstServerPort()] = std::move(application);
  }
  for (const auto& application : applications) {
    ASSERT_TRUE(application) << "One of the two servers was never chosen.";
    // A slice target of 1 makes the planner split even small inputs. Without broadcast joins it
    // distributes both sides by join key, so both servers get fragments of each query.
    Query(*application, "ALTER SESSION SET `planner.slice_target` = 1");
    Query(*application, "ALTER SESSION SET `planner.enable_broadcast_join` = false");
    // The query must still be running when the server dies. The 1155 employees share 16 join keys,
    // about 72 per key, so the result has roughly 1155 × 72³ = 431 million rows, of which only the
    // first is fetched here.
    ASSERT_EQ(application->Execute(kDistributedQuery), SQL_SUCCESS) << application->GetError();
    ASSERT_EQ(SQLFetch(application->statement), SQL_SUCCESS) << application->GetError();
  }

  cluster.KillFirstServer();
  for (const auto& application : applications) {
    // Rows that have already arrived may still be fetched successfully. Large row sets get through
    // them quickly.
    SQLSetStmtAttr(application->statement, SQL_ATTR_ROW_ARRAY_SIZE, SQLPOINTER(10000), 0);
    SQLRETURN result;
    while (SQL_SUCCEEDED(result = SQLFetch(application->statement))) continue;
    // SQL_NO_DATA would tell the application that it had read the whole result.
    EXPECT_EQ(result, SQL_ERROR);
    EXPECT_EQ(SQLFetch(application->statement), SQL_ERROR) << "A short result must never look complete.";
  }
  // Only this query lost its own connection. The other one still has a living server that can
  // report the failure, so its SQLSTATE is not checked.
  EXPECT_THAT(applications[true]->GetError(), testing::StartsWith("08S01"));

  // ZooKeeper may still list the dead server, which the driver then skips. It would send the password to a
  // program that had taken the dead server's port.
  EXPECT_EQ(TryListen(std::stoi(cluster.GetFirstServerPort())), EADDRINUSE);
  // Connects several times because one connection alone might happen to choose the living server.
  for (int i = 0; i < 5; ++i) EXPECT_EQ(TryConnect(cluster.GetZooKeeperConnectionString()), "connected");
}

}  // namespace
}  // namespace Kovra
