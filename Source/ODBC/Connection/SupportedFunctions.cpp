/*
 * Answers which ODBC functions the driver offers, from one constant table that maps names to
 * SQL_API numbers. WriteSupportedFunctions turns the table into the form of result that the
 * request asks for, and GetFunctionId searches it by name. The order of the rows carries meaning:
 * the bitmap covers only the leading part, while the other lookups search the whole table.
 */
#include "ODBC/Connection/SupportedFunctions.h"

#include <algorithm>
#include <iterator>
#include <span>

namespace Kovra::ODBC {

namespace {

constexpr SQLUSMALLINT kSQLCancelHandle = 1550;  // the driver manager maps it to SQLCancel

struct Function {
  const char* name;
  SQLUSMALLINT id;
};

// Names stand without the W suffix, because GetFunctionId strips it before the search. A new
// current function goes above the deprecated rows, and kCurrentFunctionCount has to grow with it.
constexpr Function kFunctions[] = {
    {"SQLBindCol", SQL_API_SQLBINDCOL},
    {"SQLCancel", SQL_API_SQLCANCEL},
    {"SQLColAttribute", SQL_API_SQLCOLATTRIBUTE},
    {"SQLConnect", SQL_API_SQLCONNECT},
    {"SQLDescribeCol", SQL_API_SQLDESCRIBECOL},
    {"SQLDisconnect", SQL_API_SQLDISCONNECT},
    {"SQLExecDirect", SQL_API_SQLEXECDIRECT},
    {"SQLExecute", SQL_API_SQLEXECUTE},
    {"SQLFetch", SQL_API_SQLFETCH},
    {"SQLFreeStmt", SQL_API_SQLFREESTMT},
    {"SQLGetCursorName", SQL_API_SQLGETCURSORNAME},
    {"SQLNumResultCols", SQL_API_SQLNUMRESULTCOLS},
    {"SQLPrepare", SQL_API_SQLPREPARE},
    {"SQLRowCount", SQL_API_SQLROWCOUNT},
    {"SQLSetCursorName", SQL_API_SQLSETCURSORNAME},
    {"SQLColumns", SQL_API_SQLCOLUMNS},
    {"SQLDriverConnect", SQL_API_SQLDRIVERCONNECT},
    {"SQLGetData", SQL_API_SQLGETDATA},
    {"SQLGetFunctions", SQL_API_SQLGETFUNCTIONS},
    {"SQLGetInfo", SQL_API_SQLGETINFO},
    {"SQLGetTypeInfo", SQL_API_SQLGETTYPEINFO},
    {"SQLParamData", SQL_API_SQLPARAMDATA},
    {"SQLPutData", SQL_API_SQLPUTDATA},
    {"SQLSpecialColumns", SQL_API_SQLSPECIALCOLUMNS},
    {"SQLStatistics", SQL_API_SQLSTATISTICS},
    {"SQLTables", SQL_API_SQLTABLES},
    {"SQLBrowseConnect", SQL_API_SQLBROWSECONNECT},
    {"SQLColumnPrivileges", SQL_API_SQLCOLUMNPRIVILEGES},
    {"SQLDataSources", SQL_API_SQLDATASOURCES},
    {"SQLDescribeParam", SQL_API_SQLDESCRIBEPARAM},
    {"SQLExtendedFetch", SQL_API_SQLEXTENDEDFETCH},
    {"SQLForeignKeys", SQL_API_SQLFOREIGNKEYS},
    {"SQLMoreResults", SQL_API_SQLMORERESULTS},
    {"SQLNativeSql", SQL_API_SQLNATIVESQL},
    {"SQLNumParams", SQL_API_SQLNUMPARAMS},
    {"SQLPrimaryKeys", SQL_API_SQLPRIMARYKEYS},
    {"SQLProcedureColumns", SQL_API_SQLPROCEDURECOLUMNS},
    {"SQLProcedures", SQL_API_SQLPROCEDURES},
    {"SQLTablePrivileges", SQL_API_SQLTABLEPRIVILEGES},
    {"SQLDrivers", SQL_API_SQLDRIVERS},
    {"SQLBindParameter", SQL_API_SQLBINDPARAMETER},
    {"SQLAllocHandle", SQL_API_SQLALLOCHANDLE},
    {"SQLCloseCursor", SQL_API_SQLCLOSECURSOR},
    {"SQLCopyDesc", SQL_API_SQLCOPYDESC},
    {"SQLEndTran", SQL_API_SQLENDTRAN},
    {"SQLFreeHandle", SQL_API_SQLFREEHANDLE},
    {"SQLGetConnectAttr", SQL_API_SQLGETCONNECTATTR},
    {"SQLGetDescField", SQL_API_SQLGETDESCFIELD},
    {"SQLGetDescRec", SQL_API_SQLGETDESCREC},
    {"SQLGetDiagField", SQL_API_SQLGETDIAGFIELD},
    {"SQLGetDiagRec", SQL_API_SQLGETDIAGREC},
    {"SQLGetEnvAttr", SQL_API_SQLGETENVATTR},
    {"SQLGetStmtAttr", SQL_API_SQLGETSTMTATTR},
    {"SQLSetConnectAttr", SQL_API_SQLSETCONNECTATTR},
    {"SQLSetDescField", SQL_API_SQLSETDESCFIELD},
    {"SQLSetDescRec", SQL_API_SQLSETDESCREC},
    {"SQLSetEnvAttr", SQL_API_SQLSETENVATTR},
    {"SQLSetStmtAttr", SQL_API_SQLSETSTMTATTR},
    {"SQLFetchScroll", SQL_API_SQLFETCHSCROLL},
    {"SQLCancelHandle", kSQLCancelHandle},
    // Deprecated functions. Applications may still call them, because the driver manager maps them to current
    // ones.
    {"SQLAllocConnect", SQL_API_SQLALLOCCONNECT},
    {"SQLAllocEnv", SQL_API_SQLALLOCENV},
    {"SQLAllocStmt", SQL_API_SQLALLOCSTMT},
    {"SQLBindParam", SQL_API_SQLBINDPARAM},
    {"SQLError", SQL_API_SQLERROR},
    {"SQLFreeConnect", SQL_API_SQLFREECONNECT},
    {"SQLFreeEnv", SQL_API_SQLFREEENV},
    {"SQLSetParam", SQL_API_SQLSETPARAM},
    {"SQLTransact", SQL_API_SQLTRANSACT},
    {"SQLGetConnectOption", SQL_API_SQLGETCONNECTOPTION},
    {"SQLGetStmtOption", SQL_API_SQLGETSTMTOPTION},
    {"SQLSetConnectOption", SQL_API_SQLSETCONNECTOPTION},
    {"SQLSetStmtOption", SQL_API_SQLSETSTMTOPTION},
    {"SQLParamOptions", SQL_API_SQLPARAMOPTIONS},
};
// The rows before the deprecated functions. SQL_API_ODBC3_ALL_FUNCTIONS reports only these.
constexpr std::size_t kCurrentFunctionCount = 60;
constexpr std::span kCurrentFunctions(kFunctions, kCurrentFunctionCount);
// The row at index 60 has to be the first deprecated one. Adding or removing a row above it shifts
// the table and stops the build until the count matches.
static_assert(kFunctions[kCurrentFunctionCount].id == SQL_API_SQLALLOCCONNECT);

constexpr SQLUSMALLINT kAllFunctionsSize = 100;  // the length of the array for SQL_API_ALL_FUNCTIONS

// Searches the deprecated rows too, so SQLAllocConnect is reported as supported here although the
// bitmap leaves it out.
bool IsSupported(SQLUSMALLINT function) {
  return std::ranges::find(kFunctions, function, &Function::id) != std::end(kFunctions);
}

}  // namespace

void WriteSupportedFunctions(SQLUSMALLINT function, SQLUSMALLINT* supported) {
  switch (function) {
    case SQL_API_ODBC3_ALL_FUNCTIONS:
      // The loop below only sets bits, so whatever the caller's array held must be cleared first.
      std::fill_n(supported, SQL_API_ODBC3_ALL_FUNCTIONS_SIZE, SQLUSMALLINT{0});
      // Each word holds 16 functions. SQLCancelHandle has number 1550, and 1550 / 16 = 96 with
      // remainder 14, so it sets bit 14 of word 96.
      for (const auto& [name, id] : kCurrentFunctions) supported[id / 16] |= 1 << id % 16;
      return;
    case SQL_API_ALL_FUNCTIONS:
      // The number is the index, and true and false become SQL_TRUE and SQL_FALSE. Functions
      // numbered 100 or higher, such as SQLCancelHandle, have no place in this array and need one
      // of the other requests.
      for (SQLUSMALLINT id = 0; id < kAllFunctionsSize; ++id) supported[id] = IsSupported(id);
      return;
    // An unknown number gives SQL_FALSE rather than an error.
    default:
      *supported = IsSupported(function);
  }
}

SQLUSMALLINT GetFunctionId(std::string_view name) {
  // No name in the table ends in W, so this cannot damage a narrow name: "SQLGetInfoW" and
  // "SQLGetInfo" find the same row. The comparison is case-sensitive.
  if (name.ends_with('W')) name.remove_suffix(1);
  const auto* function = std::ranges::find(kFunctions, name, &Function::name);
  // Zero cannot be mistaken for a function, as no row has that number.
  return function == std::end(kFunctions) ? 0 : function->id;
}

}  // namespace Kovra::ODBC
