/*
 * Turns binary images back into values and copies finished images to application buffers. Each
 * decoder compares the image size with the exact size its type needs before it reads, because
 * ImageReader advances without a bounds check. Fields must be taken in the order in which the
 * BinaryImage constructors append them.
 */
#include "Support/TypedDataWrapper/Conversion/Rules/BinaryImage.h"

namespace Kovra::Support {
namespace {

// The 32-bit fraction takes 4 bytes, and the hour, minute and second together take the other 6.
constexpr std::size_t kTimeImageSize = 10;
// The four data fields take 16 bytes, and the validity flag is appended as a 32-bit integer: 16 +
// 4 = 20.
constexpr std::size_t kGuidImageSize = 20;

// Reads the fields of a binary image in order.
class ImageReader {
 public:
  ImageReader(const Bytes& image) : m_next(static_cast<const std::byte*>(image.data)) {}

  template <class T>
  void Take(T& field) {
    // An image may start at any address, so the field is copied instead of being read through a
    // cast pointer.
    std::memcpy(&field, m_next, sizeof(field));
    m_next += sizeof(field);
  }
  // Reads a flag byte, and reports an error unless it is 0 or 1.
  Report TakeFlag(bool& flag) {
    // In interval and GUID images this is the lowest byte of a 32-bit flag, which comes first in
    // little-endian order. The position doesn't advance, so a flag must be the last field taken.
    flag = *m_next == std::byte(1);
    return *m_next <= std::byte(1) ? Report() : MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection);
  }

 private:
  const std::byte* m_next;
};

}  // namespace

Report Convert(const Bytes& image, const Format&, Bit& out) {
  if (image.size != 1) return MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection);
  bool isSet = false;
  const Report report = ImageReader(image).TakeFlag(isSet);
  out.value = isSet;
  return report;
}

Report Convert(const Bytes& image, const Format&, TDWExactNumericType& out) {
  constexpr std::size_t kSize = TDWExactNumericType::kBinarySize;
  if (image.size != kSize) return MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection);
  out = TDWExactNumericType::FromBinary(
      std::span<const std::byte, kSize>(static_cast<const std::byte*>(image.data), kSize));
  return out.IsValid() ? Report() : MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection);
}

Report Convert(const Bytes& image, const Format&, TDWTime& out) {
  if (image.size != kTimeImageSize) return MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection);
  ImageReader reader(image);
  reader.Take(out.hour);
  reader.Take(out.minute);
  reader.Take(out.second);
  reader.Take(out.fraction);
  return {};
}

Report Convert(const Bytes& image, const Format& format, IntervalFields& out) {
  const IntervalFormat& interval = format.targetInterval;
  // The extra element is the sign, which follows the fields. YEAR TO MONTH has two fields, so its
  // image has (2 + 1) * 4 = 12 bytes.
  if (image.size != (interval.GetFieldCount() + 1) * sizeof(std::uint32_t))
    return MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection);
  ImageReader reader(image);
  for (IntervalField field = interval.GetLeading(); field <= interval.GetLast(); field = GetNextField(field))
    reader.Take(out[field]);
  return reader.TakeFlag(out.isNegative);
}

Report Convert(const Bytes& image, const Format&, TDWGuid& out) {
  if (image.size != kGuidImageSize) return MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection);
  ImageReader reader(image);
  reader.Take(out.Data1);
  reader.Take(out.Data2);
  reader.Take(out.Data3);
  reader.Take(out.Data4);
  return reader.TakeFlag(out.isValid);
}

Report PutImage(const BinaryImage& image, TargetBuffer target, std::int64_t& fullLength) {
  // The length is set before the checks, so the caller learns the required size even without a
  // buffer or with one that is too small.
  fullLength = static_cast<std::int64_t>(image.GetSize());
  if (target.data == nullptr) return {};
  if (target.capacity < image.GetSize()) return MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection);
  std::memcpy(target.data, image.GetData(), image.GetSize());
  return {};
}

}  // namespace Kovra::Support
