#pragma once

#include <cstddef>
#include <cstdint>

namespace Kovra::Support {

// Returns the first 64 bits of the 128-bit MurmurHash3 (x64 variant), or `seed` if `data` is null.
std::uint64_t MurmurHash3_x64_128(const void* data, std::size_t length, std::uint32_t seed);

}  // namespace Kovra::Support
