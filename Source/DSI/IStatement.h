#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "DSI/IPropertySource.h"
#include "DSI/IWarningSource.h"
#include "Support/AttributeData.h"
#include "Support/ILogger.h"

namespace Kovra::DSI {

class IConnection;
class IDataEngine;

// The data source's side of a statement handle, which owns it and whose lock is held while it creates
// something. Properties may be read and set from any thread.
class IStatement : public IWarningSource, public IPropertySource {
 public:
  virtual std::unique_ptr<IDataEngine> CreateDataEngine() = 0;
  virtual IConnection& GetParentConnection() = 0;
  virtual Support::ILogger& GetLog() = 0;

  // Whether SetProperty may get this value, and if not, which one to use instead (none: it is refused).
  virtual bool IsValueSupported(std::int32_t id, const Support::AttributeData& value) const = 0;
  virtual std::optional<Support::AttributeData> GetClosestSupportedValue(
      std::int32_t id, const Support::AttributeData& value) const = 0;
};

}  // namespace Kovra::DSI
