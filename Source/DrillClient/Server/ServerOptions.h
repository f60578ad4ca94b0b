#pragma once

#include <chrono>
#include <map>
#include <string>
#include <vector>

#include "DrillClient/Properties.h"
#include "DrillClient/Server/Batches.h"

namespace Drill {

struct Endpoint {
  std::string host, port;
};
std::string ToString(const Endpoint& endpoint);

/// A parsed connection address.
struct Address {
  std::vector<Endpoint> hosts;  ///< one Drill server, or the members of the ZooKeeper quorum
  std::string clusterPath;      ///< such as "/drill/drillbits1"; empty for a direct connection
  bool isEmbedded() const;
};
/// Parses "local=host:port" or "zk=host:port,host:port/root/id". Throws a ConnectionFailure if the address is
/// invalid.
Address ParseAddress(const std::string& text);

struct TlsOptions {
  std::string protocol;         ///< "tlsv12" allows only TLS 1.2; "tlsv12+" also allows later versions
  std::string certificateFile;  ///< the trusted CA certificates; empty for the system's trust store
  bool checksCertificate = true, checksHost = true;
};

/// The settings for connecting to a server, read from the user properties. The constructor throws a
/// ConnectionFailure if a value is invalid.
struct ServerOptions {
  ServerOptions(const Properties& properties, ClientConfiguration configuration);

  ClientConfiguration configuration;
  bool usesTls;
  TlsOptions tls;
  std::string userName, password;
  std::string mechanism;  ///< the SASL mechanism, such as "PLAIN"; empty for no authentication
  std::string serviceName, serviceHost;
  bool enforcesSaslEncryption;
  NestedValues nestedValues;
  std::map<std::string, std::string> serverProperties;  ///< the properties to send in the handshake
};

}  // namespace Drill
