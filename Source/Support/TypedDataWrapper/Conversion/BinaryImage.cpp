/*
 * Copies an image only if it fits completely, and sets fullLength first, so that a call with a
 * null target yields the size.
 */
#include "Support/TypedDataWrapper/Conversion/BinaryImage.h"

namespace Kovra::Support {

Report PutImage(const BinaryImage& image, Room target, std::int64_t& fullLength) {
  fullLength = static_cast<std::int64_t>(image.GetSize());
  if (target.data == nullptr) return {};
  if (target.capacity < image.GetSize()) return MAKE_NUMERIC_OUT_OF_RANGE(2);
  std::memcpy(target.data, image.GetData(), image.GetSize());
  return {};
}

}  // namespace Kovra::Support
