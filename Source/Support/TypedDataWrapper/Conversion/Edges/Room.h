#pragma once

#include <cstddef>
#include <cstdint>

namespace Kovra::Support {

// Where a conversion writes. Without data it only measures. A negative length, which applications can set, is
// no room at all.
struct Room {
  constexpr Room(void* buffer, std::int64_t length)
      : data(static_cast<std::byte*>(buffer)), capacity(length > 0 ? static_cast<std::size_t>(length) : 0) {}

  std::byte* data;
  std::size_t capacity;  // in bytes
};

}  // namespace Kovra::Support
