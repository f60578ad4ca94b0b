#include "DrillClient/Server/Handshake.h"

#include <algorithm>
#include <protozero/pbf_writer.hpp>

#include "DrillClient/Server/Fields.h"
#include "DrillClient/Server/Sasl.h"
#include "DrillClient/Server/Tls.h"
#include "DrillClient/Server/ZooKeeper.h"
#include "DrillClient/SqlText.h"

namespace Drill {
namespace {

constexpr std::int32_t kRpcVersion = 5;
constexpr std::int32_t kUserChannel = 2;
constexpr std::int32_t kCanEncrypt = 2;
constexpr std::chrono::seconds kServersPatience{30};
constexpr std::size_t kDefaultWrappedSize = 64 << 10;

enum class HandshakeStatus : std::int32_t {
  Success = 1,
  RpcVersionMismatch = 2,
  AuthenticationFailed = 3,
  UnknownFailure = 4,
  AuthenticationRequired = 5,
};

enum class SaslStatus : std::int32_t { Start = 1, InProgress = 2, Success = 3, Failed = 4 };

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

std::string EncodeHandshake(const ServerOptions& options, PasswordUse passwordUse) {
  std::string bytes;
  protozero::pbf_writer writer(bytes);
  const auto add = [](protozero::pbf_writer& parent, std::uint32_t number, auto write) {
    protozero::pbf_writer child(parent, number);
    write(child);
  };
  writer.add_enum(1, kUserChannel);
  writer.add_bool(2, true);
  writer.add_int32(3, kRpcVersion);
  add(writer, 4, [&](auto& credentials) { credentials.add_string(1, options.userName); });
  add(writer, 5, [&](auto& properties) {
    const auto addProperty = [&](const std::string& key, const std::string& value) {
      add(properties, 1, [&](auto& property) {
        property.add_string(1, key);
        property.add_string(2, value);
      });
    };
    for (const auto& [key, value] : options.forServer) addProperty(key, value);
    if (passwordUse == PasswordUse::InHandshake) addProperty("password", options.password);
  });
  writer.add_bool(6, options.supportsComplexTypes);
  const ClientConfiguration& configuration = options.configuration;
  writer.add_bool(7, configuration.heartbeat.count() > 0 && configuration.heartbeat < kServersPatience);
  add(writer, 8, [&](auto& client) {
    client.add_string(1, configuration.clientName);
    client.add_string(2, "1.0.0");
    client.add_uint32(3, 1);
    client.add_string(6, configuration.applicationName);
  });
  if (passwordUse == PasswordUse::None) writer.add_enum(9, kCanEncrypt);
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
  if (!message.mechanism.empty()) writer.add_string(1, message.mechanism);
  writer.add_bytes(2, message.data);
  writer.add_enum(3, static_cast<std::int32_t>(message.status));
  return bytes;
}

// ---- Steps ----

HandshakeAnswer Introduce(Welcome& server, const ServerOptions& options, PasswordUse passwordUse,
                          Deadline deadline) {
  const Message message =
      server.transport->ask(RpcType::Handshake, EncodeHandshake(options, passwordUse), deadline);
  if (message.mode == MessageMode::Failure) Refuse(ConnectionStatus::HandshakeFailure, ReadFailure(message));
  HandshakeAnswer answer;
  std::string_view infos;
  ReadFields(message.body, Field{3, answer.status}, Field{5, answer.error}, Field{6, infos},
             Field{7, answer.mechanisms}, Field{8, answer.requests}, Field{9, answer.isEncrypted},
             Field{10, answer.maxWrappedSize});
  ReadFields(infos, Field{1, server.info.serverName}, Field{3, server.info.majorVersion},
             Field{4, server.info.minorVersion}, Field{5, server.info.patchVersion});
  return answer;
}

void CheckMechanism(const HandshakeAnswer& answer, const ServerOptions& options) {
  std::string offered;
  for (const std::string& mechanism : answer.mechanisms) offered += (offered.empty() ? "" : ", ") + mechanism;
  if (options.mechanism.empty())
    Refuse(ConnectionStatus::AuthenticationFailure,
           "The server wants a login by " + offered + ": choose an AuthenticationType that has one.");
  const auto isWanted = [&](const std::string& one) { return SameName(one, options.mechanism); };
  if (std::ranges::none_of(answer.mechanisms, isWanted))
    Refuse(ConnectionStatus::AuthenticationFailure,
           "The server offers no login by " + options.mechanism + ", only by " + offered + ".");
  if (answer.isEncrypted && options.mechanism == "PLAIN")
    Refuse(
        ConnectionStatus::AuthenticationFailure,
        "The server wants the connection encrypted, which a login by PLAIN can't do; one by KERBEROS can.");
  if (answer.isEncrypted && answer.maxWrappedSize == 0)  // which SASL takes for no encryption at all
    Refuse(ConnectionStatus::HandshakeFailure,
           "The server wants the connection encrypted, but takes no encrypted messages: mend its settings.");
}

void LogIn(Transport& transport, const std::string& host, const HandshakeAnswer& offer,
           const ServerOptions& options, Deadline deadline) {
  CheckMechanism(offer, options);
  std::unique_ptr<SaslClient> sasl;
  SaslMessage message{options.mechanism, {}, SaslStatus::Start};
  if (options.mechanism == "PLAIN") {
    message.data = '\0' + options.userName + '\0' + options.password;
  } else {
    sasl = std::make_unique<SaslClient>(
        SaslOptions{options.mechanism == "KERBEROS" ? "GSSAPI" : options.mechanism, options.serviceName,
                    options.serviceHost.empty() ? host : options.serviceHost,
                    options.configuration.saslPluginPath, offer.isEncrypted ? offer.maxWrappedSize : 0});
    message.data = sasl->begin();
  }

  for (bool isDone = !sasl;;) {
    const Message answer = transport.ask(RpcType::SaslMessage, Encode(message), deadline);
    std::string challenge;
    SaslStatus status = SaslStatus::Failed;
    if (answer.mode == MessageMode::Response) ReadFields(answer.body, Field{2, challenge}, Field{3, status});
    const bool isAccepted = status == SaslStatus::Success;
    if (!isAccepted && status != SaslStatus::InProgress)
      Refuse(ConnectionStatus::AuthenticationFailure, "The server doesn't accept this login.");

    const bool wasDone = isDone;
    message = {{}, wasDone ? std::string() : sasl->answer(challenge), SaslStatus::InProgress};
    isDone = !sasl || sasl->isDone();
    if (isAccepted && isDone) break;
    if (isAccepted || wasDone)
      Refuse(ConnectionStatus::AuthenticationFailure, "The server ended the login in the middle of it.");
    if (isDone) message.status = SaslStatus::Success;
  }
  if (offer.isEncrypted) transport.addLayer(std::move(sasl));
}

void Open(Welcome& server, const ServerOptions& options, Deadline deadline) {
  auto socket = std::make_unique<Socket>(server.endpoint, deadline);
  std::unique_ptr<Layer> tls;
  if (options.usesTls) tls = StartTls(*socket, server.endpoint.host, options.tls, deadline);
  server.transport = std::make_unique<Transport>(std::move(socket));
  if (tls) server.transport->addLayer(std::move(tls));
}

HandshakeAnswer Introduce(Welcome& server, const ServerOptions& options, Deadline deadline) {
  Open(server, options, deadline);
  const HandshakeAnswer answer = Introduce(server, options, PasswordUse::None, deadline);
  const bool isOld = answer.status == HandshakeStatus::AuthenticationFailed && answer.mechanisms.empty();
  if (!isOld || options.mechanism != "PLAIN") return answer;
  Open(server, options, deadline);
  return Introduce(server, options, PasswordUse::InHandshake, deadline);
}

Welcome ShakeHands(const Endpoint& endpoint, const ServerOptions& options, Deadline deadline) {
  Welcome server;
  server.endpoint = endpoint;
  bool hasAnswered = false;
  try {
    const HandshakeAnswer answer = Introduce(server, options, deadline);
    hasAnswered = true;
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
    const bool needsLogin = answer.status == HandshakeStatus::AuthenticationRequired;
    if (options.enforcesSaslEncryption && !(needsLogin && answer.isEncrypted))
      Refuse(ConnectionStatus::HandshakeFailure,
             "The server doesn't encrypt with SASL, which EnforceSaslEncrypt=1 asks for.");
    // Unlike PLAIN, the other mechanisms also prove the server's identity.
    if (!needsLogin && !options.mechanism.empty() && options.mechanism != "PLAIN")
      Refuse(ConnectionStatus::AuthenticationFailure,
             "The server asks for no login, so it can't prove its identity by " + options.mechanism +
                 ". If you trust it, choose another AuthenticationType.");
    if (needsLogin) LogIn(*server.transport, endpoint.host, answer, options, deadline);
    const bool tellsMore = std::ranges::count(answer.requests, RpcType::GetServerMeta) != 0;
    const Message meta = tellsMore ? server.transport->ask(RpcType::GetServerMeta, {}, deadline) : Message();
    server.conversions = ReadServerMeta(meta, server.info);
    return server;
  } catch (const std::exception& error) {
    // Servers that want TLS answer others not at all, or with something else.
    if (!hasAnswered && !options.usesTls)
      Refuse(ConnectionStatus::HandshakeFailure,
             "The server hung up, as one does that wants TLS: connect with it (SSL=1), or to another port.");
    Refuse(ConnectionStatus::HandshakeFailure,
           "[30001] The connection was lost while it began: " + DescribeLoss(error) + ".");
  }
}

bool MayAnotherHelp(ConnectionStatus status) {
  return status == ConnectionStatus::Failure || status == ConnectionStatus::HandshakeTimeout ||
         status == ConnectionStatus::HostNotFound;
}

}  // namespace

Welcome ShakeHands(const Address& address, const ServerOptions& options, Deadline deadline) {
  if (address.clusterPath.empty()) return ShakeHands(address.hosts[0], options, deadline);
  const std::vector<Endpoint> servers = FindServers(address.hosts, address.clusterPath, deadline);
  for (std::size_t left = servers.size();; --left) {
    const auto now = std::chrono::steady_clock::now();
    try {
      return ShakeHands(servers[left - 1], options, now + (deadline - now) / left);
    } catch (const ConnectionFailure& failure) {
      if (left == 1 || !MayAnotherHelp(failure.status)) throw;
    }
  }
}

}  // namespace Drill
