#include "ODBC/ConnectionSettings/ConnectionSettings.h"

#include <algorithm>
#include <string>
#include <utility>

#include "DSI/Client/ConnectionString.h"
#include "DSI/Client/ODBCIniReader.h"
#include "ODBC/ODBCDiagnostics/ODBCExceptions.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ConfigurationReader.h"
#include "Support/Tools/Trace.h"

namespace Kovra::ODBC {

namespace {

using DSI::DSIConnSetting;
using DSI::DSIConnSettingRequestMap;
using DSI::DSIConnSettingResponseMap;

constexpr const char16_t* kNoKeys = u"{}";

// "{[KEY] [KEY]}"
template <class Predicate>
kovra_wstring ListKeys(const DSIConnSettingResponseMap& settings, Predicate&& isListed) {
  kovra_wstring list = u"{";
  for (const auto& [key, setting] : settings) {
    if (isListed(key, setting)) list += (list.GetLength() > 1 ? u" [" : u"[") + key + u"]";
  }
  return list + u"}";
}

// The data source has no reason to ask for these: it got them.
kovra_wstring ListSuppliedSettings(const DSIConnSettingRequestMap& settings,
                                   const DSIConnSettingResponseMap& response) {
  return ListKeys(response, [&](const kovra_wstring& key, const DSIConnSetting& setting) {
    if (key.IsEmpty()) kErrors.settingWithoutName.Throw();
    if (setting.kind == DSIConnSetting::Kind::Processed) return false;
    const auto supplied = settings.find(key);
    return supplied != settings.end() &&
           (setting.acceptEmpty || !supplied->second.GetWStringValue().IsEmpty());
  });
}

bool IsAccepted(const DSIConnSetting& setting, const Variant& value) {
  return setting.values.empty() || setting.values.front() == Variant(u"?") ||
         std::ranges::find(setting.values, value) != setting.values.end();
}

}  // namespace

ConnectionSettings::ConnectionSettings(DSI::IConnection& connection, DSI::ODBCSemantics& semantics)
    : m_connection(&connection),
      m_semantics(&semantics),
      m_settings(DSI::SettingKeyLess{semantics.GetSettingKeyComparison(connection)}),
      m_outputTexts(m_settings.key_comp()),
      m_requiredSettings(m_settings.key_comp()),
      m_optionalSettings(m_settings.key_comp()) {}

ConnectionSettings::ConnectionSettings(DSI::IConnection& connection, DSI::ODBCSemantics& semantics,
                                       const kovra_wstring& dataSource, const kovra_wstring& user,
                                       const kovra_wstring& password)
    : ConnectionSettings(connection, semantics) {
  SetSetting(u"DSN", dataSource);
  if (!user.IsNull()) SetSetting(u"UID", user);
  if (!password.IsNull()) SetSetting(u"PWD", password);
  LogSettings("SQLConnect", m_settings);
  LoadDataSourceSettings(dataSource);
}

ConnectionSettings::ConnectionSettings(DSI::IConnection& connection, DSI::ODBCSemantics& semantics,
                                       const kovra_wstring& connectionString)
    : ConnectionSettings(connection, semantics) {
  m_isDriverConnection = DSI::ParseConnectionString(connectionString, m_settings, m_outputTexts);
  LogSettings("ConnString", m_settings);
  if (m_isDriverConnection) return;
  const auto dataSource = m_settings.find(u"DSN");
  if (dataSource == m_settings.end()) kErrors.invalidConnectionString.Throw();
  LoadDataSourceSettings(dataSource->second.GetWStringValue());
}

void ConnectionSettings::LoadDataSourceSettings(const kovra_wstring& dataSource) {
  DSIConnSettingRequestMap entries(m_settings.key_comp());
  DSI::ODBCIniReader::ReadSection(dataSource, entries);
  for (auto& [key, value] : entries) {
    if (m_connection->IsSensitiveSettingKey(key))
      m_semantics->RestoreCredential(*m_connection, key, value, entries);
  }
  LogSettings("DSN", entries);
  m_settings.merge(entries);  // the application's own settings stay
}

void ConnectionSettings::SetSetting(const kovra_wstring& key, const Variant& value) {
  m_settings.insert_or_assign(key, value);
  m_outputTexts.insert_or_assign(key, Variant(DSI::QuoteConnectionStringValue(value.GetWStringValue())));
}

std::string ConnectionSettings::GetLoggedValue(const kovra_wstring& key, const Variant& value) const {
  const bool isSecret =
      m_connection->IsSensitiveSettingKey(key) || Support::IsSecretSettingName(key.GetAsUtf8());
  return isSecret ? "***" : value.GetStringValue();
}

void ConnectionSettings::LogSettings(const char* origin, const DSIConnSettingRequestMap& settings) const {
  ILogger& log = m_connection->GetDriverLog();
  if (!log.IsWanted(LogLevel::Info)) return;
  for (const auto& [key, value] : settings) {
    const std::string name = key.GetAsUtf8();
    const std::string text = GetLoggedValue(key, value);
    log.Log(LogLevel::Info, "Kovra::ODBC", "ConnectionSettings", "LoadSettings",
            "%s setting: \"%s\" = \"%s\"", origin, name.c_str(), text.c_str());
  }
}

void ConnectionSettings::UpdateSettings() {
  DSIConnSettingResponseMap response(m_settings.key_comp());
  m_connection->UpdateConnectionSettings(m_settings, response);
  const kovra_wstring refused = ListSuppliedSettings(m_settings, response);
  if (refused != kNoKeys) kErrors.settingsRefused.Throw({refused});
  MergeMapContents(response);
}

void ConnectionSettings::MergeMapContents(const DSIConnSettingResponseMap& response) {
  m_requiredSettings.clear();
  m_optionalSettings.clear();
  const auto log = [&](const char* kind, const kovra_wstring& key) {
    KOVRA_LOG(m_connection->GetDriverLog(), LogLevel::Info, "Kovra::ODBC", "ConnectionSettings",
              "MergeMapContents", "%s setting: \"%s\"", kind, key.GetAsUtf8().c_str());
  };
  for (const auto& [key, setting] : response) {
    switch (setting.kind) {
      case DSIConnSetting::Kind::Optional:
        log("Optional", key);
        m_optionalSettings.emplace(key, setting);
        break;
      case DSIConnSetting::Kind::Required:
        log("Required", key);
        m_requiredSettings.emplace(key, setting);
        break;
      case DSIConnSetting::Kind::Processed:
        if (setting.values.size() != 1) KOVRA_THROW(InvalidArgumentException(QK_ERR_INVALID_ARG));
        log("Processed", key);
        SetSetting(key, setting.values.front());
        break;
    }
  }
}

bool ConnectionSettings::UpdateSettingsWithDialog(void* parentWindow, bool onlyRequired) {
  DSIConnSettingResponseMap response = m_requiredSettings;
  response.insert(m_optionalSettings.begin(), m_optionalSettings.end());
  DSIConnSettingRequestMap settings = m_settings;
  do {
    if (!m_connection->PromptDialog(response, settings, parentWindow, onlyRequired)) return false;
    response.clear();
    m_connection->UpdateConnectionSettings(settings, response);
    if (ListSuppliedSettings(settings, response) != kNoKeys) kErrors.settingAskedAgain.Throw();
  } while (std::ranges::any_of(
      response, [](const auto& entry) { return entry.second.kind == DSIConnSetting::Kind::Required; }));

  for (const auto& [key, value] : settings) {
    const auto old = m_settings.find(key);
    if (old == m_settings.end() || old->second != value) SetSetting(key, value);
  }
  MergeMapContents(response);
  return true;
}

bool ConnectionSettings::AddAdditionalSettings(const kovra_wstring& connectionString) {
  DSIConnSettingRequestMap values(m_settings.key_comp()), texts(m_settings.key_comp());
  DSI::ParseConnectionString(connectionString, values, texts);
  LogSettings("Additional", values);
  const auto refuse = [&](const std::string& reason) {
    KOVRA_LOG(m_connection->GetDriverLog(), LogLevel::Error, "Kovra::ODBC", "ConnectionSettings",
              "AddAdditionalSettings", "%s", reason.c_str());
    return false;
  };
  if (values.empty()) return refuse("Input map is empty.");
  for (const auto& [key, setting] : m_requiredSettings) {
    if (!values.contains(key)) return refuse("Missing required setting \"" + key.GetAsUtf8() + '"');
  }

  for (const auto& [key, value] : values) {
    const bool isRequired = m_requiredSettings.contains(key);
    const DSIConnSettingResponseMap& asked = isRequired ? m_requiredSettings : m_optionalSettings;
    const auto setting = asked.find(key);
    if (setting == asked.end()) {
      (m_settings.contains(key) ? kErrors.settingAlreadyGiven : kErrors.settingNotAsked).Throw({key});
    }
    if (!IsAccepted(setting->second, value)) {
      return refuse("Could not find match for \"" + GetLoggedValue(key, value) + "\" in allowed values for " +
                    (isRequired ? "required" : "optional") + " setting: \"" + key.GetAsUtf8() + '"');
    }
  }
  for (const auto& [key, value] : values) m_settings.insert_or_assign(key, value);
  for (const auto& [key, text] : texts) m_outputTexts.insert_or_assign(key, text);
  return true;
}

void ConnectionSettings::RestartFromDataSource() {
  const kovra_wstring key = m_isDriverConnection ? u"DRIVER" : u"DSN";
  *this =
      ConnectionSettings(*m_connection, *m_semantics, key + u"=" + m_outputTexts.at(key).GetWStringValue());
}

void ConnectionSettings::RemoveCredentials() {
  for (const char16_t* key : {u"UID", u"PWD"}) {
    m_settings.erase(key);
    m_outputTexts.erase(key);
  }
  m_requiredSettings.clear();
  m_optionalSettings.clear();
}

kovra_wstring ConnectionSettings::GetRequiredSettingsText() const {
  return ListKeys(m_requiredSettings, [](const auto&...) { return true; });
}

kovra_wstring ConnectionSettings::GetMissingCredentialsText() const {
  const kovra_wstring keys = ListKeys(m_requiredSettings, [&](const kovra_wstring& key, const auto&) {
    return m_connection->IsUserCredentialKey(key);
  });
  return keys == kNoKeys ? u"" : keys;
}

kovra_wstring ConnectionSettings::GetResultConnectionString() const {
  DSIConnSettingRequestMap texts = m_outputTexts;
  m_connection->AdjustOutputSettings(texts);
  return DSI::BuildConnectionString(texts, m_isDriverConnection);
}

kovra_wstring ConnectionSettings::GetBrowseResult() const {
  if (AreRequiredSettingsSatisfied()) return GetResultConnectionString();
  return DSI::BuildBrowseConnectResult(m_requiredSettings) +
         DSI::BuildBrowseConnectResult(m_optionalSettings);
}

}  // namespace Kovra::ODBC
