# Checks that LIBRARY exports exactly these functions. A driver manager treats a missing function as unsupported, and
# any other exported symbol could override a symbol of the host process.
set(narrowAndWide
  SQLBrowseConnect SQLColAttribute SQLColumnPrivileges SQLColumns SQLConnect SQLDescribeCol SQLDriverConnect
  SQLExecDirect SQLForeignKeys SQLGetConnectAttr SQLGetCursorName SQLGetDescField SQLGetDescRec SQLGetDiagField
  SQLGetDiagRec SQLGetInfo SQLGetStmtAttr SQLGetTypeInfo SQLNativeSql SQLPrepare SQLPrimaryKeys SQLProcedureColumns
  SQLProcedures SQLSetConnectAttr SQLSetCursorName SQLSetDescField SQLSetStmtAttr SQLSpecialColumns SQLStatistics
  SQLTablePrivileges SQLTables ConfigDSN)
set(others
  SQLAllocHandle SQLBindCol SQLBindParameter SQLCancel SQLCloseCursor SQLCopyDesc SQLDescribeParam SQLDisconnect
  SQLEndTran SQLExecute SQLExtendedFetch SQLFetch SQLFetchScroll SQLFreeHandle SQLFreeStmt SQLGetData SQLGetEnvAttr
  SQLGetFunctions SQLMoreResults SQLNumParams SQLNumResultCols SQLParamData SQLPutData SQLRowCount SQLSetDescRec
  SQLSetEnvAttr SQLSetPos SQLSetStmtOption)
list(TRANSFORM narrowAndWide APPEND W OUTPUT_VARIABLE wide)
set(expected ${narrowAndWide} ${wide} ${others})

execute_process(COMMAND ${NM} --dynamic --defined-only --just-symbols ${LIBRARY}
  OUTPUT_VARIABLE symbols COMMAND_ERROR_IS_FATAL ANY)
string(REGEX MATCHALL "[^\n]+" exported "${symbols}")

set(missing ${expected})
list(REMOVE_ITEM missing ${exported})
set(unexpected ${exported})
list(REMOVE_ITEM unexpected ${expected})
if(missing OR unexpected)
  message(FATAL_ERROR "Missing exports: ${missing}\nUnexpected exports: ${unexpected}")
endif()

# An empty element in the RUNPATH would let the loader take libraries from the current folder.
execute_process(COMMAND ${CMAKE_COMMAND} -E env LC_ALL=C ${READELF} --dynamic ${LIBRARY}  # "runpath" is translated.
  OUTPUT_VARIABLE dynamic COMMAND_ERROR_IS_FATAL ANY)
if(NOT dynamic MATCHES "runpath: \\[\\$ORIGIN\\]")
  message(FATAL_ERROR "The RUNPATH isn't $ORIGIN:\n${dynamic}")
endif()
