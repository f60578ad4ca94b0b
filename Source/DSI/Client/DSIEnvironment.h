#pragma once

#include "DSI/Client/PropertyTable.h"
#include "DSI/Core/DSIProperties.h"
#include "DSI/Core/IDriver.h"
#include "DSI/Core/IEnvironment.h"

namespace Kovra::DSI {

// The base class for a data source's environment. IEnvironment describes its ownership and thread safety. A
// subclass must implement CreateConnection.
class DSIEnvironment : public IEnvironment {
 public:
  explicit DSIEnvironment(IDriver& driver);

  Support::IMessageSource& GetMessageSource() override { return m_driver.GetMessageSource(); }
  IDriver& GetDriver() override { return m_driver; }
  Support::ILogger& GetLog() override { return m_driver.GetDriverLog(); }
  Support::AttributeData GetProperty(std::int32_t id) const override { return m_properties.Get(id); }
  void SetProperty(std::int32_t id, Support::AttributeData value) override;

 private:
  IDriver& m_driver;
  PropertyTable m_properties;
};

}  // namespace Kovra::DSI
