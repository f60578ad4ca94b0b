#pragma once

#include <cstdint>
#include <optional>
#include <protozero/pbf_reader.hpp>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace Drill {

/// The exception for a malformed message. Handlers catch the base class, because protozero throws its own
/// exceptions for malformed protobuf data.
struct DamagedMessage : protozero::exception {
  const char* what() const noexcept override { return "damaged message"; }
};

/// Binds a field number to the variable that receives the field's value: Field{kName, record.name}.
template <class T>
struct Field {
  std::uint32_t number;
  T& target;
};
template <class T>
Field(std::uint32_t, T&) -> Field<T>;

/// Parses a protobuf message into the targets of `fields`, and skips all other fields. Throws a
/// protozero::exception if the message is malformed.
///
/// A target may be a number, an enumeration, a string, any type T with a function
/// ReadMessage(std::string_view, T&), a std::optional of these or, for a repeated field, a std::vector of
/// these. A std::string_view target points into the message.
template <class... Targets>
void ReadFields(std::string_view message, Field<Targets>... fields);

template <class T>
void ReadField(protozero::pbf_reader& field, T& target) {
  using protozero::pbf_wire_type;
  const auto expect = [&](pbf_wire_type type) {
    if (field.wire_type() != type) throw DamagedMessage();
  };
  if constexpr (std::is_arithmetic_v<T> || std::is_enum_v<T>) {
    if (field.wire_type() == pbf_wire_type::fixed64) {
      target = static_cast<T>(field.get_fixed64());
    } else {
      expect(pbf_wire_type::varint);
      target = static_cast<T>(field.get_uint64());
    }
  } else {
    expect(pbf_wire_type::length_delimited);
    const protozero::data_view view = field.get_view();
    const std::string_view bytes(view.data(), view.size());
    if constexpr (std::is_same_v<T, std::string> || std::is_same_v<T, std::string_view>) {
      target = T(bytes);
    } else {
      ReadMessage(bytes, target);
    }
  }
}

template <class T>
void ReadField(protozero::pbf_reader& field, std::optional<T>& target) {
  ReadField(field, target.emplace());
}

template <class T>
void ReadField(protozero::pbf_reader& field, std::vector<T>& target) {
  ReadField(field, target.emplace_back());
}

template <class... Targets>
void ReadFields(std::string_view message, Field<Targets>... fields) {
  protozero::pbf_reader reader(message.data(), message.size());
  while (reader.next()) {
    const bool isKnown = ((reader.tag() == fields.number && (ReadField(reader, fields.target), true)) || ...);
    if (!isKnown) reader.skip();
  }
}

}  // namespace Drill
