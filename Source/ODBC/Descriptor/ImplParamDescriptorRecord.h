#pragma once

#include "DSI/Core/ODBCSemantics.h"
#include "DSI/Execution/DSIParameter.h"
#include "ODBC/Descriptor/DescriptorRecord.h"
#include "Support/AttributeData.h"
#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::ODBC {

// One parameter of an IPD, as described by the application, the data source or both. The lock of the
// descriptor that stores a record guards it.
class ImplParamDescriptorRecord final : public DescriptorRecord {
 public:
  // Creates a record without a type. `types` must outlive the record.
  explicit ImplParamDescriptorRecord(const TypeFactoryProvider& types);
  // Creates a record from the data source's description of the parameter.
  ImplParamDescriptorRecord(const TypeFactoryProvider& types, DSI::DSIParameter parameter);
  // Copies a record, which may belong to another connection. Throws HY021 if `types` lacks its SQL type.
  ImplParamDescriptorRecord(const TypeFactoryProvider& types, const ImplParamDescriptorRecord& source);

  const DSI::DSIParameter& GetParameter() const { return m_parameter; }

  // Sets the direction and the SQL type from SQLBindParameter's arguments.
  void Bind(const DSI::ParameterBinding& binding, const SqlCTypeMetadata& buffer);

  // These functions read and write a record field (SQL_DESC_*). An invalid field or value throws and leaves
  // the record unchanged.
  AttributeData GetField(SQLSMALLINT field, SQLINTEGER odbcVersion) const;
  void SetField(SQLSMALLINT field, const AttributeData& value);

 private:
  bool IsConciseType(SQLSMALLINT type) const override;
  void ApplyConciseType(SQLSMALLINT type) override;

  void SetDirection(SQLSMALLINT direction);
  template <class Change>
  void ChangeType(const Change& change);

  const TypeFactoryProvider* m_types;
  DSI::DSIParameter m_parameter;
};

}  // namespace Kovra::ODBC
