/*
 * Carries settings from odbc.ini or a connection request to the setup windows and back. One of the
 * loading methods fills m_settings and, except for a new data source, sets the mode, which later
 * decides whether Save creates a section or updates one. Save compares the map with what is stored
 * and writes only the differences, sending driver-wide settings to the driver's own settings file
 * and the others to odbc.ini. For a connection prompt, UpdateConnectionSettings copies the result
 * back into the request. File errors reach the caller as HVSetupException.
 */
#include "Halvo/Setup/DSNConfiguration.h"

#include <algorithm>
#include <system_error>

#include "DSI/Client/DSILog.h"
#include "DSI/Client/ODBCIniReader.h"
#include "DSI/Client/ODBCIniWriter.h"
#include "Halvo/Core/HVUtils.h"
#include "Halvo/Setup/HVSetupException.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"

namespace Kovra::Halvo {
namespace {

using Code = HVSetupException::Code;
using DSI::DSIConnSettingRequestMap;
using DSI::ODBCIniWriter;
using Support::kovra_wstring;
using Support::Variant;

// This is the value of a single setting, so it must keep the key=value; form that
// FieldChecks::IsAdvancedProperties accepts. The last semicolon is allowed there.
constexpr char kDefaultAdvancedProperties[] =
    "CastAnyToVarchar=true;HandshakeTimeout=5;QueryTimeout=180;TimestampTZDisplayTimezone=local;"
    "NumberOfPrefetchBuffers=5;ConvertToCast=false;";

bool IsOneOf(const kovra_wstring& key, std::initializer_list<const char16_t*> names) {
  return std::ranges::any_of(names, [&](const char16_t* name) { return key.IsEqual(name, false); });
}
// These must be the same keys that ReadDriverWideSettings returns. Save would write a key listed
// only there to odbc.ini, and would have no stored value to compare with a key listed only here.
bool IsDriverWide(const kovra_wstring& key) {
  return IsOneOf(key, {u"LogLevel", u"LogNamespace", u"LogPath", u"DisableAsync"});
}

// Returns the stored driver-wide settings, normalized to the form in which the windows write them.
Support::SettingMap ReadDriverWideSettings() {
  Support::SettingMap stored = Support::KovraSettingReader::ReadStoredSettings();
  // The level is parsed and turned back into its number, so that Save doesn't mistake a different
  // spelling of the same level for a change.
  const auto level = DSI::DSILog::ParseLogLevel(stored[u"LogLevel"].GetStringValue());
  return {{u"LogLevel", std::to_string(static_cast<int>(level))},
          {u"LogNamespace", stored[u"LogNamespace"]},
          {u"LogPath", stored[u"LogPath"]},
          {u"DisableAsync", stored[u"DisableAsync"] == Variant(u"1")}};
}

// SetDSN checks the name when it is set. Save checks it again, because LoadConnectionSettings and
// Set can put a name into the map without passing through SetDSN.
void CheckName(const kovra_wstring& name) {
  if (!ODBCIniWriter::IsValidName(name)) {
    throw HVSetupException(Code::RequestFailed,
                           "A data source name can have at most 32 bytes and must not contain tabs, line "
                           "breaks or any of these characters: []{}(),;?*=!@\\");
  }
}

[[noreturn]] void ThrowOdbcIniNotWritten(const std::system_error& error) {
  throw HVSetupException(Code::RequestFailed, "odbc.ini can't be written (" + std::string(error.what()) +
                                                  "). Check its permissions and the free disk space.");
}

void StoreDriverWideSettings(const Support::SettingMap& changed) {
  try {
    if (!changed.empty()) Support::KovraSettingReader::StoreSettings(changed);
  } catch (const std::system_error& error) {
    // The error is translated here because the handler in Save would otherwise blame odbc.ini for
    // it.
    throw HVSetupException(Code::SettingsNotWritten,
                           "\"Disable Async\" and the logging options apply to all data sources and can't be "
                           "written (" +
                               std::string(error.what()) + "). Restore them to save the other settings.");
  }
}

}  // namespace

// Overwrites the keys below but doesn't clear the map. No DSN is set, so a new data source has no
// name until SetDSN is called.
void DSNConfiguration::LoadDefaults() {
  const auto orElse = [](const std::string& text, const char* otherwise) {
    return text.empty() ? std::string(otherwise) : text;
  };
  m_log->LogFunctionEntrance("Kovra::Halvo", "DSNConfiguration", "LoadDefaults");
  Set(u"Driver", m_driverName.GetAsUtf8());
  Set(u"ConnectionType", orElse(HVUtils::GetDefaultConnectionType(), "Direct"));
  Set(u"Host", "localhost");
  Set(u"Port", "31010");
  Set(u"AuthenticationType", orElse(HVUtils::GetDefaultAuthType(), "No Authentication"));
  Set(u"Catalog", HVUtils::GetDefaultCatalog());
  Set(u"Schema", "");
  Set(u"ZKClusterID", HVUtils::GetZKClusterId());
  Set(u"KrbServiceName", HVUtils::GetDefaultKrbServiceName());
  Set(u"KrbServiceHost", "");
  SetFlag(u"UseOnlySSPI", false);
  SetFlag(u"krbSpnConfigurationsRequired", HVUtils::IsKrbSpnConfigurationRequired());
  Set(u"AdvancedProperties", kDefaultAdvancedProperties);

  // These come from the driver's settings file even for a new data source, because they are shared
  // by all data sources and the windows must show their current values.
  for (const auto& [key, value] : ReadDriverWideSettings()) m_settings.insert_or_assign(key, value);
}

void DSNConfiguration::Load(const kovra_wstring& attributes) {
  m_log->LogFunctionEntrance("Kovra::Halvo", "DSNConfiguration", "Load");
  m_mode = Mode::ExistingDSN;
  // The defaults are loaded before the section is read, so that they remain for settings that the
  // section lacks.
  LoadDefaults();
  // Some installers put a backslash between the attributes.
  const std::u16string_view text = attributes.GetView();
  // The first attribute that starts with "DSN=" wins, and the prefix is case-sensitive. In
  // "UID=x\DSN=Sales" the first pass ends at 5 and finds no name; the second covers 6 to 15 and
  // yields "Sales". Without a backslash, `end` is clamped to the size of the text.
  for (std::size_t begin = 0, end; begin < text.size(); begin = end + 1) {
    end = std::min(text.find(u'\\', begin), text.size());
    const std::u16string_view attribute = text.substr(begin, end - begin);
    if (!attribute.starts_with(u"DSN=")) continue;
    SetDSN(kovra_wstring(attribute.substr(4)).GetAsUtf8());
    break;
  }
  if (GetDSN().IsEmpty()) throw HVSetupException(Code::InvalidKeywordValue);
  DSI::ODBCIniReader::ReadSection(GetDSN(), m_settings);
  ResolveServer();
}

void DSNConfiguration::LoadConnectionSettings(const DSIConnSettingRequestMap& settings) {
  m_log->LogFunctionEntrance("Kovra::Halvo", "DSNConfiguration", "LoadConnectionSettings");
  m_mode = Mode::ConnectionPrompt;
  // Replaces the whole map instead of starting from LoadDefaults. Only the two settings below get
  // a default, and only if the request lacks the key; a key with an empty value is left alone.
  m_settings = settings;
  const auto setDefault = [&](const char16_t* key, const std::string& value) {
    if (!value.empty()) m_settings.try_emplace(key, value);
  };
  setDefault(u"AuthenticationType", HVUtils::GetDefaultAuthType());
  setDefault(u"ConnectionType", HVUtils::GetDefaultConnectionType());
  ResolveServer();
}

// "Server" is an alias that takes precedence over both Host and ZKQuorum. Its value is moved to the specific
// key, because it would otherwise override what the user types.
void DSNConfiguration::ResolveServer() {
  const std::string server = Get(u"Server");
  if (server.empty()) return;
  Set(Preview().connectionType == ConnectionType::ZooKeeper ? u"ZKQuorum" : u"Host", server);
  // The alias is emptied and not erased, because Save and UpdateConnectionSettings go through the
  // entries of m_settings. With an erased key, the old value would survive in odbc.ini or in the
  // connection's settings.
  Set(u"Server", "");
}

// A missing setting and an empty one look the same to callers.
kovra_wstring DSNConfiguration::Find(const kovra_wstring& key) const {
  const auto found = m_settings.find(key);
  return found != m_settings.end() ? found->second.GetWStringValue() : u"";
}

void DSNConfiguration::SetDSN(const std::string& name) {
  CheckName(Support::Utf8ToWString(name));
  Set(u"DSN", name);
}

void DSNConfiguration::Set(const char16_t* key, const std::string& value) {
  m_settings.insert_or_assign(key, Support::Utf8ToWString(value));
}

void DSNConfiguration::UpdateConnectionSettings(DSIConnSettingRequestMap& settings) const {
  const auto update = [&](const kovra_wstring& key, const kovra_wstring& value) {
    const auto old = settings.find(key);
    // An empty value is not added as a new entry, but it does replace an existing one, so that
    // clearing a field in the window takes effect.
    if (old == settings.end() ? !value.IsEmpty() : old->second.GetWStringValue() != value)
      settings.insert_or_assign(key, value);
  };
  for (const auto& [key, value] : m_settings) {
    if (!IsDriverWide(key) && !IsOneOf(key, {u"DSN", u"Driver", u"Description"}))
      update(key, value.GetWStringValue());
  }
  if (Preview().authenticationType != AuthenticationType::Plain) return;
  // A typed password replaces the one in the request. Otherwise an existing PWD stays as it is,
  // and an empty one is added only if there is none.
  if (!m_password.empty()) update(u"PWD", Support::Utf8ToWString(m_password));
  settings.try_emplace(u"PWD", u"");
}

std::string DSNConfiguration::ValidateValue(const kovra_wstring& key, const kovra_wstring& value) {
  const std::string text = value.GetAsUtf8();
  // The parameter is unsigned because the text is UTF-8: the bytes of "é", C3 and A9, would be
  // negative as signed characters and pass for control characters.
  const auto isControl = [](unsigned char c) { return c < 0x20 || c == 0x7F; };
  if (std::ranges::any_of(text, isControl))
    return "contains a control character, which can't be saved. Remove it.";
  // Other settings may contain these characters. AdvancedProperties, for one, separates its
  // entries with semicolons.
  if (IsDriverWide(key) && text.find_first_of("#;") != text.npos)
    return "contains \"#\" or \";\", which starts a comment in the driver's settings file. Use a different "
           "value.";
  return {};
}

// In the other modes the section found would be the data source's own. A section without entries
// doesn't count as in use.
bool DSNConfiguration::IsNameInUse() const {
  DSIConnSettingRequestMap entries;
  if (m_mode == Mode::NewDSN) DSI::ODBCIniReader::ReadSection(GetDSN(), entries);
  return !entries.empty();
}

void DSNConfiguration::Save() const {
  m_log->LogFunctionEntrance("Kovra::Halvo", "DSNConfiguration", "Save");
  const kovra_wstring name = GetDSN();
  CheckName(name);

  Support::SettingMap stored = ReadDriverWideSettings();
  DSIConnSettingRequestMap section;
  if (m_mode != Mode::NewDSN) DSI::ODBCIniReader::ReadSection(name, section);
  // Insertion keeps the entries already present, so a driver-wide key that also occurs in the
  // section is still compared with the driver's settings file.
  stored.insert(section.begin(), section.end());

  // An entry that hasn't changed is neither checked nor written, because the windows may have no field in
  // which the user could correct it.
  Support::SettingMap entries, driverWide;
  for (const auto& [key, value] : m_settings) {
    const auto old = stored.find(key);
    if (old != stored.end() && old->second.GetStringValue() == value.GetStringValue()) continue;
    // The name is the section's heading, not an entry in it.
    if (key.IsEmpty() || IsOneOf(key, {u"DSN"})) continue;
    const std::string problem = ValidateValue(key, value.GetWStringValue());
    // All changed entries are checked before the writer is created, so an invalid value leaves
    // both files untouched.
    if (!problem.empty()) throw HVSetupException(Code::RequestFailed, key.GetAsUtf8() + " " + problem);
    (IsDriverWide(key) ? driverWide : entries).emplace(key, value);
  }

  try {
    // The writer opens odbc.ini and reserves disk space first, so that a failure leaves the driver-wide
    // settings unchanged too.
    ODBCIniWriter writer = m_mode == Mode::NewDSN ? ODBCIniWriter::CreateSection(name, m_driverName, entries)
                                                  : ODBCIniWriter::WriteEntries(name, entries);
    // This must stay between opening the writer and Commit: if it throws, odbc.ini has not been
    // committed yet.
    StoreDriverWideSettings(driverWide);
    writer.Commit();
  } catch (const std::system_error& error) {
    ThrowOdbcIniNotWritten(error);
  }
}

void DSNConfiguration::Remove() const {
  try {
    ODBCIniWriter::RemoveSection(GetDSN()).Commit();
  } catch (const std::system_error& error) {
    ThrowOdbcIniNotWritten(error);
  }
}

}  // namespace Kovra::Halvo
