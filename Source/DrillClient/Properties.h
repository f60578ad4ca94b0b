#pragma once

#include <charconv>
#include <optional>
#include <string>
#include <string_view>

#include "DrillClient/Backend.h"

namespace Drill {

/// Reads and parses user properties, whose names are case-insensitive. An invalid value causes a
/// ConnectionFailure. The DrillUserProperties must outlive this object.
class Properties {
 public:
  explicit Properties(const DrillUserProperties& properties) : m_all(properties.getProperties()) {}

  const DrillUserProperties::Map& getAll() const { return m_all; }
  std::optional<std::string> find(std::string_view name) const;
  bool readFlag(std::string_view name, bool defaultValue) const;

  /// Parses one number, or several numbers separated by dots, such as "1.16.0". If the property is missing or
  /// has fewer numbers than there are arguments, the remaining arguments keep their values.
  template <class... Numbers>
  void read(std::string_view name, Numbers&... numbers) const {
    const auto text = find(name);
    if (!text) return;
    const char* at = text->data();
    const char* const end = at + text->size();
    bool isNumber = true;
    const auto readNext = [&](auto& number) {
      if (at == end) return;
      const auto [next, error] = std::from_chars(at + (at != text->data()), end, number);
      isNumber = isNumber && error == std::errc() && (next == end || *next == '.');
      at = next;
    };
    (readNext(numbers), ...);
    if (!isNumber || at != end || text->empty()) throwInvalidValue(name, *text);
  }

 private:
  [[noreturn]] static void throwInvalidValue(std::string_view name, const std::string& value);

  const DrillUserProperties::Map& m_all;
};

}  // namespace Drill
