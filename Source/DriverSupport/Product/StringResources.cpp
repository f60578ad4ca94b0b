#include <algorithm>

#include "DriverSupport/Product/DSProductHelper.h"
#include "Support/Exceptions/ErrorException.h"
#include "Support/Tools/Trace.h"

namespace Kovra::DriverSupport {
namespace {

struct StringResource {
  StringId id;
  const char16_t* text;
};
constexpr StringResource kStringResources[] = {
    {StringId::InvalidWindow, u"Invalid window handle."},
    {StringId::InvalidKeywordValue, u"Invalid keyword-value pairs."},
    {StringId::InvalidDriverName, u"Invalid driver or translator name."},
    {StringId::InvalidRequest, u"Invalid type of request."},
    {StringId::RequestFailed, u"Request failed."},
    {StringId::DriverSpecificError, u"Driver- or translator-specific error."},
    {StringId::EmptyDsnName, u"Data Source Name value cannot be empty."},
    {StringId::ErrorTitle, u"DSN Configuration Error"},
    {StringId::InvalidDsnCharacters,
     u"Data Source Name value cannot contain any of the following characters: []{}(),;?*=!@\\"},
    {StringId::InvalidDsnTitle, u"Invalid Data Source Name"},
    {StringId::SettingsNotWritten,
     u"Error writing changes to registry, ensure proper permissions have been granted."},
    {StringId::Ok, u"OK"},
    {StringId::Cancel, u"Cancel"},
    {StringId::TestButton, u"Test..."},
    {StringId::LoggingButton, u"Logging Options..."},
    {StringId::InvalidPort, u"Invalid port specified."},
    {StringId::Suffix32Bit, u" (32 bit)"},
    {StringId::Suffix64Bit, u" (64 bit)"},
    {StringId::SetupTitleSuffix, u" DSN Setup"},
    {StringId::ConnectionTypeLabel, u"Connection Type"},
    {StringId::DescriptionLabel, u"Description:"},
    {StringId::LoggingTitle, u"Logging Options"},
    {StringId::LogLevelLabel, u"Log Level:"},
    {StringId::LogPathLabel, u"Log Path:"},
    {StringId::LogNamespaceLabel, u"Log Namespace:"},
    {StringId::DirectLabel, u"Direct to Drillbit"},
    {StringId::TestResultTitle, u"Test Results"},
    {StringId::TestFailed, u"FAILED!\n\n"},
    {StringId::TestSucceeded, u"SUCCESS! \n\nSuccessfully connected to data source!"},
    {StringId::ZooKeeperLabel, u"Zookeeper Quorum"},
    {StringId::AdvancedPropertiesLabel, u"Advanced Properties:"},
    {StringId::CatalogLabel, u"Catalog:"},
    {StringId::SchemaLabel, u"Default Schema:"},
    {StringId::PromptTitleSuffix, u" Connection Dialog"},
    {StringId::DsnNameLabel, u"Data Source Name:"},
    {StringId::SslTitle, u"SSL Options"},
};

}  // namespace

Support::kovra_wstring DSProductHelper::LoadStringResource(StringId id) {
  const StringResource* found = std::ranges::find(kStringResources, id, &StringResource::id);
  if (found != std::end(kStringResources)) return found->text;
  KOVRA_THROW(Support::ErrorException(Support::DIAG_GENERAL_ERROR, Support::COMPONENT_DRIVER_SUPPORT,
                                      u"DSStringResourceError",
                                      {std::to_string(static_cast<std::int32_t>(id))}));
}

}  // namespace Kovra::DriverSupport
