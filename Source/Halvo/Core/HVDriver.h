#pragma once

#include "DriverSupport/Core/DSCommonDriver.h"

namespace Kovra::Halvo {

// The Drill product.
class HVDriver : public DriverSupport::DSCommonDriver {
 public:
  HVDriver();

  std::unique_ptr<DSI::IEnvironment> CreateEnvironment() override;
  Support::ILogger& GetDriverLog() override { return *m_log; }

 private:
  const std::unique_ptr<Support::ILogger> m_log;
};

}  // namespace Kovra::Halvo
