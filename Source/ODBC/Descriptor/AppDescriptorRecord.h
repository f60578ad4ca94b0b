#pragma once

#include <cstddef>
#include <cstdint>

#include "ODBC/Descriptor/DescriptorRecord.h"
#include "Support/AttributeData.h"
#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::ODBC {

// A buffer of the application: its type, and where the value, its length and "it is NULL" belong. All three
// may be null, and the last two are usually the same.
struct Binding {
  SqlCTypeMetadata type;
  std::byte* data = nullptr;
  SQLLEN* length = nullptr;
  SQLLEN* indicator = nullptr;
  std::uint64_t generation = 0;  // of its descriptor, when the record was last changed
};

// A record of an application descriptor: one column or parameter. It is bound while it has a buffer; whatever
// changes its type unbinds it, because the buffer was meant for the old one.
class AppDescriptorRecord final : public DescriptorRecord {
 public:
  // Of type SQL_C_DEFAULT. `types` must outlive the record; `charEncoding` is that of SQL_C_CHAR.
  AppDescriptorRecord(const TypeFactoryProvider& types, EncodingType charEncoding);

  const Binding& GetBinding() const { return m_binding; }
  void SetGeneration(std::uint64_t generation) { m_binding.generation = generation; }

  // Sets the C type that SQLBindCol, SQLBindParameter or SQLGetData was given. Throws HY003 if it is neither
  // a standard C type nor one of the data source.
  void SetBufferType(SQLSMALLINT cType);

  // These know the record fields of application descriptors. A value that can't be is thrown, and then
  // changes nothing.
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
