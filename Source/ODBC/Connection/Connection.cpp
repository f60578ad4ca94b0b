#include "ODBC/Connection/Connection.h"

#include "DSI/DSIProperties.h"
#include "ODBC/Attributes/InfoTypes.h"

namespace Kovra::ODBC {

Connection::Connection(std::shared_ptr<Environment> environment, std::unique_ptr<DSI::IConnection> connection)
    : HandleObject(kHandleType, environment->GetDriver(), connection->GetDriverLog()),
      m_environment(std::move(environment)),
      m_connection(std::move(connection)) {
  m_connection->RegisterWarningListener(&GetDiagManager());
  GetDiagManager().SetODBCVersion(m_environment->GetDiagManager().GetODBCVersion());
}

Connection::~Connection() = default;

void Connection::Close() noexcept {}

SQLRETURN Connection::SQLAllocHandle(SQLSMALLINT, SQLHANDLE*) { return NotImplemented("SQLAllocHandle"); }
void Connection::SQLFreeHandle(HandleObject&) {
  KOVRA_THROW(
      ErrorException(DIAG_OPTL_FEAT_NOT_IMPLD, COMPONENT_ODBC, u"OptFeatNotImpl", {u"SQLFreeHandle"}));
}
SQLRETURN Connection::SQLBrowseConnectW(const kovra_wstring&, const TextOut&) {
  return NotImplemented("SQLBrowseConnect");
}
SQLRETURN Connection::SQLConnectW(const kovra_wstring&, const kovra_wstring&, const kovra_wstring&) {
  return NotImplemented("SQLConnect");
}
SQLRETURN Connection::SQLDriverConnectW(SQLHWND, const kovra_wstring&, const TextOut&, SQLUSMALLINT) {
  return NotImplemented("SQLDriverConnect");
}
SQLRETURN Connection::SQLDisconnect() { return NotImplemented("SQLDisconnect"); }
SQLRETURN Connection::SQLEndTran(SQLSMALLINT, SQLSMALLINT) { return NotImplemented("SQLEndTran"); }
SQLRETURN Connection::SQLExecDirectW(Statement&, const kovra_wstring&) {
  return NotImplemented("SQLExecDirect");
}
SQLRETURN Connection::SQLExecute(Statement&) { return NotImplemented("SQLExecute"); }
SQLRETURN Connection::ExecuteCatalogFunction(Statement&, DSI::CatalogFunction, const std::vector<Variant>&) {
  return NotImplemented("ExecuteCatalogFunction");
}
SQLRETURN Connection::SQLGetConnectAttr(SQLINTEGER, const ValueOut&) {
  return NotImplemented("SQLGetConnectAttr");
}
SQLRETURN Connection::SQLSetConnectAttr(SQLINTEGER, const ValueIn&) {
  return NotImplemented("SQLSetConnectAttr");
}
SQLRETURN Connection::SQLGetFunctions(SQLUSMALLINT, SQLUSMALLINT*) {
  return NotImplemented("SQLGetFunctions");
}
SQLRETURN Connection::SQLGetInfoW(SQLUSMALLINT, const ValueOut&) { return NotImplemented("SQLGetInfo"); }
SQLRETURN Connection::SQLNativeSqlW(const kovra_wstring&, const TextOut&) {
  return NotImplemented("SQLNativeSql");
}

bool Connection::IsInTransaction() const { return false; }

AttributeData Connection::GetInfoValue(SQLUSMALLINT infoType) const {
  const InfoType* info = FindInfoType(infoType);
  if (!info)
    KOVRA_THROW(
        ErrorException(DIAG_HY096, COMPONENT_ODBC, u"GetInfoPropNotFound", {std::to_string(infoType)}));
  switch (info->source) {
    case InfoType::Source::Driver:
      return GetDriver().GetDSIDriver().GetProperty(info->value);
    case InfoType::Source::Environment:
      return m_environment->GetDSIEnvironment().GetProperty(info->value);
    case InfoType::Source::Connection:
      return m_connection->GetProperty(info->value);
    case InfoType::Source::Constant:
      return info->GetConstant();
    case InfoType::Source::Handle:
      break;
  }
  if (infoType == SQL_DATA_SOURCE_NAME) return AttributeData(m_connection->GetDataSourceName());
  const bool isFull =
      GetDriver().GetDSIDriver().GetProperty(DSI::DSI_DRIVER_FULL_GETDATA).GetInt16Value() == 1;
  return AttributeData(std::uint32_t(
      isFull ? SQL_GD_ANY_COLUMN | SQL_GD_ANY_ORDER | SQL_GD_BLOCK | SQL_GD_BOUND : SQL_GD_BLOCK));
}

}  // namespace Kovra::ODBC
