#pragma once

#include <cstdint>
#include <cstring>
#include <memory>
#include <utility>

#include "DSI/Results/IResult.h"
#include "ODBC/Descriptor/AppDescriptorRecord.h"
#include "Support/TypedDataWrapper/Conversion/ISqlToCConverter.h"
#include "Support/TypedDataWrapper/SqlCData.h"
#include "Support/TypedDataWrapper/SqlData.h"

namespace Kovra::Support {
class TypeFactoryProvider;
}

namespace Kovra::ODBC {

// The application's element `offset` bytes further on. The sum must be an address, the parts needn't be: some
// bind offsets and give the address as the bind offset.
template <class T>
T* Shift(T* pointer, std::uintptr_t offset) {
  return pointer ? reinterpret_cast<T*>(reinterpret_cast<std::uintptr_t>(pointer) + offset) : nullptr;
}

// Writes a length or an indicator, if the application wants it. It may stand at any address.
inline void WriteLength(SQLLEN* target, SQLLEN length) {
  if (target) std::memcpy(static_cast<void*>(target), &length, sizeof length);
}

// Writes values of one SQL type, each as a whole, into buffers of one C type. Every fetched cell passes
// through it.
class ValueWriter {
 public:
  ValueWriter(const SqlTypeMetadata& source, const TypeFactoryProvider& types, const SqlCTypeMetadata& type);

  const SqlCTypeMetadata& GetType() const { return m_target.GetMetadata(); }
  // For types whose values have no fixed size.
  void SetCapacity(std::size_t capacity) { m_target.GetMetadata().SetOctetLength(capacity); }

  // Writes the value, and how long it is or that it is NULL. Without a buffer it only measures. Answers what
  // there is to tell, or null.
  const ConversionResult* Write(const SqlData& value, std::byte* data, SQLLEN* length, SQLLEN* indicator) {
    m_target.SetDataPointer(data);
    const ConversionResult* const result = m_converter->Convert(value, m_target);
    if (m_target.IsNull()) {
      if (!indicator) return ConversionResult::Get({CONV_NULL_INDICATOR_NOT_SUPPLIED});
      WriteLength(indicator, SQL_NULL_DATA);
      return nullptr;
    }
    // Both are usually the same, so the length comes last.
    if (indicator != length) WriteLength(indicator, 0);
    WriteLength(length, static_cast<SQLLEN>(m_target.GetConvertedLength()));
    return result;
  }
  std::size_t GetWrittenLength() const { return m_target.GetConvertedLength(); }

 private:
  std::unique_ptr<ISqlToCConverter> m_converter;
  SqlCData m_target;
};

// Moves values of one result column.
class SimpleDataRetriever : public ValueWriter {
 public:
  // The result and the value, which holds what is retrieved, must outlive the object.
  SimpleDataRetriever(DSI::IResult& result, std::uint16_t columnIndex, SqlData& value,
                      const TypeFactoryProvider& types, const SqlCTypeMetadata& type)
      : ValueWriter(value.GetMetadata(), types, type),
        m_result(&result),
        m_columnIndex(columnIndex),
        m_value(&value) {}

  // Gets the value of the current row.
  const SqlData& LoadValue() {
    m_value->SetNull(false);
    m_result->RetrieveData(m_columnIndex, *m_value);
    return *m_value;
  }
  const SqlData& GetValue() const { return *m_value; }
  const ConversionResult* WriteValue(std::byte* data, SQLLEN* length, SQLLEN* indicator) {
    return Write(*m_value, data, length, indicator);
  }

 private:
  DSI::IResult* m_result;
  std::uint16_t m_columnIndex;
  SqlData* m_value;
};

}  // namespace Kovra::ODBC
