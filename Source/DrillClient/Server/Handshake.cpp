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

[[noreturn]] void Refuse(ConnectionStatus status, const std::string& text) {
  throw ConnectionFailure{status, text};
}

// ---- Messages ----

struct HandshakeAnswer {
  HandshakeStatus status{};
  std::string error;
  std::vector<std::string> mechanisms;
  std::vector<RpcType> requests;
  bool isEncrypted = false;
  std::uint32_t maxWrappedSize = kDefaultWrappedSize;
};

enum class PasswordUse { None, InHandshake };  // servers before 1.10 know no other way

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
    for (const auto& [key, value] : options.forServer) AddProperty(properties, key, value);
    if (passwordUse == PasswordUse::InHandshake) AddProperty(properties, "password", options.password);
  }
  writer.add_bool(kSupportComplexTypes, options.supportsComplexTypes);
  // With this flag the server closes an idle connection, so it is set only if the pings come often enough.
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

// What the concurrent attempts of one connect have in common.
struct Login {
  const ServerOptions& options;
  std::string credentialCache;
  // Held from sending the password until the server's verdict. A wrong password must reach only one server,
  // because repeated failures can lock the account.
  std::mutex passwordMutex = {};
};

// Opens a new connection to the server and exchanges the handshake messages.
HandshakeAnswer Introduce(ServerConnection& server, const ServerOptions& options, PasswordUse passwordUse,
                          const TimeLimit& limit) {
  auto socket = std::make_unique<Socket>(server.endpoint, limit);
  std::unique_ptr<Layer> tls;
  if (options.usesTls) tls = StartTls(*socket, server.endpoint.host, options.tls, limit);
  server.transport = std::make_unique<Transport>(std::move(socket));
  if (tls) server.transport->addLayer(std::move(tls));

  const Message message =
      server.transport->ask(RpcType::Handshake, EncodeHandshake(options, passwordUse), limit);
  if (message.mode == MessageMode::Failure) Refuse(ConnectionStatus::HandshakeFailure, ReadFailure(message));
  HandshakeAnswer answer;
  std::string_view infos;
  using enum Protocol::BitToUserHandshake::Number;
  ReadFields(message.body, Field{kStatus, answer.status}, Field{kErrorMessage, answer.error},
             Field{kServerInfos, infos}, Field{kMechanisms, answer.mechanisms},
             Field{kSupportedRequests, answer.requests}, Field{kEncrypted, answer.isEncrypted},
             Field{kMaxWrappedSize, answer.maxWrappedSize});
  ReadFields(infos, Field{Protocol::Infos::kName, server.info.serverName},
             Field{Protocol::Infos::kMajorVersion, server.info.majorVersion},
             Field{Protocol::Infos::kMinorVersion, server.info.minorVersion},
             Field{Protocol::Infos::kPatchVersion, server.info.patchVersion});
  return answer;
}

void CheckMechanism(const HandshakeAnswer& answer, const ServerOptions& options) {
  std::string offered;
  for (const std::string& mechanism : answer.mechanisms) offered += (offered.empty() ? "" : ", ") + mechanism;
  if (options.mechanism.empty())
    Refuse(ConnectionStatus::AuthenticationFailure,
           "The server wants a login by " + offered + ": choose an AuthenticationType that has one.");
  const auto isWanted = [&](const std::string& one) { return EqualsIgnoreCase(one, options.mechanism); };
  if (std::ranges::none_of(answer.mechanisms, isWanted))
    Refuse(ConnectionStatus::AuthenticationFailure,
           "The server offers no login by " + options.mechanism + ", only by " + offered + ".");
  if (answer.isEncrypted && options.mechanism == "PLAIN")
    Refuse(
        ConnectionStatus::AuthenticationFailure,
        "The server wants the connection encrypted, which a login by PLAIN can't do; one by KERBEROS can.");
  if (answer.isEncrypted && answer.maxWrappedSize == 0)  // which SASL takes for no encryption at all
    Refuse(
        ConnectionStatus::HandshakeFailure,
        "The server wants the connection encrypted, but takes no encrypted messages: correct its settings.");
}

void CheckEncryption(const HandshakeAnswer& answer, const ServerOptions& options) {
  const bool encrypts = answer.status == HandshakeStatus::AuthenticationRequired && answer.isEncrypted;
  if (options.enforcesSaslEncryption && !encrypts)
    Refuse(ConnectionStatus::HandshakeFailure,
           "The server doesn't encrypt with SASL, which EnforceSaslEncrypt=1 asks for.");
}

// Throws unless the answer lets the connection go on in the way that the options ask for.
void CheckAnswer(const HandshakeAnswer& answer, const ServerOptions& options) {
  const std::string reason = answer.error.empty() ? "The server gives no reason." : answer.error;
  switch (answer.status) {
    case HandshakeStatus::Success:
    case HandshakeStatus::AuthenticationRequired:
      break;
    case HandshakeStatus::RpcVersionMismatch:
      Refuse(ConnectionStatus::BadRpcVersion, reason);
    case HandshakeStatus::AuthenticationFailed:
      Refuse(ConnectionStatus::AuthenticationFailure, reason);
    default:
      Refuse(ConnectionStatus::HandshakeFailure, reason);
  }
  CheckEncryption(answer, options);
  const bool needsLogin = answer.status == HandshakeStatus::AuthenticationRequired;
  // Unlike PLAIN, the other mechanisms also prove the server's identity.
  if (!needsLogin && !options.mechanism.empty() && options.mechanism != "PLAIN")
    Refuse(ConnectionStatus::AuthenticationFailure,
           "The server asks for no login, so it can't prove its identity by " + options.mechanism +
               ". If you trust it, choose another AuthenticationType.");
  if (needsLogin) CheckMechanism(answer, options);
}

void ExchangeSasl(ServerConnection& server, const HandshakeAnswer& offer, const Login& login,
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
    const Message answer = transport.ask(RpcType::SaslMessage, Encode(message), limit);
    std::string challenge;
    SaslStatus status = SaslStatus::Failed;
    if (answer.mode == MessageMode::Response)
      ReadFields(answer.body, Field{Protocol::SaslMessage::kData, challenge},
                 Field{Protocol::SaslMessage::kStatus, status});
    const bool isAccepted = status == SaslStatus::Success;
    if (!isAccepted && status != SaslStatus::InProgress)
      Refuse(ConnectionStatus::AuthenticationFailure, "The server doesn't accept this login.");

    const bool wasDone = isDone;
    message = {{}, wasDone ? std::string() : sasl->answer(challenge, limit), SaslStatus::InProgress};
    isDone = !sasl || sasl->isDone();
    if (isAccepted && isDone) break;
    if (isAccepted || wasDone)
      Refuse(ConnectionStatus::AuthenticationFailure, "The server ended the login in the middle of it.");
    if (isDone) message.status = SaslStatus::Success;
  }
  if (offer.isEncrypted) transport.addLayer(std::move(sasl));
}

// Logs in if the server's answer asks for it. Returns the answer that holds for the final connection.
HandshakeAnswer LogIn(ServerConnection& server, HandshakeAnswer answer, Login& login,
                      const TimeLimit& limit) {
  const ServerOptions& options = login.options;
  const bool usesPassword = options.mechanism == "PLAIN";
  const bool wantsPasswordInHandshake =
      usesPassword && answer.status == HandshakeStatus::AuthenticationFailed && answer.mechanisms.empty();
  if (!wantsPasswordInHandshake) CheckAnswer(answer, options);

  std::unique_lock lock(login.passwordMutex, std::defer_lock);
  if (usesPassword) lock.lock();
  limit.check();
  try {
    if (wantsPasswordInHandshake) {
      CheckEncryption(answer, options);
      answer = Introduce(server, options, PasswordUse::InHandshake, limit);
      CheckAnswer(answer, options);
    }
    if (answer.status == HandshakeStatus::AuthenticationRequired) ExchangeSasl(server, answer, login, limit);
  } catch (const ConnectionFailure& failure) {
    if (usesPassword && failure.status == ConnectionStatus::AuthenticationFailure) limit.stop.request_stop();
    throw;
  }
  return answer;
}

ServerConnection ConnectToServer(const Endpoint& endpoint, Login& login, const TimeLimit& limit) {
  const ServerOptions& options = login.options;
  ServerConnection server;
  server.endpoint = endpoint;
  bool hasAnswered = false;
  try {
    HandshakeAnswer answer = Introduce(server, options, PasswordUse::None, limit);
    hasAnswered = true;
    answer = LogIn(server, std::move(answer), login, limit);
    const bool tellsMore = std::ranges::count(answer.requests, RpcType::GetServerMeta) != 0;
    const Message meta = tellsMore ? server.transport->ask(RpcType::GetServerMeta, {}, limit) : Message();
    server.conversions = ReadServerMeta(meta, server.info);
    return server;
  } catch (const ConnectionFailure&) {
    throw;  // It already has its own status and message.
  } catch (const std::exception& error) {
    // Servers that want TLS answer others not at all, or with something else.
    if (!hasAnswered && !options.usesTls)
      Refuse(ConnectionStatus::HandshakeFailure,
             "The server hung up, as one does that wants TLS: connect with it (SSL=1), or to another port.");
    Refuse(ConnectionStatus::HandshakeFailure,
           "[30001] The connection was lost while it began: " + DescribeLoss(error) + ".");
  }
}

// Of the failures of several servers, returns the one that got furthest: it is the likeliest to show what the
// user has to change.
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
      failure.text += " ZooKeeper lists this server as " + ToText(endpoints[i]) + ".";
      Log(LogLevel::Debug, failure.text);
      throw;
    }
  });
  if (!race.winner) throw ChooseFailure(race.failures);
  return std::move(*servers[*race.winner]);
}

}  // namespace

ServerConnection Connect(const Address& address, const ServerOptions& options, Deadline deadline) {
  if (options.usesTls) CheckTlsProtocol(options.tls);
  Login login{options, options.mechanism == "KERBEROS" ? GetThreadCredentialCache() : ""};
  if (address.clusterPath.empty()) return ConnectToServer(address.hosts[0], login, {deadline, {}});
  return ConnectToCluster(address, login, deadline);
}

}  // namespace Drill
