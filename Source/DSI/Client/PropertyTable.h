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

// The value that a property has until somebody sets it.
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

// Numbered values over a constant table of defaults, of which it stores only those that were set: a new
// object costs nothing, however many properties it has. Any thread may use it; readers get copies.
class PropertyTable {
 public:
  // `defaults` is ordered by id and outlives the table. `notFoundKey` is the message for an unknown id.
  PropertyTable(std::span<const PropertyDefault> defaults, const char* notFoundKey)
      : m_defaults(defaults), m_notFoundKey(notFoundKey) {}

  std::optional<Support::AttributeData> Find(std::int32_t id) const;
  Support::AttributeData Get(std::int32_t id) const;  // throws DSIException for an unknown id
  // Throws InvalidOperationException for another type than that of the default: applications have buffers of
  // its size.
  void Set(std::int32_t id, Support::AttributeData value);
  // Forgets what was set for one id, or for all that have a default.
  void RestoreDefault(std::int32_t id);
  void RestoreDefaults();

 private:
  const PropertyDefault* FindDefault(std::int32_t id) const;

  std::span<const PropertyDefault> m_defaults;
  const char* m_notFoundKey;
  mutable std::mutex m_lock;
  std::map<std::int32_t, Support::AttributeData> m_values;
};

}  // namespace Kovra::DSI
