#pragma once

#include <cstddef>
#include <memory>

#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::Support {

// Holds one SQL value: of a column's current row, or of a parameter. Fixed-size values live inside the
// holder, text and bytes in a buffer that it owns and reuses, or in one of the data source's that it only
// points at. Used by one thread at a time. To write text or bytes, set the length first, then take the
// buffer: growing may discard what was in it.
class SqlData {
 public:
  virtual ~SqlData() = default;
  SqlData(const SqlData&) = delete;
  SqlData& operator=(const SqlData&) = delete;

  const SqlTypeMetadata& GetMetadata() const { return m_metadata; }
  bool IsNull() const { return m_isNull; }
  void SetNull(bool isNull) { m_isNull = isNull; }

  void* GetBuffer() { return m_buffer; }
  const void* GetBuffer() const { return m_buffer; }
  std::size_t GetLength() const { return m_length; }  // in bytes

  // The value as the plain value that its type holds, for fixed-size types.
  template <class T>
  T& GetValue() {
    return *static_cast<T*>(m_buffer);
  }
  template <class T>
  const T& GetValue() const {
    return *static_cast<const T*>(m_buffer);
  }

  // Without effect on a fixed-size value. An attached holder throws an InvalidOperationException.
  virtual void SetLength(std::size_t) {}
  // Makes an attached holder show these bytes, which stay the caller's. Others throw.
  virtual void AttachBuffer(void* buffer, std::size_t length);

  // What a conversion to this value produced: the whole value's length, even if less was stored.
  std::size_t GetConvertedLength() const { return m_convertedLength; }
  void SetConvertedLength(std::size_t length) { m_convertedLength = length; }

 protected:
  explicit SqlData(const SqlTypeMetadata& metadata) : m_metadata(metadata) {}

  const SqlTypeMetadata& m_metadata;
  void* m_buffer = nullptr;
  std::size_t m_length = 0;

 private:
  std::size_t m_convertedLength = 0;
  bool m_isNull = false;
};

// Makes the holder that fits a type. Without state; a product derives from it to bring holders of its own.
class SqlDataFactory {
 public:
  virtual ~SqlDataFactory() = default;

  // The metadata must outlive the holder. Throws a SupportException if no value can have that type.
  std::unique_ptr<SqlData> CreateNewSqlData(const SqlTypeMetadata& metadata) const;

 protected:
  // Asked first; null leaves the type to the standard.
  virtual std::unique_ptr<SqlData> CreateNewCustomSqlData(const SqlTypeMetadata&) const { return nullptr; }
};

}  // namespace Kovra::Support
