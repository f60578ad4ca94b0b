/*
 * Hashes a byte buffer in 16-byte blocks into two 64-bit halves that are mixed with each other,
 * and returns the first half. The order of the steps determines the hash, so reordering them
 * changes the results.
 */
#include "Support/TypedDataWrapper/MurmurHash3.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace Kovra::Support {

namespace {

constexpr std::uint64_t kFactor1 = 0x87c37b91114253d5;
constexpr std::uint64_t kFactor2 = 0x4cf5ad432745937f;

constexpr std::uint64_t Avalanche(std::uint64_t half) {
  half = (half ^ half >> 33) * 0xff51afd7ed558ccd;
  half = (half ^ half >> 33) * 0xc4ceb9fe1a85ec53;
  return half ^ half >> 33;
}

}  // namespace

std::uint64_t MurmurHash3_x64_128(const void* data, std::size_t length, std::uint32_t seed) {
  if (!data) return seed;
  const char* bytes = static_cast<const char*>(data);
  std::uint64_t h1 = seed;
  std::uint64_t h2 = seed;
  for (std::size_t at = 0; at < length; at += 16) {
    std::uint64_t block[2] = {};
    const std::size_t size = std::min<std::size_t>(length - at, 16);
    // A short last block is padded with zeros and skips the rotate-and-add steps below. A length
    // of 20 gives one full block and one of 4 bytes.
    std::memcpy(block, bytes + at, size);
    h1 ^= std::rotl(block[0] * kFactor1, 31) * kFactor2;
    if (size == 16) h1 = (std::rotl(h1, 27) + h2) * 5 + 0x52dce729;
    h2 ^= std::rotl(block[1] * kFactor2, 33) * kFactor1;
    if (size == 16) h2 = (std::rotl(h2, 31) + h1) * 5 + 0x38495ab5;
  }
  // Mixing in the length distinguishes inputs that differ only in trailing zero bytes within the
  // padded block.
  h1 ^= length;
  h2 ^= length;
  h1 += h2;
  h2 += h1;
  h1 = Avalanche(h1);
  h2 = Avalanche(h2);
  return h1 + h2;
}

}  // namespace Kovra::Support
