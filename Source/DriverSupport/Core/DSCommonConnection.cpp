#include "DriverSupport/Core/DSCommonConnection.h"

#include <functional>
#include <string>
#include <utility>

#include "DSI/Core/IDriver.h"
#include "DriverSupport/Product/DSProductHelper.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/NumberConverter.h"

using Kovra::Support::kovra_wstring;

namespace Kovra::DriverSupport {
namespace {

constexpr DSCommonSetting kCommonSettings[] = {
    {u"MaxCatalogNameLen", "catalog", DSI::DSI_CONN_MAX_CATALOG_NAME_LEN},
    {u"MaxSchemaNameLen", "schema", DSI::DSI_CONN_MAX_SCHEMA_NAME_LEN},
    {u"MaxTableNameLen", "table", DSI::DSI_CONN_MAX_TABLE_NAME_LEN},
    {u"MaxColumnNameLen", "column", DSI::DSI_CONN_MAX_COLUMN_NAME_LEN},
    {u"IgnoreTransactions"},
};

struct SettingSource {
  const char* name;  // Names the source in the log.
  std::function<std::optional<kovra_wstring>(const kovra_wstring& key)> read;
};

// Looks for one setting under its key and its aliases. It logs each step, but never a value.
class SettingLookup {
 public:
  SettingLookup(const kovra_wstring& key, const DSConnectionSettingProperties& properties,
                Support::ILogger& log)
      : m_key(key), m_properties(properties), m_log(log) {}

  // Logs a debug line. The first placeholder of `format` receives the key, and the others receive `names`.
  template <class... Names>
  void Log(const char* format, Names... names) const {
    KOVRA_LOG(m_log, Support::LogLevel::Debug, "Kovra::DriverSupport", "DSConnectionUtils", "ReadSetting",
              format, m_key.GetAsUtf8().c_str(), names...);
  }

  std::optional<kovra_wstring> Read(const SettingSource& source) const {
    if (std::optional<kovra_wstring> value = source.read(m_key)) {
      Log("Successfully read %s from %s.", source.name);
      return value;
    }
    Log("%s not available from %s. Trying the aliases if any.", source.name);
    const auto aliases = m_properties.aliases.find(m_key);
    if (aliases == m_properties.aliases.end()) {
      Log("No alias available for %s.");
      return std::nullopt;
    }
    for (const kovra_wstring& alias : aliases->second) {
      Log("Attempting to read alias %2$s of %1$s from %3$s.", alias.GetAsUtf8().c_str(), source.name);
      if (std::optional<kovra_wstring> value = source.read(alias)) {
        Log("Successfully read alias %2$s of %1$s from %3$s.", alias.GetAsUtf8().c_str(), source.name);
        return value;
      }
    }
    return std::nullopt;
  }

 private:
  const kovra_wstring& m_key;
  const DSConnectionSettingProperties& m_properties;
  Support::ILogger& m_log;
};

}  // namespace

std::span<const DSCommonSetting> DSCommonConnection::GetCommonSettings() { return kCommonSettings; }

void DSCommonConnection::Connect(const DSI::DSIConnSettingRequestMap& settings) {
  GetDriverLog().LogFunctionEntrance("Kovra::DriverSupport", "DSCommonConnection", "Connect");
  RememberSettings(settings);
  m_maxNameLens.clear();
  m_ignoreTransactions = false;
  const DSConnectionSettingProperties properties = GetConnectionSettingProperties(settings);
  for (const DSCommonSetting& setting : kCommonSettings) {
    const std::optional<kovra_wstring> value = ReadSetting(setting.key, settings, properties);
    if (!value) continue;
    if (!setting.name) {
      m_ignoreTransactions = value->IsEqual(u"1", false) || value->IsEqual(u"true", false);
    } else if (const std::optional<std::uint16_t> length = ParseMaxNameLen(setting, *value)) {
      m_maxNameLens.emplace(setting.property, *length);
    }
  }
  HandleConnect(settings);
  SetIdentiferMaxNameLenProperies();
}

std::optional<kovra_wstring> DSCommonConnection::ReadSetting(
    const kovra_wstring& key, const DSI::DSIConnSettingRequestMap& settings,
    const DSConnectionSettingProperties& properties) {
  GetDriverLog().LogFunctionEntrance("Kovra::DriverSupport", "DSConnectionUtils", "ReadSetting");
  const SettingLookup lookup(key, properties, GetDriverLog());
  SettingSource first{"connection string/DSN", [&](const kovra_wstring& name) {
                        const Support::Variant* value = GetOptionalSetting(name, settings);
                        return value ? std::optional(value->GetWStringValue()) : std::nullopt;
                      }};
  SettingSource second{"driver-wide configurations", DSProductHelper::GetDriverWideSetting};
  const bool isDriverWide = properties.useDriverWideConfigurations ||
                            DSProductHelper::GetProductSetting("UseDriverWideConfigurations") == "1";
  const bool isDriverWideFirst = isDriverWide && properties.driverWideFirst;
  if (isDriverWideFirst) std::swap(first, second);

  lookup.Log("Reading %s from %s.", first.name);
  const std::optional<kovra_wstring> value = lookup.Read(first);
  if (value || !isDriverWide) return value;
  lookup.Log("%s not available from %s. Reading it from %s.", first.name,
             isDriverWideFirst ? second.name : "driver wide configurations");
  return lookup.Read(second);
}

std::optional<std::uint16_t> DSCommonConnection::ParseMaxNameLen(const DSCommonSetting& setting,
                                                                 const kovra_wstring& text) {
  try {
    return Support::NumberConverter::ConvertWStringToInteger<std::uint16_t>(text, true);
  } catch (Support::NumberConversionException& error) {
    GetDriverLog().Log(Support::LogLevel::Warning, "Kovra::DriverSupport", "DSCommonConnection", "Connect",
                       "Invalid max %s name length value %s. Error: %s", setting.name,
                       text.GetAsUtf8().c_str(),
                       error.GetMessageText(&GetMessageSource(), "en-US").GetAsUtf8().c_str());
    return std::nullopt;
  }
}

void DSCommonConnection::SetIdentiferMaxNameLenProperies() {
  for (const auto& [property, length] : m_maxNameLens) Set(property, length);
}

void DSCommonConnection::DoReset() {
  HandleDoReset();
  SetIdentiferMaxNameLenProperies();
}

void DSCommonConnection::UpdateConnectionSettings(const DSI::DSIConnSettingRequestMap& settings,
                                                  DSI::DSIConnSettingResponseMap& response) {
  for (const DSCommonSetting& setting : kCommonSettings)
    VerifyOptionalSetting(setting.key, settings, response, true);
  HandleUpdateConnectionSettings(settings, response);
}

}  // namespace Kovra::DriverSupport
