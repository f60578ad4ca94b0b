#pragma once

#include <cstddef>
#include <cstring>

#include "Support/TypedDataWrapper/Conversion/Edges/Room.h"
#include "Support/TypedDataWrapper/Conversion/Rules/Format.h"
#include "Support/TypedDataWrapper/Conversion/Rules/PlainValues.h"
#include "Support/TypedDataWrapper/TDWDateTime.h"
#include "Support/TypedDataWrapper/TDWExactNumericType.h"
#include "Support/TypedDataWrapper/TDWGuid.h"

namespace Kovra::Support {

// A value of fixed size as SQL_C_BINARY gives it: its fields one after the other, the least significant byte
// first, and zeros where a field leaves a gap.
class BinaryImage {
 public:
  // Numbers, dates and timestamps: as they are in memory.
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

// Reads the image of a value. Its size must be that of the value, and bits without a meaning are refused.
template <class T>
Report Convert(const Bytes& image, const Format&, T& out) {
  if (image.size != sizeof(out)) return MAKE_NUMERIC_OUT_OF_RANGE(2);
  out = LoadAs<T>(image.data);
  return {};
}
Report Convert(const Bytes& image, const Format& format, Bit& out);
Report Convert(const Bytes& image, const Format& format, TDWExactNumericType& out);
Report Convert(const Bytes& image, const Format& format, TDWTime& out);
Report Convert(const Bytes& image, const Format& format, IntervalFields& out);
Report Convert(const Bytes& image, const Format& format, TDWGuid& out);

// Copies an image, which is no use unless it is whole.
Report PutImage(const BinaryImage& image, Room target, std::int64_t& fullLength);

}  // namespace Kovra::Support
