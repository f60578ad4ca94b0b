#pragma once

#include <functional>
#include <vector>

#include "ODBC/CInterface/EntryFrame.h"
#include "ODBC/Connection/Connection.h"
#include "ODBC/Statement/Statement.h"

// The tasks that DoTask runs: one for each exported function that must be serialized on its connection or
// statement handle, or that may run asynchronously.
namespace Kovra::ODBC {

enum class Mode {
  Synchronous,
  Asynchronous  // runs on a worker thread if the statement's SQL_ATTR_ASYNC_ENABLE is on
};

// Describes a task to DoTask. `kOperation` is a method of the handle's object, or a function that takes the
// object as its first argument.
template <auto kOperation, Mode kTaskMode = Mode::Synchronous>
struct Task {
  using Host = HostOf<kOperation>;
  static constexpr Mode kMode = kTaskMode;

  template <class... Arguments>
  static SQLRETURN Run(Host& host, const Arguments&... arguments) {
    return std::invoke(kOperation, host, arguments...);
  }
};

// The task of SQLExecute and SQLExecDirect. It runs synchronously if it will return SQL_NEED_DATA. This
// avoids a bug in unixODBC: if an asynchronous call returns SQL_NEED_DATA and a later SQLExecDirect fails,
// unixODBC rejects almost every further call with HY010.
template <auto kOperation>
struct ExecutionTask : Task<kOperation, Mode::Asynchronous> {
  template <class... Arguments>
  static bool IsAsynchronous(Statement& statement, const Arguments&... arguments) {
    return !statement.WillNeedData(arguments...);
  }
};

// The task of a catalog function. These functions differ only in their arguments.
template <DSI::CatalogFunction kFunction>
struct CatalogTask {
  using Host = Statement;
  static constexpr Mode kMode = Mode::Asynchronous;

  template <class... Arguments>
  static SQLRETURN Run(Statement& statement, const Arguments&... arguments) {
    return statement.ExecuteCatalogFunction(kFunction, {Variant(arguments)...});
  }
};

// The functions of a connection are always synchronous.
using SQLBrowseConnectTask = Task<&Connection::SQLBrowseConnectW>;
using SQLConnectTask = Task<&Connection::SQLConnectW>;
using SQLDriverConnectTask = Task<&Connection::SQLDriverConnectW>;
using SQLDisconnectTask = Task<&Connection::SQLDisconnect>;
using SQLEndTranTask = Task<&Connection::SQLEndTran>;
using SQLSetConnectAttrTask = Task<&Connection::SQLSetConnectAttr>;

using SQLExecDirectTask = ExecutionTask<&Statement::SQLExecDirectW>;
using SQLExecuteTask = ExecutionTask<&Statement::SQLExecute>;
using SQLPrepareTask = Task<&Statement::SQLPrepareW, Mode::Asynchronous>;

// The following functions are synchronous, although ODBC allows them to be asynchronous, because unixODBC
// (2.3.11 and 2.3.12) loses track of the statement's state when they return SQL_STILL_EXECUTING.
//
// If one of the next five were asynchronous, unixODBC would fail every further call with HY010, even
// SQLFreeHandle.
using SQLColAttributeTask = Task<&Statement::SQLColAttributeW>;
using SQLDescribeColTask = Task<&Statement::SQLDescribeColW>;
using SQLDescribeParamTask = Task<&Statement::SQLDescribeParam>;
using SQLFetchTask = Task<&Statement::SQLFetch>;              // only after SQL_NO_DATA or an error
using SQLFetchScrollTask = Task<&Statement::SQLFetchScroll>;  // only after an error
// If one of the next four were asynchronous, unixODBC would reject a later execution with 24000: either the
// next execution, or the one that follows the next failure.
using SQLParamDataTask = Task<&Statement::SQLParamData>;
using SQLPutDataTask = Task<&Statement::SQLPutData>;
using SQLGetDataTask = Task<&Statement::SQLGetData>;
using SQLSetPosTask = Task<&Statement::SQLSetPos>;
// If SQLMoreResults were asynchronous, unixODBC would not let the application collect its result.
using SQLMoreResultsTask = Task<&Statement::SQLMoreResults>;

using SQLNumParamsTask = Task<&Statement::SQLNumParams>;
using SQLNumResultColsTask = Task<&Statement::SQLNumResultCols>;

using SQLTablesTask = CatalogTask<DSI::CatalogFunction::Tables>;
using SQLTablePrivilegesTask = CatalogTask<DSI::CatalogFunction::TablePrivileges>;
using SQLColumnsTask = CatalogTask<DSI::CatalogFunction::Columns>;
using SQLColumnPrivilegesTask = CatalogTask<DSI::CatalogFunction::ColumnPrivileges>;
using SQLForeignKeysTask = CatalogTask<DSI::CatalogFunction::ForeignKeys>;
using SQLPrimaryKeysTask = CatalogTask<DSI::CatalogFunction::PrimaryKeys>;
using SQLSpecialColumnsTask = CatalogTask<DSI::CatalogFunction::SpecialColumns>;
using SQLStatisticsTask = CatalogTask<DSI::CatalogFunction::Statistics>;
using SQLProceduresTask = CatalogTask<DSI::CatalogFunction::Procedures>;
using SQLProcedureColumnsTask = CatalogTask<DSI::CatalogFunction::ProcedureColumns>;
using SQLGetTypeInfoTask = CatalogTask<DSI::CatalogFunction::TypeInfo>;

}  // namespace Kovra::ODBC
