#pragma once

#include "DSI/Client/DSIDriver.h"

namespace Kovra::DriverSupport {

// The base class of a product's driver. All connections of that product must derive from DSCommonConnection.
class DSCommonDriver : public DSI::DSIDriver {
 public:
  std::unique_ptr<DSI::ODBCSemantics> CreateODBCSemantics() override;
};

}  // namespace Kovra::DriverSupport
