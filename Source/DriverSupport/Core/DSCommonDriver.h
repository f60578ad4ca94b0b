#pragma once

#include "DSI/Client/DSIDriver.h"

namespace Kovra::DriverSupport {

// The driver that products derive from who use this layer's connection, DSCommonConnection.
class DSCommonDriver : public DSI::DSIDriver {
 public:
  std::unique_ptr<DSI::ODBCSemantics> CreateODBCSemantics() override;
};

}  // namespace Kovra::DriverSupport
