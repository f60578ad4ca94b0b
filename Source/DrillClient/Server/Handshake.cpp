#include "DrillClient/Server/Handshake.h"

#include <algorithm>
#include <protozero/pbf_writer.hpp>

#include "DrillClient/Ascii.h"
#include "DrillClient/Log.h"
#include "DrillClient/Server/Fields.h"
#include "DrillClient/Server/Protocol.h"
#include "DrillClient/Server/Sasl.h"
#include "DrillClient/Server/Tls.h"
#include "DrillClient/Server/ZooKeeper.h"

namespace Drill {
namespace {

using Protocol::HandshakeStatus, Protocol::SaslStatus;

constexpr std::chrono::seconds kServerIdleTimeout{30};
constexpr std::size_t kDefaultWrappedSize = 64 << 10;

[[noreturn]] void Fail(ConnectionStatus status, const std::string& text) {
  throw ConnectionFailure{status, text};
}

// ---- Messages ----

struct HandshakeResponse {
  HandshakeStatus status{};
  std::string error;
  std::vector<std::string> mechanisms;
  std::vector<RpcType> requests;
  bool isEncrypted = false;
  std::uint32_t maxWrappedSize = kDefaultWrappedSize;
};

// Servers before 1.10 have no SASL, and accept a password only as a property in the handshake.
enum class PasswordUse { None, InHandshake };

void AddProperty(protozero::pbf_writer& properties, const std::string& key, const std::string& value) {
  protozero::pbf_writer property(properties, Protocol::Properties::kProperty);
  property.add_string(Protocol::Property::kKey, key);
  property.add_string(Protocol::Property::kValue, value);
}

std::string EncodeHandshake(const ServerOptions& options, PasswordUse passwordUse) {
  using enum Protocol::UserToBitHandshake::Number;
  const ClientConfiguration& configuration = options.configuration;
  std::string bytes;
  protozero::pbf_writer writer(bytes);
  writer.add_enum(kChannel, Protocol::kUserChannel);
  writer.add_bool(kSupportListening, true);
  writer.add_int32(kRpcVersion, Protocol::kCurrentRpcVersion);
  protozero::pbf_writer(writer, kCredentials).add_string(Protocol::Credentials::kUserName, options.userName);
  {
    protozero::pbf_writer properties(writer, kProperties);
    for (const auto& [key, value] : options.serverProperties) AddProperty(properties, key, value);
    if (passwordUse == PasswordUse::InHandshake) AddProperty(properties, "password", options.password);
  }
  // Otherwise, the server converts maps and lists to JSON itself. It then returns each column beside a `*`
  // twice, and truncates the JSON.
  writer.add_bool(kSupportComplexTypes, true);
  // This flag lets the server close an idle connection. Set it only if the pings are frequent enough to
  // prevent that.
  writer.add_bool(kSupportTimeout,
                  configuration.heartbeat.count() > 0 && configuration.heartbeat < kServerIdleTimeout);
  {
    protozero::pbf_writer client(writer, kClientInfos);
    client.add_string(Protocol::Infos::kName, configuration.clientName);
    client.add_string(Protocol::Infos::kVersion, "1.0.0");
    client.add_uint32(Protocol::Infos::kMajorVersion, 1);
    client.add_string(Protocol::Infos::kApplication, configuration.applicationName);
  }
  if (passwordUse == PasswordUse::None) writer.add_enum(kSaslSupport, Protocol::kSaslSupportsEncryption);
  return bytes;
}

struct SaslMessage {
  std::string mechanism;
  std::string data;
  SaslStatus status = SaslStatus::Start;
};

std::string Encode(const SaslMessage& message) {
  std::string bytes;
  protozero::pbf_writer writer(bytes);
  if (!message.mechanism.empty()) writer.add_string(Protocol::SaslMessage::kMechanism, message.mechanism);
  writer.add_bytes(Protocol::SaslMessage::kData, message.data);
  writer.add_enum(Protocol::SaslMessage::kStatus, static_cast<std::int32_t>(message.status));
  return bytes;
}

// ---- Steps ----

// The state that the concurrent attempts of one Connect call share.
struct Login {
  const ServerOptions& options;
  std::string credentialCache;
  Deadline deadline;
  TlsContext tls = options.usesTls ? MakeTlsContext(options.tls) : nullptr;
  // An attempt holds this mutex while it sends the password and waits for the server's response. A wrong
  // password must reach only one server, because repeated failures can lock the account.
  std::mutex passwordMutex = {};
};

// Opens a new connection to the server and exchanges the handshake messages.
HandshakeResponse ExchangeHandshake(ServerConnection& server, const Login& login, PasswordUse passwordUse,
                                    const TimeLimit& limit) {
  const ServerOptions& options = login.options;
  auto socket = std::make_unique<Socket>(server.endpoint, limit);
  std::unique_ptr<EncryptionLayer> tls;
  if (login.tls) tls = StartTls(*socket, server.endpoint.host, login.tls, options.tls, limit);
  server.transport = std::make_unique<Transport>(std::move(socket));
  if (tls) server.transport->addLayer(std::move(tls));

  const Message message =
      server.transport->sendAndWait(RpcType::Handshake, EncodeHandshake(options, passwordUse), limit);
  if (message.mode == MessageMode::Failure) Fail(ConnectionStatus::HandshakeFailure, ReadFailure(message));
  HandshakeResponse response;
  std::string_view infos;
  using enum Protocol::BitToUserHandshake::Number;
  ReadFields(message.body, Field{kStatus, response.status}, Field{kErrorMessage, response.error},
             Field{kServerInfos, infos}, Field{kMechanisms, response.mechanisms},
             Field{kSupportedRequests, response.requests}, Field{kEncrypted, response.isEncrypted},
             Field{kMaxWrappedSize, response.maxWrappedSize});
  ReadFields(infos, Field{Protocol::Infos::kName, server.info.serverName},
             Field{Protocol::Infos::kMajorVersion, server.info.majorVersion},
             Field{Protocol::Infos::kMinorVersion, server.info.minorVersion},
             Field{Protocol::Infos::kPatchVersion, server.info.patchVersion});
  return response;
}

void CheckMechanism(const HandshakeResponse& response, const ServerOptions& options) {
  std::string offered;
  for (const std::string& mechanism : response.mechanisms)
    offered += (offered.empty() ? "" : ", ") + mechanism;
  if (options.mechanism.empty())
    Fail(ConnectionStatus::AuthenticationFailure,
         "The server requires authentication by " + offered + "; set AuthenticationType accordingly.");
  const auto isWanted = [&](const std::string& one) { return EqualsIgnoreCase(one, options.mechanism); };
  if (std::ranges::none_of(response.mechanisms, isWanted))
    Fail(ConnectionStatus::AuthenticationFailure,
         "The server doesn't offer authentication by " + options.mechanism + ", only by " + offered + ".");
  if (response.isEncrypted && options.mechanism == "PLAIN")
    Fail(ConnectionStatus::AuthenticationFailure,
         "The server requires SASL encryption, which PLAIN doesn't provide; use Kerberos.");
  // SASL would interpret a size of 0 as no encryption.
  if (response.isEncrypted && response.maxWrappedSize == 0)
    Fail(ConnectionStatus::HandshakeFailure,
         "The server requires SASL encryption, but its maximum wrapped size is 0; correct its settings.");
}

void CheckEncryption(const HandshakeResponse& response, const ServerOptions& options) {
  const bool encrypts = response.status == HandshakeStatus::AuthenticationRequired && response.isEncrypted;
  if (options.enforcesSaslEncryption && !encrypts)
    Fail(ConnectionStatus::HandshakeFailure,
         "The server doesn't encrypt with SASL, which EnforceSaslEncrypt=1 requires.");
}

// Throws unless the handshake succeeded and the server offers the security that the options require.
void CheckResponse(const HandshakeResponse& response, const ServerOptions& options) {
  const std::string reason = response.error.empty() ? "The server gave no reason." : response.error;
  switch (response.status) {
    case HandshakeStatus::Success:
    case HandshakeStatus::AuthenticationRequired:
      break;
    case HandshakeStatus::RpcVersionMismatch:
      Fail(ConnectionStatus::BadRpcVersion, reason);
    case HandshakeStatus::AuthenticationFailed:
      Fail(ConnectionStatus::AuthenticationFailure, reason);
    default:
      Fail(ConnectionStatus::HandshakeFailure, reason);
  }
  CheckEncryption(response, options);
  const bool needsLogin = response.status == HandshakeStatus::AuthenticationRequired;
  // Unlike PLAIN, the other mechanisms also prove the server's identity.
  if (!needsLogin && !options.mechanism.empty() && options.mechanism != "PLAIN")
    Fail(ConnectionStatus::AuthenticationFailure,
         "The server doesn't use authentication, so it can't prove its identity by " + options.mechanism +
             ". If you trust it, choose another AuthenticationType.");
  if (needsLogin) CheckMechanism(response, options);
}

// Exchanges SASL messages until both sides report success, then starts the encryption if the server requires
// it. PLAIN is a single message and needs no SASL library.
void ExchangeSasl(ServerConnection& server, const HandshakeResponse& offer, const Login& login,
                  const TimeLimit& limit) {
  const ServerOptions& options = login.options;
  Transport& transport = *server.transport;
  std::unique_ptr<SaslClient> sasl;
  SaslMessage message{options.mechanism, {}, SaslStatus::Start};
  if (options.mechanism == "PLAIN") {
    message.data = '\0' + options.userName + '\0' + options.password;
  } else {
    sasl = std::make_unique<SaslClient>(
        SaslOptions{options.mechanism == "KERBEROS" ? "GSSAPI" : options.mechanism, options.serviceName,
                    options.serviceHost.empty() ? server.endpoint.host : options.serviceHost,
                    options.configuration.saslPluginPath, offer.isEncrypted ? offer.maxWrappedSize : 0,
                    login.credentialCache});
    message.data = sasl->begin(limit);
  }

  for (bool isDone = !sasl;;) {
    const Message response = transport.sendAndWait(RpcType::SaslMessage, Encode(message), limit);
    std::string challenge;
    SaslStatus status = SaslStatus::Failed;
    if (response.mode == MessageMode::Response)
      ReadFields(response.body, Field{Protocol::SaslMessage::kData, challenge},
                 Field{Protocol::SaslMessage::kStatus, status});
    const bool isAccepted = status == SaslStatus::Success;
    if (!isAccepted && status != SaslStatus::InProgress)
      Fail(ConnectionStatus::AuthenticationFailure, "The server rejected the login.");

    const bool wasDone = isDone;
    message = {{}, wasDone ? std::string() : sasl->respond(challenge, limit), SaslStatus::InProgress};
    isDone = !sasl || sasl->isDone();
    if (isAccepted && isDone) break;
    if (isAccepted || wasDone)
      Fail(ConnectionStatus::AuthenticationFailure,
           "The server and the client disagree on whether the login is complete.");
    if (isDone) message.status = SaslStatus::Success;
  }
  if (offer.isEncrypted) transport.addLayer(std::move(sasl));
}

// Logs in if the server requires it. An old server needs the password in the handshake, so this function may
// reconnect. Returns the last handshake response.
HandshakeResponse LogIn(ServerConnection& server, HandshakeResponse response, Login& login,
                        const TimeLimit& limit) {
  const ServerOptions& options = login.options;
  const bool usesPassword = options.mechanism == "PLAIN";
  const bool wantsPasswordInHandshake =
      usesPassword && response.status == HandshakeStatus::AuthenticationFailed && response.mechanisms.empty();
  if (!wantsPasswordInHandshake) CheckResponse(response, options);

  std::unique_lock lock(login.passwordMutex, std::defer_lock);
  if (usesPassword) lock.lock();
  limit.check();
  try {
    if (wantsPasswordInHandshake) {
      CheckEncryption(response, options);
      response = ExchangeHandshake(server, login, PasswordUse::InHandshake, limit);
      CheckResponse(response, options);
    }
    if (response.status == HandshakeStatus::AuthenticationRequired)
      ExchangeSasl(server, response, login, limit);
  } catch (const ConnectionFailure& failure) {
    // Stop the other attempts before they can send the rejected password.
    if (usesPassword && failure.status == ConnectionStatus::AuthenticationFailure) limit.stop.request_stop();
    throw;
  }
  return response;
}

ServerConnection ConnectToServer(const Endpoint& endpoint, Login& login, const TimeLimit& limit) {
  const ServerOptions& options = login.options;
  ServerConnection server;
  server.endpoint = endpoint;
  bool hasResponded = false;
  try {
    HandshakeResponse response = ExchangeHandshake(server, login, PasswordUse::None, limit);
    hasResponded = true;
    // A server that checks the password gets all the time that is left. If its attempt ended early, to make
    // room for others, a wrong password would reach several servers.
    const TimeLimit loginLimit{options.mechanism == "PLAIN" ? login.deadline : limit.deadline, limit.stop};
    response = LogIn(server, std::move(response), login, loginLimit);
    const bool supportsServerMeta = std::ranges::count(response.requests, RpcType::GetServerMeta) != 0;
    const Message meta = supportsServerMeta
                             ? server.transport->sendAndWait(RpcType::GetServerMeta, {}, loginLimit)
                             : Message();
    server.conversions = ReadServerMeta(meta, server.info);
    return server;
  } catch (const ConnectionFailure&) {
    throw;  // This exception already has a specific status and message.
  } catch (const std::bad_alloc&) {
    throw;
  } catch (const std::exception& error) {
    // A server that requires TLS closes a plaintext connection, or responds with something other than a
    // message.
    if (!hasResponded && !options.usesTls)
      Fail(ConnectionStatus::HandshakeFailure,
           "The server closed the connection during the handshake. If it requires TLS, set SSL=1; otherwise "
           "check the port.");
    Fail(ConnectionStatus::HandshakeFailure,
         "[30001] The connection was lost during the handshake: " + DescribeReadError(error) + ".");
  }
}

// Returns the failure of the attempt that got furthest, because it is the most likely to show what the user
// must change.
ConnectionFailure ChooseFailure(const std::vector<ConnectionFailure>& failures) {
  static constexpr ConnectionStatus kOrder[] = {
      ConnectionStatus::AuthenticationFailure, ConnectionStatus::BadRpcVersion,
      ConnectionStatus::HandshakeFailure, ConnectionStatus::HandshakeTimeout, ConnectionStatus::Failure};
  return std::ranges::min(failures, {}, [](const ConnectionFailure& failure) {
    return std::ranges::find(kOrder, failure.status);
  });
}

ServerConnection ConnectToCluster(const Address& address, Login& login, Deadline deadline) {
  const std::vector<Endpoint> endpoints = FindServers(address.hosts, address.clusterPath, deadline);
  std::vector<std::unique_ptr<ServerConnection>> servers(endpoints.size());
  const RaceResult race = Race(endpoints.size(), deadline, [&](std::size_t i, const TimeLimit& limit) {
    try {
      servers[i] = std::make_unique<ServerConnection>(ConnectToServer(endpoints[i], login, limit));
    } catch (ConnectionFailure& failure) {
      failure.text += " ZooKeeper lists this server as " + ToString(endpoints[i]) + ".";
      Log(LogLevel::Debug, failure.text);
      throw;
    }
  });
  if (!race.winner) throw ChooseFailure(race.failures);
  return std::move(*servers[*race.winner]);
}

}  // namespace

ServerConnection Connect(const Address& address, const ServerOptions& options, Deadline deadline) {
  Login login{options, options.mechanism == "KERBEROS" ? GetThreadCredentialCache() : "", deadline};
  if (address.clusterPath.empty()) return ConnectToServer(address.hosts[0], login, {deadline, {}});
  return ConnectToCluster(address, login, deadline);
}

}  // namespace Drill
