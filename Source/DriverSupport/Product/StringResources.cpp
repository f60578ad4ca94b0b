#include <algorithm>

#include "DriverSupport/Product/DSProductHelper.h"
#include "Support/Exceptions/ErrorException.h"
#include "Support/Tools/Trace.h"

namespace Kovra::DriverSupport {
namespace {

struct StringResource {
  std::int32_t id;
  const char16_t* text;
};
constexpr StringResource kStringResources[] = {
    {103, u"Invalid window handle."},
    {104, u"Invalid keyword-value pairs."},
    {105, u"Invalid driver or translator name."},
    {106, u"Invalid type of request."},
    {107, u"Request failed."},
    {108, u"Driver- or translator-specific error."},
    {109, u"Data Source Name value cannot be empty."},
    {110, u"DSN Configuration Error"},
    {111, u"Data Source Name value cannot contain any of the following characters: []{}(),;?*=!@\\"},
    {112, u"Invalid Data Source Name"},
    {113, u"Error writing changes to registry, ensure proper permissions have been granted."},
    {114, u"OK"},
    {115, u"Cancel"},
    {116, u"Test..."},
    {117, u"Logging Options..."},
    {118, u"Invalid port specified."},
    {119, u" (32 bit)"},
    {120, u" (64 bit)"},
    {121, u" DSN Setup"},
    {122, u"Connection Type"},
    {123, u"Description:"},
    {124, u"Logging Options"},
    {125, u"Log Level:"},
    {126, u"Log Path:"},
    {127, u"Log Namespace:"},
    {128, u"Direct to Drillbit"},
    {129, u"Test Results"},
    {130, u"FAILED!\n\n"},
    {131, u"SUCCESS! \n\nSuccessfully connected to data source!"},
    {132, u"Zookeeper Quorum"},
    {133, u"Advanced Properties:"},
    {134, u"Catalog:"},
    {135, u"Default Schema:"},
    {137, u" Connection Dialog"},
    {138, u"Data Source Name:"},
    {1074, u"SSL Options"},
};

}  // namespace

Support::kovra_wstring DSProductHelper::LoadStringResource(std::int32_t id) {
  const StringResource* found = std::ranges::find(kStringResources, id, &StringResource::id);
  if (found != std::end(kStringResources)) return found->text;
  KOVRA_THROW(Support::ErrorException(Support::DIAG_GENERAL_ERROR, Support::COMPONENT_DRIVER_SUPPORT,
                                      u"DSStringResourceError", {std::to_string(id)}));
}

}  // namespace Kovra::DriverSupport
