/*
 * Copies binary values into a caller's buffer. The full length is set first, so a null target just
 * measures; a fixed-size image is written whole or not at all, while PutBytes writes what fits.
 */
#include "Support/TypedDataWrapper/Conversion/SqlToC/BinaryImage.h"

#include <algorithm>
#include <cstdlib>

namespace Kovra::Support {

Report PutImage(const BinaryImage& image, Room target, std::int64_t& fullLength) {
  fullLength = static_cast<std::int64_t>(image.GetSize());
  if (target.data == nullptr) return {};
  if (target.capacity < image.GetSize()) return MAKE_NUMERIC_OUT_OF_RANGE(2);
  std::memcpy(target.data, image.GetData(), image.GetSize());
  return {};
}

Report PutBytes(const void* bytes, std::int64_t length, Room target, std::int64_t& fullLength) {
  fullLength = std::abs(length);
  if (target.data == nullptr) return {};
  const std::size_t written = std::min(static_cast<std::size_t>(fullLength), target.capacity);
  std::copy_n(static_cast<const std::byte*>(bytes), written, target.data);
  // A negative length stands for its absolute value but rules out a whole result: -5 with room for
  // 8 copies 5 bytes and reports a truncation.
  const bool isWhole = length >= 0 && static_cast<std::size_t>(length) == written;
  return isWhole ? Report() : MAKE_STRING_RIGHT_TRUNCATION();
}

}  // namespace Kovra::Support
