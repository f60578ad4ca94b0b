#pragma once

#include <cstdint>
#include <memory>

#include "DSI/Core/IPropertySource.h"
#include "DSI/Core/ODBCSemantics.h"
#include "Support/EventHandler.h"
#include "Support/ILogger.h"
#include "Support/IMessageSource.h"
#include "Support/Security/KovraCredentialFactory.h"

namespace Kovra::DSI {

class IEnvironment;
class ServerSemantics;

// The outermost object of a data source. One exists from the first environment handle to the last; see
// SharedSingletonManager. Calls come from any thread.
class IDriver : public IPropertySource {
 public:
  virtual std::unique_ptr<IEnvironment> CreateEnvironment() = 0;
  virtual std::unique_ptr<ODBCSemantics> CreateODBCSemantics() { return std::make_unique<ODBCSemantics>(); }
  virtual std::unique_ptr<ServerSemantics> CreateServerSemantics() const;

  // Asked once. Null: nothing is told.
  virtual Support::EventHandler GetEventHandler() { return nullptr; }

  // Where new connections get their credentials from, if the driver wants them to.
  virtual std::unique_ptr<Support::ICredentialFactory> CreateCredentialFactory() {
    return std::make_unique<Support::KovraCredentialFactory>(GetDriverLog());
  }

  virtual Support::ILogger& GetDriverLog() = 0;
  virtual Support::IMessageSource& GetMessageSource() = 0;
};

}  // namespace Kovra::DSI
