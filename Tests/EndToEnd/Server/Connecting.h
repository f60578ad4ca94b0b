#pragma once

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

// Returns a connection string for a local server. `settings` take precedence over the defaults.
inline std::string LocalConnectionString(const std::string& port, const std::string& settings = "") {
  return MakeConnectionString("127.0.0.1:" + port, settings);
}

inline const std::string kPlainLogin = "AuthenticationType=Plain;UID=ada;PWD=secret";

// Runs a ZooKeeper server with the given registrations, which Tests/ZooKeeperServer.py describes.
class ZooKeeperServer {
 public:
  explicit ZooKeeperServer(const Options& registrations) : m_process(GetCommand(registrations)) {}

  const std::string& GetAddress() const { return m_address; }
  // Returns a connection string for one of the clusters. `settings` take precedence.
  std::string GetConnectionString(const std::string& id, const std::string& settings = "") const {
    return LocalConnectionString(
        "1", settings + ";ConnectionType=ZooKeeper;ZKQuorum=" + m_address + ";ZKClusterID=" + id);
  }

 private:
  static Options GetCommand(Options registrations) {
    registrations.insert(registrations.begin(), PROJECT_FOLDER "/Tests/ZooKeeperServer.py");
    return registrations;
  }

  ServerProcess m_process;
  const std::string m_address = "127.0.0.1:" + m_process.ReadLine();
};

}  // namespace Kovra
