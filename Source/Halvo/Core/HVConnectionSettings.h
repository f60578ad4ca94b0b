#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>

#include "DSI/Core/DSIConnSetting.h"
#include "DriverSupport/GeneralUtils/DSSslUtils.h"
#include "Support/ILogger.h"

namespace Kovra::Halvo {

enum class ConnectionType { Unknown, Direct, ZooKeeper };
enum class AuthenticationType { None, Username, Plain, Kerberos, QorvSasl };

// The settings of a connection. Each connect fills a fresh record; the client, the statements and the results
// read it until the connection ends. Texts are UTF-8.
struct HVConnectionSettings {
  std::string activityId;
  ConnectionType connectionType = ConnectionType::Unknown;
  std::string zkQuorum, zkClusterId;  // with ZooKeeper
  std::string host, port;             // without

  AuthenticationType authenticationType = AuthenticationType::None;
  std::string userName, password, delegationUid;
  std::string krbServiceHost, krbServiceName;
  bool isSpnRequired = false;  // by Kerberos: host and name of the service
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

  std::string catalog, schema;
  bool isCatalogGiven = false;  // by the user, not by the product
  bool useCustomSqlToCConverter = false;
  bool castIntervalToVarchar = false;

  std::string advancedProperties;  // from here on all settings stand in this one
  std::string includedSchemas, excludedSchemas;
  std::string castAnyToVarchar = "true";
  std::int32_t handshakeTimeout = 5, queryTimeout = 180;  // seconds
  std::string timestampTzDisplayTimezone = "local";       // or "utc"
  std::int32_t numberOfPrefetchBuffers = 5;
  std::int32_t stringColumnLength = -1;  // characters; -1: as the server says
  bool convertToCast = false;
  std::optional<bool> getMetadataWithQueries;
  std::string customServerName, customServerVersion, customClientName;
  bool fallbackApiPrepare = false;
  std::int32_t defaultDecimalScale = 10;
  bool removeQryCatalog = true;
  std::int32_t heartBeatFreqSec = 15;
  bool enableDrillClientLog = true;
  std::uint32_t exceptionBufferSize = 384;  // bytes
  bool forceErrorTruncation = false;
  bool useComplexTypeToJson = true;
  bool useLegacyBinaryAndCharacterRetrievalBehavior = false;
  bool nonZeroNameMaxLen = false;
  bool enableSimulatedTransactions = false;
  // What the driver doesn't know goes on to the Drill client.
  std::map<std::string, std::string> customDrillProperties;

  std::string identifierQuote = "`";  // as the server says

  bool DisplaysInUtc() const { return timestampTzDisplayTimezone == "utc"; }
};

// One setting of a connection: what it is called, what it does, and who has to give it.
struct HVSetting {
  using Settings = HVConnectionSettings;
  // How much it matters, once the settings before it in the table are known.
  enum class Need {
    None,      // it means nothing, and isn't read
    Unasked,   // it counts if it is there
    Optional,  // whoever can be asked for settings is offered it
    Required,  // unless there is a default
  };

  const char16_t* key;
  // Where its value goes, or what takes it.
  std::variant<std::string Settings::*, bool Settings::*, std::optional<bool> Settings::*,
               std::int32_t Settings::*, std::uint32_t Settings::*,
               void (*)(const Support::kovra_wstring& value, Settings& settings)>
      target;
  // For SETTINGS.md, which omits settings without a meaning. `byDefault` describes a default that is no fixed
  // value; a fixed one is the initial value in HVConnectionSettings.
  std::string_view byDefault = {}, meaning = {};

  Need (*getNeed)(const Settings& settings) = [](const Settings&) { return Need::Optional; };
  std::string (*getDefault)() = nullptr;  // for a value that is missing or empty
  const char* emptyError = nullptr;       // why it can't be empty
  const char16_t* strongerKey = nullptr;  // another name of it, which counts first
  const char16_t* olderKey = nullptr;     // another name of it, which counts last
  bool isSecret = false;                  // no log shows it
  bool weakensSecurity = false;           // a flag that an unknown word leaves off; it turns other flags on
  std::int32_t least = INT32_MIN;
  std::optional<std::int32_t> otherwise = {};  // replaces a number below `least`; if unset, the default does
  bool isForClient = false;                    // the Drill client gets it, too

  // The value that counts among those given: the first that isn't empty. Null if none is given.
  const Support::Variant* Find(const DSI::DSIConnSettingRequestMap& given) const;
};

// Those of connection strings and data sources, in the order in which they are read.
std::span<const HVSetting> GetConnectionSettings();
// Those inside AdvancedProperties.
std::span<const HVSetting> GetAdvancedProperties();

// Makes a record of what is given. Throws when something is missing or can't be understood.
HVConnectionSettings ReadConnectionSettings(const DSI::DSIConnSettingRequestMap& given,
                                            Support::ILogger& log);
// The same as far as it can be understood: for who looks at settings that aren't complete. Adds what is
// missing to the response, if there is one, as required or optional.
HVConnectionSettings PreviewConnectionSettings(const DSI::DSIConnSettingRequestMap& given,
                                               DSI::DSIConnSettingResponseMap* missing = nullptr);

}  // namespace Kovra::Halvo
