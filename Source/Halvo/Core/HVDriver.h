#pragma once

#include "DriverSupport/Core/DSCommonDriver.h"

namespace Kovra::Halvo {

// The root object of the Drill data source: it sets the driver-wide properties and creates environments.
// SharedSingletonManager owns the only instance, which all threads share.
class HVDriver : public DriverSupport::DSCommonDriver {
 public:
  HVDriver();

  std::unique_ptr<DSI::IEnvironment> CreateEnvironment() override;
  Support::ILogger& GetDriverLog() override { return *m_log; }

 private:
  const std::unique_ptr<Support::ILogger> m_log;
};

}  // namespace Kovra::Halvo
