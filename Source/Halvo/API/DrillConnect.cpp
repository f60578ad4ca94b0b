#include "Halvo/API/DrillConnect.h"

#include <ctime>
#include <mutex>
#include <optional>

#include "DSI/Client/DSILog.h"
#include "Halvo/API/ClientErrorCode.h"
#include "Halvo/Core/HVException.h"
#include "Halvo/Core/HVUtils.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/Tools/NeverDestroyed.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Halvo {
namespace {

using DriverSupport::TlsVersion;
using Support::LogLevel;

template <class... Arguments>
void Log(Support::ILogger& log, LogLevel level, const char* format, const Arguments&... arguments) {
  log.Log(level, "Kovra::Halvo", "HalvoClient", "Connect", format, arguments...);
}

const char* ToText(bool value) { return value ? "true" : "false"; }

// The settings that the client library stores once for the whole process.
struct ClientConfiguration {
  std::int32_t handshakeTimeout, queryTimeout, heartbeatFrequency;
  std::string clientName, saslPluginPath;
  std::string logFilePrefix;             // includes the driver's log folder
  std::optional<std::int32_t> logLevel;  // unset if the client library's log is off

  explicit ClientConfiguration(const HVConnectionSettings& settings);
  bool operator==(const ClientConfiguration&) const = default;
  void Apply() const;
};

ClientConfiguration::ClientConfiguration(const HVConnectionSettings& settings)
    : handshakeTimeout(settings.handshakeTimeout),
      queryTimeout(settings.queryTimeout),
      heartbeatFrequency(settings.heartBeatFreqSec),
      saslPluginPath(settings.saslPluginDir) {
  if (HVUtils::IsDrillReferenceSuppressed())
    clientName =
        settings.customClientName.empty() ? HVUtils::GetDrillClientName() : settings.customClientName;

  const LogLevel level = DSI::DSILog::ParseLogLevel(Support::KovraSettingReader::GetLogLevel());
  if (!settings.enableDrillClientLog || level == LogLevel::Off) return;
  // The client library numbers its levels in the opposite direction: 0 is trace.
  logLevel = static_cast<std::int32_t>(LogLevel::Trace) - static_cast<std::int32_t>(level);
  logFilePrefix = Support::KovraSettingReader::GetLogPath() + HVUtils::GetDrillClientLogPrefix();
}

void ClientConfiguration::Apply() const {
  using Drill::DrillClientConfig;
  DrillClientConfig::setHandshakeTimeout(handshakeTimeout);
  DrillClientConfig::setQueryTimeout(queryTimeout);
  DrillClientConfig::setHeartbeatFrequency(heartbeatFrequency);
  DrillClientConfig::setApplicationName(Support::Platform::GetApplicationPath());
  if (!clientName.empty()) DrillClientConfig::setClientName(clientName);
  if (!saslPluginPath.empty()) DrillClientConfig::setSaslPluginPath(saslPluginPath);
  if (!logLevel) return;

  const std::time_t now = std::time(nullptr);
  std::tm local{};
  char time[32];
  std::strftime(time, sizeof time, "%Y%m%dT%H%M%S.log", localtime_r(&now, &local));
  Drill::DrillClient::initLogging((logFilePrefix + time).c_str(), *logLevel);
}

// Configures the client library and returns a copy of its configuration, which other connections can't
// change. The caller can therefore connect without a lock, and an unresponsive server delays no other
// connection.
Drill::ClientConfiguration ConfigureDrillClient(const HVConnectionSettings& settings) {
  static std::mutex lock;
  static Support::NeverDestroyed<std::optional<ClientConfiguration>> applied;
  const ClientConfiguration wanted(settings);
  const std::lock_guard guard(lock);
  if (*applied != wanted) {  // Applying it again would start another log file.
    applied->reset();
    wanted.Apply();
    *applied = wanted;
  }
  return Drill::DrillClientConfig::get();
}

[[noreturn]] void Throw(const HVError& error, Support::MessageParameters parameters = {}) {
  KOVRA_THROW(HVException(error, std::move(parameters)));
}

// Throws the driver's own error if the client library's message has the code of a TLS failure. For any other
// message, returns without throwing.
void StandardizeSSLError(const std::string& message, const HVConnectionSettings& settings,
                         Support::ILogger& log) {
  const ClientErrorCode code = ParseClientErrorCode(message);
  if (code == ClientErrorCode::None) return;
  if (code == ClientErrorCode::Malformed)
    return Log(log, LogLevel::Error, "Drill error code parsing failed, server error message was : %s",
               message.c_str());
  Log(log, LogLevel::Info, "Error Code returned by Drill is %d (Full Error Msg: %s).", static_cast<int>(code),
      message.c_str());
  switch (code) {
    case ClientErrorCode::TlsConnectionLost:
      Throw(HVErrors::kTlsConnectionLost);
    case ClientErrorCode::TrustedCertsUnreadable:
      Throw(HVErrors::kTrustedCertsUnreadable, {Support::Utf8ToWString(settings.trustedCerts)});
    case ClientErrorCode::CertificateHostMismatch:
      Throw(HVErrors::kCertificateHostMismatch);
    case ClientErrorCode::CertificateNotTrusted:
      Throw(HVErrors::kCertificateNotTrusted);
    case ClientErrorCode::NoCommonTlsVersion:
      if (settings.useExactTlsProtocolVersion)
        Throw(HVErrors::kTlsProtocolRejected, {Support::Utf8ToWString(settings.tlsProtocol)});
      [[fallthrough]];
    case ClientErrorCode::TlsVersionTooLow:
      DriverSupport::DSSslUtils::ThrowTlsVersionError(settings.minTls, Support::COMPONENT_PRODUCT);
    default:
      return;
  }
}

// Returns the name of the host that could not be resolved.
std::string GetUnknownHost(const Drill::DrillClient& client, const HVConnectionSettings& settings) {
  if (!client.getUnknownHost().empty()) return client.getUnknownHost();
  if (settings.connectionType != ConnectionType::ZooKeeper) return settings.host;
  return settings.zkQuorum.substr(0, settings.zkQuorum.find_first_of(":,"));
}

[[noreturn]] void ThrowConnectError(Drill::ConnectionStatus status, const Drill::DrillClient& client,
                                    const HVConnectionSettings& settings) {
  const Support::kovra_wstring text = Support::Utf8ToWString(client.getError());
  std::string server = GetDrillAddress(settings);
  server.erase(0, server.find('=') + 1);  // Show the address without "local=" or "zk=".
  const Support::kovra_wstring address = Support::Utf8ToWString(server);
  switch (status) {
    case Drill::ConnectionStatus::Failure:
      Throw(HVErrors::kServerUnreachable, {address, text});
    case Drill::ConnectionStatus::HandshakeFailure:
      Throw(HVErrors::kHandshakeFailed, {address, text});
    case Drill::ConnectionStatus::ZooKeeperFailure:
      Throw(HVErrors::kZooKeeperFailed, {address, text});
    case Drill::ConnectionStatus::HandshakeTimeout:
      Throw(HVErrors::kHandshakeTimeout, {address, std::to_string(settings.handshakeTimeout), text});
    case Drill::ConnectionStatus::HostNotFound:
      Throw(HVErrors::kHostNotFound, {Support::Utf8ToWString(GetUnknownHost(client, settings)), text});
    case Drill::ConnectionStatus::AuthenticationFailure:
      // The server sends the same response for a rejected delegation as for wrong credentials.
      if (!settings.delegationUid.empty())
        Throw(HVErrors::kDelegationFailed, {Support::Utf8ToWString(settings.delegationUid), text});
      if (settings.authenticationType == AuthenticationType::Kerberos)
        Throw(HVErrors::kKerberosFailed, {text});
      Throw(HVErrors::kAuthenticationFailed, {text});
    case Drill::ConnectionStatus::BadRpcVersion:
      Throw(HVErrors::kBadRpcVersion, {text});
    case Drill::ConnectionStatus::InvalidProperty:
      Throw(HVErrors::kInvalidSetting, {text});
    default:
      Throw(HVErrors::kUnknownConnectFailure);
  }
}

}  // namespace

std::string GetDrillAddress(const HVConnectionSettings& settings) {
  if (settings.connectionType != ConnectionType::ZooKeeper)
    return "local=" + settings.host + ':' + settings.port;
  // A cluster id that contains "/" is a complete ZooKeeper path.
  const std::string& id = settings.zkClusterId;
  std::string root = id.starts_with('/') ? "" : "/";
  if (id.find('/') == id.npos) root += HVUtils::GetZKQuorumRoot() + '/';
  return "zk=" + settings.zkQuorum + root + id;
}

Drill::DrillUserProperties GetDrillUserProperties(const HVConnectionSettings& settings) {
  Drill::DrillUserProperties properties;
  switch (settings.authenticationType) {
    case AuthenticationType::None:
      properties.setProperty("userName", "anonymous");
      break;
    case AuthenticationType::Username:
      properties.setProperty("userName", settings.userName);
      break;
    case AuthenticationType::Plain:
      properties.setProperty("auth", "PLAIN");
      properties.setProperty("userName", settings.userName);
      properties.setProperty("password", settings.password);
      break;
    case AuthenticationType::Kerberos:
      if (!settings.krbServiceHost.empty()) properties.setProperty("service_host", settings.krbServiceHost);
      properties.setProperty("service_name", settings.krbServiceName);
      properties.setProperty("auth", "KERBEROS");
      properties.setProperty("sasl_encrypt", ToText(settings.enforceSaslEncrypt));
      break;
    case AuthenticationType::QorvSasl:
      properties.setProperty("auth", "QORVSASL");
      properties.setProperty("sasl_encrypt", ToText(settings.enforceSaslEncrypt));
      break;
  }
  if (!settings.delegationUid.empty()) properties.setProperty("impersonation_target", settings.delegationUid);
  properties.setProperty("schema", settings.schema);
  properties.setProperty("support_complex_types", ToText(!settings.useComplexTypeToJson));
  for (const auto& [key, value] : settings.customDrillProperties) properties.setProperty(key, value);

  properties.setProperty("enableTLS", ToText(settings.isTlsEnabled));
  if (!settings.isTlsEnabled) return properties;
  const std::string& protocol = settings.tlsProtocol;
  if (!settings.useExactTlsProtocolVersion) {
    properties.setProperty("TLSProtocol", settings.minTls == TlsVersion::Tls10   ? "tlsv1+"
                                          : settings.minTls == TlsVersion::Tls11 ? "tlsv11+"
                                          : settings.minTls == TlsVersion::Tls13 ? "tlsv13+"
                                                                                 : "tlsv12+");
  } else if (protocol != "tlsv1+" && protocol != "tlsv11+" && protocol != "tlsv12+") {
    // The three excluded values name a range instead of one version. For them, the client library's default
    // applies, which is TLS 1.2 or later.
    properties.setProperty("TLSProtocol", protocol);
  }
  properties.setProperty("certFilePath", settings.trustedCerts);
  properties.setProperty("disableHostVerification", ToText(settings.disableHostVerification));
  properties.setProperty("disableCertVerification", ToText(settings.disableCertificateVerification));
  properties.setProperty("useSystemTrustStore", ToText(settings.useSystemTrustStore));
  return properties;
}

void ConnectToDrill(Drill::DrillClient& client, const HVConnectionSettings& settings, Support::ILogger& log) {
  const std::string address = GetDrillAddress(settings);
  Log(log, LogLevel::Info, "Connection String '%s' & Default Schema '%s'", address.c_str(),
      settings.schema.c_str());
  if (settings.isTlsEnabled && settings.useExactTlsProtocolVersion)
    Log(log, LogLevel::Debug, "TLSProtocol specified: %s", settings.tlsProtocol.c_str());
  const Drill::ConnectionStatus status =
      client.connect(address, GetDrillUserProperties(settings), ConfigureDrillClient(settings));
  if (status == Drill::ConnectionStatus::Success) return Log(log, LogLevel::Info, "Connection successfully.");
  const std::string& error = client.getError();
  const bool mayBeTlsFailure =
      status == Drill::ConnectionStatus::Failure || status == Drill::ConnectionStatus::HandshakeFailure;
  if (mayBeTlsFailure && settings.enableErrorMessageStandardization)
    StandardizeSSLError(error, settings, log);
  ThrowConnectError(status, client, settings);
}

}  // namespace Kovra::Halvo
