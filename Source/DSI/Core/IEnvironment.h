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

// The data source's side of an environment handle, which owns it.
class IEnvironment : public IWarningSource, public IPropertySource {
 public:
  virtual std::unique_ptr<IConnection> CreateConnection() = 0;
  // For drivers with DSI_DRIVER_LOCAL_CREDENTIALS.
  virtual std::unique_ptr<IConnection> CreateConnection(std::unique_ptr<Support::ICredentials> credentials);
  virtual IDriver& GetDriver() = 0;
  virtual Support::ILogger& GetLog() = 0;
};

}  // namespace Kovra::DSI
