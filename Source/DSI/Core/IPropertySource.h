#pragma once

#include <cstdint>
#include <optional>
#include <type_traits>
#include <utility>

#include "Support/AttributeData.h"

namespace Kovra::DSI {

// The number of a property, which knows the type of its value: text or an integer.
template <class T>
struct Property {
  std::int32_t id;

  constexpr operator std::int32_t() const { return id; }
};

// What has properties: the data source's driver, environments, connections and statements.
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

  // For those who take the number from a table. One that the object doesn't have is an error.
  virtual Support::AttributeData GetProperty(std::int32_t id) const = 0;
  virtual void SetProperty(std::int32_t id, Support::AttributeData value) = 0;
};

// Connections and statements, whose properties applications set as attributes. Any thread may call it.
class IAttributeSource : public IPropertySource {
 public:
  // Whether SetProperty may get this value, and if not, which one to use instead (none: it is refused).
  virtual bool IsValueSupported(std::int32_t id, const Support::AttributeData& value) const = 0;
  virtual std::optional<Support::AttributeData> GetClosestSupportedValue(
      std::int32_t /*id*/, const Support::AttributeData& /*value*/) const {
    return std::nullopt;
  }

  // Attributes of the data source's own, by the numbers that applications use. Nothing: there is none of that
  // number. Others are set with values of the type that they have.
  virtual std::optional<Support::AttributeData> GetCustomProperty(std::int32_t /*attribute*/) const {
    return std::nullopt;
  }
  virtual void SetCustomProperty(std::int32_t /*attribute*/, Support::AttributeData /*value*/) {}

  // Told of every attribute that an application has set, also of those that the ODBC layer keeps.
  virtual void OnAttributeChanged(std::int32_t /*attribute*/, const Support::AttributeData& /*value*/) {}
};

}  // namespace Kovra::DSI
