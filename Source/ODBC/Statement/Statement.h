#pragma once

#include <memory>
#include <mutex>

#include "DSI/IStatement.h"
#include "ODBC/Connection/Connection.h"
#include "ODBC/Driver/HandleObject.h"
#include "ODBC/Task/TaskHost.h"

namespace Kovra::ODBC {

// Behind a statement handle.
class Statement : public HandleObject, public TaskHost {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_STMT;

  Statement(std::shared_ptr<Connection> connection, std::unique_ptr<DSI::IStatement> statement);
  ~Statement() override;

  EncodingType GetAnsiEncoding() const override { return m_connection->GetAnsiEncoding(); }
  Connection& GetParentConnection() const { return *m_connection; }
  DSI::IStatement& GetDSIStatement() const { return *m_statement; }

  SQLRETURN SQLBindCol(SQLUSMALLINT column, SQLSMALLINT type, SQLPOINTER value, SQLLEN capacity,
                       SQLLEN* lengthOrIndicator);
  SQLRETURN SQLBindParameter(SQLUSMALLINT parameter, SQLSMALLINT direction, SQLSMALLINT cType,
                             SQLSMALLINT sqlType, SQLULEN columnSize, SQLSMALLINT decimalDigits,
                             SQLPOINTER value, SQLLEN capacity, SQLLEN* lengthOrIndicator);
  SQLRETURN SQLCancel();
  SQLRETURN SQLCloseCursor();
  SQLRETURN SQLColAttributeW(SQLUSMALLINT column, SQLUSMALLINT field, const ValueOut& text, SQLLEN* number);
  SQLRETURN SQLDescribeColW(SQLUSMALLINT column, const TextOut& name, SQLSMALLINT* type, SQLULEN* columnSize,
                            SQLSMALLINT* decimalDigits, SQLSMALLINT* nullable);
  SQLRETURN SQLDescribeParam(SQLUSMALLINT parameter, SQLSMALLINT* type, SQLULEN* parameterSize,
                             SQLSMALLINT* decimalDigits, SQLSMALLINT* nullable);
  SQLRETURN SQLExtendedFetch(SQLUSMALLINT orientation, SQLLEN offset, SQLULEN* rowCount,
                             SQLUSMALLINT* rowStatus);
  SQLRETURN SQLFetch();
  SQLRETURN SQLFetchScroll(SQLSMALLINT orientation, SQLLEN offset);
  SQLRETURN SQLFreeStmt(SQLUSMALLINT option);  // never SQL_DROP
  SQLRETURN SQLGetCursorNameW(const TextOut& name);
  SQLRETURN SQLGetData(SQLUSMALLINT column, SQLSMALLINT type, SQLPOINTER value, SQLLEN capacity,
                       SQLLEN* lengthOrIndicator);
  SQLRETURN SQLGetStmtAttrW(SQLINTEGER attribute, const ValueOut& value);
  SQLRETURN SQLMoreResults();
  SQLRETURN SQLNumParams(SQLSMALLINT* count);
  SQLRETURN SQLNumResultCols(SQLSMALLINT* count);
  SQLRETURN SQLParamData(SQLPOINTER* value);
  SQLRETURN SQLPrepareW(const kovra_wstring& text);
  SQLRETURN SQLPutData(SQLPOINTER data, SQLLEN lengthOrIndicator);
  SQLRETURN SQLRowCount(SQLLEN* count);
  SQLRETURN SQLSetCursorNameW(const kovra_wstring& name);
  SQLRETURN SQLSetPos(SQLSETPOSIROW row, SQLUSMALLINT operation, SQLUSMALLINT lockType);
  SQLRETURN SQLSetStmtAttrW(SQLINTEGER attribute, const ValueIn& value);

  // These three come through the connection, which holds its lock and cares for the transaction.
  SQLRETURN SQLExecDirectW(const kovra_wstring& text);
  SQLRETURN SQLExecute();
  SQLRETURN ExecuteCatalogFunction(DSI::CatalogFunction function, const std::vector<Variant>& arguments);

  // What the connection asks and tells its statements, at any time and from any thread. It may hold its own
  // lock, so none of these may ask for it.

  // The handle is being freed: waits for the call in progress, then gives up the query and its results. Later
  // calls are refused.
  void Close() noexcept;
  bool IsInCursorState() const { return false; }
  bool IsInNeedDataState() const { return false; }
  // SQL_COMMIT or SQL_ROLLBACK ended the transaction: closes or keeps the cursor as the data source wants it.
  void EndTransaction(SQLSMALLINT completionType);
  // Sets an attribute as SQLSetStmtAttr does and returns what it was. For attributes that statements inherit.
  std::uint64_t ReplaceAttribute(SQLINTEGER attribute, std::uint64_t value);
  // An explicitly allocated descriptor is being freed: where the statement uses it, its own takes over.
  void DropDescriptor(const Descriptor& descriptor);

 private:
  const std::shared_ptr<Connection> m_connection;
  const std::unique_ptr<DSI::IStatement> m_statement;
  std::recursive_mutex m_statementLock;
};

}  // namespace Kovra::ODBC
