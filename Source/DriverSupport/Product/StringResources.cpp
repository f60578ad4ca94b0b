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
    {StringId::ErrorTitle, u"DSN Configuration Error"},
    {StringId::SettingsNotWritten,
     u"Error writing changes to registry, ensure proper permissions have been granted."},
    {StringId::InvalidPort, u"Invalid port specified."},
    {StringId::Suffix64Bit, u" (64 bit)"},
    {StringId::SetupTitleSuffix, u" DSN Setup"},
    {StringId::TestFailed, u"FAILED!\n\n"},
    {StringId::TestSucceeded, u"SUCCESS! \n\nSuccessfully connected to data source!"},
    {StringId::PromptTitleSuffix, u" Connection Dialog"},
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
