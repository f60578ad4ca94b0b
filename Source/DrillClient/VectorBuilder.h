#pragma once

#include <cstdint>
#include <cstring>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "DrillClient/DrillClient.h"

namespace Drill {

/// Builds a ValueVector by appending values. It isn't thread-safe.
class VectorBuilder {
 public:
  /// Reserves memory for `rows` values and, for a variable-width type, for `bytes` bytes of data. The buffers
  /// grow when needed.
  ///
  /// The memory is zeroed on purpose. It was probably last used by the thread that read the previous batch,
  /// and zeroing loads it into this core's cache in one pass. Otherwise the cache misses in append() take
  /// about a quarter of the time needed to read a table.
  explicit VectorBuilder(MinorType type, std::size_t rows = 0, std::size_t bytes = 0)
      : m_type(type), m_width(GetValueWidth(type)), m_nulls(rows) {
    m_nulls.clear();
    if (m_width == 0) {
      m_offsets.resize(rows + 1);
      m_offsets.resize(1);
    }
    m_capacity = m_width == 0 ? bytes : rows * m_width;
    m_data = std::make_unique<char[]>(m_capacity);
  }

  std::size_t size() const { return m_nulls.size(); }
  std::size_t getDataSize() const { return m_size; }

  void append(std::string_view value) {
    char* const place = extend(value.size());
    if (!value.empty()) std::memcpy(place, value.data(), value.size());
    finish(0);
  }
  void appendNull() {
    if (m_width != 0) std::memset(extend(m_width), 0, m_width);
    finish(1);
  }

  /// Returns a vector with the appended values. The builder is left in a moved-from state.
  ValueVector take() {
    const auto memory = std::make_shared<const VectorBuilder>(std::move(*this));
    return {memory->m_type,
            memory->size(),
            {memory->m_data.get(), memory->m_offsets.data(), memory->m_nulls.data()},
            memory};
  }

 private:
  char* extend(std::size_t size) {
    if (m_capacity - m_size < size) reserve(2 * m_capacity + size);
    m_size += size;
    return m_data.get() + m_size - size;
  }
  // Unlike the constructor, this function doesn't zero the new memory. Up to half of it may remain unused,
  // and zeroing would make the operating system provide memory for that half, too.
  void reserve(std::size_t capacity) {
    auto data = std::make_unique_for_overwrite<char[]>(capacity);
    if (m_size != 0) std::memcpy(data.get(), m_data.get(), m_size);
    m_data = std::move(data);
    m_capacity = capacity;
  }
  void finish(std::uint8_t null) {
    m_nulls.push_back(null);
    if (m_width == 0) m_offsets.push_back(static_cast<std::uint32_t>(m_size));
  }

  MinorType m_type;
  std::size_t m_width;
  std::unique_ptr<char[]> m_data;
  std::size_t m_size = 0, m_capacity = 0;
  std::vector<std::uint32_t> m_offsets{0};
  std::vector<std::uint8_t> m_nulls;
};

}  // namespace Drill
