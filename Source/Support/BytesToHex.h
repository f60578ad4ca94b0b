#pragma once

#include <cstddef>
#include <cstdint>

namespace Kovra::Support {

// Writes two uppercase hexadecimal digits for each byte, without a terminator. `out` must hold 2 * `count`
// characters. If `reversed` is true, the last byte is written first.
inline void BytesToHex(const void* bytes, std::size_t count, char* out, bool reversed = false) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint8_t byte = static_cast<const std::uint8_t*>(bytes)[reversed ? count - 1 - i : i];
    *out++ = kDigits[byte >> 4];
    *out++ = kDigits[byte & 0xF];
  }
}

}  // namespace Kovra::Support
