#include "ODBC/Descriptor/ImplParamDescriptor.h"

#include "Support/Tools/Trace.h"

namespace Kovra::ODBC {

namespace {

[[noreturn]] void ThrowNoParameters() { kErrors.unsupported.Throw({u"SQLSetDescField"}); }

}  // namespace

ImplParamDescriptor::ImplParamDescriptor(std::shared_ptr<Connection> connection)
    : Descriptor(std::move(connection), &DescriptorField::implParam) {}

void ImplParamDescriptor::SetCount(SQLSMALLINT count) {
  if (count > 0) ThrowNoParameters();
}

AttributeData ImplParamDescriptor::GetRecordField(SQLSMALLINT record, SQLSMALLINT) const {
  (record == 0 ? kErrors.noBookmarkColumn : kErrors.noSuchColumn).Throw();
}

void ImplParamDescriptor::SetRecordField(SQLSMALLINT, SQLSMALLINT, const AttributeData&) {
  ThrowNoParameters();
}

}  // namespace Kovra::ODBC
