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

// The root object of a data source. SharedSingletonManager owns the only instance, which exists from the
// allocation of the first environment handle until the last one is freed. Any thread may call it, so
// implementations must be thread-safe.
class IDriver : public IPropertySource {
 public:
  // Creates the data source's part of a new environment handle. The driver must outlive it.
  virtual std::unique_ptr<IEnvironment> CreateEnvironment() = 0;
  // Creates the hooks through which the data source adjusts the ODBC layer. It is called once, at startup.
  virtual std::unique_ptr<ODBCSemantics> CreateODBCSemantics() { return std::make_unique<ODBCSemantics>(); }
  // Creates the description that a server needs to offer this data source to remote clients.
  virtual std::unique_ptr<ServerSemantics> CreateServerSemantics() const;

  // Returns the function that is notified of thread and call events, or null if there is none. The result is
  // read at startup only.
  virtual Support::EventHandler GetEventHandler() { return nullptr; }

  // Creates the source of the credentials that new connections receive if DSI_DRIVER_LOCAL_CREDENTIALS is
  // set.
  virtual std::unique_ptr<Support::ICredentialFactory> CreateCredentialFactory() {
    return std::make_unique<Support::KovraCredentialFactory>(GetDriverLog());
  }

  // The log and the message source belong to the driver and live as long as it does.
  virtual Support::ILogger& GetDriverLog() = 0;
  virtual Support::IMessageSource& GetMessageSource() = 0;
};

}  // namespace Kovra::DSI
