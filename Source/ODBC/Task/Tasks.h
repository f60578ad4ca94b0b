#pragma once

#include <functional>
#include <vector>

#include "ODBC/CInterface/EntryFrame.h"
#include "ODBC/Connection/Connection.h"
#include "ODBC/Statement/Statement.h"

// The functions that take turns on a connection or statement.
namespace Kovra::ODBC {

enum class Mode {
  Synchronous,
  Asynchronous  // runs on a thread of its own if the statement's SQL_ATTR_ASYNC_ENABLE says so
};

template <auto kOperation, SQLUSMALLINT kId, Mode kTaskMode>
struct Task {
  using Host = HostOf<kOperation>;
  static constexpr SQLUSMALLINT kFunctionId = kId;
  static constexpr Mode kMode = kTaskMode;
  static constexpr bool kTakesTurn = true;

  template <class... Arguments>
  static SQLRETURN Run(Host& host, const Arguments&... arguments) {
    return std::invoke(kOperation, host, arguments...);
  }
};

// Applications call these for every row or value. The statement's own lock is all that they need.
template <auto kOperation, SQLUSMALLINT kId>
struct FetchTask : Task<kOperation, kId, Mode::Asynchronous> {
  static constexpr bool kTakesTurn = false;
};

// Catalog functions differ only in their arguments.
template <DSI::CatalogFunction kFunction, SQLUSMALLINT kId>
struct CatalogTask {
  using Host = Statement;
  static constexpr SQLUSMALLINT kFunctionId = kId;
  static constexpr Mode kMode = Mode::Asynchronous;
  static constexpr bool kTakesTurn = true;

  template <class... Arguments>
  static SQLRETURN Run(Statement& statement, const Arguments&... arguments) {
    return statement.ExecuteCatalogFunction(kFunction, {Variant(arguments)...});
  }
};

using SQLBrowseConnectTask =
    Task<&Connection::SQLBrowseConnectW, SQL_API_SQLBROWSECONNECT, Mode::Synchronous>;
using SQLConnectTask = Task<&Connection::SQLConnectW, SQL_API_SQLCONNECT, Mode::Synchronous>;
using SQLDriverConnectTask =
    Task<&Connection::SQLDriverConnectW, SQL_API_SQLDRIVERCONNECT, Mode::Synchronous>;
using SQLDisconnectTask = Task<&Connection::SQLDisconnect, SQL_API_SQLDISCONNECT, Mode::Synchronous>;
using SQLEndTranTask = Task<&Connection::SQLEndTran, SQL_API_SQLENDTRAN, Mode::Synchronous>;
using SQLSetConnectAttrTask =
    Task<&Connection::SQLSetConnectAttr, SQL_API_SQLSETCONNECTATTR, Mode::Synchronous>;

using SQLColAttributeTask = Task<&Statement::SQLColAttributeW, SQL_API_SQLCOLATTRIBUTE, Mode::Asynchronous>;
using SQLDescribeColTask = Task<&Statement::SQLDescribeColW, SQL_API_SQLDESCRIBECOL, Mode::Asynchronous>;
using SQLDescribeParamTask = Task<&Statement::SQLDescribeParam, SQL_API_SQLDESCRIBEPARAM, Mode::Asynchronous>;
using SQLExecDirectTask = Task<&Statement::SQLExecDirectW, SQL_API_SQLEXECDIRECT, Mode::Asynchronous>;
using SQLExecuteTask = Task<&Statement::SQLExecute, SQL_API_SQLEXECUTE, Mode::Asynchronous>;
using SQLFetchTask = FetchTask<&Statement::SQLFetch, SQL_API_SQLFETCH>;
using SQLFetchScrollTask = FetchTask<&Statement::SQLFetchScroll, SQL_API_SQLFETCHSCROLL>;
using SQLGetDataTask = FetchTask<&Statement::SQLGetData, SQL_API_SQLGETDATA>;
using SQLMoreResultsTask = Task<&Statement::SQLMoreResults, SQL_API_SQLMORERESULTS, Mode::Asynchronous>;
using SQLNumParamsTask = Task<&Statement::SQLNumParams, SQL_API_SQLNUMPARAMS, Mode::Synchronous>;
using SQLNumResultColsTask = Task<&Statement::SQLNumResultCols, SQL_API_SQLNUMRESULTCOLS, Mode::Synchronous>;
using SQLParamDataTask = Task<&Statement::SQLParamData, SQL_API_SQLPARAMDATA, Mode::Asynchronous>;
using SQLPrepareTask = Task<&Statement::SQLPrepareW, SQL_API_SQLPREPARE, Mode::Asynchronous>;
using SQLPutDataTask = Task<&Statement::SQLPutData, SQL_API_SQLPUTDATA, Mode::Asynchronous>;
using SQLSetPosTask = Task<&Statement::SQLSetPos, SQL_API_SQLSETPOS, Mode::Asynchronous>;

using SQLTablesTask = CatalogTask<DSI::CatalogFunction::Tables, SQL_API_SQLTABLES>;
using SQLTablePrivilegesTask = CatalogTask<DSI::CatalogFunction::TablePrivileges, SQL_API_SQLTABLEPRIVILEGES>;
using SQLColumnsTask = CatalogTask<DSI::CatalogFunction::Columns, SQL_API_SQLCOLUMNS>;
using SQLColumnPrivilegesTask =
    CatalogTask<DSI::CatalogFunction::ColumnPrivileges, SQL_API_SQLCOLUMNPRIVILEGES>;
using SQLForeignKeysTask = CatalogTask<DSI::CatalogFunction::ForeignKeys, SQL_API_SQLFOREIGNKEYS>;
using SQLPrimaryKeysTask = CatalogTask<DSI::CatalogFunction::PrimaryKeys, SQL_API_SQLPRIMARYKEYS>;
using SQLSpecialColumnsTask = CatalogTask<DSI::CatalogFunction::SpecialColumns, SQL_API_SQLSPECIALCOLUMNS>;
using SQLStatisticsTask = CatalogTask<DSI::CatalogFunction::Statistics, SQL_API_SQLSTATISTICS>;
using SQLProceduresTask = CatalogTask<DSI::CatalogFunction::Procedures, SQL_API_SQLPROCEDURES>;
using SQLProcedureColumnsTask =
    CatalogTask<DSI::CatalogFunction::ProcedureColumns, SQL_API_SQLPROCEDURECOLUMNS>;
using SQLGetTypeInfoTask = CatalogTask<DSI::CatalogFunction::TypeInfo, SQL_API_SQLGETTYPEINFO>;

}  // namespace Kovra::ODBC
