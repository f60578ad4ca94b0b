#pragma once

#include <cstdint>
#include <optional>
#include <type_traits>
#include <utility>

#include "Support/AttributeData.h"

namespace Kovra::DSI {

// The id of a property, tagged with the type of its value: kovra_wstring or an integer type.
template <class T>
struct Property {
  std::int32_t id;

  constexpr operator std::int32_t() const { return id; }
};

// An object that has properties: a data source's driver, environment, connection or statement.
// DSIProperties.h lists the properties. Any thread may read or set them.
class IPropertySource {
 public:
  virtual ~IPropertySource() = default;

  template <class T>
  T Get(Property<T> property) const {
    return GetProperty(property.id).template GetValue<T>();
  }
  template <class T>
  void Set(Property<T> property, std::type_identity_t<T> value) {
    SetProperty(property.id, Support::AttributeData(std::move(value)));
  }

  // Like Get and Set, but untyped, for callers that take the id from a table. GetProperty throws if the
  // object has no such property.
  virtual Support::AttributeData GetProperty(std::int32_t id) const = 0;
  virtual void SetProperty(std::int32_t id, Support::AttributeData value) = 0;
};

// A property source whose properties applications can set as ODBC attributes: a connection or a statement.
// Any thread may call it.
class IAttributeSource : public IPropertySource {
 public:
  // Returns whether SetProperty accepts the value.
  virtual bool IsValueSupported(std::int32_t id, const Support::AttributeData& value) const = 0;
  // Returns the substitute for an unsupported value, which the ODBC layer then sets with warning 01S02.
  // Returns nullopt if there is no substitute; the application then gets an error.
  virtual std::optional<Support::AttributeData> GetClosestSupportedValue(
      std::int32_t /*id*/, const Support::AttributeData& /*value*/) const {
    return std::nullopt;
  }

  // Returns a driver-specific attribute by its ODBC attribute number, or nullopt if there is no such
  // attribute.
  virtual std::optional<Support::AttributeData> GetCustomProperty(std::int32_t /*attribute*/) const {
    return std::nullopt;
  }
  // Sets an attribute that GetCustomProperty knows. The value has the type that GetCustomProperty returns.
  virtual void SetCustomProperty(std::int32_t /*attribute*/, Support::AttributeData /*value*/) {}

  // Is called after an application has set any attribute, including those that the ODBC layer stores itself.
  virtual void OnAttributeChanged(std::int32_t /*attribute*/, const Support::AttributeData& /*value*/) {}
};

}  // namespace Kovra::DSI
