#include "Halvo/Core/HVConnection.h"

#include <atomic>

#include "DriverSupport/GeneralUtils/DSCatalogStripUtil.h"
#include "DriverSupport/Product/DSProductHelper.h"
#include "Halvo/Core/DefaultedSetting.h"
#include "Halvo/Core/HVAuthentication.h"
#include "Halvo/Core/HVException.h"
#include "Halvo/Core/HVServerProperties.h"
#include "Halvo/Core/HVStatement.h"
#include "Halvo/Core/HVUtils.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Halvo {
namespace {

namespace DSProductHelper = DriverSupport::DSProductHelper;
using DSI::DSIConnSettingRequestMap;
using Support::kovra_wstring;
using Support::Variant;

constexpr DefaultedSetting kConnectionType = {u"ConnectionType", HVUtils::GetDefaultConnectionType};

// The logs of a process are numbered.
std::unique_ptr<Support::ILogger> CreateConnectionLog() {
  static std::atomic<std::uint64_t> count = 0;
  return DSProductHelper::CreateLogger(DSProductHelper::GetConnectionLogFileName(count++));
}

}  // namespace

HVConnection::HVConnection(DSI::IEnvironment& environment)
    : DSCommonConnection(environment), m_log(CreateConnectionLog()) {}

std::unique_ptr<DSI::IStatement> HVConnection::CreateStatement() {
  return std::make_unique<HVStatement>(*this, m_settings, *m_client);
}

void HVConnection::Disconnect() { m_client.reset(); }

bool HVConnection::IsSensitiveSettingKey(const kovra_wstring& key) const {
  return DSCommonConnection::IsSensitiveSettingKey(key) ||
         key.IsEqual(u"AdvancedProperties", Support::ComparisonMode::CaseFolded);
}

kovra_wstring HVConnection::ToNativeSQL(const kovra_wstring& sql, std::stop_token stop) {
  if (!m_settings.removeQryCatalog) return sql;
  return DriverSupport::DSCatalogStripUtil::StripCatalog(
      sql, [&](const kovra_wstring& name) { return m_client->IsCatalog(name, stop); });
}

void HVConnection::HandleConnect(const DSIConnSettingRequestMap& request) {
  m_log->LogFunctionEntrance("Kovra::Halvo", "HVConnection", "HandleConnect");
  static_cast<HVSessionSettings&>(m_settings) = {};
  if (const Variant* activity = GetOptionalSetting(u"ActivityId", request))
    DSProductHelper::SetLoggerActivityId(activity->GetStringValue(), *m_log);
  ReadServerAddress(request);
  RetrieveAuthenticationSettings(request, m_settings, *m_log);
  ReadCatalog(request);
  ReadTls(request);
  ReadGeneralSettings(request, m_settings);
  m_settings.enableDrillClientLog = !HVUtils::IsDrillClientLogSuppressed();
  if (const Variant* properties = GetOptionalSetting(u"AdvancedProperties", request))
    ReadAdvancedProperties(properties->GetStringValue(), m_settings);
  CheckDisplayTimezone();
  const std::string saslPluginPath = GetSaslPluginPath(m_settings.useOnlySspi);
  if (m_settings.saslPluginDir.empty()) m_settings.saslPluginDir = saslPluginPath;

  auto client = std::make_unique<HalvoClient>(*m_log, m_settings);
  SetServerProperties(*this, m_settings, *client);
  m_settings.identifierQuote = GetProperty(DSI::DSI_CONN_IDENTIFIER_QUOTE_CHAR).GetWStringValue().GetAsUtf8();
  // Servers up to this version don't say how long texts may be.
  const ServerIdentity& server = client->GetServerIdentity();
  if (m_settings.stringColumnLength < 1 && !server.IsDremio() && server.majorVersion == 1 &&
      server.minorVersion <= 11) {
    m_settings.stringColumnLength = 65536;
  }
  m_client = std::move(client);
}

void HVConnection::ReadServerAddress(const DSIConnSettingRequestMap& request) {
  m_settings.usesZooKeeper = kConnectionType.Get(request).IsEqual(u"ZooKeeper", false);
  // "Server" stands for the address of either kind, unless it is empty.
  const auto readAddress = [&](const char16_t* key) {
    const Variant* server = GetOptionalSetting(u"Server", request);
    if (server && !server->GetWStringValue().IsEmpty()) return server->GetStringValue();
    const Variant* address = server ? GetOptionalSetting(key, request) : &GetRequiredSetting(key, request);
    return address ? address->GetStringValue() : std::string();
  };
  if (m_settings.usesZooKeeper) {
    m_settings.zkQuorum = readAddress(u"ZKQuorum");
    m_settings.zkClusterId = GetRequiredSetting(u"ZKClusterID", request).GetStringValue();
    if (m_settings.zkQuorum.empty() || m_settings.zkClusterId.empty())
      KOVRA_THROW(HVException(u"HVConnectionError", {u"ZKQuorum and ZKClusterID cannot be empty."}));
  } else {
    m_settings.host = readAddress(u"Host");
    m_settings.port = GetRequiredSetting(u"Port", request).GetStringValue();
    if (m_settings.host.empty() || m_settings.port.empty())
      KOVRA_THROW(HVException(u"HVConnectionError", {u"HOST and PORT cannot be empty."}));
  }
}

void HVConnection::ReadCatalog(const DSIConnSettingRequestMap& request) {
  const Variant* catalog = GetOptionalSetting(u"Catalog", request);
  m_settings.isCatalogGiven = catalog && !catalog->GetWStringValue().IsEmpty();
  m_settings.catalog = m_settings.isCatalogGiven ? catalog->GetStringValue() : HVUtils::GetDefaultCatalog();
}

void HVConnection::ReadTls(const DSIConnSettingRequestMap& request) {
  const Variant* wanted = GetOptionalSetting(u"SSL", request);
  if (!wanted) wanted = GetOptionalSetting(u"EnableTLS", request);
  if (!wanted || !wanted->GetBoolValue()) return;
  if (HVUtils::IsSslSupported()) {
    ReadTlsSettings(request, m_settings);
  } else {
    PostWarning(HVException(Support::DIAG_01000, u"HVSslNotSupported"));
  }
}

void HVConnection::CheckDisplayTimezone() {
  std::string& timezone = m_settings.timestampTzDisplayTimezone;
  const kovra_wstring given = Support::Utf8ToWString(timezone);
  const bool isUtc = given.IsEqual(u"utc", false);
  if (!isUtc && !given.IsEqual(u"local", false)) {
    PostWarning(HVException(u"HVInvalidTimestampTZDisplayTimezone", {given}));
  }
  timezone = isUtc ? "utc" : "local";
}

void HVConnection::HandleDoReset() {
  if (m_client) SetServerProperties(*this, m_settings, *m_client);
}

void HVConnection::HandleUpdateConnectionSettings(const DSIConnSettingRequestMap& request,
                                                  DSI::DSIConnSettingResponseMap& response) {
  const auto require = [&](const char16_t* key) { VerifyRequiredSetting(key, request, response, true); };
  const auto offer = [&](std::initializer_list<const char16_t*> keys) {
    for (const char16_t* key : keys) VerifyOptionalSetting(key, request, response, true);
  };
  const kovra_wstring type = kConnectionType.Verify(request, response);
  if (!type.IsEmpty()) {  // else the type is asked for first, and decides what else is needed
    const bool isDirect = type.IsEqual(u"Direct", false);
    if (!GetOptionalSetting(u"Server", request)) require(isDirect ? u"Host" : u"ZKQuorum");
    require(isDirect ? u"Port" : u"ZKClusterID");
  }
  offer({u"Catalog", u"Schema"});
  VerifyAuthenticationTypes(request, response);
  if (HVUtils::IsSslSupported()) {
    offer({u"SSL", u"TrustedCerts", u"UseExactTLSProtocolVersion", u"Min_TLS", u"TLSProtocol",
           u"DisableHostVerification", u"DisableCertificateVerification", u"UseSystemTrustStore"});
  }
  offer({u"AdvancedProperties"});
}

}  // namespace Kovra::Halvo
