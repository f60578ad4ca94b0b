#pragma once

#include <cstddef>
#include <cstdint>

namespace Kovra::Support {

// The buffer that a conversion writes to. If `data` is null, the conversion only computes the length. A
// negative length, which an application can set, is treated as 0.
struct TargetBuffer {
  constexpr TargetBuffer(void* buffer, std::int64_t length)
      : data(static_cast<std::byte*>(buffer)), capacity(length > 0 ? static_cast<std::size_t>(length) : 0) {}

  std::byte* data;
  std::size_t capacity;  // in bytes
};

}  // namespace Kovra::Support
