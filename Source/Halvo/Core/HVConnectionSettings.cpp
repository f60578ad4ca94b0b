/*
 * Turns the key-value pairs of a connection string and a data source into HVConnectionSettings,
 * driven by two tables that name each key, its target and its rules. ReadConnectionSettings walks
 * the first table in order, then parses the text of AdvancedProperties with the second, and throws
 * on the first error. PreviewConnectionSettings walks only the first table, and reports missing
 * keys instead of throwing. CheckDataSource and KeepProtection work earlier, while the data
 * source's entries are still separate from the application's settings. They and the checks for
 * misplaced keys keep a setting that asks for protection from being dropped silently.
 */
#include "Halvo/Core/HVConnectionSettings.h"

#include <algorithm>
#include <ranges>

#include "DSI/Client/DSIConnection.h"
#include "DSI/Client/ODBCIniReader.h"
#include "DriverSupport/Product/DSProductHelper.h"
#include "Halvo/Core/HVAuthentication.h"
#include "Halvo/Core/HVException.h"
#include "Halvo/Core/HVUtils.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/StringUtils.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Halvo {
namespace {

using DriverSupport::DSSslUtils::ParseTlsVersion;
using DSI::DSIConnection;
using DSI::DSIConnSettingRequestMap;
using Support::kovra_wstring;
using Support::Variant;
using Settings = HVConnectionSettings;
using Need = HVSetting::Need;

// ---- Functions for HVSetting::getNeed ----

Need NotPrompted(const Settings&) { return Need::NotPrompted; }
// With a product default the setting is optional, and ApplySetting stores the default if no value
// is given. Without one the application must name it.
template <auto GetDefault>
Need RequiredWithoutDefault(const Settings&) {
  return GetDefault().empty() ? Need::Required : Need::Optional;
}
// While the type is unknown, Host, Port and the ZooKeeper settings are NotPrompted rather than
// Ignored. They are then still stored, which ResolveConnectionType relies on, but their absence is
// no error. Once the type is known, the settings of the other type are skipped.
template <ConnectionType Type>
Need RequiredWith(const Settings& settings) {
  if (settings.connectionType == ConnectionType::Unknown) return Need::NotPrompted;
  return settings.connectionType == Type ? Need::Required : Need::Ignored;
}
// With another type the user name is Ignored, so a given UID is not even stored.
Need RequiredWithUser(const Settings& settings) {
  const bool hasUser = settings.authenticationType == AuthenticationType::Username ||
                       settings.authenticationType == AuthenticationType::Plain;
  return hasUser ? Need::Required : Need::Ignored;
}
Need RequiredWithPassword(const Settings& settings) {
  return settings.authenticationType == AuthenticationType::Plain ? Need::Required : Need::Ignored;
}
// Required also keeps ApplySetting from filling in the default of KrbServiceName, so with
// isSpnRequired the name has to be given explicitly.
Need NeededByKerberos(const Settings& settings) {
  if (settings.authenticationType != AuthenticationType::Kerberos) return Need::Ignored;
  return settings.isSpnRequired ? Need::Required : Need::Optional;
}
// NotPrompted still stores the value without Kerberos. HandleConnect passes it to
// GetSaslPluginPath for every authentication type, and the plug-in choice made there holds for the
// whole process.
Need OptionalWithKerberos(const Settings& settings) {
  return settings.authenticationType == AuthenticationType::Kerberos ? Need::Optional : Need::NotPrompted;
}
Need OptionalWithAuthentication(const Settings& settings) {
  return settings.authenticationType != AuthenticationType::None ? Need::Optional : Need::Ignored;
}
// Without TLS support the settings are hidden from prompts but still read. SSL=1 therefore reaches
// HVConnection::CheckEncryption, which refuses it, instead of being ignored.
Need OptionalWithTls(const Settings&) {
  return HVUtils::IsSslSupported() ? Need::Optional : Need::NotPrompted;
}

// ---- Parsers for values that are not a plain string, number or flag ----

void ReadConnectionType(const kovra_wstring& value, Settings& settings) {
  // An unknown name is no error yet, because ResolveConnectionType may still accept it once Host
  // and Port have been read.
  settings.connectionType = value.IsEqual(u"ZooKeeper", false) ? ConnectionType::ZooKeeper
                            : value.IsEqual(u"Direct", false)  ? ConnectionType::Direct
                                                               : ConnectionType::Unknown;
}
void ReadAuthenticationType(const kovra_wstring& value, Settings& settings) {
  settings.authenticationType = ParseAuthenticationType(value);
}
void ReadSpnRequired(const kovra_wstring& value, Settings& settings) {
  // Any other value keeps the product's default from MakeDefaults.
  if (value == u"0" || value == u"1") settings.isSpnRequired = value == u"1";
}
void ReadCatalog(const kovra_wstring& value, Settings& settings) {
  // An empty value keeps the default catalog, and isCatalogGiven lets later code tell that default
  // from a catalog that was asked for.
  settings.isCatalogGiven = !value.IsEmpty();
  if (settings.isCatalogGiven) settings.catalog = value.GetAsUtf8();
}
void ReadMinTls(const kovra_wstring& value, Settings& settings) {
  // A value that can't be parsed is an error only if TLS is on; otherwise the default stays. This
  // needs isTlsEnabled, so the SSL row must come before the Min_TLS row.
  if (const auto version = ParseTlsVersion(value.GetAsUtf8())) {
    settings.minTls = *version;
  } else if (settings.isTlsEnabled && !value.IsEmpty()) {
    KOVRA_THROW(HVException(HVErrors::kInvalidSetting,
                            {u"Min_TLS can't be \"" + value + u"\"; use one of 1.0, 1.1, 1.2, 1.3."}));
  }
}
std::string GetDefaultTrustedCerts() { return Support::Platform::GetModuleFolder() + "cacerts.pem"; }

constexpr char kNoQuorum[] = "ZKQuorum and ZKClusterID cannot be empty.";
constexpr char kNoHost[] = "HOST and PORT cannot be empty.";
constexpr char kNoPrincipal[] = "KrbServiceHost and KrbServiceName cannot be empty.";

constexpr char16_t kAdvancedPropertiesKey[] = u"AdvancedProperties";

// Returns the advanced properties without enclosing braces or quotes. A connection string needs braces around
// them, and users copy these into odbc.ini, where nothing else removes them.
std::string UnwrapAdvancedProperties(const kovra_wstring& value) {
  // Trimming comes first, so that a semicolon or space after the closing brace doesn't hide the
  // pair.
  std::string text(Support::StringUtils::Trim(value.GetAsUtf8(), "; \t\n\v\f\r"));
  for (const std::string_view pair : {"{}", "\"\"", "''"}) {
    // The size check keeps a single quote character from counting as both the opening and the
    // closing one.
    if (text.size() < 2 || text.front() != pair[0] || text.back() != pair[1]) continue;
    text = text.substr(1, text.size() - 2);
    // Within braces, a closing brace is written twice. For example, "{CustomClientName=a}}b}"
    // becomes "CustomClientName=a}b". After this pair the loop ends, so quotes inside the braces
    // stay.
    if (pair == "{}") Support::StringUtils::ReplaceAll(text, "}}", "}");
    break;
  }
  return text;
}

void ReadAdvancedPropertiesText(const kovra_wstring& value, Settings& settings) {
  settings.advancedProperties = UnwrapAdvancedProperties(value);
}

// The order of the rows is part of the logic, because getNeed functions and parsers see only what
// earlier rows have stored. ConnectionType must precede Host, Port and the ZooKeeper rows;
// AuthenticationType the rows for users, Kerberos and delegation; krbSpnConfigurationsRequired the
// two KrbService rows; and SSL must precede Min_TLS. A row marked strengthensSecurity also takes
// part in the checks for lost or misplaced settings.
constexpr HVSetting kConnectionSettings[] = {
    {.key = u"ActivityId", .target = &Settings::activityId, .getNeed = NotPrompted},
    {.key = u"ConnectionType",
     .target = ReadConnectionType,
     .getNeed = RequiredWithoutDefault<HVUtils::GetDefaultConnectionType>,
     .getDefault = HVUtils::GetDefaultConnectionType},
    {.key = u"Host",
     .target = &Settings::host,
     .getNeed = RequiredWith<ConnectionType::Direct>,
     .emptyError = kNoHost,
     .overridingKey = u"Server"},
    {.key = u"Port",
     .target = &Settings::port,
     .getNeed = RequiredWith<ConnectionType::Direct>,
     .emptyError = kNoHost},
    {.key = u"ZKQuorum",
     .target = &Settings::zkQuorum,
     .getNeed = RequiredWith<ConnectionType::ZooKeeper>,
     .emptyError = kNoQuorum,
     .overridingKey = u"Server"},
    {.key = u"ZKClusterID",
     .target = &Settings::zkClusterId,
     .getNeed = RequiredWith<ConnectionType::ZooKeeper>,
     .emptyError = kNoQuorum},
    {.key = u"AuthenticationType",
     .target = ReadAuthenticationType,
     .getNeed = RequiredWithoutDefault<HVUtils::GetDefaultAuthType>,
     .getDefault = HVUtils::GetDefaultAuthType,
     .strengthensSecurity = true},
    {.key = u"UID", .target = &Settings::userName, .getNeed = RequiredWithUser, .isSecret = true},
    {.key = u"PWD", .target = &Settings::password, .getNeed = RequiredWithPassword, .isSecret = true},
    {.key = u"krbSpnConfigurationsRequired",
     .target = ReadSpnRequired,
     .getNeed = NotPrompted,
     .strengthensSecurity = true},
    {.key = u"KrbServiceHost",
     .target = &Settings::krbServiceHost,
     .getNeed = NeededByKerberos,
     .emptyError = kNoPrincipal,
     .strengthensSecurity = true},
    {.key = u"KrbServiceName",
     .target = &Settings::krbServiceName,
     .getNeed = NeededByKerberos,
     .getDefault = HVUtils::GetDefaultKrbServiceName,
     .emptyError = kNoPrincipal,
     .strengthensSecurity = true},
    {.key = u"UseOnlySSPI", .target = &Settings::useOnlySspi, .getNeed = OptionalWithKerberos},
    {.key = u"DelegationUID",
     .target = &Settings::delegationUid,
     .getNeed = OptionalWithAuthentication,
     .strengthensSecurity = true},
    {.key = u"Catalog", .target = ReadCatalog},
    {.key = u"Schema", .target = &Settings::schema},
    {.key = u"SSL",
     .target = &Settings::isTlsEnabled,
     .getNeed = OptionalWithTls,
     .legacyKey = u"EnableTLS",
     .strengthensSecurity = true},
    {.key = u"TrustedCerts",
     .target = &Settings::trustedCerts,
     .getNeed = OptionalWithTls,
     .getDefault = GetDefaultTrustedCerts,
     .legacyKey = u"CertFilePath",
     .strengthensSecurity = true},
    {.key = u"UseSystemTrustStore",
     .target = &Settings::useSystemTrustStore,
     .getNeed = OptionalWithTls,
     .weakensSecurity = true},
    {.key = u"Min_TLS", .target = ReadMinTls, .getNeed = OptionalWithTls, .strengthensSecurity = true},
    {.key = u"TLSProtocol",
     .target = &Settings::tlsProtocol,
     .getNeed = OptionalWithTls,
     .strengthensSecurity = true},
    {.key = u"UseExactTLSProtocolVersion",
     .target = &Settings::useExactTlsProtocolVersion,
     .getNeed = OptionalWithTls,
     .strengthensSecurity = true},
    {.key = u"DisableHostVerification",
     .target = &Settings::disableHostVerification,
     .getNeed = OptionalWithTls,
     .weakensSecurity = true},
    {.key = u"DisableCertificateVerification",
     .target = &Settings::disableCertificateVerification,
     .getNeed = OptionalWithTls,
     .weakensSecurity = true},
    {.key = u"EnableErrorMessageStandardization",
     .target = &Settings::enableErrorMessageStandardization,
     .getNeed = NotPrompted},
    {.key = u"UseCustomSqlToCConverter",
     .target = &Settings::useCustomSqlToCConverter,
     .getNeed = NotPrompted},
    {.key = u"CastIntervalToVarchar", .target = &Settings::castIntervalToVarchar, .getNeed = NotPrompted},
    {.key = kAdvancedPropertiesKey,
     .target = ReadAdvancedPropertiesText,
     .isSecret = true},  // it may hold passwords or tokens for the client library
};

// Keys that may appear only inside AdvancedProperties. ReadAdvancedProperties takes them out of
// the text's values unless isPassedToClient is set, and hands what is left, including keys that
// are not listed here, to the client library. A number below `minimum` becomes `belowMinimum`, or
// is dropped if there is none: NumberOfPrefetchBuffers=0 becomes 1, but StringColumnLength=0
// leaves the default.
constexpr HVSetting kAdvancedProperties[] = {
    {.key = u"HandshakeTimeout", .target = &Settings::handshakeTimeout},
    {.key = u"QueryTimeout", .target = &Settings::queryTimeout},
    {.key = u"HeartBeatFreqSec", .target = &Settings::heartBeatFreqSec, .minimum = 0, .belowMinimum = 0},
    {.key = u"NumberOfPrefetchBuffers",
     .target = &Settings::numberOfPrefetchBuffers,
     .minimum = 1,
     .belowMinimum = 1},
    {.key = u"StringColumnLength",
     .target = &Settings::stringColumnLength,
     .minimum = 1,
     .isPassedToClient = true},
    {.key = u"DefaultDecimalScale", .target = &Settings::defaultDecimalScale, .minimum = 0},
    {.key = u"TimestampTZDisplayTimezone", .target = &Settings::timestampTzDisplayTimezone},
    {.key = u"CastAnyToVarchar", .target = &Settings::castAnyToVarchar},
    {.key = u"UseComplexTypeToJson", .target = &Settings::useComplexTypeToJson},
    {.key = u"UseLegacyBinaryAndCharacterRetrievalBehavior",
     .target = &Settings::useLegacyBinaryAndCharacterRetrievalBehavior},
    {.key = u"IncludedSchemas", .target = &Settings::includedSchemas},
    {.key = u"ExcludedSchemas", .target = &Settings::excludedSchemas},
    {.key = u"RemoveQryCatalog", .target = &Settings::removeQryCatalog},
    {.key = u"ConvertToCast", .target = &Settings::convertToCast},
    {.key = u"EnableSimulatedTransactions", .target = &Settings::enableSimulatedTransactions},
    {.key = u"NonZeroNameMaxLen", .target = &Settings::nonZeroNameMaxLen},
    {.key = u"GetMetadataWithQueries", .target = &Settings::getMetadataWithQueries},
    {.key = u"FallbackAPIPrepare", .target = &Settings::fallbackApiPrepare},
    {.key = u"CustomServerName", .target = &Settings::customServerName},
    {.key = u"CustomServerVersion", .target = &Settings::customServerVersion, .isPassedToClient = true},
    {.key = u"CustomClientName", .target = &Settings::customClientName},
    {.key = u"EnforceSaslEncrypt", .target = &Settings::enforceSaslEncrypt, .strengthensSecurity = true},
    {.key = u"SaslPluginDir", .target = &Settings::saslPluginDir},
    {.key = u"ForceErrorTruncation", .target = &Settings::forceErrorTruncation},
    {.key = u"ExceptionBufferSize", .target = &Settings::exceptionBufferSize},
    {.key = u"EnableDrillClientLog", .target = &Settings::enableDrillClientLog},
};

void Assign(std::string& member, const Variant& value, const HVSetting&) { member = value.GetStringValue(); }
// A flag that weakens security is turned on only by one of the listed words, so a typing error
// leaves it off. For DisableHostVerification, " Yes " counts as true and "yess" as false. Other
// flags use the general conversion.
void Assign(bool& member, const Variant& value, const HVSetting& setting) {
  static constexpr std::string_view kTrueWords[] = {"1", "t", "y", "true", "yes", "on"};
  const std::string word = Support::StringUtils::ToLower(Support::StringUtils::Trim(value.GetStringValue()));
  member = setting.weakensSecurity ? std::ranges::count(kTrueWords, word) != 0 : value.GetBoolValue();
}
// Once a value is given, even a false one, the member is no longer empty, so it can be told from a
// missing property.
void Assign(std::optional<bool>& member, const Variant& value, const HVSetting&) {
  member = value.GetBoolValue();
}
void Assign(std::uint32_t& member, const Variant& value, const HVSetting&) {
  member = value.GetUInt32Value();
}
void Assign(std::int32_t& member, const Variant& value, const HVSetting& setting) {
  // HeartBeatFreqSec=-5 is stored as 0, its `belowMinimum`. Without a `belowMinimum`, the member
  // keeps its current value.
  const std::int32_t number = value.GetInt32Value();
  member = number < setting.minimum ? setting.belowMinimum.value_or(member) : number;
}

// A target is either a pointer to a member, whose type selects the Assign overload, or a parser
// function that may set several members. A parser sees the settings stored so far.
void SetValue(const HVSetting& setting, const Variant& value, Settings& settings) {
  try {
    std::visit(
        [&](auto target) {
          if constexpr (std::is_member_pointer_v<decltype(target)>) {
            Assign(settings.*target, value, setting);
          } else {
            target(value.GetWStringValue(), settings);
          }
        },
        setting.target);
  } catch (const Support::NumberConversionException& error) {  // Add the key, which the original error lacks.
    // The message then shows, for example, "StringColumnLength=abc" instead of the bare value.
    KOVRA_THROW(Support::NumberConversionException(
        error.GetMessageKey(), {kovra_wstring(setting.key) + u"=" + value.GetWStringValue()}));
  }
}

// Compares two values without regard to case. For a flag, "1" and "true" are the same.
bool IsSameValue(const HVSetting& setting, const Variant& a, const Variant& b) {
  // Flags are recognized by their target, a pointer to a bool member. Values read by a parser
  // function are compared as text.
  const bool isFlag = std::holds_alternative<bool Settings::*>(setting.target);
  return isFlag ? a.GetBoolValue() == b.GetBoolValue()
                : a.GetWStringValue().IsEqual(b.GetWStringValue(), false);
}

// Returns whether a value is missing or empty.
bool IsEmpty(const Variant* value) { return !value || value->GetWStringValue().IsEmpty(); }

// Stores a setting's value or its default. `value` is null if the setting is missing.
void ApplySetting(const HVSetting& setting, Need need, const Variant* value, Settings& settings) {
  // An empty value counts as given only if the setting is required: PWD= with Plain stores an
  // empty password. Otherwise an empty value acts like a missing one, so the default applies, or
  // the member stays as it is. A required setting without a value is left alone; only
  // PreviewConnectionSettings gets here with one.
  if (value && (need == Need::Required || !IsEmpty(value))) {
    SetValue(setting, *value, settings);
  } else if (setting.getDefault && need != Need::Required) {
    SetValue(setting, setting.getDefault(), settings);
  }
}

// Returns the defaults, including those that depend on the product definition or on other settings.
Settings MakeDefaults(const DSIConnSettingRequestMap& given) {
  Settings settings;
  settings.catalog = HVUtils::GetDefaultCatalog();
  // If the product definition has no valid version, the member's initial value stays.
  settings.minTls =
      ParseTlsVersion(DriverSupport::DSProductHelper::GetProductSetting("min-tls")).value_or(settings.minTls);
  // TLSProtocol alone asks for exactly that version, while Min_TLS next to it turns the default
  // off. This is only a default: the row UseExactTLSProtocolVersion, read later, overrides it.
  settings.useExactTlsProtocolVersion = !IsEmpty(DSIConnection::GetOptionalSetting(u"TLSProtocol", given)) &&
                                        IsEmpty(DSIConnection::GetOptionalSetting(u"Min_TLS", given));
  settings.isSpnRequired = HVUtils::IsKrbSpnConfigurationRequired();
  settings.enableDrillClientLog = !HVUtils::IsDrillClientLogSuppressed();
  return settings;
}

// Parses "Key=value;Key=value". If a key is repeated, its first value that isn't empty is used.
DSIConnSettingRequestMap ParseAdvancedProperties(std::string_view text) {
  DSIConnSettingRequestMap values;
  for (std::size_t begin = 0, end; begin < text.size(); begin = end + 1) {
    // The last property needs no semicolon, because `end` is then the size of the text. In
    // "A=1;B=2", `end` is 3 and then 7, and `begin` becomes 8, which ends the loop.
    end = std::min(text.find(';', begin), text.size());
    const std::string_view property = text.substr(begin, end - begin);
    const std::size_t equals = property.find('=');
    // Text without an equals sign is skipped. Only the first one separates, so a value may contain
    // more of them.
    if (equals == property.npos) continue;
    // The entry is created even if the value is empty, so the key counts as present below. In
    // "A=;A=1;A=2" the second value replaces the empty one, and the third is dropped.
    Variant& value = values[Support::Utf8ToWString(Support::StringUtils::Trim(property.substr(0, equals)))];
    if (IsEmpty(&value))
      value = Support::Utf8ToWString(Support::StringUtils::Trim(property.substr(equals + 1)));
  }
  // A protection that is misspelled, as in "QueryTimeout=5,EnforceSaslEncrypt=1", must not get lost.
  const kovra_wstring folded = Support::Utf8ToWString(text).GetCaseFolded();
  for (const HVSetting& setting : kAdvancedProperties) {
    // The name is searched for anywhere in the text, even inside a value. In the example above,
    // the whole text after the first equals sign is the value of QueryTimeout, so
    // EnforceSaslEncrypt is named but has no entry, and the connect fails.
    const bool isNamed = folded.Find(kovra_wstring(setting.key).GetCaseFolded()) >= 0;
    if (setting.strengthensSecurity && isNamed && !values.contains(setting.key)) {
      KOVRA_THROW(HVException(HVErrors::kInvalidSetting,
                              {kovra_wstring(u"AdvancedProperties names ") + setting.key +
                               u" but doesn't set it; write the properties as Key=value;Key=value."}));
    }
  }
  return values;
}

// Returns those of the wanted properties that ask for protection and are missing or empty in `given`, in the
// form ";EnforceSaslEncrypt=1".
std::string GetMissingProtection(const kovra_wstring& given, const kovra_wstring& wanted) {
  const auto givenValues = ParseAdvancedProperties(UnwrapAdvancedProperties(given)),
             wantedValues = ParseAdvancedProperties(UnwrapAdvancedProperties(wanted));
  std::string missing;
  for (const HVSetting& setting : kAdvancedProperties) {
    const Variant* value = setting.Find(wantedValues);
    // Only a missing or empty value is made up for. An explicit EnforceSaslEncrypt=0 in `given` is
    // a decision of the application and stays.
    if (setting.strengthensSecurity && value && value->GetBoolValue() && IsEmpty(setting.Find(givenValues)))
      missing += ";" + kovra_wstring(setting.key).GetAsUtf8() + "=" + value->GetStringValue();
  }
  return missing;
}

// Throws `error` if a setting that asks for protection is given in a place where it has no effect. A flag
// that is off asks for none.
void CheckMisplaced(std::span<const HVSetting> settings, const DSIConnSettingRequestMap& wrongPlace,
                    const HVError& error) {
  for (const HVSetting& setting : settings) {
    if (!setting.strengthensSecurity) continue;
    // The overriding key needs no check, because the rows that have one, Host and ZKQuorum, don't
    // strengthen security.
    for (const char16_t* name : {setting.key, setting.legacyKey}) {
      const Variant* value = name ? DSIConnection::GetOptionalSetting(name, wrongPlace) : nullptr;
      if (value && value->GetBoolValue()) KOVRA_THROW(HVException(error, {name}));
    }
  }
}

// Throws if the driver-wide settings contain AdvancedProperties, or ask for protection that the connection
// lacks. Neither has an effect there.
void CheckDriverWideSettings(std::span<const HVSetting> settings, const DSIConnSettingRequestMap& given) {
  using Support::KovraSettingReader::ReadSetting;
  // Their contents can't be checked, because a semicolon starts a comment in these files.
  if (!ReadSetting(kovra_wstring(kAdvancedPropertiesKey).GetAsUtf8()).empty())
    KOVRA_THROW(HVException(HVErrors::kInDriverWideSettings, {kAdvancedPropertiesKey}));
  DSIConnSettingRequestMap driverWide;
  for (const HVSetting& setting : settings) {
    const Variant* own = setting.Find(given);
    for (const char16_t* name : {setting.key, setting.legacyKey}) {
      if (!name) continue;
      const Variant value = ReadSetting(kovra_wstring(name).GetAsUtf8());
      // A driver-wide value that equals the connection's own changes nothing, so it is no error.
      // If the connection has SSL=0 or no such setting, however, a driver-wide SSL=1 is kept for
      // the check below and refused.
      if (!own || !IsSameValue(setting, *own, value)) driverWide[name] = value;
    }
  }
  CheckMisplaced(settings, driverWide, HVErrors::kInDriverWideSettings);
}

// An unknown connection type counts as Direct if a host and a port are given. Otherwise, the type is the
// error, not the missing host.
void ResolveConnectionType(Settings& settings, const DSIConnSettingRequestMap& given) {
  if (settings.connectionType != ConnectionType::Unknown) return;
  // ConnectionType=abc with Host and Port therefore connects directly, while without them the
  // message names the value "abc".
  if (settings.host.empty() || settings.port.empty()) {
    const kovra_wstring value = DSIConnection::GetRequiredSetting(u"ConnectionType", given).GetWStringValue();
    KOVRA_THROW(HVException(HVErrors::kInvalidSetting,
                            {u"ConnectionType can't be \"" + value + u"\"; use Direct or ZooKeeper."}));
  }
  settings.connectionType = ConnectionType::Direct;
}

void ReadAdvancedProperties(Settings& settings, Support::ILogger& log) {
  DSIConnSettingRequestMap values = ParseAdvancedProperties(settings.advancedProperties);
  // Both checks need the values as they were given, so they come before the loop that erases the
  // known keys.
  CheckMisplaced(kConnectionSettings, values, HVErrors::kInsideAdvancedProperties);
  CheckDriverWideSettings(kAdvancedProperties, values);
  for (const HVSetting& setting : kAdvancedProperties) {
    const auto value = values.find(setting.key);
    if (value == values.end()) continue;
    SetValue(setting, value->second, settings);
    // Erasing is possible during the loop because it walks the table, not the map.
    if (!setting.isPassedToClient) values.erase(value);
  }
  // An unusable length must not reach the client library, although the row is marked
  // isPassedToClient. Erasing also tells whether the key was given at all, so the message isn't
  // logged for a missing one.
  if (settings.stringColumnLength < 1 && values.erase(u"StringColumnLength") > 0) {
    log.Log(Support::LogLevel::Debug, "Kovra::Halvo", "HVConnection", "HandleConnect",
            "Invalid string column length specified. Defaulting to disabled.");
  }
  for (const auto& [key, value] : values)
    settings.customDrillProperties.insert_or_assign(key.GetAsUtf8(), value.GetStringValue());
}

}  // namespace

const Variant* HVSetting::Find(const DSIConnSettingRequestMap& given) const {
  // The first name with a value that isn't empty wins, in the order overriding, main, legacy key.
  // With Server=a and Host=b the result is "a"; with an empty SSL and EnableTLS=1 it is "1". If
  // the given values are all empty, one of them is returned, so that callers can tell an empty
  // setting from a missing one, which gives null. The pointer refers into `given` and ends with
  // its entry.
  const Variant* found = nullptr;
  for (const char16_t* name : {overridingKey, key, legacyKey}) {
    const Variant* value = name ? DSIConnection::GetOptionalSetting(name, given) : nullptr;
    if (value && !value->GetWStringValue().IsEmpty()) return value;
    if (value) found = value;
  }
  return found;
}

bool HVSetting::IsNamed(const kovra_wstring& name) const {
  return std::ranges::any_of(std::initializer_list{overridingKey, key, legacyKey},
                             [&](const char16_t* own) { return own && name.IsEqual(own, false); });
}

std::span<const HVSetting> GetConnectionSettings() { return kConnectionSettings; }
std::span<const HVSetting> GetAdvancedProperties() { return kAdvancedProperties; }

// Compares the data source as it stands in the file with `entries`, the values that were read from
// it, and throws if a request for protection got lost on the way.
void CheckDataSource(const DSIConnSettingRequestMap& given, const DSIConnSettingRequestMap& entries) {
  const auto getText = [](const DSIConnSettingRequestMap& settings, const kovra_wstring& key) {
    const Variant* value = DSIConnection::GetOptionalSetting(key, settings);
    return value ? value->GetWStringValue() : u"";
  };
  kovra_wstring rest;  // the entries after the current one
  // Walking backwards lets `rest` hold the text that follows the current entry without a second
  // pass.
  for (const auto& entry : DSI::ODBCIniReader::ReadDataSource(getText(given, u"DSN")) | std::views::reverse) {
    const auto& [key, value, isIgnored] = entry;
    const kovra_wstring read = getText(entries, key);
    bool isLost = false;
    if (key.IsEqual(kAdvancedPropertiesKey, false)) {
      // odbcinst splits lines after 999 bytes when it rewrites the file. The end of a long value can
      // therefore be in the following entries.
      const bool canBeSplit = value.GetAsUtf8().size() > 900;
      const kovra_wstring wanted =
          canBeSplit ? Support::Utf8ToWString(UnwrapAdvancedProperties(value)) + rest : value;
      // An entry that was read and is too short to be split can't have lost anything. For the
      // others, only protection that is absent from the value that was read counts.
      isLost = (isIgnored || canBeSplit) && !GetMissingProtection(read, wanted).empty();
    } else if (isIgnored) {
      const auto setting =
          std::ranges::find_if(kConnectionSettings, [&](const HVSetting& row) { return row.IsNamed(key); });
      // An ignored entry is an error only if it strengthens security, is on, differs from the
      // value that was read, and the application doesn't give the setting itself. An ignored SSL=1
      // next to an effective SSL=0 is refused, but not if the connection string has SSL or
      // EnableTLS.
      isLost = setting != std::end(kConnectionSettings) && setting->strengthensSecurity &&
               Variant(value).GetBoolValue() && !IsSameValue(*setting, value, read) &&
               IsEmpty(setting->Find(given));
    }
    if (isLost) KOVRA_THROW(HVException(HVErrors::kEntryIgnored, {key}));
    // The pieces are joined without a separator, because a split can fall inside a word. A value
    // that ends in "Enforce", followed by the line "SaslEncrypt=1", gives "EnforceSaslEncrypt=1"
    // again.
    rest = key + u"=" + value + rest;
  }
}

void KeepProtection(DSIConnSettingRequestMap& given, DSIConnSettingRequestMap& dataSource) {
  for (const HVSetting& setting : kConnectionSettings) {
    // A value that is off changes neither map. Rows that don't strengthen security are left out
    // altogether.
    const Variant* value = setting.strengthensSecurity ? setting.Find(given) : nullptr;
    if (!value) continue;
    const auto eraseFrom = [&](DSIConnSettingRequestMap& settings) {
      std::erase_if(settings, [&](const auto& entry) { return setting.IsNamed(entry.first); });
    };
    if (IsEmpty(value)) {
      // An empty value, as in "SSL=;", must not hide the data source's SSL=1, so it is removed
      // under each of the setting's names. This ends the entry that `value` points to, which must
      // not be used afterwards.
      eraseFrom(given);
    } else if (value->GetBoolValue()) {
      eraseFrom(dataSource);  // Its SSL=0 would take precedence over the application's EnableTLS=1.
    }
  }
  const auto replacing = given.find(kAdvancedPropertiesKey);
  const auto stored = dataSource.find(kAdvancedPropertiesKey);
  // Only if both sides have the text can one replace the other.
  if (replacing == given.end() || stored == dataSource.end()) return;
  const kovra_wstring text = replacing->second.GetWStringValue();
  // The application's text is kept, and protection that only the data source asks for is appended.
  // "QueryTimeout=5" over a stored "QueryTimeout=9;EnforceSaslEncrypt=1" becomes
  // "QueryTimeout=5;EnforceSaslEncrypt=1". Unwrapping comes first, as the addition would otherwise
  // land behind the closing brace.
  replacing->second = Support::Utf8ToWString(UnwrapAdvancedProperties(text) +
                                             GetMissingProtection(text, stored->second.GetWStringValue()));
}

HVConnectionSettings ReadConnectionSettings(const DSIConnSettingRequestMap& given, Support::ILogger& log) {
  Settings settings = MakeDefaults(given);
  for (const HVSetting& setting : kConnectionSettings) {
    // The need is worked out row by row, not in advance, because it depends on the values that
    // earlier rows have just stored.
    const Need need = setting.getNeed(settings);
    if (need == Need::Ignored) continue;
    const Variant* value = setting.Find(given);
    if (need == Need::Required) {
      if (!value) DSIConnection::GetRequiredSetting(setting.key, given);  // throws "setting is missing"
      // Without an emptyError, an empty value of a required setting is accepted and stored, as for
      // UID and PWD.
      if (setting.emptyError && value->GetWStringValue().IsEmpty())
        KOVRA_THROW(HVException(HVErrors::kEmptySetting, {setting.emptyError}));
    }
    ApplySetting(setting, need, value, settings);
  }
  if (settings.tlsProtocol.empty()) settings.useExactTlsProtocolVersion = false;  // Min_TLS applies instead.
  // This has to wait until the loop has read Host and Port.
  ResolveConnectionType(settings, given);
  CheckDriverWideSettings(kConnectionSettings, given);
  CheckMisplaced(kAdvancedProperties, given, HVErrors::kOutsideAdvancedProperties);
  // This comes last because it parses the text that the loop has stored in advancedProperties.
  ReadAdvancedProperties(settings, log);
  return settings;
}

// Repeats the walk of ReadConnectionSettings for settings that may be incomplete. `missing` may be
// null if only the settings are wanted. AdvancedProperties stays unparsed text, and an unknown
// connection type stays Unknown.
HVConnectionSettings PreviewConnectionSettings(const DSIConnSettingRequestMap& given,
                                               DSI::DSIConnSettingResponseMap* missing) {
  Settings settings = MakeDefaults(given);
  for (const HVSetting& setting : kConnectionSettings) {
    const Need need = setting.getNeed(settings);
    if (need == Need::Ignored) continue;
    const Variant* value = setting.Find(given);
    // Only keys that are absent under each of their names are reported. An empty value counts as
    // given, and NotPrompted settings are not reported.
    if (missing && !value && need == Need::Optional)
      DSIConnection::VerifyOptionalSetting(setting.key, given, *missing, true);
    if (missing && !value && need == Need::Required)
      DSIConnection::VerifyRequiredSetting(setting.key, given, *missing, true);
    try {
      // After an error the member keeps its earlier value, and the walk goes on, so one bad value
      // doesn't hide the needs of the later rows.
      ApplySetting(setting, need, value, settings);
    } catch (const Support::ErrorException&) {
      // ReadConnectionSettings reports the error when the application connects.
    }
  }
  return settings;
}

}  // namespace Kovra::Halvo
