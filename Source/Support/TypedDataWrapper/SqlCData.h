#pragma once

#include <cstddef>
#include <cstdint>

#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"

namespace Kovra::Support {

// The application's side of a conversion: its buffer, the buffer's type, and what was converted. Allocates
// nothing, so whoever needs one has one of his own and resets it for the next type. One thread at a time.
class SqlCData {
 public:
  // The factory must outlive the object.
  SqlCData(const SqlCTypeMetadataFactory& factory, const SqlCTypeMetadata& metadata)
      : m_factory(&factory), m_metadata(metadata) {}
  SqlCData(const SqlCTypeMetadataFactory& factory, std::int16_t cType)
      : SqlCData(factory, factory.CreateNewSqlCTypeMetadata(cType)) {}

  // Makes it an object of that C type without a buffer. The length stays.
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

  // Where the value lies in the application's buffer. Without it, conversions to this object only say how
  // long the value is.
  std::byte* GetValue() const { return m_data; }
  void SetDataPointer(void* data) { m_data = static_cast<std::byte*>(data); }

  // The bytes of a value that comes from the application.
  std::size_t GetLength() const { return m_length; }
  void SetLength(std::size_t length) { m_length = length; }

  // What the last conversion to this object produced: the whole value's length, even if less was written.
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
