#pragma once

#include <memory>

#include "ODBC/Descriptor/Descriptor.h"

namespace Kovra::ODBC {

// A statement's implementation parameter descriptor. There are no parameters yet, so it only has a header.
class ImplParamDescriptor final : public Descriptor {
 public:
  explicit ImplParamDescriptor(std::shared_ptr<Connection> connection);

 private:
  SQLSMALLINT GetCount() const override { return 0; }
  void SetCount(SQLSMALLINT count) override;
  AttributeData GetRecordField(SQLSMALLINT record, SQLSMALLINT field) const override;
  void SetRecordField(SQLSMALLINT record, SQLSMALLINT field, const AttributeData& value) override;
};

}  // namespace Kovra::ODBC
