#pragma once

#include <cstddef>
#include <cstring>

#include "Support/TypedDataWrapper/Conversion/Rules/Format.h"
#include "Support/TypedDataWrapper/Conversion/Rules/PlainValues.h"

namespace Kovra::Support {

// SqlEdge is the data source's end of a conversion. It loads a plain value (see PlainValues.h) from the
// buffer of a SqlData and stores one there. Only character and binary data use the size argument of Load; the
// functions in SqlStore.h store such data.
template <class Value>
struct SqlEdge {
  static Value Load(const void* source, std::size_t, const Format&) { return LoadAs<Value>(source); }
  static void Store(const Value& value, const Format&, void* target) {
    std::memcpy(target, &value, sizeof(value));
  }
};

template <DataValue Value>
struct SqlEdge<Value> {
  static Value Load(const void* source, std::size_t size, const Format&) { return {source, size}; }
};

// A SqlData holds an interval as the fields of its type, followed by the sign (see TDWInterval).
template <>
struct SqlEdge<IntervalFields> {
  static IntervalFields Load(const void* source, std::size_t, const Format& format);
  static void Store(IntervalFields value, const Format& format, void* target);
};

}  // namespace Kovra::Support
