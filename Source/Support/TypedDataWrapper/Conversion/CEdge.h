/*
 * Stores converted values in the application's memory in the layout of ODBC's C types. The primary
 * template copies a value's bytes as they are, while numerics and times are first turned into the
 * ODBC structure. The Store functions defined here use memcpy because the target may be unaligned;
 * it must have room for kSize bytes.
 */
#pragma once

#include <sqltypes.h>

#include <cstddef>
#include <cstring>

#include "Support/TypedDataWrapper/Conversion/Format.h"
#include "Support/TypedDataWrapper/Conversion/PlainValues.h"

namespace Kovra::Support {

// How the application's memory holds a plain value: in ODBC's structures, at any address. Most plain values
// have the same layout.
template <class Value>
struct CEdge {
  static constexpr std::size_t kSize = sizeof(Value);

  // Requires a trivially copyable Value whose layout is already the one that the application
  // expects. Other types need a specialization.
  static void Store(const Value& value, const Format&, void* target) { std::memcpy(target, &value, kSize); }
};

template <>
struct CEdge<TDWExactNumericType> {
  static constexpr std::size_t kSize = sizeof(SQL_NUMERIC_STRUCT);

  static void Store(const TDWExactNumericType& value, const Format& format, void* target) {
    const SQL_NUMERIC_STRUCT out = value.GetNumericStruct(format.targetNumeric.precision);
    std::memcpy(target, &out, kSize);
  }
};

template <>
struct CEdge<TDWTime> {
  static constexpr std::size_t kSize = sizeof(SQL_TIME_STRUCT);

  static void Store(const TDWTime& value, const Format&, void* target) {
    const SQL_TIME_STRUCT out = {value.hour, value.minute, value.second};
    std::memcpy(target, &out, kSize);
  }
};

template <>
struct CEdge<IntervalFields> {
  static constexpr std::size_t kSize = sizeof(SQL_INTERVAL_STRUCT);

  static void Store(const IntervalFields& value, const Format& format, void* target);
};

template <>
struct CEdge<TDWGuid> {
  static constexpr std::size_t kSize = sizeof(SQLGUID);

  // Reads sizeof(SQLGUID) bytes from the value, so TDWGuid must keep the layout of SQLGUID.
  static void Store(const TDWGuid& value, const Format&, void* target) { std::memcpy(target, &value, kSize); }
};

}  // namespace Kovra::Support
