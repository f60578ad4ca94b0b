#pragma once

#include <cstdint>
#include <memory>

#include "DSI/IPropertySource.h"
#include "DSI/IWarningSource.h"
#include "Support/ILogger.h"

namespace Kovra::DSI {

class IConnection;
class IDriver;

// The data source's side of an environment handle, which owns it.
class IEnvironment : public IWarningSource, public IPropertySource {
 public:
  virtual std::unique_ptr<IConnection> CreateConnection() = 0;
  virtual IDriver& GetDriver() = 0;
  virtual Support::ILogger& GetLog() = 0;
};

}  // namespace Kovra::DSI
