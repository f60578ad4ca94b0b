#pragma once

#include <array>
#include <cstdint>

#include "DSI/Core/DSIProperties.h"
#include "DSI/Core/IDriver.h"
#include "DSI/Types/TypeDescriptor.h"

namespace Kovra::DSI {

// Describes a server that offers this data source to remote clients. The ODBC layer doesn't use it. The
// caller of IDriver::CreateServerSemantics owns it and must destroy it before the driver. Any thread may call
// it.
class ServerSemantics {
 public:
  explicit ServerSemantics(const IDriver& driver) : m_driver(driver) {}
  virtual ~ServerSemantics() = default;

  virtual std::array<std::uint8_t, 16> GetServerId() const { return {}; }  // a GUID
  virtual Support::kovra_wstring GetServerVersion() const { return m_driver.Get(DSI_DRIVER_VER); }
  // Returns the memory layout of the type's values, for callers that read them as raw bytes.
  virtual TypeDescriptor DescribeType(const Support::SqlTypeMetadata& type) const {
    return TypeDescriptor::GetDescriptorForStandardType(type);
  }

 private:
  const IDriver& m_driver;
};

}  // namespace Kovra::DSI
