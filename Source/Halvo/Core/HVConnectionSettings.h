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

// The parsed settings of a connection. HVConnection owns them and replaces them at each connect; the client,
// statements and result sets only read them. Strings are UTF-8.
struct HVConnectionSettings {
  std::string activityId;
  ConnectionType connectionType = ConnectionType::Unknown;
  std::string zkQuorum, zkClusterId;  // for ConnectionType::ZooKeeper
  std::string host, port;             // for ConnectionType::Direct

  AuthenticationType authenticationType = AuthenticationType::None;
  std::string userName, password, delegationUid;
  std::string krbServiceHost, krbServiceName;
  bool isSpnRequired = false;  // whether krbServiceHost and krbServiceName must be given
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
  std::string trustedCerts;  // the path of a PEM file
  bool enableErrorMessageStandardization = true;

  std::string catalog, schema;
  bool isCatalogGiven = false;  // false if `catalog` is the product's default
  bool useCustomSqlToCConverter = false;
  bool castIntervalToVarchar = false;

  // The value of AdvancedProperties. The members below are parsed from it.
  std::string advancedProperties;
  std::string includedSchemas, excludedSchemas;
  bool castAnyToVarchar = true;
  std::int32_t handshakeTimeout = 5, queryTimeout = 180;  // seconds
  std::string timestampTzDisplayTimezone = "local";       // or "utc"
  std::int32_t numberOfPrefetchBuffers = 5;
  std::int32_t stringColumnLength = -1;  // in characters; -1 keeps the lengths that the server reports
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
  // The advanced properties that are passed to the client library, including all unknown ones.
  std::map<std::string, std::string> customDrillProperties;

  std::string identifierQuote = "`";  // reported by the server; not a setting

  bool DisplaysInUtc() const { return timestampTzDisplayTimezone == "utc"; }
};

// Describes one connection setting. The tables in HVConnectionSettings.cpp have one row for each.
struct HVSetting {
  using Settings = HVConnectionSettings;
  // Whether a setting is needed. This may depend on the settings that precede it in the table.
  enum class Need {
    Ignored,      // The setting doesn't apply and isn't read.
    NotPrompted,  // The setting is read if present, but never reported as missing.
    Optional,     // A missing setting is reported as optional, for example by SQLBrowseConnect.
    Required,     // Connecting fails if the setting is missing.
  };

  const char16_t* key;
  // The member that receives the value, or a function that parses it.
  std::variant<std::string Settings::*, bool Settings::*, std::optional<bool> Settings::*,
               std::int32_t Settings::*, std::uint32_t Settings::*,
               void (*)(const Support::kovra_wstring& value, Settings& settings)>
      target;

  Need (*getNeed)(const Settings& settings) = [](const Settings&) { return Need::Optional; };
  std::string (*getDefault)() = nullptr;    // replaces a missing or empty value, unless one is required
  const char* emptyError = nullptr;         // the error message if a required value is empty
  const char16_t* overridingKey = nullptr;  // an alias that takes precedence over `key`
  const char16_t* legacyKey = nullptr;      // an alias with lower precedence than `key`
  bool isSecret = false;                    // the value is hidden in logs
  // Marks a flag that only an explicit "1", "true", "yes" or the like turns on. Other flags also treat
  // unknown words as true.
  bool weakensSecurity = false;
  // Marks a setting that must not be ignored silently. If it asks for protection in a place where it has no
  // effect, the connection must have that protection anyway, or connecting fails. An empty value counts as
  // missing.
  bool strengthensSecurity = false;
  std::int32_t minimum = INT32_MIN;
  std::optional<std::int32_t> belowMinimum = {};  // replaces a value below `minimum`; unset means the default
  bool isPassedToClient = false;                  // the client library receives the property too

  // Looks up `overridingKey`, `key` and `legacyKey` in this order, and returns the first non-empty value.
  // Returns an empty value if all given values are empty, and null if none of the keys is given.
  const Support::Variant* Find(const DSI::DSIConnSettingRequestMap& given) const;
  // Returns whether `name` is the key or an alias of this setting.
  bool IsNamed(const Support::kovra_wstring& name) const;
};

// Returns the settings of connection strings and data sources, in the order in which they are read.
std::span<const HVSetting> GetConnectionSettings();
// Returns the settings that can appear inside AdvancedProperties.
std::span<const HVSetting> GetAdvancedProperties();

// Throws if odbc.ini has an entry of the application's data source that asks for protection but doesn't
// count, for instance because it is repeated. `entries` has the entries that count.
void CheckDataSource(const DSI::DSIConnSettingRequestMap& given,
                     const DSI::DSIConnSettingRequestMap& entries);

// Prepares the settings of the application and of the data source for merging, in which those of the
// application take precedence. Afterwards, an empty value of the application doesn't replace a setting that
// strengthens security, and neither do AdvancedProperties without EnforceSaslEncrypt.
void KeepProtection(DSI::DSIConnSettingRequestMap& given, DSI::DSIConnSettingRequestMap& dataSource);

// Parses the given settings. Throws if a required setting is missing or a value is invalid.
HVConnectionSettings ReadConnectionSettings(const DSI::DSIConnSettingRequestMap& given,
                                            Support::ILogger& log);
// Parses settings that may be incomplete, ignoring invalid values and the contents of AdvancedProperties. If
// `missing` is not null, adds the missing required and optional settings to it.
HVConnectionSettings PreviewConnectionSettings(const DSI::DSIConnSettingRequestMap& given,
                                               DSI::DSIConnSettingResponseMap* missing = nullptr);

}  // namespace Kovra::Halvo
