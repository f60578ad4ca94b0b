#pragma once

#include <cstdint>
#include <memory>

#include "DSI/Core/IPropertySource.h"
#include "DSI/Core/IWarningSource.h"
#include "Support/ILogger.h"
#include "Support/Security/ICredentials.h"

namespace Kovra::DSI {

class IConnection;
class IDriver;

// The data source's part of an environment handle. The handle owns this object, and the IDriver outlives it.
// Connections call it from their own threads, so implementations must be thread-safe.
class IEnvironment : public IWarningSource, public IPropertySource {
 public:
  // Creates an unconnected connection. The environment must outlive it.
  virtual std::unique_ptr<IConnection> CreateConnection() = 0;
  // Creates a connection that has the given credentials. The ODBC layer uses this overload if
  // DSI_DRIVER_LOCAL_CREDENTIALS is set. The default implementation throws.
  virtual std::unique_ptr<IConnection> CreateConnection(std::unique_ptr<Support::ICredentials> credentials);
  virtual IDriver& GetDriver() = 0;
  virtual Support::ILogger& GetLog() = 0;
};

}  // namespace Kovra::DSI
