#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "DSI/DSIConnSetting.h"
#include "DriverSupport/GeneralUtils/DSSslUtils.h"

namespace Kovra::Halvo {

enum class AuthenticationType { None, Username, Plain, Kerberos, QorvSasl };

// What every connect decides anew, so that a handle that connects again never does it as somebody else or
// with less protection than its settings ask for.
struct HVSessionSettings {
  bool usesZooKeeper = false;
  std::string zkQuorum, zkClusterId;  // with ZooKeeper
  std::string host, port;             // without

  AuthenticationType authenticationType = AuthenticationType::None;
  std::string userName, password, delegationUid;
  std::string krbServiceHost, krbServiceName;
  bool useOnlySspi = false;
  bool enforceSaslEncrypt = false;
  std::string saslPluginDir;

  bool isTlsEnabled = false;
  bool disableHostVerification = false;
  bool disableCertificateVerification = false;
  bool useSystemTrustStore = false;
  bool useExactTlsProtocolVersion = false;
  std::string tlsProtocol;
  DriverSupport::TlsVersion minTls = DriverSupport::TlsVersion::Tls12;
  std::string trustedCerts;  // a file
  bool enableErrorMessageStandardization = true;

  std::string catalog;
  bool isCatalogGiven = false;  // by the user, not by the product
  std::string castAnyToVarchar = "true";
  std::int32_t stringColumnLength = -1;  // characters; -1: as the server says
  std::optional<bool> getMetadataWithQueries;
  bool enableDrillClientLog = true;
  bool forceErrorTruncation = false;
  bool nonZeroNameMaxLen = false;
  bool enableSimulatedTransactions = false;
  // What the driver doesn't know goes on to the Drill client.
  std::map<std::string, std::string> customDrillProperties;

  std::string identifierQuote = "`";  // as the server says
};

// The settings of a connection. The connection fills them in while it connects; its client, statements and
// results read them until it disconnects. Texts are UTF-8.
struct HVConnectionSettings : HVSessionSettings {
  std::string schema;
  bool useCustomSqlToCConverter = false;
  bool castIntervalToVarchar = false;

  std::string includedSchemas, excludedSchemas;
  std::int32_t handshakeTimeout = 5, queryTimeout = 180;  // seconds
  std::string timestampTzDisplayTimezone = "local";       // or "utc"
  std::int32_t numberOfPrefetchBuffers = 5;
  bool convertToCast = false;
  std::string customServerName, customServerVersion, customClientName;
  bool fallbackApiPrepare = false;
  std::int32_t defaultDecimalScale = 10;
  bool removeQryCatalog = true;
  std::int32_t heartBeatFreqSec = 15;
  std::uint32_t exceptionBufferSize = 384;  // bytes
  bool useComplexTypeToJson = true;
  bool useLegacyBinaryAndCharacterRetrievalBehavior = false;

  bool DisplaysInUtc() const { return timestampTzDisplayTimezone == "utc"; }
};

// These take over the settings that are no more than a value, and leave the rest to the connection. A setting
// that is missing changes nothing.
void ReadGeneralSettings(const DSI::DSIConnSettingRequestMap& request, HVConnectionSettings& settings);
void ReadTlsSettings(const DSI::DSIConnSettingRequestMap& request, HVConnectionSettings& settings);
// `text` is "Key=value;Key=value". The first value of a key counts.
void ReadAdvancedProperties(const std::string& text, HVConnectionSettings& settings);

}  // namespace Kovra::Halvo
