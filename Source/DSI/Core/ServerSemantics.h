#pragma once

#include <array>
#include <cstdint>

#include "DSI/Core/DSIProperties.h"
#include "DSI/Core/IDriver.h"
#include "DSI/Types/TypeDescriptor.h"

namespace Kovra::DSI {

// What a server says of itself that serves the data source to others. Lives no longer than the driver.
class ServerSemantics {
 public:
  explicit ServerSemantics(const IDriver& driver) : m_driver(driver) {}
  virtual ~ServerSemantics() = default;

  virtual std::array<std::uint8_t, 16> GetServerId() const { return {}; }  // a GUID
  virtual Support::kovra_wstring GetServerVersion() const { return m_driver.Get(DSI_DRIVER_VER); }
  // How the values of a type are held, for those who read them as bytes.
  virtual TypeDescriptor DescribeType(const Support::SqlTypeMetadata& type) const {
    return TypeDescriptor::GetDescriptorForStandardType(type);
  }

 private:
  const IDriver& m_driver;
};

}  // namespace Kovra::DSI
