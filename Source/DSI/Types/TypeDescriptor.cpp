/*
 * Builds and checks descriptions of how SQL values lie in memory. GetDescriptorForStandardType
 * picks an instance of Describe by type code. For a fixed-size type, that instance measures the
 * members of a default-constructed value through a GetFieldsOf overload; text and binary types
 * become a single variable-length field. Either way the constructor has the last word and rejects
 * layouts whose fields overlap or don't fit.
 */
#include "DSI/Types/TypeDescriptor.h"

#include <algorithm>
#include <array>
#include <concepts>
#include <stdexcept>
#include <utility>

#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"
#include "Support/TypedDataWrapper/SqlValueTypes.h"

namespace Kovra::DSI {
namespace {

using Field = TypeDescriptor::Field;
using Kind = TypeDescriptor::Kind;

template <class T>
constexpr Kind GetKind() {
  if constexpr (std::same_as<T, double>) {
    return Kind::Double;
  } else if constexpr (std::same_as<T, float>) {
    return Kind::Float;
  } else if constexpr (std::integral<T>) {
    // Kind lists the integer types by size, each signed type before its unsigned one.
    constexpr int kPower = sizeof(T) == 1 ? 0 : sizeof(T) == 2 ? 1 : sizeof(T) == 4 ? 2 : 3;
    // A four-byte type has power 2, so std::uint32_t gives 2 * 2 + 1 = 5, which is UInt32. A
    // one-byte bool counts as unsigned and becomes UInt8.
    return static_cast<Kind>(2 * kPower + std::unsigned_integral<T>);
  } else {
    return Kind::Bytes;
  }
}

// Returns the kind, offset and size of each of the given members of `value`.
template <class T, class... Members>
std::vector<Field> GetFields(const T& value, const Members&... members) {
  // The offset is the distance between two addresses, so each member must be a reference into
  // `value` itself; a copy would give a meaningless number.
  const auto getOffset = [&](const auto& member) {
    return static_cast<std::size_t>(reinterpret_cast<const char*>(&member) -
                                    reinterpret_cast<const char*>(&value));
  };
  return {{GetKind<Members>(), getOffset(members), sizeof members}...};
}

// A plain number is its own only member, at offset 0.
std::vector<Field> GetFieldsOf(const auto& number) { return GetFields(number, number); }
std::vector<Field> GetFieldsOf(const Support::TDWDate& v) { return GetFields(v, v.year, v.month, v.day); }
std::vector<Field> GetFieldsOf(const Support::TDWTime& v) {
  return GetFields(v, v.hour, v.minute, v.second, v.fraction);
}
std::vector<Field> GetFieldsOf(const Support::TDWTimestamp& v) {
  return GetFields(v, v.year, v.month, v.day, v.hour, v.minute, v.second, v.fraction);
}
std::vector<Field> GetFieldsOf(const Support::TDWGuid& v) {
  return GetFields(v, v.Data1, v.Data2, v.Data3, v.Data4, v.isValid);
}
template <Support::SupportErrorId kError, Support::IntervalField... kFields>
std::vector<Field> GetFieldsOf(const Support::TDWInterval<kError, kFields...>& v) {
  // The language doesn't fix how std::tuple lays out its elements, so the offsets needn't rise in
  // the order of the fields. The constructor therefore sorts before it compares neighbours.
  return std::apply([&](const auto&... values) { return GetFields(v, values..., v.isNegative); }, v.values);
}
std::vector<Field> GetFieldsOf(const Support::TDWExactNumericType&) {
  // This struct mirrors the layout of TDWExactNumericType, and the offsets are measured on it. The
  // assertion compares only the sizes, so a change in the order of members there must be repeated
  // here.
  const struct {
    std::array<std::uint64_t, Support::LargeInteger::kWords> digits;  // least significant word first
    std::int16_t scale;
    bool isNegative, isValid;
  } v{};
  static_assert(sizeof v == sizeof(Support::TDWExactNumericType));
  return std::apply(
      [&](const auto&... words) { return GetFields(v, words..., v.scale, v.isNegative, v.isValid); },
      v.digits);
}

template <class T>
TypeDescriptor Describe(const Support::SqlTypeMetadata& type) {
  if constexpr (std::same_as<T, Support::Text> || std::same_as<T, Support::Bytes>) {
    const std::size_t unit =
        type.IsBinaryType() ? 1 : Support::EncodingTraits::GetCodeUnitSize(type.GetEncoding());
    // The length counts code units, the field size bytes: length 10 with two-byte units gives a
    // maximum of 20. The type size 0 marks the values as varying in size.
    return {{{Kind::VarBytes, 0, type.GetLength() * unit}}, 0};
  } else {
    TypeDescriptor::Check check = nullptr;
    if constexpr (requires(T value) { value.IsValid(); })
      check = [](const void* value) { return static_cast<const T*>(value)->IsValid(); };
    return {GetFieldsOf(T()), sizeof(T), check};
  }
}

[[noreturn]] void ThrowInvalid(const char* problem) {
  KOVRA_THROW(std::runtime_error(std::string("Kovra::TypeDescriptor::") + problem));
}

}  // namespace

TypeDescriptor::TypeDescriptor(std::vector<Field> fields, std::size_t typeSize, Check check)
    : m_fields(std::move(fields)), m_typeSize(typeSize), m_check(check) {
  if (m_fields.empty()) ThrowInvalid("TypeDescriptor(): in_fields is empty.");
  // Only a copy is sorted, so GetFields() keeps the order in which the caller gave the fields.
  std::vector<Field> sorted = m_fields;
  std::ranges::stable_sort(sorted, {}, &Field::offset);
  const auto endsAfter = [](const Field& field, std::size_t end) {
    // Subtracting instead of adding offset and size avoids overflow, and the first test keeps the
    // subtraction from wrapping. A field at offset 4 with size 4 fits an end of 8, but not one of
    // 6, as 4 > 6 - 4.
    return field.offset > end || field.size > end - field.offset;
  };
  // After sorting, comparing neighbours is enough. The last field is left out, so it alone may be
  // VarBytes.
  for (std::size_t i = 0; i + 1 < sorted.size(); ++i) {
    if (endsAfter(sorted[i], sorted[i + 1].offset)) ThrowInvalid("TypeDescriptor(): Fields overlap.");
    if (sorted[i].kind == Kind::VarBytes)
      ThrowInvalid("TypeDescriptor(): Only highest-offset field may be of type FIELD_VAR_BYTES.");
  }
  // Without overlaps, the field with the highest offset also ends last, so it stands for all of
  // them.
  if (typeSize != 0 && endsAfter(sorted.back(), typeSize))
    ThrowInvalid(
        "TypeDescriptor(const std::vector<Field>&, size_t): in_typeSize non-zero and too small for given "
        "field(s).");
}

TypeDescriptor TypeDescriptor::GetDescriptorForStandardType(const Support::SqlTypeMetadata& type) {
  static constexpr auto kDescribe = []<std::size_t... I>(std::index_sequence<I...>) {
    return std::array{&Describe<std::tuple_element_t<I, Support::SqlValueTypes>>...};
  }
  (std::make_index_sequence<std::tuple_size_v<Support::SqlValueTypes>>());
  // This must come before the lookup, because a driver-specific type code has no entry in the
  // table.
  if (!Support::FindSqlType(type.GetTDWType()))
    ThrowInvalid("GetDescriptorForStandardType(): Non-standard type given.");
  return kDescribe[type.GetTDWType() - Support::TDW_SQL_CHAR](type);
}

}  // namespace Kovra::DSI
