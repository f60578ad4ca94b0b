#pragma once

#include "DSI/Core/ODBCSemantics.h"
#include "DSI/Execution/DSIParameter.h"
#include "ODBC/Descriptor/DescriptorRecord.h"
#include "Support/AttributeData.h"
#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::ODBC {

// A record of an implementation parameter descriptor: what the application, the data source or both have said
// of one parameter.
class ImplParamDescriptorRecord final : public DescriptorRecord {
 public:
  // Of no type yet. The types must outlive the record.
  explicit ImplParamDescriptorRecord(const TypeFactoryProvider& types);
  // As the data source describes the parameter.
  ImplParamDescriptorRecord(const TypeFactoryProvider& types, DSI::DSIParameter parameter);

  const DSI::DSIParameter& GetParameter() const { return m_parameter; }

  // What SQLBindParameter says of the SQL type.
  void Bind(const DSI::ParameterBinding& binding, const SqlCTypeMetadata& buffer);

  // These know the record fields of such descriptors. A value that can't be is thrown, and then changes
  // nothing.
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
