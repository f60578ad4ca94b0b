#pragma once

#include <cstddef>
#include <cstring>

#include "Support/TypedDataWrapper/Conversion/Edges/TargetBuffer.h"
#include "Support/TypedDataWrapper/Conversion/Rules/Format.h"
#include "Support/TypedDataWrapper/Conversion/Rules/PlainValues.h"
#include "Support/TypedDataWrapper/TDWDateTime.h"
#include "Support/TypedDataWrapper/TDWExactNumericType.h"
#include "Support/TypedDataWrapper/TDWGuid.h"

namespace Kovra::Support {

// The bytes that represent a fixed-size value in a SQL_C_BINARY buffer: its fields in order, little-endian,
// with zeros as padding.
class BinaryImage {
 public:
  // Integers, floating-point numbers, dates and timestamps use their in-memory representation.
  template <class T>
  BinaryImage(const T& value, const Format&) {
    static_assert(std::has_unique_object_representations_v<T> || std::is_floating_point_v<T>);
    Append(value);
  }
  BinaryImage(const TDWExactNumericType& value, const Format&) { Append(value.ToBinary()); }
  BinaryImage(const TDWTime& value, const Format&) {
    Append(value.hour);
    Append(value.minute);
    Append(value.second);
    Append(value.fraction);
  }
  BinaryImage(const TDWGuid& value, const Format&) {
    Append(value.Data1);
    Append(value.Data2);
    Append(value.Data3);
    Append(value.Data4);
    Append(std::uint32_t{value.isValid});
  }
  BinaryImage(const IntervalFields& value, const Format& format) {
    const IntervalFormat& interval = format.sourceInterval;
    for (IntervalField field = interval.GetLeading(); field <= interval.GetLast();
         field = GetNextField(field))
      Append(value[field]);
    Append(std::uint32_t{value.isNegative});
  }

  const std::byte* GetData() const { return m_bytes; }
  std::size_t GetSize() const { return m_size; }

 private:
  template <class T>
  void Append(const T& field) {
    std::memcpy(m_bytes + m_size, &field, sizeof(field));
    m_size += sizeof(field);
  }

  std::byte m_bytes[TDWExactNumericType::kBinarySize];
  std::size_t m_size = 0;
};

// The Convert overloads below decode a binary image. They report an out-of-range error if the image has the
// wrong size or an invalid bit pattern.
template <class T>
Report Convert(const Bytes& image, const Format&, T& out) {
  if (image.size != sizeof(out)) return MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection);
  out = LoadAs<T>(image.data);
  return {};
}
Report Convert(const Bytes& image, const Format& format, Bit& out);
Report Convert(const Bytes& image, const Format& format, TDWExactNumericType& out);
Report Convert(const Bytes& image, const Format& format, TDWTime& out);
Report Convert(const Bytes& image, const Format& format, IntervalFields& out);
Report Convert(const Bytes& image, const Format& format, TDWGuid& out);

// Copies an image to an application's buffer. An image that doesn't fit is rejected, never truncated.
Report PutImage(const BinaryImage& image, TargetBuffer target, std::int64_t& fullLength);

}  // namespace Kovra::Support
