#include "DriverSupport/Core/DSCommonConnection.h"

#include <utility>

#include "DSI/IDriver.h"
#include "DriverSupport/Product/DSProductHelper.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/NumberConverter.h"

using Kovra::Support::kovra_wstring;

namespace Kovra::DriverSupport {
namespace {

constexpr DSCommonSetting kCommonSettings[] = {
    {u"MaxCatalogNameLen", "as the server says",
     "the longest name of a catalog that applications are told to expect", "catalog",
     DSI::DSI_CONN_MAX_CATALOG_NAME_LEN},
    {u"MaxSchemaNameLen", "as the server says", "the same of a schema", "schema",
     DSI::DSI_CONN_MAX_SCHEMA_NAME_LEN},
    {u"MaxTableNameLen", "as the server says", "the same of a table", "table",
     DSI::DSI_CONN_MAX_TABLE_NAME_LEN},
    {u"MaxColumnNameLen", "as the server says", "the same of a column", "column",
     DSI::DSI_CONN_MAX_COLUMN_NAME_LEN},
    {u"IgnoreTransactions", "`0`", "lets applications switch auto-commit off, which changes nothing"},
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
  const auto log = [&, name = key.GetAsUtf8()](const char* format, const char* source) {
    GetDriverLog().Log(Support::LogLevel::Debug, "Kovra::DriverSupport", "DSCommonConnection", "ReadSetting",
                       format, name.c_str(), source);
  };
  std::vector<kovra_wstring> names = {key};
  if (const auto aliases = properties.aliases.find(key); aliases != properties.aliases.end())
    names.insert(names.end(), aliases->second.begin(), aliases->second.end());

  const auto readOwn = [&](const kovra_wstring& name) -> std::optional<kovra_wstring> {
    const Support::Variant* value = GetOptionalSetting(name, settings);
    return value ? std::optional(value->GetWStringValue()) : std::nullopt;
  };
  const auto readFrom = [&](const char* source, const auto& read) -> std::optional<kovra_wstring> {
    log("Reading %s from %s.", source);
    for (const kovra_wstring& name : names) {
      if (std::optional<kovra_wstring> value = read(name)) return value;
    }
    log("%s not available from %s.", source);
    return std::nullopt;
  };
  const bool isDriverWide = properties.useDriverWideConfigurations ||
                            DSProductHelper::GetProductSetting("UseDriverWideConfigurations") == "1";
  std::optional<kovra_wstring> value;
  for (const bool asksDriver : {properties.driverWideFirst, !properties.driverWideFirst}) {
    if (value) break;
    if (!asksDriver) value = readFrom("connection string/DSN", readOwn);
    if (asksDriver && isDriverWide)
      value = readFrom("driver-wide configurations", DSProductHelper::GetDriverWideSetting);
  }
  return value;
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
