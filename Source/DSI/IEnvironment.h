#pragma once

#include <cstdint>
#include <memory>

#include "DSI/IWarningSource.h"
#include "Support/AttributeData.h"
#include "Support/ILogger.h"

namespace Kovra::DSI {

class IConnection;
class IDriver;

// The data source's side of an environment handle, which owns it.
class IEnvironment : public IWarningSource {
 public:
  virtual std::unique_ptr<IConnection> CreateConnection() = 0;
  virtual IDriver& GetDriver() = 0;
  virtual Support::ILogger& GetLog() = 0;

  // `id` is an EnvironmentProperty; one that the environment doesn't have is an error.
  virtual Support::AttributeData GetProperty(std::int32_t id) const = 0;
  virtual void SetProperty(std::int32_t id, Support::AttributeData value) = 0;
};

}  // namespace Kovra::DSI
