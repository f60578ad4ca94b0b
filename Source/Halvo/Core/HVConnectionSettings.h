#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "DriverSupport/GeneralUtils/DSSslUtils.h"

namespace Kovra::Halvo {

enum class AuthenticationType { None, Username, Plain, Kerberos, QorvSasl };

// What every connect decides anew, so that a connection handle that connects again never does it as somebody
// else or with less protection than its settings ask for.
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
  std::string trustedCerts;
  bool enableErrorMessageStandardization = true;

  std::string catalog;
  bool isCatalogGiven = false;  // by the user, not by the product
  std::string castAnyToVarchar = "true";
  std::optional<bool> getMetadataWithQueries;
  bool enableDrillClientLog = true;
  bool forceErrorTruncation = false;
  bool nonZeroNameMaxLen = false;
  std::optional<bool> enableSimulatedTransactions;
  // What the driver doesn't know goes on to the Drill client.
  std::map<std::string, std::string> customDrillProperties;
};

// The settings of a connection. The connection fills them in while it connects; its client, statements and
// results read them until it disconnects. Texts are UTF-8.
struct HVConnectionSettings : HVSessionSettings {
  std::string schema;
  bool useCustomSqlToCConverter = false;
  bool castIntervalToVarchar = false;

  std::string includedSchemas, excludedSchemas;
  std::int32_t handshakeTimeout = 5;  // seconds
  std::int32_t queryTimeout = 180;    // seconds
  bool displayInUtc = false;          // of timestamps with a time zone
  std::int32_t numberOfPrefetchBuffers = 5;
  std::int32_t stringColumnLength = -1;  // -1: as the server says
  bool convertToCast = false;
  std::string customServerName, customServerVersion, customClientName;
  bool fallbackApiPrepare = false;
  std::int32_t defaultDecimalScale = 10;
  bool removeQryCatalog = true;
  std::int32_t heartBeatFreqSec = 15;
  std::uint32_t exceptionBufferSize = 384;  // bytes
  bool useComplexTypeToJson = true;
  bool useLegacyBinaryAndCharacterRetrievalBehavior = false;

  // What the server told.
  std::string identifierQuote = "`";
  std::string catalogPattern;  // matches a catalog and its dot in front of a table's name
};

}  // namespace Kovra::Halvo
