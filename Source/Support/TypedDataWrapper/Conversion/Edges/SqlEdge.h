#pragma once

#include <cstddef>
#include <cstring>

#include "Support/TypedDataWrapper/Conversion/Rules/Format.h"
#include "Support/TypedDataWrapper/Conversion/Rules/PlainValues.h"

namespace Kovra::Support {

// How the buffer of a SqlData holds a plain value. `size` is that of text and bytes, which SqlStore.h stores;
// other values have their own.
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

// The fields that the type has, one after the other, and the sign.
template <>
struct SqlEdge<IntervalFields> {
  static IntervalFields Load(const void* source, std::size_t, const Format& format);
  static void Store(IntervalFields value, const Format& format, void* target);
};

}  // namespace Kovra::Support
