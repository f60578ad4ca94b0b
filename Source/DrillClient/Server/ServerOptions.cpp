/*
 * Turns the user's connection text and properties into checked settings, before any connection is
 * made. ParseAddress splits the address into endpoints and, for ZooKeeper, a cluster path. The
 * ServerOptions constructor reads the properties that the library uses itself and collects the
 * rest for the server. Invalid input ends in a ConnectionFailure.
 */
#include "DrillClient/Server/ServerOptions.h"

#include <algorithm>

#include "DrillClient/Ascii.h"

namespace Drill {
namespace {

constexpr char kEmbedded[] = "embedded";  // the host name that selects the embedded databases

// The names are in upper case because the constructor converts the user's value before comparing.
// The error text there repeats this list and must change with it.
constexpr const char* kMechanisms[] = {"PLAIN", "KERBEROS", "QORVSASL"};

// The properties that this library consumes. All others are sent to the server.
constexpr const char* kClientProperties[] = {
    "auth",
    "userName",
    "password",
    "service_name",
    "service_host",
    "sasl_encrypt",
    "enableTLS",
    "TLSProtocol",
    "certFilePath",
    "disableHostVerification",
    "disableCertVerification",
    "useSystemTrustStore",
    "support_complex_types",
};

// If the text has only such characters, the first step removes everything. The second search then
// returns npos, and npos + 1 wraps to 0, which gives an empty result.
std::string_view Trim(std::string_view text, std::string_view characters) {
  text.remove_prefix(std::min(text.find_first_not_of(characters), text.size()));
  return text.substr(0, text.find_last_not_of(characters) + 1);
}

Endpoint ParseEndpoint(std::string_view text, const char* defaultPort) {
  text = Trim(text, " \t");
  // The last colon separates the port, so "[::1]:31010" keeps the colons inside the brackets.
  // Without a colon, the whole text is the host.
  const std::size_t colon = text.rfind(':');
  Endpoint endpoint{std::string(text.substr(0, colon)),
                    colon == text.npos ? defaultPort : std::string(text.substr(colon + 1))};
  std::uint16_t port = 0;
  const char* const end = endpoint.port.data() + endpoint.port.size();
  // "80x" fails because parsing stops before the end. For 65536, from_chars reads all digits but
  // leaves `port` at 0, so the test for 0 rejects overflow as well as an empty port.
  const bool isPort = std::from_chars(endpoint.port.data(), end, port).ptr == end && port != 0;
  // The embedded host needs no valid port.
  if (!isPort && endpoint.host != kEmbedded)
    throw ConnectionFailure{ConnectionStatus::Failure,
                            "The port of \"" + std::string(text) + "\" must be a number from 1 to 65535."};
  if (endpoint.host.starts_with('[') && endpoint.host.ends_with(']'))
    endpoint.host = endpoint.host.substr(1, endpoint.host.size() - 2);  // an IPv6 address
  return endpoint;
}

}  // namespace

std::string ToString(const Endpoint& endpoint) { return endpoint.host + ":" + endpoint.port; }

bool Address::isEmbedded() const { return hosts.size() == 1 && hosts[0].host == kEmbedded; }

Address ParseAddress(const std::string& text) {
  const bool isZooKeeper = text.starts_with("zk=");
  if (!isZooKeeper && !text.starts_with("local="))
    throw ConnectionFailure{ConnectionStatus::Failure, "The address \"" + text +
                                                           "\" is neither \"local=host:port\" nor "
                                                           "\"zk=host:port,host:port/root/id\"."};
  std::string_view hosts = std::string_view(text).substr(text.find('=') + 1);
  Address address;
  if (isZooKeeper) {
    // Without a slash, the path is empty and the default is used. "zk=a:2181,b/root/id" gives the
    // path "/root/id" and the hosts a and b, where b gets port 2181.
    const std::size_t slash = std::min(hosts.find('/'), hosts.size());
    const std::string_view path = Trim(hosts.substr(slash), "/");
    address.clusterPath = "/" + std::string(path.empty() ? "drill/drillbits1" : path);
    hosts = hosts.substr(0, slash);
  }
  for (std::size_t comma = 0; comma != hosts.npos;) {
    // A direct address names one server, so it isn't split at commas.
    comma = isZooKeeper ? hosts.find(',') : hosts.npos;
    address.hosts.push_back(ParseEndpoint(hosts.substr(0, comma), isZooKeeper ? "2181" : "31010"));
    // Removes the entry and its comma, or the whole rest after the last entry. If the rest is
    // empty, size() - 1 wraps around and the sum is 0, so nothing is removed.
    hosts.remove_prefix(std::min(comma, hosts.size() - 1) + 1);
  }
  return address;
}

ServerOptions::ServerOptions(const Properties& properties, ClientConfiguration clientConfiguration)
    : configuration(std::move(clientConfiguration)),
      usesTls(properties.readFlag("enableTLS", false)),
      tls{properties.find("TLSProtocol").value_or("tlsv12+"), properties.find("certFilePath").value_or(""),
          !properties.readFlag("disableCertVerification", false),
          !properties.readFlag("disableHostVerification", false)},
      userName(properties.find("userName").value_or("anonymous")),
      password(properties.find("password").value_or("")),
      mechanism(ToUpper(properties.find("auth").value_or(""))),
      serviceName(properties.find("service_name").value_or("drill")),
      serviceHost(properties.find("service_host").value_or("")),
      enforcesSaslEncryption(properties.readFlag("sasl_encrypt", false)),
      nestedValues(properties.readFlag("support_complex_types", false) ? NestedValues::Null
                                                                       : NestedValues::Json) {
  // The system's trust store takes precedence over certFilePath, and an empty file name selects
  // it.
  if (properties.readFlag("useSystemTrustStore", false)) tls.certificateFile.clear();
  // An empty mechanism passes, since it stands for no authentication.
  if (!mechanism.empty() && std::ranges::find(kMechanisms, mechanism) == std::end(kMechanisms))
    throw ConnectionFailure{
        ConnectionStatus::AuthenticationFailure,
        "The authentication mechanism \"" + mechanism + "\" is unknown; use PLAIN, KERBEROS or QORVSASL."};
  for (const auto& [name, value] : properties.getAll()) {
    const auto isName = [&name = name](const char* own) { return EqualsIgnoreCase(own, name); };
    // Names are compared without regard to case, so "PASSWORD" is also kept out of the properties
    // sent to the server. Properties with an empty value are dropped.
    if (!value.empty() && std::ranges::none_of(kClientProperties, isName))
      serverProperties.emplace(name, value);
  }
}

}  // namespace Drill
