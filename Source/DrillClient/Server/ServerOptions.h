#pragma once

#include <chrono>
#include <map>
#include <string>
#include <vector>

#include "DrillClient/Properties.h"

namespace Drill {

struct Endpoint {
  std::string host, port;
};
std::string ToText(const Endpoint& endpoint);

/// Where a connection leads.
struct Address {
  std::vector<Endpoint> hosts;  ///< the server, or those of ZooKeeper
  std::string clusterPath;      ///< in ZooKeeper, "/drill/drillbits1"; empty for a server
  bool isEmbedded() const;
};
/// "local=host:port" or "zk=host:port,host:port/root/id". Throws a ConnectionFailure.
Address ParseAddress(const std::string& text);

struct TlsOptions {
  std::string protocol;         ///< "tlsv12+": this version or a later one; "tlsv12": only this one
  std::string certificateFile;  ///< of the authorities to trust; empty for those that the system trusts
  bool checksCertificate = true, checksHost = true;
};

/// What the user properties of a connection say of how to reach a server.
struct ServerOptions {
  ServerOptions(const Properties& properties, ClientConfiguration configuration);

  ClientConfiguration configuration;
  bool usesTls;
  TlsOptions tls;
  std::string userName, password;
  std::string mechanism;  ///< by which to log in, "PLAIN"; empty for none
  std::string serviceName, serviceHost;
  bool enforcesSaslEncryption;
  bool supportsComplexTypes;
  std::map<std::string, std::string> forServer;  ///< the other properties
};

}  // namespace Drill
