#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <protozero/pbf_reader.hpp>
#include <span>
#include <string_view>
#include <vector>

#include "DrillClient/DrillClient.h"

namespace Drill {

/// The server's description of a vector. A column of a batch is a vector, and a vector may consist of others.
struct VectorDefinition {
  FieldMetadata metadata;
  std::string_view message;  ///< the whole description, with those of the vector's children
  std::int32_t valueCount = 0, bufferLength = 0;

  /// Returns false if the vector has neither values nor a buffer. The server sends such a vector for a column
  /// that the current file lacks, even if the batch has rows.
  bool isWritten() const { return valueCount != 0 || bufferLength != 0; }
};
VectorDefinition ReadDefinition(std::string_view message);

/// Returns the vectors that make up a vector, one after the other, with their parts of its buffer.
class ChildReader {
 public:
  struct Child {
    VectorDefinition definition;
    std::span<char> bytes;
  };

  ChildReader(const VectorDefinition& parent, std::span<char> bytes)
      : m_reader(parent.message.data(), parent.message.size()), m_bytes(bytes) {}
  /// Returns the next child, or nullopt after the last one.
  std::optional<Child> next();
  /// Returns the next child. Throws a DamagedMessage if there is none.
  Child require();
  /// Returns the part of the buffer that is behind the last returned child.
  std::span<char> getRest() const { return m_bytes; }

 private:
  protozero::pbf_reader m_reader;
  std::span<char> m_bytes;
};

/// Takes the first `size` bytes off a buffer and returns them. Throws a DamagedMessage if it is shorter.
std::span<char> TakeFront(std::span<char>& bytes, std::size_t size);

/// Owns arrays that vectors point into.
class ArrayStore {
 public:
  template <class T>
  T* allocate(std::size_t count) {
    return reinterpret_cast<T*>(
        m_arrays.emplace_back(std::make_unique_for_overwrite<char[]>(count * sizeof(T))).get());
  }

 private:
  std::vector<std::unique_ptr<char[]>> m_arrays;
};

/// Copies `count` + 1 offsets, because they may be unaligned in the message. Returns null if they decrease,
/// and throws a DamagedMessage if there are fewer.
const std::uint32_t* ReadOffsets(std::span<const char> bytes, std::size_t count, ArrayStore& store);

/// Returns the arrays of a vector without nested values. Throws a DamagedMessage if they hold fewer than
/// `count` values, and a DrillClientError if the server has overwritten some of them. The values keep their
/// encoding, so those of a BIT vector are packed. `nulls` is null if the vector is required.
ValueVector::Arrays ReadArrays(const VectorDefinition& vector, std::span<char> bytes, std::size_t count,
                               ArrayStore& store);

}  // namespace Drill
