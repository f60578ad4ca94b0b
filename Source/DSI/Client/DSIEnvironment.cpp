/*
 * Supplies an environment's starting property values and refuses the one change it can't honour,
 * output strings without a null terminator. Other values go straight into the property table.
 */
#include "DSI/Client/DSIEnvironment.h"

#include <sqlext.h>

#include "Support/Tools/Trace.h"

using Kovra::Support::AttributeData;

namespace Kovra::DSI {
namespace {

constexpr PropertyDefault kEnvironmentDefaults[] = {
    {DSI_ENV_OUTPUT_NTS, SQL_TRUE},       {DSI_ENV_MAX_DRIVER_CONNECTIONS, 0},
    {DSI_ENV_ODBC_VERSION, SQL_OV_ODBC3}, {DSI_ENV_CLIENT_KIND, 0},
    {DSI_ENV_APPLICATION_KEY, u""},       {DSI_ENV_PRIVATE_DRIVER_LOCATION, u""},
};

}  // namespace

DSIEnvironment::DSIEnvironment(IDriver& driver)
    : m_driver(driver), m_properties(kEnvironmentDefaults, "DSIEnvPropNotFound") {}

void DSIEnvironment::SetProperty(std::int32_t id, AttributeData value) {
  // Checked before Set, so a refused call leaves the stored value as it was.
  if (id == DSI_ENV_OUTPUT_NTS && value.GetInt32Value() == SQL_FALSE) {
    KOVRA_THROW(Support::ErrorException(Support::DIAG_OPTL_FEAT_NOT_IMPLD, Support::COMPONENT_DSI,
                                        u"EnvAttrOutputNtsNotSupported"));
  }
  m_properties.Set(id, std::move(value));
}

}  // namespace Kovra::DSI
