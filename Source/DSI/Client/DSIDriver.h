#pragma once

#include <memory>
#include <mutex>

#include "DSI/Client/DSIMessageSource.h"
#include "DSI/Client/PropertyTable.h"
#include "DSI/Core/DSIProperties.h"
#include "DSI/Core/IDriver.h"

namespace Kovra::DSI {

// The base class for a data source's driver. IDriver describes its ownership and thread safety. The
// constructor of a subclass overrides default properties with SetProperty; they must not change afterwards.
class DSIDriver : public IDriver {
 public:
  DSIDriver();

  // Returns the logger for driver.log, which is created on the first call.
  Support::ILogger& GetDriverLog() override;
  DSIMessageSource& GetMessageSource() override { return m_messageSource; }
  Support::AttributeData GetProperty(std::int32_t id) const override { return m_properties.Get(id); }
  void SetProperty(std::int32_t id, Support::AttributeData value) override {
    m_properties.Set(id, std::move(value));
  }

 private:
  DSIMessageSource m_messageSource;
  PropertyTable m_properties;
  std::once_flag m_logCreated;
  std::unique_ptr<Support::ILogger> m_log;
};

}  // namespace Kovra::DSI
