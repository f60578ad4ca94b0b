#pragma once

#include <concepts>
#include <cstring>
#include <tuple>
#include <type_traits>

#include "Support/TypedDataWrapper/Conversion/Rules/IntervalRules.h"
#include "Support/TypedDataWrapper/Conversion/Rules/NumberRules.h"
#include "Support/TypedDataWrapper/SqlValueTypes.h"

// The conversion rules operate on "plain values", which are independent of any buffer layout: Bit, the
// integer types, float, double, TDWExactNumericType, Text, Bytes, TDWDate, TDWTime, TDWTimestamp,
// IntervalFields and TDWGuid. SqlEdge and CEdge load them from buffers and store them there.
namespace Kovra::Support {

// The plain value of each C type, in the order of TDWType.
using PlainCValues =
    std::tuple<Text, Bit, Text, Bytes, TDWExactNumericType, std::int8_t, std::uint8_t, std::int8_t,
               std::int64_t, std::uint64_t, std::int16_t, std::uint16_t, std::int16_t, std::int32_t,
               std::uint32_t, std::int32_t, float, double, TDWDate, TDWTime, TDWTimestamp, IntervalFields,
               IntervalFields, IntervalFields, IntervalFields, IntervalFields, IntervalFields, IntervalFields,
               IntervalFields, IntervalFields, IntervalFields, IntervalFields, IntervalFields, IntervalFields,
               TDWGuid>;
static_assert(std::tuple_size_v<PlainCValues> == TDW_C_GUID + 1);

template <TDWType kType>
struct PlainValueOf {
  static constexpr bool kIsInterval =
      kType >= TDW_SQL_INTERVAL_DAY && kType <= TDW_SQL_INTERVAL_YEAR_TO_MONTH;
  using Type = std::conditional_t<kType == TDW_SQL_BIT, Bit,
                                  std::conditional_t<kIsInterval, IntervalFields, SqlValueType<kType>>>;
};
template <TDWType kType>
requires(kType <= TDW_C_GUID) struct PlainValueOf<kType> {
  using Type = std::tuple_element_t<kType, PlainCValues>;
};

// The plain value that represents a C type or SQL type. Converters are instantiated for pairs of plain
// values, so types with the same plain value share their code.
template <TDWType kType>
using PlainValue = typename PlainValueOf<kType>::Type;

// Reads a value from an address that may be unaligned.
template <class T>
T LoadAs(const void* source) {
  T value;
  std::memcpy(static_cast<void*>(&value), source, sizeof(value));
  return value;
}

// Matches the variable-length plain values: character and binary data.
template <class T>
concept DataValue = std::same_as<T, Text> || std::same_as<T, Bytes>;

}  // namespace Kovra::Support
