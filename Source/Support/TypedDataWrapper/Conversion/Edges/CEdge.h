#pragma once

#include <sqltypes.h>

#include <concepts>
#include <cstddef>
#include <cstring>

#include "Support/TypedDataWrapper/Conversion/Rules/Format.h"
#include "Support/TypedDataWrapper/Conversion/Rules/PlainValues.h"

namespace Kovra::Support {

// CEdge is the application's end of a conversion. It loads a plain value (see PlainValues.h) from an
// application's buffer and stores one there. The buffer holds ODBC's C structure for the type and may be
// unaligned. The primary template handles plain values that have the same layout as that structure. Only
// character and binary data use the size argument of Load.
template <class Value>
struct CEdge {
  static constexpr std::size_t kSize = sizeof(Value);

  static Value Load(const void* source, std::size_t, const Format&) { return LoadAs<Value>(source); }
  static void Store(const Value& value, const Format&, void* target) { std::memcpy(target, &value, kSize); }
};

template <DataValue Value>
struct CEdge<Value> {
  static Value Load(const void* source, std::size_t size, const Format&) { return {source, size}; }
};

template <>
struct CEdge<Bit> {
  static constexpr std::size_t kSize = sizeof(Bit);

  static Bit Load(const void* source, std::size_t, const Format&) {
    return {static_cast<std::uint8_t>(LoadAs<std::uint8_t>(source) != 0)};
  }
  static void Store(Bit value, const Format&, void* target) { std::memcpy(target, &value, kSize); }
};

template <>
struct CEdge<TDWExactNumericType> {
  static constexpr std::size_t kSize = sizeof(SQL_NUMERIC_STRUCT);

  static TDWExactNumericType Load(const void* source, std::size_t, const Format& format) {
    auto value = LoadAs<SQL_NUMERIC_STRUCT>(source);
    if (format.sourceScale) value.scale = *format.sourceScale;
    return TDWExactNumericType(value);
  }
  static void Store(const TDWExactNumericType& value, const Format& format, void* target) {
    const SQL_NUMERIC_STRUCT out = value.GetNumericStruct(format.targetNumeric.precision);
    std::memcpy(target, &out, kSize);
  }
};

template <>
struct CEdge<TDWTime> {
  static constexpr std::size_t kSize = sizeof(SQL_TIME_STRUCT);

  static TDWTime Load(const void* source, std::size_t, const Format&) {
    const auto value = LoadAs<SQL_TIME_STRUCT>(source);
    return {value.hour, value.minute, value.second};
  }
  static void Store(const TDWTime& value, const Format&, void* target) {
    const SQL_TIME_STRUCT out = {value.hour, value.minute, value.second};
    std::memcpy(target, &out, kSize);
  }
};

// Only the fields of the bound interval type are read. The other fields and `interval_type` are ignored.
template <>
struct CEdge<IntervalFields> {
  static constexpr std::size_t kSize = sizeof(SQL_INTERVAL_STRUCT);

  static IntervalFields Load(const void* source, std::size_t, const Format& format);
  static void Store(IntervalFields value, const Format& format, void* target);
};

template <>
struct CEdge<TDWGuid> {
  static constexpr std::size_t kSize = sizeof(SQLGUID);

  static TDWGuid Load(const void* source, std::size_t, const Format&) {
    TDWGuid value;
    std::memcpy(static_cast<void*>(&value), source, kSize);
    value.isValid = true;
    return value;
  }
  static void Store(const TDWGuid& value, const Format&, void* target) { std::memcpy(target, &value, kSize); }
};

}  // namespace Kovra::Support
