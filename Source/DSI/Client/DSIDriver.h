#pragma once

#include <memory>
#include <mutex>

#include "DSI/Client/DSIMessageSource.h"
#include "DSI/Client/PropertyTable.h"
#include "DSI/Core/DSIProperties.h"
#include "DSI/Core/IDriver.h"

namespace Kovra::DSI {

// The driver that products derive from. Their constructors publish what differs from the defaults with
// SetProperty; afterwards the properties stay as they are.
class DSIDriver : public IDriver {
 public:
  DSIDriver();

  Support::ILogger& GetDriverLog() override;  // "driver.log"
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
