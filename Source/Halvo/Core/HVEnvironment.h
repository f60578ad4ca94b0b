#pragma once

#include "DSI/Client/DSIEnvironment.h"

namespace Kovra::Halvo {

class HVEnvironment : public DSI::DSIEnvironment {
 public:
  using DSIEnvironment::DSIEnvironment;
  std::unique_ptr<DSI::IConnection> CreateConnection() override;
};

}  // namespace Kovra::Halvo
