#include "Halvo/Core/HVDriver.h"

#include "DSI/Core/SharedSingletonManager.h"
#include "DriverSupport/Product/DSProductHelper.h"
#include "Halvo/Core/HVEnvironment.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"

namespace Kovra::Halvo {

namespace DSProductHelper = DriverSupport::DSProductHelper;

HVDriver::HVDriver() : m_log(DSProductHelper::CreateLogger(DSProductHelper::GetDriverLogFileName())) {
  Set(DSI::DSI_DRIVER_NAME, Support::Utf8ToWString(DSProductHelper::GetDriverName()));
  Set(DSI::DSI_DRIVER_VER, Support::Utf8ToWString(DSProductHelper::GetDriverVersion()));
  // The client library delivers all strings in UTF-8, including those of the wide character types.
  constexpr auto utf8 = static_cast<std::int16_t>(Support::EncodingType::Utf8);
  Set(DSI::DSI_DRIVER_CHAR_ENCODING, utf8);
  Set(DSI::DSI_DRIVER_WCHAR_ENCODING, utf8);
  Set(DSI::DSI_DRIVER_TRANSLATE_SQL, 1);
  Set(DSI::DSI_DRIVER_FILTER_CATALOG_RESULTS, 0);
  if (Support::KovraSettingReader::ReadSetting("DisableAsync") == "1") Set(DSI::DSI_DRIVER_ASYNC_MODE, 0);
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
      {"HalvoODBC.did", "Kovra", "Kovra Halvo ODBC Driver", DRIVER_VERSION});
  return std::make_unique<Halvo::HVDriver>();
}
