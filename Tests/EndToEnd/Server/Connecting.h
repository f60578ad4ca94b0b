#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "Certificates.h"
#include "EndToEnd/Application.h"
#include "ServerProcess.h"

namespace Kovra {

using Options = std::vector<std::string>;

inline const Certificates& GetCertificates() {
  static const Certificates certificates;
  return certificates;
}

// A connection string for a server of the test's own. What comes first in it holds.
inline std::string Reach(const std::string& port, const std::string& settings = "") {
  return settings +
         ";DRIVER=Kovra Halvo ODBC Driver;ConnectionType=Direct;Host=127.0.0.1;AuthenticationType=No "
         "Authentication;AdvancedProperties={HandshakeTimeout=2};Port=" +
         port;
}

// The diagnostic of a connection that isn't made.
inline std::string GetRefusal(const std::string& connectionString) {
  SQLHENV environment;
  SQLHDBC connection;
  SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &environment);
  SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
  SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection);
  const SQLRETURN result = SQLDriverConnect(connection, nullptr, ToSql(connectionString), SQL_NTS, nullptr, 0,
                                            nullptr, SQL_DRIVER_NOPROMPT);
  const std::string text = result == SQL_ERROR ? GetDiagnostic(SQL_HANDLE_DBC, connection) : "connected";
  SQLDisconnect(connection);
  SQLFreeHandle(SQL_HANDLE_DBC, connection);
  SQLFreeHandle(SQL_HANDLE_ENV, environment);
  return text;
}

inline const std::string kAda = "AuthenticationType=Plain;UID=ada;PWD=secret";

// A ZooKeeper with the given registrations; see Tests/ZooKeeperServer.py.
class ZooKeeperServer {
 public:
  explicit ZooKeeperServer(const Options& registrations) : m_process(GetCommand(registrations)) {}
  static bool IsInstalled() { return std::filesystem::exists("/usr/share/java/zookeeper.jar"); }

  const std::string& GetAddress() const { return m_address; }
  // Returns a connection string for one of the clusters. `settings` take precedence.
  std::string ReachCluster(const std::string& id, const std::string& settings = "") const {
    return Reach("1", settings + ";ConnectionType=ZooKeeper;ZKQuorum=" + m_address + ";ZKClusterID=" + id);
  }

 private:
  static Options GetCommand(Options registrations) {
    registrations.insert(registrations.begin(), PROJECT_FOLDER "/Tests/ZooKeeperServer.py");
    return registrations;
  }

  ServerProcess m_process;
  const std::string m_address = "127.0.0.1:" + m_process.ReadLine();
};

#define SKIP_WITHOUT_ZOOKEEPER() \
  if (!ZooKeeperServer::IsInstalled()) GTEST_SKIP() << "Without ZooKeeper: ./install-packages zookeeper"

}  // namespace Kovra
