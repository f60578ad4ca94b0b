#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <mutex>
#include <string>
#include <vector>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/PlatformAbstraction/ICU/IcuConverter.h"
#include "Support/Tools/NeverDestroyed.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support::WideStringConverter {
namespace {

// Opening a converter is expensive, so they are kept for the next text of their encoding.
struct ConverterPool {
  std::mutex mutex;
  std::vector<IcuConverter> converters;
};

// A converter for the duration of a call; it goes back to its pool clean.
class PooledConverter {
 public:
  explicit PooledConverter(EncodingType encoding) : m_pool(GetPool(encoding)) {
    {
      const std::lock_guard lock(m_pool.mutex);
      if (!m_pool.converters.empty()) {
        m_converter = std::move(m_pool.converters.back());
        m_pool.converters.pop_back();
      }
    }
    if (!m_converter) m_converter = OpenIcuConverter(encoding);
  }
  ~PooledConverter() {
    ucnv_reset(m_converter.get());
    const std::lock_guard lock(m_pool.mutex);
    m_pool.converters.push_back(std::move(m_converter));
  }
  PooledConverter(const PooledConverter&) = delete;
  PooledConverter& operator=(const PooledConverter&) = delete;

  UConverter* Get() const { return m_converter.get(); }

 private:
  static ConverterPool& GetPool(EncodingType encoding) {
    static NeverDestroyed<std::array<ConverterPool, kEncodingCount>> pools;
    return pools->at(static_cast<std::size_t>(encoding));
  }

  ConverterPool& m_pool;
  IcuConverter m_converter;
};

// ICU refuses longer pieces.
constexpr std::size_t kMaxPiece = 1 << 28;

std::u16string DecodeWithIcu(const char* source, std::size_t length, EncodingType encoding) {
  const PooledConverter converter(encoding);
  const char* const end = source + length;
  std::u16string text;
  text.reserve(length / EncodingTraits::GetCodeUnitSize(encoding));
  for (UErrorCode status = U_BUFFER_OVERFLOW_ERROR; status == U_BUFFER_OVERFLOW_ERROR || source < end;) {
    char16_t piece[1024];
    char16_t* target = piece;
    const char* limit = source + std::min<std::size_t>(end - source, kMaxPiece);
    status = U_ZERO_ERROR;
    ucnv_toUnicode(converter.Get(), &target, std::end(piece), &source, limit, nullptr, limit == end, &status);
    text.append(piece, target);
    if (U_FAILURE(status) && status != U_BUFFER_OVERFLOW_ERROR) KOVRA_THROW(ProductException(u"ICUConvErr"));
  }
  return text;
}

EncodedLength EncodeWithIcu(std::u16string_view text, char* buffer, std::size_t capacity,
                            EncodingType encoding) {
  const PooledConverter converter(encoding);
  const char16_t* source = text.data();
  const char16_t* const end = source + text.size();
  EncodedLength length;
  for (UErrorCode status = U_BUFFER_OVERFLOW_ERROR; status == U_BUFFER_OVERFLOW_ERROR || source < end;) {
    char rest[1024];  // once the buffer is full the text is only measured
    const bool isFull = length.written == capacity;
    char* const start = isFull ? rest : buffer + length.written;
    char* const startLimit = isFull ? std::end(rest) : start + std::min(capacity - length.written, kMaxPiece);
    char* target = start;
    const char16_t* limit = source + std::min<std::size_t>(end - source, kMaxPiece);
    status = U_ZERO_ERROR;
    ucnv_fromUnicode(converter.Get(), &target, startLimit, &source, limit, nullptr, limit == end, &status);
    if (U_FAILURE(status) && status != U_BUFFER_OVERFLOW_ERROR) {
      KOVRA_THROW(ProductException(u"ICUConvErrNotRecog"));
    }
    if (!isFull) length.written += target - start;
    length.full += target - start;
  }
  return length;
}

// Where the byte lies that tells one single-byte character from another.
std::size_t GetLowByte(EncodingType encoding) {
  const bool isBigEndian = encoding == EncodingType::Utf16BE || encoding == EncodingType::Utf32BE;
  return isBigEndian ? EncodingTraits::GetCodeUnitSize(encoding) - 1 : 0;
}

template <class Unit>
std::size_t CountUnits(const void* bytes) {
  const char* start = static_cast<const char*>(bytes);  // which may lie at any address
  for (std::size_t n = 0;; ++n) {
    Unit unit;
    std::memcpy(&unit, start + n * sizeof unit, sizeof unit);
    if (unit == 0) return n * sizeof unit;
  }
}

}  // namespace

kovra_wstring ConvertToWString(const void* bytes, std::int64_t length, EncodingType encoding) {
  if (!bytes) return {};
  const std::size_t size = length == kNullTerminated ? GetNulTerminatedStringLength(bytes, encoding)
                                                     : std::max<std::int64_t>(length, 0);
  if (encoding == EncodingType::Utf16LE) {
    std::u16string text(size / 2, u'\0');
    std::memcpy(text.data(), bytes, text.size() * 2);
    return text;
  }
  return DecodeWithIcu(static_cast<const char*>(bytes), size, encoding);
}

EncodedLength ConvertFromWString(std::u16string_view text, void* buffer, std::size_t capacity,
                                 EncodingType encoding) {
  if (encoding == EncodingType::Utf16LE) {
    const std::size_t full = text.size() * 2;
    const std::size_t written = std::min(full, capacity / 2 * 2);
    std::copy_n(reinterpret_cast<const char*>(text.data()), written, static_cast<char*>(buffer));
    return {written, full};
  }
  return EncodeWithIcu(text, static_cast<char*>(buffer), capacity, encoding);
}

std::size_t GetEncodedLength(std::u16string_view text, EncodingType encoding) {
  if (encoding == EncodingType::Utf16LE) return text.size() * 2;
  return EncodeWithIcu(text, nullptr, 0, encoding).full;
}

std::size_t GetNulTerminatedStringLength(const void* bytes, EncodingType encoding) {
  switch (EncodingTraits::GetCodeUnitSize(encoding)) {
    case 2:
      return CountUnits<std::uint16_t>(bytes);
    case 4:
      return CountUnits<std::uint32_t>(bytes);
    default:
      return std::strlen(static_cast<const char*>(bytes));
  }
}

std::size_t GetMaxEncodedLength(std::u16string_view text, EncodingType encoding) {
  return GetEncodedLength(text, encoding);
}

bool WidenSingleByteText(std::string_view text, void* buffer, std::size_t capacity, EncodingType encoding,
                         bool addTerminator) {
  const std::size_t unitSize = EncodingTraits::GetCodeUnitSize(encoding);
  const std::size_t needed = (text.size() + addTerminator) * unitSize;
  const bool fits = needed <= capacity;
  char* const target = static_cast<char*>(buffer);
  std::fill_n(target, fits ? needed : capacity, '\0');
  if (!fits) return false;
  for (std::size_t i = 0, at = GetLowByte(encoding); i < text.size(); ++i, at += unitSize)
    target[at] = text[i];
  return true;
}

bool NarrowToSingleByteText(const void* bytes, std::size_t length, EncodingType encoding, char* buffer,
                            std::size_t capacity) {
  const std::size_t unitSize = EncodingTraits::GetCodeUnitSize(encoding);
  const std::size_t count = length / unitSize;
  if (capacity <= count) return false;
  const char* source = static_cast<const char*>(bytes);
  bool fits = true;
  for (std::size_t i = 0; i < count; ++i, source += unitSize) {
    buffer[i] = source[GetLowByte(encoding)];
    fits =
        fits && std::count(source, source + unitSize, '\0') >= static_cast<int>(unitSize) - (buffer[i] != 0);
  }
  buffer[count] = '\0';
  return fits;
}

}  // namespace Kovra::Support::WideStringConverter
