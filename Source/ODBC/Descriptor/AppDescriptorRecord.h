#pragma once

#include <cstddef>
#include <cstdint>

#include "ODBC/Descriptor/DescriptorRecord.h"
#include "Support/AttributeData.h"
#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::ODBC {

// Describes an application buffer: its C type and the addresses of the value, the length and the indicator.
// Any of the addresses may be null, and the last two are usually equal.
struct Binding {
  SqlCTypeMetadata type;
  std::byte* data = nullptr;
  SQLLEN* length = nullptr;
  SQLLEN* indicator = nullptr;
  std::uint64_t generation = 0;  // the descriptor's generation at the record's last change
};

// One column of an ARD or one parameter of an APD. The record is bound while it has a data pointer. Changing
// a field that describes its C type unbinds it, because the buffer was meant for the old type. The lock of
// the descriptor that stores a record guards it.
class AppDescriptorRecord final : public DescriptorRecord {
 public:
  // Creates a record of type SQL_C_DEFAULT. `types` must outlive the record. `charEncoding` is the encoding
  // of SQL_C_CHAR.
  AppDescriptorRecord(const TypeFactoryProvider& types, EncodingType charEncoding);
  // Copies a record, which may belong to another connection. Throws HY021 if `types` lacks its C type.
  AppDescriptorRecord(const TypeFactoryProvider& types, EncodingType charEncoding,
                      const AppDescriptorRecord& source);

  const Binding& GetBinding() const { return m_binding; }
  void SetGeneration(std::uint64_t generation) { m_binding.generation = generation; }

  // Sets the C type that SQLBindCol, SQLBindParameter or SQLGetData was given. Throws HY003 if it is neither
  // a standard C type nor a custom C type of the data source.
  void SetBufferType(SQLSMALLINT cType);

  // These functions read and write a record field (SQL_DESC_*). An invalid field or value throws and leaves
  // the record unchanged.
  AttributeData GetField(SQLSMALLINT field) const;
  void SetField(SQLSMALLINT field, const AttributeData& value);

 private:
  bool IsConciseType(SQLSMALLINT cType) const override;
  void ApplyConciseType(SQLSMALLINT cType) override;

  const TypeFactoryProvider* m_types;
  EncodingType m_charEncoding;
  Binding m_binding;
};

}  // namespace Kovra::ODBC
