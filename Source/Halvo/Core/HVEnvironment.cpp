/*
 * Hands each new connection a reference to the environment that creates it.
 */
#include "Halvo/Core/HVEnvironment.h"

#include "Halvo/Core/HVConnection.h"

namespace Kovra::Halvo {

std::unique_ptr<DSI::IConnection> HVEnvironment::CreateConnection() {
  return std::make_unique<HVConnection>(*this);
}

}  // namespace Kovra::Halvo
