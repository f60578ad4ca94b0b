#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <variant>

#include "DSI/Core/IPropertySource.h"

namespace Kovra::DSI {

// The default value of a property, which also fixes the property's type.
struct PropertyDefault {
  constexpr PropertyDefault(Property<Support::kovra_wstring> property, const char16_t* text)
      : id(property), value(text) {}
  template <std::integral T>
  constexpr PropertyDefault(Property<T> property, std::type_identity_t<T> number)
      : id(property), value(number) {}

  std::int32_t id;
  std::variant<const char16_t*, std::int16_t, std::uint16_t, std::int32_t, std::uint32_t, std::uint64_t>
      value;

  Support::AttributeData GetValue() const;
  Support::AttributeData::Type GetType() const;
};

// Stores the properties of one object. It holds only the values that have been set and takes the others from
// a constant table of defaults, so construction is cheap. Any thread may use it; getters return copies.
class PropertyTable {
 public:
  // `defaults` must be sorted by id and outlive this object. `notFoundKey` is the message key of the error
  // for an unknown id.
  PropertyTable(std::span<const PropertyDefault> defaults, const char* notFoundKey)
      : m_defaults(defaults), m_notFoundKey(notFoundKey) {}

  // Returns the value, or nullopt if the property has neither been set nor has a default.
  std::optional<Support::AttributeData> Find(std::int32_t id) const;
  // Like Find, but throws DSIException for an unknown id.
  Support::AttributeData Get(std::int32_t id) const;
  // Sets a property, which need not have a default. Throws InvalidOperationException if the type differs from
  // the default's, because the type determines how many bytes are written to an application's buffer.
  void Set(std::int32_t id, Support::AttributeData value);
  // Discards the value that was set for the property.
  void RestoreDefault(std::int32_t id);
  // Discards the values of all properties that have a default, and keeps the others.
  void RestoreDefaults();

 private:
  const PropertyDefault* FindDefault(std::int32_t id) const;

  std::span<const PropertyDefault> m_defaults;
  const char* m_notFoundKey;
  mutable std::mutex m_lock;
  std::map<std::int32_t, Support::AttributeData> m_values;
};

}  // namespace Kovra::DSI
