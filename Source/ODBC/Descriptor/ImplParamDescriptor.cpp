#include "ODBC/Descriptor/ImplParamDescriptor.h"

#include "Support/Tools/Trace.h"

namespace Kovra::ODBC {

namespace {

[[noreturn]] void ThrowNoParameters() {
  KOVRA_THROW(ODBCException(DIAG_OPTL_FEAT_NOT_IMPLD, u"OptFeatNotImpl", {u"SQLSetDescField"}));
}

}  // namespace

ImplParamDescriptor::ImplParamDescriptor(std::shared_ptr<Connection> connection)
    : Descriptor(std::move(connection), &DescriptorField::implParam) {}

void ImplParamDescriptor::SetCount(SQLSMALLINT count) {
  if (count > 0) ThrowNoParameters();
}

AttributeData ImplParamDescriptor::GetRecordField(SQLSMALLINT record, SQLSMALLINT) const {
  KOVRA_THROW(ODBCException(DIAG_INVALID_DSCPTR_INDEX,
                            record == 0 ? u"BookmarkColumnNotSupported" : u"InvalidDescIndex"));
}

void ImplParamDescriptor::SetRecordField(SQLSMALLINT, SQLSMALLINT, const AttributeData&) {
  ThrowNoParameters();
}

}  // namespace Kovra::ODBC
