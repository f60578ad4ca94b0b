#pragma once

#include <cstddef>
#include <cstdint>

namespace Kovra::Support {

// The first half of the published hash function's result; the seed itself for a null pointer.
std::uint64_t MurmurHash3_x64_128(const void* data, std::size_t length, std::uint32_t seed);

}  // namespace Kovra::Support
