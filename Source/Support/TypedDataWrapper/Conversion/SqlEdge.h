#pragma once

#include <cstddef>
#include <cstring>

#include "Support/TypedDataWrapper/Conversion/Format.h"
#include "Support/TypedDataWrapper/Conversion/PlainValues.h"

namespace Kovra::Support {

// How the buffer of a SqlData holds a plain value. `size` is that of text and bytes; other values have their
// own.
template <class Value>
struct SqlEdge {
  static Value Load(const void* source, std::size_t, const Format&) {
    Value value;
    std::memcpy(static_cast<void*>(&value), source, sizeof(value));
    return value;
  }
};

template <class Value>
requires(std::same_as<Value, Text> || std::same_as<Value, Bytes>) struct SqlEdge<Value> {
  static Value Load(const void* source, std::size_t size, const Format&) { return {source, size}; }
};

// The fields that the type has, one after the other, and the sign.
template <>
struct SqlEdge<IntervalFields> {
  static IntervalFields Load(const void* source, std::size_t, const Format& format);
};

}  // namespace Kovra::Support
