#include "DriverSupport/Core/DSCommonConnection.h"

#include "DSI/IDriver.h"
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
  const DSConnectionSettingProperties properties = GetConnectionSettingProperties();
  for (std::size_t i = 0; i < m_maxNameLens.size(); ++i) ReadMaxNameLen(i, settings, properties);
  m_ignoreTransactions =
      DSConnectionUtils::ReadBooleanSetting(kIgnoreTransactions, settings, GetDriverLog(), properties)
          .value_or(m_ignoreTransactions);
  HandleConnect(settings);
  SetIdentiferMaxNameLenProperies();
}

void DSCommonConnection::ReadMaxNameLen(std::size_t index, const DSI::DSIConnSettingRequestMap& settings,
                                        const DSConnectionSettingProperties& properties) {
  const MaxNameLen& row = kMaxNameLens[index];
  const std::optional<kovra_wstring> text =
      DSConnectionUtils::ReadSetting(row.key, settings, GetDriverLog(), properties);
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
