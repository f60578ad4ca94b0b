#pragma once

#include "DSI/Client/DSIEnvironment.h"

namespace Kovra::Halvo {

// The environment of the Drill data source, owned by an ODBC environment handle. It only creates connections.
class HVEnvironment : public DSI::DSIEnvironment {
 public:
  using DSIEnvironment::DSIEnvironment;
  std::unique_ptr<DSI::IConnection> CreateConnection() override;
};

}  // namespace Kovra::Halvo
