#pragma once

#include <cstddef>
#include <memory>

#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::Support {

// Holds one SQL value: a cell of the current row, or a parameter value. A fixed-size value is stored inside
// the object. Character and binary data is stored either in a buffer that the object owns and reuses, or in
// an "attached" buffer that belongs to the data source. Not thread-safe.
//
// To write character or binary data, call SetLength before GetBuffer: growing replaces the buffer and
// discards its contents.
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

  // Returns a fixed-size value. T must be the C++ type that SqlValueTypes.h lists for the SQL type.
  template <class T>
  T& GetValue() {
    return *static_cast<T*>(m_buffer);
  }
  template <class T>
  const T& GetValue() const {
    return *static_cast<const T*>(m_buffer);
  }

  // Sets the length in bytes and grows the buffer if necessary. Does nothing for a fixed-size value. Throws
  // InvalidOperationException if the buffer is attached.
  virtual void SetLength(std::size_t) {}
  // Points the object at a buffer that the caller continues to own. Throws InvalidOperationException unless
  // the object was created for attached buffers (SqlTypeMetadata::IsAttached).
  virtual void AttachBuffer(void* buffer, std::size_t length);

  // Returns the full length in bytes of the last converted value, even if the value was truncated.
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

// Creates the SqlData subclass that suits a SQL type. It is stateless, so any thread may call it. A data
// source derives from it to supply its own subclasses.
class SqlDataFactory {
 public:
  virtual ~SqlDataFactory() = default;

  // Creates a SqlData for the type. `metadata` must outlive the result. Throws SupportException if the type
  // cannot hold values, such as TDW_SQL_NOTYPE.
  std::unique_ptr<SqlData> CreateNewSqlData(const SqlTypeMetadata& metadata) const;

 protected:
  // Lets a data source supply its own SqlData subclass. Returns null to use the standard one.
  virtual std::unique_ptr<SqlData> CreateNewCustomSqlData(const SqlTypeMetadata&) const { return nullptr; }
};

}  // namespace Kovra::Support
