#include "ODBC/Descriptor/Descriptor.h"

namespace Kovra::ODBC {

Descriptor::Descriptor(std::shared_ptr<Connection> connection, ILogger& log)
    : HandleObject(kHandleType, connection->GetDriver(), log), m_connection(std::move(connection)) {
  GetDiagManager().SetLocale(m_connection->GetDiagManager().GetLocale());
  GetDiagManager().SetODBCVersion(m_connection->GetDiagManager().GetODBCVersion());
}

Descriptor::~Descriptor() = default;

SQLRETURN Descriptor::SQLGetDescFieldW(SQLSMALLINT, SQLSMALLINT, const ValueOut&) {
  return NotImplemented("SQLGetDescField");
}
SQLRETURN Descriptor::SQLSetDescFieldW(SQLSMALLINT, SQLSMALLINT, const ValueIn&) {
  return NotImplemented("SQLSetDescField");
}
SQLRETURN Descriptor::SQLGetDescRecW(SQLSMALLINT, const TextOut&, SQLSMALLINT*, SQLSMALLINT*, SQLLEN*,
                                     SQLSMALLINT*, SQLSMALLINT*, SQLSMALLINT*) {
  return NotImplemented("SQLGetDescRec");
}
SQLRETURN Descriptor::SQLSetDescRec(SQLSMALLINT, SQLSMALLINT, SQLSMALLINT, SQLLEN, SQLSMALLINT, SQLSMALLINT,
                                    SQLPOINTER, SQLLEN*, SQLLEN*) {
  return NotImplemented("SQLSetDescRec");
}
SQLRETURN Descriptor::SQLCopyDesc(Descriptor&) { return NotImplemented("SQLCopyDesc"); }

}  // namespace Kovra::ODBC
