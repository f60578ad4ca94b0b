#include "Halvo/Core/HVDriver.h"

#include "DSI/SharedSingletonManager.h"
#include "DriverSupport/Product/DSProductHelper.h"
#include "Halvo/Core/HVEnvironment.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"

using Kovra::Support::AttributeData;

namespace Kovra::Halvo {

namespace DSProductHelper = DriverSupport::DSProductHelper;

HVDriver::HVDriver() : m_log(DSProductHelper::CreateLogger(DSProductHelper::GetDriverLogFileName())) {
  SetProperty(DSI::DSI_DRIVER_NAME, AttributeData(Support::Utf8ToWString(DSProductHelper::GetDriverName())));
  SetProperty(DSI::DSI_DRIVER_VER,
              AttributeData(Support::Utf8ToWString(DSProductHelper::GetDriverVersion())));
  // Drill's texts are UTF-8, whatever type they have.
  const AttributeData utf8(static_cast<std::int16_t>(Support::EncodingType::Utf8));
  SetProperty(DSI::DSI_DRIVER_CHAR_ENCODING, utf8);
  SetProperty(DSI::DSI_DRIVER_WCHAR_ENCODING, utf8);
  SetProperty(DSI::DSI_DRIVER_TRANSLATE_SQL, AttributeData(std::int32_t{1}));
  SetProperty(DSI::DSI_DRIVER_FILTER_CATALOG_RESULTS, AttributeData(0u));
  if (Support::KovraSettingReader::ReadSetting("DisableAsync") == "1") {
    SetProperty(DSI::DSI_DRIVER_ASYNC_DBC_FUNCTIONS, AttributeData(0u));
    SetProperty(DSI::DSI_DRIVER_ASYNC_MODE, AttributeData(0u));
  }
  GetMessageSource().RegisterMessages("HVMessages", Support::COMPONENT_PRODUCT);
  GetMessageSource().RegisterMessages("DSMessages", Support::COMPONENT_DRIVER_SUPPORT);
  GetMessageSource().SetVendorName(Support::Utf8ToWString(DSProductHelper::GetVendorName()));
  DSProductHelper::LogProductInfo(*m_log);
}

std::unique_ptr<DSI::IEnvironment> HVDriver::CreateEnvironment() {
  return std::make_unique<HVEnvironment>(*this);
}

}  // namespace Kovra::Halvo

std::unique_ptr<Kovra::DSI::IDriver> Kovra::DSI::CreateDriver() {
  DriverSupport::DSProductHelper::SetProductInfo(
      {"HalvoODBC.did", "Kovra", "Kovra Halvo ODBC Driver", "1.4.2.1003"});
  return std::make_unique<Halvo::HVDriver>();
}
