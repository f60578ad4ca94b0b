/*
 * Defines the default ServerSemantics factory here because make_unique needs the complete class.
 */
#include "DSI/Core/IDriver.h"

#include "DSI/Core/ServerSemantics.h"

namespace Kovra::DSI {

std::unique_ptr<ServerSemantics> IDriver::CreateServerSemantics() const {
  return std::make_unique<ServerSemantics>(*this);
}

}  // namespace Kovra::DSI
