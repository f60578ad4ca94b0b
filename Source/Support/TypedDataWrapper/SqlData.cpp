/*
 * Stores SQL values in one of three ways: inside the object, in an owned buffer or in an attached
 * one. The factory offers the metadata to the data source first, and otherwise uses the TDWType as
 * an index into a table of creator functions. Each subclass maintains the base class's buffer
 * pointer and length, so callers read a value the same way wherever it is stored.
 */
#include "Support/TypedDataWrapper/SqlData.h"

#include <algorithm>
#include <array>
#include <string>
#include <type_traits>
#include <utility>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/SqlValueTypes.h"

namespace Kovra::Support {
namespace {

// Stores a fixed-size value inside the object.
template <class T>
class SqlFixedLengthType final : public SqlData {
 public:
  explicit SqlFixedLengthType(const SqlTypeMetadata& metadata) : SqlData(metadata) {
    // The pointer refers to the object itself, so it would dangle in a copy; SqlData deletes its
    // copy operations.
    m_buffer = &m_value;
    m_length = sizeof(T);
  }

 private:
  T m_value{};
};

// Points at a buffer of the data source, so that a result set can expose its values without copying them.
class SqlVarLengthAttachedType final : public SqlData {
 public:
  explicit SqlVarLengthAttachedType(const SqlTypeMetadata& metadata) : SqlData(metadata) {}

  void SetLength(std::size_t) override {
    KOVRA_THROW(InvalidOperationException(QK_ERR_INVALID_OPR,
                                          {u"SetLength", u"SqlData.cpp", std::to_string(__LINE__)}));
  }
  void AttachBuffer(void* buffer, std::size_t length) override {
    m_buffer = buffer;
    m_length = length;
  }
};

// Owns a buffer that never shrinks. A small buffer grows by doubling, and a large one to the exact size
// requested.
class SqlVarLengthOwnedType final : public SqlData {
 public:
  explicit SqlVarLengthOwnedType(const SqlTypeMetadata& metadata) : SqlData(metadata) {
    // The declared length is only a first guess, capped so that a column declared as very long
    // doesn't reserve it all up front.
    Allocate(std::min(metadata.GetLength(), kMaxFirstCapacity));
  }

  void SetLength(std::size_t length) override {
    if (length > m_capacity) Allocate(GetNextCapacity(length));
    m_length = length;
  }

 private:
  static constexpr std::size_t kMaxFirstCapacity = 256;
  static constexpr std::size_t kExactGrowthThreshold = 65'536;

  std::size_t GetNextCapacity(std::size_t length) const {
    if (length >= kExactGrowthThreshold) return length;
    // Starts from at least 1, because doubling 0 would loop forever. From a capacity of 100, a
    // request for 300 gives 400, while one for 70,000 returns exactly 70,000 above.
    std::size_t capacity = std::max<std::size_t>(m_capacity, 1);
    while (capacity < length) capacity *= 2;
    return capacity;
  }

  void Allocate(std::size_t capacity) {
    // The new bytes are uninitialized. If the allocation throws, the old buffer and capacity
    // remain in place.
    m_storage = std::make_unique_for_overwrite<std::byte[]>(capacity);
    m_buffer = m_storage.get();
    m_capacity = capacity;
  }

  std::unique_ptr<std::byte[]> m_storage;
  std::size_t m_capacity = 0;
};

template <class T>
std::unique_ptr<SqlData> MakeSqlData(const SqlTypeMetadata& metadata) {
  if constexpr (!std::is_same_v<T, Text> && !std::is_same_v<T, Bytes>)
    return std::make_unique<SqlFixedLengthType<T>>(metadata);
  else if (metadata.IsAttached())
    return std::make_unique<SqlVarLengthAttachedType>(metadata);
  else
    return std::make_unique<SqlVarLengthOwnedType>(metadata);
}

// Entry i creates the object for type TDW_SQL_CHAR + i. The static_assert next to SqlValueTypes
// checks only the number of entries, so the order of the tuple and of TDWType must be kept in step
// by hand.
constexpr auto kSqlDataCreators = []<std::size_t... I>(std::index_sequence<I...>) {
  return std::array{&MakeSqlData<std::tuple_element_t<I, SqlValueTypes>>...};
}
(std::make_index_sequence<std::tuple_size_v<SqlValueTypes>>());

}  // namespace

void SqlData::AttachBuffer(void*, std::size_t) {
  KOVRA_THROW(InvalidOperationException(QK_ERR_INVALID_OPR,
                                        {u"AttachBuffer", u"SqlData.cpp", std::to_string(__LINE__)}));
}

std::unique_ptr<SqlData> SqlDataFactory::CreateNewSqlData(const SqlTypeMetadata& metadata) const {
  if (auto custom = CreateNewCustomSqlData(metadata)) return custom;
  const TDWType type = metadata.GetTDWType();
  if (type < TDW_SQL_CHAR || type > TDW_SQL_GUID)
    KOVRA_THROW(SupportException(QK_ERR_INVALID_SQL_TDW_TYPE, {std::to_string(type)}));
  return kSqlDataCreators[type - TDW_SQL_CHAR](metadata);
}

}  // namespace Kovra::Support
