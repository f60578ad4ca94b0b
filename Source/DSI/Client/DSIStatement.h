#pragma once

#include "DSI/Client/PropertyTable.h"
#include "DSI/Core/DSIProperties.h"
#include "DSI/Core/IConnection.h"
#include "DSI/Core/IStatement.h"

namespace Kovra::DSI {

// The base class for a data source's statement. IStatement describes its ownership and thread safety. A
// subclass must implement CreateDataEngine. It can restrict attribute values by setting the
// DSI_STMT_*_MINIMUM and DSI_STMT_*_MAXIMUM properties.
class DSIStatement : public IStatement {
 public:
  explicit DSIStatement(IConnection& connection);

  Support::IMessageSource& GetMessageSource() override { return m_connection.GetMessageSource(); }
  IConnection& GetParentConnection() override { return m_connection; }
  Support::ILogger& GetLog() override { return m_connection.GetDriverLog(); }

  Support::AttributeData GetProperty(std::int32_t id) const override { return m_properties.Get(id); }
  void SetProperty(std::int32_t id, Support::AttributeData value) override {
    m_properties.Set(id, std::move(value));
  }
  bool IsValueSupported(std::int32_t id, const Support::AttributeData& value) const override;
  std::optional<Support::AttributeData> GetClosestSupportedValue(
      std::int32_t id, const Support::AttributeData& value) const override;

 private:
  struct Range {
    std::uint64_t minimum, maximum;
  };
  // Returns the values that a property may take, or nullopt if it has no limit properties.
  std::optional<Range> GetSupportedRange(std::int32_t id) const;

  IConnection& m_connection;
  PropertyTable m_properties;
};

}  // namespace Kovra::DSI
