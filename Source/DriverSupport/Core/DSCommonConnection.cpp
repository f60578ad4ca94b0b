#include "DriverSupport/Core/DSCommonConnection.h"

#include "DSI/IDriver.h"
#include "DriverSupport/Product/DSProductHelper.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/NumberConverter.h"

using Kovra::Support::kovra_wstring;

namespace Kovra::DriverSupport {
namespace {

struct MaxNameLen {
  const char16_t* key;
  DSI::ConnectionProperty property;
  const char* name;
};
constexpr MaxNameLen kMaxNameLens[] = {
    {u"MaxCatalogNameLen", DSI::DSI_CONN_MAX_CATALOG_NAME_LEN, "catalog"},
    {u"MaxColumnNameLen", DSI::DSI_CONN_MAX_COLUMN_NAME_LEN, "column"},
    {u"MaxSchemaNameLen", DSI::DSI_CONN_MAX_SCHEMA_NAME_LEN, "schema"},
    {u"MaxTableNameLen", DSI::DSI_CONN_MAX_TABLE_NAME_LEN, "table"},
};
constexpr char16_t kIgnoreTransactions[] = u"IgnoreTransactions";

}  // namespace

void DSCommonConnection::Connect(const DSI::DSIConnSettingRequestMap& settings) {
  GetDriverLog().LogFunctionEntrance("Kovra::DriverSupport", "DSCommonConnection", "Connect");
  RememberSettings(settings);
  for (std::size_t i = 0; i < m_maxNameLens.size(); ++i) ReadMaxNameLen(i, settings);
  if (const std::optional<kovra_wstring> value = ReadSetting(kIgnoreTransactions, settings))
    m_ignoreTransactions = value->IsEqual(u"1", false) || value->IsEqual(u"true", false);
  HandleConnect(settings);
  SetIdentiferMaxNameLenProperies();
}

std::optional<kovra_wstring> DSCommonConnection::ReadSetting(const char16_t* key,
                                                             const DSI::DSIConnSettingRequestMap& settings) {
  if (const Support::Variant* value = GetOptionalSetting(key, settings)) return value->GetWStringValue();
  if (DSProductHelper::GetProductSetting("UseDriverWideConfigurations") != "1") return std::nullopt;
  GetDriverLog().Log(Support::LogLevel::Debug, "Kovra::DriverSupport", "DSCommonConnection", "ReadSetting",
                     "Reading %s from driver-wide configurations.", kovra_wstring(key).GetAsUtf8().c_str());
  return DSProductHelper::GetDriverWideSetting(key);
}

void DSCommonConnection::ReadMaxNameLen(std::size_t index, const DSI::DSIConnSettingRequestMap& settings) {
  const MaxNameLen& row = kMaxNameLens[index];
  const std::optional<kovra_wstring> text = ReadSetting(row.key, settings);
  if (!text) return;
  try {
    m_maxNameLens[index] = Support::NumberConverter::ConvertWStringToInteger<std::uint16_t>(*text, true);
  } catch (Support::NumberConversionException& error) {
    GetDriverLog().Log(Support::LogLevel::Warning, "Kovra::DriverSupport", "DSCommonConnection", "Connect",
                       "Invalid max %s name length value %s. Error: %s", row.name, text->GetAsUtf8().c_str(),
                       error.GetMessageText(&GetMessageSource(), "en-US").GetAsUtf8().c_str());
  }
}

void DSCommonConnection::SetIdentiferMaxNameLenProperies() {
  for (std::size_t i = 0; i < m_maxNameLens.size(); ++i) {
    if (m_maxNameLens[i]) SetProperty(kMaxNameLens[i].property, Support::AttributeData(*m_maxNameLens[i]));
  }
}

void DSCommonConnection::DoReset() {
  HandleDoReset();
  SetIdentiferMaxNameLenProperies();
}

void DSCommonConnection::UpdateConnectionSettings(const DSI::DSIConnSettingRequestMap& settings,
                                                  DSI::DSIConnSettingResponseMap& response) {
  for (const MaxNameLen& row : kMaxNameLens) VerifyOptionalSetting(row.key, settings, response, true);
  VerifyOptionalSetting(kIgnoreTransactions, settings, response, true);
  HandleUpdateConnectionSettings(settings, response);
}

}  // namespace Kovra::DriverSupport
