#pragma once

#include <cstdint>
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

}  // namespace Kovra::DSI
