#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <exception>
#include <span>

#include "Support/EncodingType.h"
#include "Support/OwningPtr.h"
#include "Support/PlatformAbstraction/ICU/StreamConverter.h"
#include "Support/TypedDataWrapper/Conversion/Edges/Room.h"
#include "Support/TypedDataWrapper/Conversion/Rules/Report.h"

namespace Kovra::Support {

class TypeMetadata;

// Writes text and bytes into buffers: copied, re-encoded, or bytes as pairs of hexadecimal digits. A value
// goes into one buffer, of which the rest is lost, or piece by piece into as many as it takes. Used by one
// thread at a time.
class DataWriter {
 public:
  // Both must be text or bytes. Text for the application has a terminator in every buffer, a data source's
  // none.
  DataWriter(const TypeMetadata& source, const TypeMetadata& target);

  // The most bytes that a value of that size can take, without a terminator.
  std::size_t GetMaxLength(std::size_t size) const;

  // Writes as much of the value as there is room for. `fullLength` is that of the whole value in bytes,
  // without a terminator. Throws an ErrorException for text that is broken.
  Report WriteWhole(const void* data, std::size_t size, Room target, std::int64_t& fullLength) {
    if (!CanCopyAtOnce(size, target)) return ConvertWhole(data, size, target, fullLength);
    fullLength = static_cast<std::int64_t>(size);
    CopyAtOnce(data, size, target);
    return {};
  }

  // The length of the whole value in bytes, without a terminator.
  std::size_t Measure(const void* data, std::size_t size);

  struct Piece {
    std::size_t length;  // in bytes, without the terminator
    bool hasMore;
  };
  // Starts a value, whose bytes must stay until it has been written, and writes its first part. Applications
  // take every part but the last as filling their buffer, so a character that meets the end of the buffer is
  // divided between two parts.
  Piece WriteFirstPart(const void* data, std::size_t size, Room target) {
    if (CanCopyAtOnce(size, target)) {
      CopyAtOnce(data, size, target);
      return {size, false};
    }
    Start(data, size);
    return WriteNextPart(target);
  }
  // Continues a value that has more. After malformed text every further call throws the same error.
  Piece WriteNextPart(Room target);

  // Writes as much of a value as there is room for. Any number of threads may do so at once, and
  // measure, unless the writer re-encodes.
  Piece WriteFirst(const void* data, std::size_t size, Room target);

 private:
  enum class Kind : std::uint8_t { Copy, Hex, Recode };

  // The shortcut for nearly all values: bytes that need no conversion, and fit with their terminator.
  bool CanCopyAtOnce(std::size_t size, Room target) const {
    return m_copiesBytes && size < target.capacity && target.data != nullptr;
  }
  void CopyAtOnce(const void* data, std::size_t size, Room target) const {
    if (m_isTerminated) target.data[size] = std::byte();
    std::memcpy(target.data, data, size);
  }

  bool HasRoomForTerminator(Room target) const { return !m_isTerminated || target.capacity >= m_unitSize; }
  // The bytes for text, or for as many bytes as there are.
  std::size_t GetRoom(Room target) const {
    const std::size_t capacity = target.capacity & ~(m_unitSize - 1);
    return m_isTerminated && capacity > 0 ? capacity - m_unitSize : capacity;
  }
  void Terminate(std::byte* end, Room target) const {
    if (!m_isTerminated || target.capacity < m_unitSize) return;
    for (std::size_t i = 0; i < m_unitSize; ++i) end[i] = std::byte();
  }
  std::size_t Copy(std::span<const std::byte> data, Room target) const {
    const std::size_t length = std::min(GetRoom(target), data.size());
    if (length > 0) std::memcpy(target.data, data.data(), length);
    Terminate(target.data + length, target);
    return length;
  }

  void Start(const void* data, std::size_t size);
  bool HasMore() const { return !m_rest.empty() || !m_divided.empty(); }
  Report ConvertWhole(const void* data, std::size_t size, Room target, std::int64_t& fullLength);
  std::size_t MeasureRest();
  Piece Write(Room target, bool fillsTarget);
  std::size_t WriteConverted(std::byte* target, std::size_t room, bool fillsTarget);
  std::size_t Convert(std::byte* target, std::size_t room);
  bool RecodeAtOnce(Room target, std::size_t& length);
  std::size_t Recode(std::byte* target, std::size_t room);
  std::size_t WriteDigits(std::byte* target, std::size_t room);
  std::size_t PutDigits(std::span<const std::byte> bytes, std::byte* target, std::size_t room) const;
  std::size_t TakeDivided(std::byte* target, std::size_t room);

  Kind m_kind = Kind::Copy;
  bool m_copiesBytes = true;  // Kind::Copy with code units of one byte
  bool m_isTerminated;
  EncodingType m_sourceEncoding;
  EncodingType m_encoding;  // of the target, like the next one
  std::size_t m_unitSize = 1;
  std::size_t m_sourceUnitSize = 1;  // half a code unit is no text
  std::span<const std::byte> m_rest;

  bool m_isUntouched = false;               // nothing of the value has been written
  Transcoder m_transcoder = nullptr;        // for values that need no pieces, if there is one
  OwningPtr<IStreamConverter> m_converter;  // has the rest of what is re-encoded
  std::exception_ptr m_error;               // that it met
  std::span<const std::byte> m_divided;     // converted bytes in m_buffer that belong to the next part
  std::byte m_buffer[64];
};

}  // namespace Kovra::Support
