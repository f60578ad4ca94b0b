#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

#include "Support/EncodingType.h"
#include "Support/OwningPtr.h"
#include "Support/PlatformAbstraction/ICU/StreamConverter.h"
#include "Support/TypedDataWrapper/Conversion/Edges/TargetBuffer.h"
#include "Support/TypedDataWrapper/Conversion/Rules/Report.h"

namespace Kovra::Support {

class TypeMetadata;

// Writes character and binary data into buffers. Depending on the two types, it copies the data, re-encodes
// it, or formats bytes as hexadecimal digits. A value is either written to one buffer and truncated to fit,
// or written in parts as SQLGetData requires. Not thread-safe, except as noted for WritePrefix.
class DataWriter {
 public:
  // Both types must be character or binary types. Character data gets a null terminator in every buffer if
  // the target is a C type, and none if it is a SQL type.
  DataWriter(const TypeMetadata& source, const TypeMetadata& target);

  // Returns the maximum converted length in bytes of a value of `size` bytes, without a terminator. Stateful
  // encodings such as ISO-2022 can exceed it.
  std::size_t GetMaxLength(std::size_t size) const;

  // Writes as much of the value as fits and reports any truncation. Sets `fullLength` to the untruncated
  // length in bytes, without a terminator. Throws ErrorException if the data is invalid in its encoding.
  Report WriteWhole(const void* data, std::size_t size, TargetBuffer target, std::int64_t& fullLength) {
    if (!CanCopyAtOnce(size, target)) return ConvertWhole(data, size, target, fullLength);
    fullLength = static_cast<std::int64_t>(size);
    CopyAtOnce(data, size, target);
    return {};
  }

  // Returns the converted length of the whole value in bytes, without a terminator.
  std::size_t Measure(const void* data, std::size_t size);

  struct Part {
    std::size_t length;  // in bytes, without the terminator
    bool hasMore;
  };
  // Starts a new value and writes its first part. `data` must stay valid until the last part is written.
  // Throws ErrorException if any part of the value is invalid in its encoding. Applications assume that every
  // part but the last fills their buffer, so a character may be split between two parts.
  Part WriteFirstPart(const void* data, std::size_t size, TargetBuffer target) {
    if (CanCopyAtOnce(size, target)) {
      CopyAtOnce(data, size, target);
      return {size, false};
    }
    return StartParts(data, size, target);
  }
  // Writes the next part of the current value.
  Part WriteNextPart(TargetBuffer target);
  // Returns the converted length in bytes of what follows the part that was written last, without a
  // terminator. A value that is re-encoded in several parts is measured once, when its first part is written.
  std::size_t GetRestLength() const;

  // Writes as much of a value as fits, without measuring the rest. Unless the writer re-encodes, several
  // threads may call WritePrefix and Measure concurrently.
  Part WritePrefix(const void* data, std::size_t size, TargetBuffer target);

 private:
  enum class Kind : std::uint8_t { Copy, Hex, Recode };

  // Returns true if the fast path applies: the data needs no conversion and fits with its terminator.
  bool CanCopyAtOnce(std::size_t size, TargetBuffer target) const {
    return m_copiesBytes && size < target.capacity && target.data != nullptr;
  }
  void CopyAtOnce(const void* data, std::size_t size, TargetBuffer target) const {
    if (m_isTerminated) target.data[size] = std::byte();
    std::memcpy(target.data, data, size);
  }

  bool FitsTerminator(TargetBuffer target) const { return !m_isTerminated || target.capacity >= m_unitSize; }
  // Returns the number of bytes available for data: the capacity rounded down to whole code units, minus the
  // terminator.
  std::size_t GetAvailableBytes(TargetBuffer target) const {
    const std::size_t capacity = target.capacity & ~(m_unitSize - 1);
    return m_isTerminated && capacity > 0 ? capacity - m_unitSize : capacity;
  }
  void Terminate(std::byte* end, TargetBuffer target) const {
    if (!m_isTerminated || target.capacity < m_unitSize) return;
    for (std::size_t i = 0; i < m_unitSize; ++i) end[i] = std::byte();
  }
  std::size_t Copy(std::span<const std::byte> data, TargetBuffer target) const {
    const std::size_t length = std::min(GetAvailableBytes(target), data.size());
    if (length > 0) std::memcpy(target.data, data.data(), length);
    Terminate(target.data + length, target);
    return length;
  }

  std::span<const std::byte> GetSource(const void* data, std::size_t size) const;
  void Start(const void* data, std::size_t size);
  Part StartParts(const void* data, std::size_t size, TargetBuffer target);
  bool HasMore() const { return !m_rest.empty() || !m_carryOver.empty(); }
  Report ConvertWhole(const void* data, std::size_t size, TargetBuffer target, std::int64_t& fullLength);
  std::size_t MeasureRest();
  Part Write(TargetBuffer target, bool fillsTarget);
  std::size_t WriteConverted(std::byte* target, std::size_t available, bool fillsTarget);
  std::size_t Convert(std::byte* target, std::size_t available);
  bool RecodeAtOnce(TargetBuffer target, std::size_t& length);
  std::size_t Recode(std::byte* target, std::size_t available);
  std::size_t WriteDigits(std::byte* target, std::size_t available);
  std::size_t PutDigits(std::span<const std::byte> bytes, std::byte* target, std::size_t available) const;
  std::size_t TakeCarryOver(std::byte* target, std::size_t available);

  Kind m_kind = Kind::Copy;
  bool m_copiesBytes = true;  // Kind::Copy with code units of one byte
  bool m_isTerminated;
  EncodingType m_sourceEncoding;
  EncodingType m_encoding;            // the target's encoding
  std::size_t m_unitSize = 1;         // the size of the target's code units
  std::size_t m_sourceUnitSize = 1;   // the source's size must be a multiple of this
  std::span<const std::byte> m_rest;  // the source bytes that remain to be written

  bool m_isAtStart = false;                 // no part of the current value has been converted yet
  Transcoder m_transcoder = nullptr;        // re-encodes a whole value at once; may be null
  OwningPtr<IStreamConverter> m_converter;  // re-encodes a value in parts
  std::size_t m_recodedRest = 0;            // the result of GetRestLength if the writer re-encodes
  std::span<const std::byte> m_carryOver;   // converted bytes in m_buffer that belong to the next part
  std::byte m_buffer[64];
};

}  // namespace Kovra::Support
