#include "Halvo/Core/HVConnectionSettings.h"

#include <algorithm>
#include <limits>
#include <span>
#include <variant>

#include "DSI/Client/DSIConnection.h"
#include "DriverSupport/Product/DSProductHelper.h"
#include "Support/Exceptions/SupportExceptions.h"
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

struct Row {
  const char16_t* key;
  std::variant<std::string Settings::*, bool Settings::*, std::optional<bool> Settings::*,
               std::int32_t Settings::*, std::uint32_t Settings::*>
      member;
  // A smaller number becomes `otherwise`.
  std::int32_t least = std::numeric_limits<std::int32_t>::min(), otherwise = 0;
};

constexpr Row kGeneralSettings[] = {
    {u"Schema", &Settings::schema},
    {u"UseOnlySSPI", &Settings::useOnlySspi},
    {u"UseCustomSqlToCConverter", &Settings::useCustomSqlToCConverter},
    {u"CastIntervalToVarchar", &Settings::castIntervalToVarchar},
};

constexpr Row kTlsSettings[] = {
    {u"DisableHostVerification", &Settings::disableHostVerification},
    {u"DisableCertificateVerification", &Settings::disableCertificateVerification},
    {u"UseSystemTrustStore", &Settings::useSystemTrustStore},
    {u"UseExactTLSProtocolVersion", &Settings::useExactTlsProtocolVersion},
    {u"TLSProtocol", &Settings::tlsProtocol},
    {u"EnableErrorMessageStandardization", &Settings::enableErrorMessageStandardization},
};

constexpr Row kAdvancedProperties[] = {
    {u"TimestampTZDisplayTimezone", &Settings::timestampTzDisplayTimezone},
    {u"CastAnyToVarchar", &Settings::castAnyToVarchar},
    {u"HandshakeTimeout", &Settings::handshakeTimeout},
    {u"QueryTimeout", &Settings::queryTimeout},
    {u"IncludedSchemas", &Settings::includedSchemas},
    {u"ExcludedSchemas", &Settings::excludedSchemas},
    {u"NumberOfPrefetchBuffers", &Settings::numberOfPrefetchBuffers, 1, 1},
    {u"ConvertToCast", &Settings::convertToCast},
    {u"GetMetadataWithQueries", &Settings::getMetadataWithQueries},
    {u"FallbackAPIPrepare", &Settings::fallbackApiPrepare},
    {u"DefaultDecimalScale", &Settings::defaultDecimalScale, 0, 10},
    {u"CustomServerName", &Settings::customServerName},
    {u"RemoveQryCatalog", &Settings::removeQryCatalog},
    {u"NonZeroNameMaxLen", &Settings::nonZeroNameMaxLen},
    {u"HeartBeatFreqSec", &Settings::heartBeatFreqSec, 0, 0},
    {u"SaslPluginDir", &Settings::saslPluginDir},
    {u"EnableDrillClientLog", &Settings::enableDrillClientLog},
    {u"CustomClientName", &Settings::customClientName},
    {u"EnableSimulatedTransactions", &Settings::enableSimulatedTransactions},
    {u"EnforceSaslEncrypt", &Settings::enforceSaslEncrypt},
    {u"ExceptionBufferSize", &Settings::exceptionBufferSize},
    {u"ForceErrorTruncation", &Settings::forceErrorTruncation},
    {u"UseComplexTypeToJson", &Settings::useComplexTypeToJson},
    {u"UseLegacyBinaryAndCharacterRetrievalBehavior",
     &Settings::useLegacyBinaryAndCharacterRetrievalBehavior},
};
// Those that the Drill client gets, too.
constexpr Row kSharedAdvancedProperties[] = {
    {u"StringColumnLength", &Settings::stringColumnLength, 1, -1},
    {u"CustomServerVersion", &Settings::customServerVersion},
};

void Assign(std::string& member, const Variant& value, const Row&) { member = value.GetStringValue(); }
void Assign(bool& member, const Variant& value, const Row&) { member = value.GetBoolValue(); }
void Assign(std::optional<bool>& member, const Variant& value, const Row&) { member = value.GetBoolValue(); }
void Assign(std::uint32_t& member, const Variant& value, const Row&) { member = value.GetUInt32Value(); }
void Assign(std::int32_t& member, const Variant& value, const Row& row) {
  const std::int32_t number = value.GetInt32Value();
  member = number < row.least ? row.otherwise : number;
}

void Read(std::span<const Row> rows, const DSIConnSettingRequestMap& values, Settings& settings) {
  for (const Row& row : rows) {
    const Variant* value = DSIConnection::GetOptionalSetting(row.key, values);
    if (!value) continue;
    try {
      std::visit([&](auto member) { Assign(settings.*member, *value, row); }, row.member);
    } catch (const Support::NumberConversionException& error) {  // which doesn't know the key
      KOVRA_THROW(Support::NumberConversionException(
          error.GetMessageKey(), {kovra_wstring(row.key) + u"=" + value->GetWStringValue()}));
    }
  }
}

DSIConnSettingRequestMap ParseAdvancedProperties(std::string_view text) {
  DSIConnSettingRequestMap values;
  for (std::size_t begin = 0, end; begin < text.size(); begin = end + 1) {
    end = std::min(text.find(';', begin), text.size());
    const std::string_view property = text.substr(begin, end - begin);
    const std::size_t equals = property.find('=');
    if (equals == property.npos) continue;
    values.try_emplace(Support::Utf8ToWString(Support::StringUtils::Trim(property.substr(0, equals))),
                       Support::Utf8ToWString(Support::StringUtils::Trim(property.substr(equals + 1))));
  }
  return values;
}

}  // namespace

void ReadGeneralSettings(const DSIConnSettingRequestMap& request, HVConnectionSettings& settings) {
  Read(kGeneralSettings, request, settings);
}

void ReadTlsSettings(const DSIConnSettingRequestMap& request, HVConnectionSettings& settings) {
  settings.isTlsEnabled = true;
  settings.useExactTlsProtocolVersion = DSIConnection::GetOptionalSetting(u"TLSProtocol", request) &&
                                        !DSIConnection::GetOptionalSetting(u"Min_TLS", request);
  Read(kTlsSettings, request, settings);
  settings.minTls =
      ParseTlsVersion(DriverSupport::DSProductHelper::GetProductSetting("min-tls"), settings.minTls);
  if (const Variant* minTls = DSIConnection::GetOptionalSetting(u"Min_TLS", request))
    settings.minTls = ParseTlsVersion(minTls->GetStringValue(), settings.minTls);

  settings.trustedCerts = Support::Platform::GetModuleFolder() + "cacerts.pem";
  for (const char16_t* key : {u"CertFilePath", u"TrustedCerts"}) {  // the last one wins
    const Variant* file = DSIConnection::GetOptionalSetting(key, request);
    if (file && !file->GetWStringValue().IsEmpty()) settings.trustedCerts = file->GetStringValue();
  }
}

void ReadAdvancedProperties(const std::string& text, HVConnectionSettings& settings) {
  DSIConnSettingRequestMap values = ParseAdvancedProperties(text);
  Read(kAdvancedProperties, values, settings);
  Read(kSharedAdvancedProperties, values, settings);

  for (const Row& row : kAdvancedProperties) values.erase(row.key);
  if (settings.stringColumnLength < 1) values.erase(u"StringColumnLength");
  for (const auto& [key, value] : values)
    settings.customDrillProperties.insert_or_assign(key.GetAsUtf8(), value.GetStringValue());
}

}  // namespace Kovra::Halvo
