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

// Returns `pointer` advanced by `offset` bytes; a null pointer stays null. It avoids pointer arithmetic,
// because `pointer` itself may be invalid: some applications bind small offsets and pass the base address as
// the bind offset.
template <class T>
T* AddOffset(T* pointer, std::uintptr_t offset) {
  return pointer ? reinterpret_cast<T*>(reinterpret_cast<std::uintptr_t>(pointer) + offset) : nullptr;
}

// Writes a length or an indicator unless `target` is null. `target` need not be aligned.
inline void WriteLength(SQLLEN* target, SQLLEN length) {
  if (target) std::memcpy(static_cast<void*>(target), &length, sizeof length);
}

// Converts values of one SQL type into application buffers of one C type. The row-by-row fetch calls Write
// for every value, so it must stay cheap. Not thread-safe.
class ValueWriter {
 public:
  ValueWriter(const SqlTypeMetadata& source, const TypeFactoryProvider& types, const SqlCTypeMetadata& type);

  const SqlCTypeMetadata& GetType() const { return m_target.GetMetadata(); }
  // Sets the buffer length in bytes, for C types that have no fixed size.
  void SetCapacity(std::size_t capacity) { m_target.GetMetadata().SetOctetLength(capacity); }

  // Writes the value with its length and indicator. If `data` is null, only the length and the indicator are
  // written. Returns the conversion's warning or error, or null if there is none.
  const ConversionResult* Write(const SqlData& value, std::byte* data, SQLLEN* length, SQLLEN* indicator) {
    m_target.SetDataPointer(data);
    const ConversionResult* const result = m_converter->Convert(value, m_target);
    if (m_target.IsNull()) [[unlikely]] {
      if (!indicator) return ConversionResult::Get({CONV_NULL_INDICATOR_NOT_SUPPLIED});
      WriteLength(indicator, SQL_NULL_DATA);
      return nullptr;
    }
    // The indicator and the length usually share one variable, which must then receive the length.
    if (indicator != length) WriteLength(indicator, 0);
    WriteLength(length, static_cast<SQLLEN>(m_target.GetConvertedLength()));
    return result;
  }
  std::size_t GetWrittenLength() const { return m_target.GetConvertedLength(); }

 private:
  std::unique_ptr<ISqlToCConverter> m_converter;
  SqlCData m_target;
};

// Reads the values of one result column and converts them into application buffers. ForwardOnlyCursor owns
// it, and it is used under the statement lock.
class SimpleDataRetriever : public ValueWriter {
 public:
  // `value` receives each value that is read. It and `result` must outlive the retriever.
  SimpleDataRetriever(DSI::IResult& result, std::uint16_t columnIndex, SqlData& value,
                      const TypeFactoryProvider& types, const SqlCTypeMetadata& type)
      : ValueWriter(value.GetMetadata(), types, type),
        m_result(&result),
        m_columnIndex(columnIndex),
        m_value(&value) {}

  // Reads the current row's value from the result. GetValue and WriteValue then refer to that value.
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
