/*
 * Carries a connection from its settings to a HalvoClient and back. AddDataSourceEntries,
 * HandleUpdateConnectionSettings and PromptDialog work on the raw settings, which must be complete
 * before a connect. HandleConnect parses them into m_settings, checks them and opens the client,
 * which refers to m_settings for as long as it lives. Statements get both the settings and the
 * client, so they can be created only after a successful connect and must be gone before
 * Disconnect destroys the client.
 */
#include "Halvo/Core/HVConnection.h"

#include <sql.h>
#include <sqlext.h>

#include <algorithm>
#include <atomic>

#include "DriverSupport/GeneralUtils/DSCatalogStripUtil.h"
#include "DriverSupport/Product/DSProductHelper.h"
#include "Halvo/Core/HVAuthentication.h"
#include "Halvo/Core/HVException.h"
#include "Halvo/Core/HVServerProperties.h"
#include "Halvo/Core/HVStatement.h"
#include "Halvo/Core/HVUtils.h"
#include "Halvo/DataEngine/FunctionEscapes.h"
#include "Halvo/DataEngine/ResultColumns.h"
#include "Halvo/Setup/HVDialogUtils.h"
#include "Halvo/Setup/HVMainDialog.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Halvo {
namespace {

namespace DSProductHelper = DriverSupport::DSProductHelper;
using DSI::DSIConnSettingRequestMap;
using Support::kovra_wstring;

// Creates the log of a connection. Its file name holds a number that is unique in the process.
std::unique_ptr<Support::ILogger> CreateConnectionLog() {
  static std::atomic<std::uint64_t> count = 0;
  return DSProductHelper::CreateLogger(DSProductHelper::GetConnectionLogFileName(count++));
}

}  // namespace

HVConnection::HVConnection(DSI::IEnvironment& environment)
    : DSCommonConnection(environment), m_log(CreateConnectionLog()), m_customTypes(*m_log) {
  Log("HVConnection", "Kerberos Support: %d", HVUtils::IsKerberosAuthSupported());
  if (HVUtils::IsQorvSaslAuthSupported()) Log("HVConnection", "QorvSASL Support: 1");
}

std::unique_ptr<DSI::IStatement> HVConnection::CreateStatement() {
  return std::make_unique<HVStatement>(*this, m_settings, *m_client);
}

void HVConnection::Disconnect() { m_client.reset(); }

Support::AttributeData HVConnection::GetProperty(std::int32_t id) const {
  // Without a client there is no connection whose state could be asked for, so the base class
  // answers.
  if (id != DSI::DSI_CONN_CONNECTION_DEAD || !m_client) return DSCommonConnection::GetProperty(id);
  return Support::AttributeData(
      static_cast<std::uint32_t>(m_client->IsConnected() ? SQL_CD_FALSE : SQL_CD_TRUE));
}

bool HVConnection::IsSensitiveSettingKey(const kovra_wstring& key) const {
  // Comparing the main key is enough, because the secret rows (UID, PWD and AdvancedProperties)
  // have no overriding or legacy names.
  return std::ranges::any_of(GetConnectionSettings(), [&](const HVSetting& setting) {
    return setting.isSecret && key.IsEqual(setting.key, false);
  });
}

const Support::TypeFactoryProvider& HVConnection::GetTypeFactoryProvider() const {
  return m_usesCustomTypes ? m_customTypes : DSCommonConnection::GetTypeFactoryProvider();
}

kovra_wstring HVConnection::ToNativeSQL(const kovra_wstring& sql, DSI::IStatement* statement,
                                        std::stop_token stop) {
  // Escapes are rewritten first, so StripCatalog works on the rewritten text.
  const kovra_wstring text =
      m_settings.convertToCast ? RewriteFunctionEscapes(sql, m_settings.identifierQuote) : sql;
  if (!m_settings.removeQryCatalog) return text;
  // Without a statement there is no SQL_ATTR_QUERY_TIMEOUT to respect. The deadline matters here
  // because the first IsCatalog call may wait for the server.
  const StatementDeadline deadline =
      statement ? static_cast<HVStatement*>(statement)->GetDeadline() : std::nullopt;
  return DriverSupport::DSCatalogStripUtil::StripCatalog(
      text, m_settings.identifierQuote,
      [&](const kovra_wstring& name) { return m_client->IsCatalog(name, stop, deadline); });
}

void HVConnection::HandleConnect(const DSIConnSettingRequestMap& request) {
  m_log->LogFunctionEntrance("Kovra::Halvo", "HVConnection", "HandleConnect");
  m_settings = ReadConnectionSettings(request, *m_log);
  m_usesCustomTypes = m_settings.useCustomSqlToCConverter;
  DSProductHelper::SetLoggerActivityId(m_settings.activityId, *m_log);
  CheckEncryption();
  CheckDisplayTimezone();
  // This is called even if SaslPluginDir is given, because it also makes or checks the
  // process-wide choice of the Kerberos plug-in, and may throw. SaslPluginDir replaces only the
  // path.
  const std::string saslPluginPath = GetSaslPluginPath(m_settings.useOnlySspi);
  if (m_settings.saslPluginDir.empty()) m_settings.saslPluginDir = saslPluginPath;
  Log("HandleConnect", "Using Authentication Type: %s",
      GetAuthenticationTypeName(m_settings.authenticationType));
  Log("HandleConnect", "SASL Plugin Dir: %s", m_settings.saslPluginDir.c_str());
  if (m_settings.enableSimulatedTransactions) Log("HandleConnect", "Enabling simulated transactions");

  // The client stays in a local variable until the last step. If its constructor or a later step
  // throws, it is destroyed here and m_client is left as it was.
  auto client = std::make_unique<HalvoClient>(*m_log, m_settings);
  SetServerProperties(*this, m_settings, *client);
  // Read only after SetServerProperties has run for this server. ToNativeSQL passes the character
  // to both of its rewriting steps.
  m_settings.identifierQuote = Get(DSI::DSI_CONN_IDENTIFIER_QUOTE_CHAR).GetAsUtf8();
  // Drill up to 1.11 doesn't report the lengths of string columns.
  const ServerIdentity& server = client->GetServerIdentity();
  // A length below 1 means that none is set. Version 1.11 then gets the default length, while
  // 1.12, 2.0 and Dremio keep the value.
  if (m_settings.stringColumnLength < 1 && !server.IsDremio() && server.majorVersion == 1 &&
      server.minorVersion <= 11) {
    Log("HandleConnect",
        "Setting default string column length for current connection session due to invalid input or server "
        "compatibility.");
    m_settings.stringColumnLength = kDefaultColumnLength;
  }
  m_client = std::move(client);
}

template <class... Arguments>
void HVConnection::Log(const char* function, const char* format, const Arguments&... arguments) const {
  m_log->Log(Support::LogLevel::Debug, "Kovra::Halvo", "HVConnection", function, format, arguments...);
}

// Refuses settings that require encryption which neither TLS nor the login can provide.
void HVConnection::CheckEncryption() const {
  // With TLS on, the login doesn't have to encrypt, so EnforceSaslEncrypt is not checked.
  if (m_settings.isTlsEnabled) {
    if (!HVUtils::IsSslSupported()) KOVRA_THROW(HVException(HVErrors::kTlsNotSupported));
    return;
  }
  const AuthenticationType type = m_settings.authenticationType;
  const bool canEncrypt = type == AuthenticationType::Kerberos || type == AuthenticationType::QorvSasl;
  if (m_settings.enforceSaslEncrypt && !canEncrypt)
    KOVRA_THROW(HVException(HVErrors::kSaslEncryptionNotSupported, {GetAuthenticationTypeName(type)}));
}

// Normalizes TimestampTZDisplayTimezone to "utc" or "local", and warns of any other value.
void HVConnection::CheckDisplayTimezone() {
  // For example, "UTC" becomes "utc", while "Europe/Paris" posts a warning and becomes "local".
  // Neither stops the connect.
  std::string& timezone = m_settings.timestampTzDisplayTimezone;
  const kovra_wstring given = Support::Utf8ToWString(timezone);
  const bool isUtc = given.IsEqual(u"utc", false);
  if (!isUtc && !given.IsEqual(u"local", false)) {
    PostWarning(HVException(HVErrors::kInvalidTimezone, {given}));
  }
  timezone = isUtc ? "utc" : "local";
}

void HVConnection::AddDataSourceEntries(DSIConnSettingRequestMap& settings,
                                        DSIConnSettingRequestMap& entries) const {
  // The order matters. CheckDataSource compares the file with the entries as they were read, so it
  // must run before KeepProtection erases some of them. KeepProtection in turn must see the
  // application's settings and the entries separately, before the base class gets both.
  CheckDataSource(settings, entries);
  KeepProtection(settings, entries);
  DSCommonConnection::AddDataSourceEntries(settings, entries);
}

bool HVConnection::PromptDialog(const DSI::DSIConnSettingResponseMap& response,
                                DSIConnSettingRequestMap& settings, void* parentWindow,
                                bool /*onlyRequired*/) {
  std::string reason;
  const auto desktop = HVDialogUtils::OpenDesktop(parentWindow, reason);
  if (!desktop) {
    kovra_wstring missing;
    for (const auto& [key, setting] : response) {
      // The error names the missing required keys, so that the user can supply them without the
      // window.
      if (setting.kind == DSI::DSIConnSetting::Kind::Required)
        missing += (missing.IsNull() ? u"" : u", ") + key;
    }
    if (missing.IsNull()) KOVRA_THROW(HVException(HVErrors::kNoWindow, {Support::Utf8ToWString(reason)}));
    KOVRA_THROW(HVException(HVErrors::kNoWindowForSettings, {Support::Utf8ToWString(reason), missing}));
  }
  // The window edits a separate configuration. If the user cancels, UpdateConnectionSettings isn't
  // reached and `settings` stays unchanged.
  DSNConfiguration configuration({}, *m_log);
  configuration.LoadConnectionSettings(settings);
  if (!HVMainDialog::Show(*desktop, configuration)) return false;
  configuration.UpdateConnectionSettings(settings);
  return true;
}

void HVConnection::HandleDoReset() {
  if (m_client) SetServerProperties(*this, m_settings, *m_client);
}

void HVConnection::HandleUpdateConnectionSettings(const DSIConnSettingRequestMap& request,
                                                  DSI::DSIConnSettingResponseMap& response) {
  // Only `response` matters here. The returned settings are dropped, because m_settings changes
  // only during a connect.
  PreviewConnectionSettings(request, &response);
}

}  // namespace Kovra::Halvo
