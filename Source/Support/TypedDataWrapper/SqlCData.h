#pragma once

#include <cstddef>
#include <cstdint>

#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"

namespace Kovra::Support {

// The application's side of a conversion: a pointer to its buffer, the buffer's C type, and the length and
// null flag of the value. It doesn't own the buffer and never allocates, so each user keeps its own instance
// and calls Reset to reuse it. Not thread-safe.
class SqlCData {
 public:
  // The factory must outlive the object.
  SqlCData(const SqlCTypeMetadataFactory& factory, const SqlCTypeMetadata& metadata)
      : m_factory(&factory), m_metadata(metadata) {}
  SqlCData(const SqlCTypeMetadataFactory& factory, std::int16_t cType)
      : SqlCData(factory, factory.CreateNewSqlCTypeMetadata(cType)) {}

  // Changes the C type, restores that type's defaults and clears the data pointer. GetLength is unaffected.
  void Reset(std::int16_t cType) {
    if (cType == m_metadata.GetCType())
      m_factory->ResetTypeDefaults(m_metadata);
    else
      m_metadata = m_factory->CreateNewSqlCTypeMetadata(cType);
    m_data = nullptr;
    m_convertedLength = 0;
    m_isNull = false;
  }

  SqlCTypeMetadata& GetMetadata() { return m_metadata; }
  const SqlCTypeMetadata& GetMetadata() const { return m_metadata; }

  // Returns the address of the value in the application's buffer. If it is null, a conversion to this object
  // only computes the length.
  std::byte* GetValue() const { return m_data; }
  void SetDataPointer(void* data) { m_data = static_cast<std::byte*>(data); }

  // Returns the length in bytes of an input value that the application supplied.
  std::size_t GetLength() const { return m_length; }
  void SetLength(std::size_t length) { m_length = length; }

  // Returns the full length in bytes of the last converted value, even if the value was truncated.
  std::size_t GetConvertedLength() const { return m_convertedLength; }
  void SetConvertedLength(std::size_t length) { m_convertedLength = length; }
  bool IsNull() const { return m_isNull; }
  void SetNull(bool isNull) { m_isNull = isNull; }

 private:
  const SqlCTypeMetadataFactory* m_factory;
  SqlCTypeMetadata m_metadata;
  std::byte* m_data = nullptr;
  std::size_t m_length = 0;
  std::size_t m_convertedLength = 0;
  bool m_isNull = false;
};

}  // namespace Kovra::Support
