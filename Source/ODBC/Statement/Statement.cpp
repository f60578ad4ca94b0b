#include "ODBC/Statement/Statement.h"

namespace Kovra::ODBC {

Statement::Statement(std::shared_ptr<Connection> connection, std::unique_ptr<DSI::IStatement> statement)
    : HandleObject(kHandleType, connection->GetDriver(), statement->GetLog()),
      m_connection(std::move(connection)),
      m_statement(std::move(statement)) {
  m_statement->RegisterWarningListener(&GetDiagManager());
  GetDiagManager().SetLocale(m_connection->GetDiagManager().GetLocale());
  GetDiagManager().SetODBCVersion(m_connection->GetDiagManager().GetODBCVersion());
}

Statement::~Statement() = default;

SQLRETURN Statement::SQLBindCol(SQLUSMALLINT, SQLSMALLINT, SQLPOINTER, SQLLEN, SQLLEN*) {
  return NotImplemented("SQLBindCol");
}
SQLRETURN Statement::SQLBindParameter(SQLUSMALLINT, SQLSMALLINT, SQLSMALLINT, SQLSMALLINT, SQLULEN,
                                      SQLSMALLINT, SQLPOINTER, SQLLEN, SQLLEN*) {
  return NotImplemented("SQLBindParameter");
}
SQLRETURN Statement::SQLCancel() { return NotImplemented("SQLCancel"); }
SQLRETURN Statement::SQLCloseCursor() { return NotImplemented("SQLCloseCursor"); }
SQLRETURN Statement::SQLColAttributeW(SQLUSMALLINT, SQLUSMALLINT, const ValueOut&, SQLLEN*) {
  return NotImplemented("SQLColAttribute");
}
SQLRETURN Statement::SQLDescribeColW(SQLUSMALLINT, const TextOut&, SQLSMALLINT*, SQLULEN*, SQLSMALLINT*,
                                     SQLSMALLINT*) {
  return NotImplemented("SQLDescribeCol");
}
SQLRETURN Statement::SQLDescribeParam(SQLUSMALLINT, SQLSMALLINT*, SQLULEN*, SQLSMALLINT*, SQLSMALLINT*) {
  return NotImplemented("SQLDescribeParam");
}
SQLRETURN Statement::SQLExtendedFetch(SQLUSMALLINT, SQLLEN, SQLULEN*, SQLUSMALLINT*) {
  return NotImplemented("SQLExtendedFetch");
}
SQLRETURN Statement::SQLFetch() { return NotImplemented("SQLFetch"); }
SQLRETURN Statement::SQLFetchScroll(SQLSMALLINT, SQLLEN) { return NotImplemented("SQLFetchScroll"); }
SQLRETURN Statement::SQLFreeStmt(SQLUSMALLINT) { return NotImplemented("SQLFreeStmt"); }
SQLRETURN Statement::SQLGetCursorNameW(const TextOut&) { return NotImplemented("SQLGetCursorName"); }
SQLRETURN Statement::SQLGetData(SQLUSMALLINT, SQLSMALLINT, SQLPOINTER, SQLLEN, SQLLEN*) {
  return NotImplemented("SQLGetData");
}
SQLRETURN Statement::SQLGetStmtAttrW(SQLINTEGER, const ValueOut&) { return NotImplemented("SQLGetStmtAttr"); }
SQLRETURN Statement::SQLMoreResults() { return NotImplemented("SQLMoreResults"); }
SQLRETURN Statement::SQLNumParams(SQLSMALLINT*) { return NotImplemented("SQLNumParams"); }
SQLRETURN Statement::SQLNumResultCols(SQLSMALLINT*) { return NotImplemented("SQLNumResultCols"); }
SQLRETURN Statement::SQLParamData(SQLPOINTER*) { return NotImplemented("SQLParamData"); }
SQLRETURN Statement::SQLPrepareW(const kovra_wstring&) { return NotImplemented("SQLPrepare"); }
SQLRETURN Statement::SQLPutData(SQLPOINTER, SQLLEN) { return NotImplemented("SQLPutData"); }
SQLRETURN Statement::SQLRowCount(SQLLEN*) { return NotImplemented("SQLRowCount"); }
SQLRETURN Statement::SQLSetCursorNameW(const kovra_wstring&) { return NotImplemented("SQLSetCursorName"); }
SQLRETURN Statement::SQLSetPos(SQLSETPOSIROW, SQLUSMALLINT, SQLUSMALLINT) {
  return NotImplemented("SQLSetPos");
}
SQLRETURN Statement::SQLSetStmtAttrW(SQLINTEGER, const ValueIn&) { return NotImplemented("SQLSetStmtAttr"); }
SQLRETURN Statement::SQLExecDirectW(const kovra_wstring&) { return NotImplemented("SQLExecDirect"); }
SQLRETURN Statement::SQLExecute() { return NotImplemented("SQLExecute"); }
SQLRETURN Statement::ExecuteCatalogFunction(DSI::CatalogFunction, const std::vector<Variant>&) {
  return NotImplemented("ExecuteCatalogFunction");
}

void Statement::Close() noexcept {}
void Statement::EndTransaction(SQLSMALLINT) {}
std::uint64_t Statement::ReplaceAttribute(SQLINTEGER, std::uint64_t) {
  KOVRA_THROW(
      ErrorException(DIAG_OPTL_FEAT_NOT_IMPLD, COMPONENT_ODBC, u"OptFeatNotImpl", {u"SQLSetStmtAttr"}));
}
void Statement::DropDescriptor(const Descriptor&) {}

}  // namespace Kovra::ODBC
