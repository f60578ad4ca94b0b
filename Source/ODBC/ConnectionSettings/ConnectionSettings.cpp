/*
 * Gathers the settings of a connection attempt and negotiates them with the data source. The
 * constructors fill m_settings from the application and the DSN, while m_outputSettings holds
 * quoted values for the completed connection string and leaves the DSN's entries out.
 * UpdateSettings sends m_settings, rejects repeated requests through CompareRequestResponseMaps,
 * and lets MergeMapContents sort the response into required, optional and processed settings. The
 * dialog and AddAdditionalSettings supply what was requested. After AddAdditionalSettings,
 * RestartFromDataSource or RemoveCredentials, UpdateSettings has to run again before
 * AreRequiredSettingsSatisfied reflects the new settings.
 */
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
constexpr char kEnter[] = "+++++ enter +++++", kExit[] = "----- exit -----";

// Lists the keys for which `isListed` returns true, in the form "{[KEY] [KEY]}".
template <class Predicate>
kovra_wstring ListKeys(const DSIConnSettingResponseMap& settings, Predicate&& isListed) {
  kovra_wstring list = u"{";
  for (const auto& [key, setting] : settings) {
    // A length above 1 means that a key already follows the brace. UID and PWD, in that order,
    // give "{[UID]" and then "{[UID] [PWD]".
    if (isListed(key, setting)) list += (list.GetLength() > 1 ? u" [" : u"[") + key + u"]";
  }
  return list + u"}";
}

std::string Quote(const kovra_wstring& text) { return '"' + text.GetAsUtf8() + '"'; }

// Returns true if the data source allows this value. An empty list or "?" allows every value.
bool IsAccepted(const DSIConnSetting& setting, const Variant& value) {
  // The emptiness test has to come first, as front() on an empty list is undefined. A "?" counts
  // as a wildcard only in first place.
  return setting.values.empty() || setting.values.front() == Variant(u"?") ||
         std::ranges::find(setting.values, value) != setting.values.end();
}

}  // namespace

// The maps share one key comparison, which the semantics object supplies, so a key is looked up by
// the same rule in each of them. The connection and the semantics are held by pointer, not by
// reference, so that a whole object can be assigned, as RestartFromDataSource does.
ConnectionSettings::ConnectionSettings(DSI::IConnection& connection, DSI::ODBCSemantics& semantics)
    : m_connection(&connection),
      m_semantics(&semantics),
      m_settings(DSI::SettingKeyLess{semantics.GetSettingKeyComparison(connection)}),
      m_outputSettings(m_settings.key_comp()),
      m_requiredSettings(m_settings.key_comp()),
      m_optionalSettings(m_settings.key_comp()) {}

ConnectionSettings::ConnectionSettings(DSI::IConnection& connection, DSI::ODBCSemantics& semantics,
                                       const kovra_wstring& dataSource, const kovra_wstring& user,
                                       const kovra_wstring& password)
    : ConnectionSettings(connection, semantics) {
  constexpr char kFunction[] = "ConnectionSettings", kMask[] = "*****";
  SetSetting(u"DSN", dataSource);
  Log(kFunction, "DSN = " + Quote(dataSource));
  if (!user.IsEmpty()) {
    SetSetting(u"UID", user);
    Log(kFunction, "UID = \"" + GetLoggedValue(u"UID", user, kMask) + '"');
  }
  if (!password.IsEmpty()) {
    SetSetting(u"PWD", password);
    Log(kFunction, "PWD specified.");
  }
  DSIConnSettingRequestMap entries = LoadFromOdbcIni(dataSource);
  LogSettings(kFunction, "DSN", entries, kMask);
  // The entries go into m_settings alone, which keeps them out of m_outputSettings and so out of
  // the completed connection string.
  connection.AddDataSourceEntries(m_settings, entries);
}

ConnectionSettings::ConnectionSettings(DSI::IConnection& connection, DSI::ODBCSemantics& semantics,
                                       const kovra_wstring& connectionString)
    : ConnectionSettings(connection, semantics) {
  m_isDriverConnection = DSI::ParseConnectionString(connectionString, m_settings, m_outputSettings);
  LogSettings("LoadSettings", "ConnString", m_settings);
  if (m_isDriverConnection) return;
  const auto dataSource = m_settings.find(u"DSN");
  if (dataSource == m_settings.end()) kErrors.invalidConnectionString.Throw();
  DSIConnSettingRequestMap entries = LoadFromOdbcIni(dataSource->second.GetWStringValue());
  LogSettings("LoadSettings", dataSource->second.GetStringValue(), entries);
  connection.AddDataSourceEntries(m_settings, entries);
  LogSettings("MergedLoadSettings", "Master", m_settings);
}

DSIConnSettingRequestMap ConnectionSettings::LoadFromOdbcIni(const kovra_wstring& dataSource) const {
  DSIConnSettingRequestMap entries(m_settings.key_comp());
  DSI::ODBCIniReader::ReadSection(dataSource, entries);
  for (auto& [key, value] : entries) {
    if (!m_connection->IsSensitiveSettingKey(key)) continue;
    try {
      m_semantics->RestoreCredential(*m_connection, key, value, entries);
    } catch (const ErrorException&) {
      Log("LoadSettings", "Sensitive key handling failed for key " + Quote(key) + ".", LogLevel::Error);
      throw;
    }
  }
  return entries;
}

// Stores the plain value for the data source and the quoted one for the completed string. Changing
// only one map would make the returned string differ from the settings in use.
void ConnectionSettings::SetSetting(const kovra_wstring& key, const Variant& value) {
  m_settings.insert_or_assign(key, value);
  m_outputSettings.insert_or_assign(key, Variant(DSI::QuoteConnectionStringValue(value.GetWStringValue())));
}

std::string ConnectionSettings::GetLoggedValue(const kovra_wstring& key, const Variant& value,
                                               const char* mask) const {
  const bool isSecret =
      m_connection->IsSensitiveSettingKey(key) || Support::IsSecretSettingName(key.GetAsUtf8());
  return isSecret ? mask : value.GetStringValue();
}

void ConnectionSettings::Log(const char* function, const std::string& message, LogLevel level) const {
  // The message goes in as an argument, not as the format, because a setting may contain percent
  // signs.
  m_connection->GetDriverLog().Log(level, "Kovra::ODBC", "ConnectionSettings", function, "%s",
                                   message.c_str());
}

void ConnectionSettings::LogSettings(const char* function, const std::string& origin,
                                     const DSIConnSettingRequestMap& settings, const char* mask) const {
  if (!m_connection->GetDriverLog().IsWanted(LogLevel::Info)) return;
  for (const auto& [key, value] : settings)
    Log(function, origin + " setting: " + Quote(key) + " = \"" + GetLoggedValue(key, value, mask) + '"');
}

// Finds requests that repeat what was already supplied. Without this check, a data source that
// keeps asking for the same setting would keep the dialog loop running. If PWD was supplied empty
// and is requested, the result depends on acceptEmpty: if false, the empty value counts as not
// supplied and the request stands; if true, the key is listed.
kovra_wstring ConnectionSettings::CompareRequestResponseMaps(
    const DSIConnSettingRequestMap& settings, const DSIConnSettingResponseMap& response) const {
  return ListKeys(response, [&](const kovra_wstring& key, const DSIConnSetting& setting) {
    if (key.IsEmpty()) kErrors.settingWithoutName.Throw();
    if (setting.kind == DSIConnSetting::Kind::Processed) return false;
    const auto supplied = settings.find(key);
    if (supplied == settings.end()) return false;
    if (!setting.acceptEmpty && supplied->second.GetWStringValue().IsEmpty()) return false;
    KOVRA_LOG(m_connection->GetDriverLog(), LogLevel::Info, "Kovra::ODBC", "<Namespace Scope>",
              "CompareRequestResponseMaps", "Missing setting: %s", Quote(key).c_str());
    return true;
  });
}

void ConnectionSettings::UpdateSettings() {
  Log("UpdateSettings", kEnter);
  LogSettings("UpdateSettings", "masterSettingsMap", m_settings);
  DSIConnSettingResponseMap response(m_settings.key_comp());
  m_connection->UpdateConnectionSettings(m_settings, response);
  // This check precedes the merge, so a refused response leaves the earlier lists of requested
  // settings in place.
  const kovra_wstring refused = CompareRequestResponseMaps(m_settings, response);
  if (refused != kNoKeys) kErrors.settingsRefused.Throw({refused});
  MergeMapContents(response);
  Log("UpdateSettings", kExit);
}

void ConnectionSettings::MergeMapContents(const DSIConnSettingResponseMap& response) {
  m_requiredSettings.clear();
  m_optionalSettings.clear();
  const auto log = [&](const char* kind, const kovra_wstring& key) {
    if (m_connection->GetDriverLog().IsWanted(LogLevel::Info))
      Log("MergeMapContents", kind + (" setting: " + Quote(key)));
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
        // A processed setting states the one value to use, so none or several is an error. Entries
        // already handled in this loop keep their effect.
        if (setting.values.size() != 1) {
          Log("MergeMapContents",
              "Processed setting " + Quote(key) + " has " + std::to_string(setting.values.size()) +
                  " values, expected 1.",
              LogLevel::Error);
          KOVRA_THROW(InvalidArgumentException(QK_ERR_INVALID_ARG));
        }
        LogSettings("MergeMapContents", "Processed", {{key, setting.values.front()}});
        SetSetting(key, setting.values.front());
        break;
    }
  }
}

bool ConnectionSettings::UpdateSettingsWithDialog(void* parentWindow, bool onlyRequired) {
  Log("UpdateSettingsWithDialog", kEnter);
  LogSettings("PreUpdatedDialogSettingsInMasterMaps", "masterSettingsMap", m_settings);
  DSIConnSettingResponseMap response = m_requiredSettings;
  response.insert(m_optionalSettings.begin(), m_optionalSettings.end());
  // The dialog edits a copy, so a cancel leaves m_settings untouched.
  DSIConnSettingRequestMap settings = m_settings;
  do {
    if (!m_connection->PromptDialog(response, settings, parentWindow, onlyRequired)) return false;
    response.clear();
    m_connection->UpdateConnectionSettings(settings, response);
    if (CompareRequestResponseMaps(settings, response) != kNoKeys) kErrors.settingRequestedAgain.Throw();
  } while (std::ranges::any_of(
      response, [](const auto& entry) { return entry.second.kind == DSIConnSetting::Kind::Required; }));

  for (const auto& [key, value] : settings) {
    const auto old = m_settings.find(key);
    // Only new or changed values are stored. If the DSN supplies SERVER and the user adds just
    // PWD, m_outputSettings gains PWD but not SERVER, which still comes from the DSN.
    if (old == m_settings.end() || old->second != value) SetSetting(key, value);
  }
  // Comes after the loop above, so that a processed value replaces what the user entered.
  MergeMapContents(response);
  LogSettings("PostUpdatedDialogSettingsInMasterMaps", "masterSettingsMap", m_settings);
  Log("UpdateSettingsWithDialog", kExit);
  return true;
}

bool ConnectionSettings::AddAdditionalSettings(const kovra_wstring& connectionString) {
  DSIConnSettingRequestMap values(m_settings.key_comp()), quotedValues(m_settings.key_comp());
  DSI::ParseConnectionString(connectionString, values, quotedValues);
  const auto refuse = [&](const std::string& reason) {
    Log("AddAdditionalSettings", reason, LogLevel::Error);
    return false;
  };
  if (values.empty()) return refuse("Input map is empty.");
  // All required settings have to arrive in one call: if UID and PWD are required, "UID=x" alone
  // is refused.
  for (const auto& [key, setting] : m_requiredSettings) {
    if (!values.contains(key)) return refuse("Missing required setting " + Quote(key));
  }

  for (const auto& [key, value] : values) {
    const bool isRequired = m_requiredSettings.contains(key);
    const DSIConnSettingResponseMap& requested = isRequired ? m_requiredSettings : m_optionalSettings;
    const auto setting = requested.find(key);
    // The requests are searched before m_settings, so a setting that was supplied empty and then
    // requested can be given here.
    if (setting == requested.end()) {
      (m_settings.contains(key) ? kErrors.settingAlreadyGiven : kErrors.settingNotRequested).Throw({key});
    }
    if (!IsAccepted(setting->second, value)) {
      return refuse("Could not find match for \"" + GetLoggedValue(key, value) + "\" in allowed values for " +
                    (isRequired ? "required" : "optional") + " setting: " + Quote(key));
    }
  }
  LogSettings("AddAdditionalSettings", "Adding", values);
  // Nothing is stored until every value has passed, so a refusal or an exception above leaves the
  // object unchanged.
  for (const auto& [key, value] : values) m_settings.insert_or_assign(key, value);
  for (const auto& [key, text] : quotedValues) m_outputSettings.insert_or_assign(key, text);
  return true;
}

void ConnectionSettings::RestartFromDataSource() {
  // The new object is built completely before the assignment, so an exception from its constructor
  // leaves the old one intact. It reads the DSN's section again and starts with no requested
  // settings, so UpdateSettings has to follow.
  const kovra_wstring key = m_isDriverConnection ? u"DRIVER" : u"DSN";
  *this = ConnectionSettings(*m_connection, *m_semantics,
                             key + u"=" + m_outputSettings.at(key).GetWStringValue());
}

void ConnectionSettings::RemoveCredentials() {
  for (const char16_t* key : {u"UID", u"PWD"}) {
    m_settings.erase(key);
    m_outputSettings.erase(key);
  }
  // These lists belong to the old settings. Until the next UpdateSettings,
  // AreRequiredSettingsSatisfied returns true although the credentials are gone.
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
  // Turns "{}" into an empty text, so that DriverConnect can test the result with IsEmpty.
  return keys == kNoKeys ? u"" : keys;
}

kovra_wstring ConnectionSettings::GetResultConnectionString() const {
  DSIConnSettingRequestMap quotedValues = m_outputSettings;
  m_connection->AdjustOutputSettings(quotedValues);
  return DSI::BuildConnectionString(quotedValues, m_isDriverConnection);
}

kovra_wstring ConnectionSettings::GetBrowseResult() const {
  // Optional requests alone do not hold up the browse: they are listed only along with a required
  // one.
  if (AreRequiredSettingsSatisfied()) return GetResultConnectionString();
  return DSI::BuildBrowseConnectResult(m_requiredSettings) +
         DSI::BuildBrowseConnectResult(m_optionalSettings);
}

}  // namespace Kovra::ODBC
