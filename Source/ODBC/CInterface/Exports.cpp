// The exported ODBC functions, except those in HandleExports.cpp. Each one only names its operation and wraps
// its arguments; DoTask and Call do the rest.

#include "ODBC/Descriptor/Descriptor.h"
#include "ODBC/Task/DoTask.h"
#include "ODBC/Task/Tasks.h"

using namespace Kovra::ODBC;
using enum TextForm;

// SQLExecDirect fails with HY090 for a length of zero. SQLPrepare passes an empty string to the data source.
constexpr SQLINTEGER kMinSqlLength = 1;

#pragma GCC visibility push(default)

// Environments. These functions have no separate wide variants, and their strings are always wide.

SQLRETURN SQL_API SQLGetEnvAttr(SQLHENV environment, SQLINTEGER attribute, SQLPOINTER value,
                                SQLINTEGER capacity, SQLINTEGER* length) {
  // HostOf derives the handle class from the method pointer, so a connection or statement handle
  // passed here yields SQL_INVALID_HANDLE. __func__ supplies the name that goes into the trace and
  // is turned into the function id of the CallEnd event, so it must stay the name of the exported
  // function.
  return Call<&Environment::SQLGetEnvAttr>(__func__, environment, attribute,
                                           ValueOut(Wide, value, capacity, length));
}
SQLRETURN SQL_API SQLSetEnvAttr(SQLHENV environment, SQLINTEGER attribute, SQLPOINTER value,
                                SQLINTEGER length) {
  // The attribute decides whether `value` is an integer stored in the pointer itself or the
  // address of a string. Nothing is dereferenced here; the pointer and its length travel together
  // to the operation.
  return Call<&Environment::SQLSetEnvAttr>(__func__, environment, attribute, ValueIn(Wide, value, length));
}

// Connections

SQLRETURN SQL_API SQLConnect(SQLHDBC connection, SQLCHAR* dataSource, SQLSMALLINT dataSourceLength,
                             SQLCHAR* user, SQLSMALLINT userLength, SQLCHAR* password,
                             SQLSMALLINT passwordLength) {
  // The pointer type is all that tells TextIn whether the text is narrow or wide. The three
  // strings share one wrapper type, so swapping the user and the password would still compile.
  return DoTask<SQLConnectTask>(__func__, connection, TextIn(dataSource, dataSourceLength),
                                TextIn(user, userLength), TextIn(password, passwordLength));
}
// Shares SQLConnectTask with SQLConnect, so a change in the task reaches both exports. The lengths
// count characters in both variants, as ODBC defines them.
SQLRETURN SQL_API SQLConnectW(SQLHDBC connection, SQLWCHAR* dataSource, SQLSMALLINT dataSourceLength,
                              SQLWCHAR* user, SQLSMALLINT userLength, SQLWCHAR* password,
                              SQLSMALLINT passwordLength) {
  return DoTask<SQLConnectTask>(__func__, connection, TextIn(dataSource, dataSourceLength),
                                TextIn(user, userLength), TextIn(password, passwordLength));
}
SQLRETURN SQL_API SQLDriverConnect(SQLHDBC connection, SQLHWND window, SQLCHAR* input,
                                   SQLSMALLINT inputLength, SQLCHAR* output, SQLSMALLINT capacity,
                                   SQLSMALLINT* length, SQLUSMALLINT completion) {
  // In ODBC, `completion` states whether the driver may prompt for missing values and `window` is
  // the parent of that prompt. Neither is text, so both are passed as plain values.
  return DoTask<SQLDriverConnectTask>(__func__, connection, window, TextIn(input, inputLength),
                                      TextOut(output, capacity, length), completion);
}
SQLRETURN SQL_API SQLDriverConnectW(SQLHDBC connection, SQLHWND window, SQLWCHAR* input,
                                    SQLSMALLINT inputLength, SQLWCHAR* output, SQLSMALLINT capacity,
                                    SQLSMALLINT* length, SQLUSMALLINT completion) {
  // ODBC counts this capacity in characters, also for wide text: a buffer of 100 SQLWCHAR elements
  // is passed as 100, not as its size in bytes. That is why the output is a TextOut and not a
  // ValueOut.
  return DoTask<SQLDriverConnectTask>(__func__, connection, window, TextIn(input, inputLength),
                                      TextOut(output, capacity, length), completion);
}
SQLRETURN SQL_API SQLBrowseConnect(SQLHDBC connection, SQLCHAR* input, SQLSMALLINT inputLength,
                                   SQLCHAR* output, SQLSMALLINT capacity, SQLSMALLINT* length) {
  // Browsing is iterative in ODBC: while the result is SQL_NEED_DATA, the application reads the
  // output, adds the requested attributes and calls again. Each round is a separate task on the
  // same connection handle, so the output matters before the connection is complete.
  return DoTask<SQLBrowseConnectTask>(__func__, connection, TextIn(input, inputLength),
                                      TextOut(output, capacity, length));
}
SQLRETURN SQL_API SQLBrowseConnectW(SQLHDBC connection, SQLWCHAR* input, SQLSMALLINT inputLength,
                                    SQLWCHAR* output, SQLSMALLINT capacity, SQLSMALLINT* length) {
  return DoTask<SQLBrowseConnectTask>(__func__, connection, TextIn(input, inputLength),
                                      TextOut(output, capacity, length));
}
SQLRETURN SQL_API SQLDisconnect(SQLHDBC connection) {
  // Uses a task although it has no arguments besides the handle. Call is meant for functions that
  // need no call lock and are never asynchronous, so it is no substitute here.
  return DoTask<SQLDisconnectTask>(__func__, connection);
}
SQLRETURN SQL_API SQLSetConnectAttr(SQLHDBC connection, SQLINTEGER attribute, SQLPOINTER value,
                                    SQLINTEGER length) {
  // `value` is an untyped pointer, so the wrapper cannot infer the character width as TextIn does
  // and has to be told. Ansi describes the text if the attribute is a string; it does not claim
  // that it is one. Setting goes through a task, while SQLGetConnectAttr uses Call.
  return DoTask<SQLSetConnectAttrTask>(__func__, connection, attribute, ValueIn(Ansi, value, length));
}
SQLRETURN SQL_API SQLSetConnectAttrW(SQLHDBC connection, SQLINTEGER attribute, SQLPOINTER value,
                                     SQLINTEGER length) {
  // ODBC measures the length of a string attribute in bytes, even in the wide variant: four
  // two-byte characters have a length of 8.
  return DoTask<SQLSetConnectAttrTask>(__func__, connection, attribute, ValueIn(Wide, value, length));
}
SQLRETURN SQL_API SQLGetConnectAttr(SQLHDBC connection, SQLINTEGER attribute, SQLPOINTER value,
                                    SQLINTEGER capacity, SQLINTEGER* length) {
  // The operation gets the buffer, its capacity and the length pointer as one argument, because
  // the attribute decides whether a string or a fixed-size value is written. Call runs this
  // without the call lock.
  return Call<&Connection::SQLGetConnectAttr>(__func__, connection, attribute,
                                              ValueOut(Ansi, value, capacity, length));
}
SQLRETURN SQL_API SQLGetConnectAttrW(SQLHDBC connection, SQLINTEGER attribute, SQLPOINTER value,
                                     SQLINTEGER capacity, SQLINTEGER* length) {
  // The capacity is in bytes here, so room for 32 two-byte characters is passed as 64. Wrapping
  // this buffer in a TextOut would confuse the two units.
  return Call<&Connection::SQLGetConnectAttr>(__func__, connection, attribute,
                                              ValueOut(Wide, value, capacity, length));
}
SQLRETURN SQL_API SQLGetInfo(SQLHDBC connection, SQLUSMALLINT infoType, SQLPOINTER value,
                             SQLSMALLINT capacity, SQLSMALLINT* length) {
  // SetIfInvalid acts after the call and only on SQL_INVALID_HANDLE. After SQL_ERROR the length
  // stays as the operation left it. A null `length` is skipped, and `value` is not touched.
  return SetIfInvalid(
      Call<&Connection::SQLGetInfoW>(__func__, connection, infoType, ValueOut(Ansi, value, capacity, length)),
      length, 0);
}
SQLRETURN SQL_API SQLGetInfoW(SQLHDBC connection, SQLUSMALLINT infoType, SQLPOINTER value,
                              SQLSMALLINT capacity, SQLSMALLINT* length) {
  // The literal 0 is an int while `length` points to SQLSMALLINT. This compiles because
  // std::type_identity_t keeps the value out of template deduction, so the pointer alone
  // determines the type.
  return SetIfInvalid(
      Call<&Connection::SQLGetInfoW>(__func__, connection, infoType, ValueOut(Wide, value, capacity, length)),
      length, 0);
}
SQLRETURN SQL_API SQLGetFunctions(SQLHDBC connection, SQLUSMALLINT function, SQLUSMALLINT* supported) {
  // With an invalid handle, an application that ignores the return code reads SQL_FALSE and takes
  // the function as unsupported. `supported` is a plain pointer without SetAnsiEncoding, so
  // Receive passes it on unchanged.
  return SetIfInvalid(Call<&Connection::SQLGetFunctions>(__func__, connection, function, supported),
                      supported, SQL_FALSE);
}
SQLRETURN SQL_API SQLNativeSql(SQLHDBC connection, SQLCHAR* text, SQLINTEGER textLength, SQLCHAR* output,
                               SQLINTEGER capacity, SQLINTEGER* length) {
  // Receive decodes the SQL text to a wide string with the connection's ANSI encoding before the
  // method runs, which is why a W method can serve the narrow export. The decoding happens inside
  // ReportExceptions, so an exception from it becomes a diagnostic record of the connection.
  return Call<&Connection::SQLNativeSqlW>(__func__, connection, TextIn(text, textLength),
                                          TextOut(output, capacity, length));
}
SQLRETURN SQL_API SQLNativeSqlW(SQLHDBC connection, SQLWCHAR* text, SQLINTEGER textLength, SQLWCHAR* output,
                                SQLINTEGER capacity, SQLINTEGER* length) {
  // SQL text has SQLINTEGER lengths where names have SQLSMALLINT ones, because a statement can
  // exceed 32,767 characters. Narrowing these values on the way to the wrappers would corrupt the
  // length of a long statement.
  return Call<&Connection::SQLNativeSqlW>(__func__, connection, TextIn(text, textLength),
                                          TextOut(output, capacity, length));
}

// Statements: execution

SQLRETURN SQL_API SQLPrepare(SQLHSTMT statement, SQLCHAR* text, SQLINTEGER textLength) {
  // The third TextIn argument is left at its default, so the minimum that SQLExecDirect sets does
  // not apply to this text.
  return DoTask<SQLPrepareTask>(__func__, statement, TextIn(text, textLength));
}
SQLRETURN SQL_API SQLPrepareW(SQLHSTMT statement, SQLWCHAR* text, SQLINTEGER textLength) {
  return DoTask<SQLPrepareTask>(__func__, statement, TextIn(text, textLength));
}
// Takes no text: in ODBC it runs what SQLPrepare left on the same statement, so that call must
// come first. A result of SQL_NEED_DATA asks the application to continue with SQLParamData and
// SQLPutData.
SQLRETURN SQL_API SQLExecute(SQLHSTMT statement) { return DoTask<SQLExecuteTask>(__func__, statement); }
SQLRETURN SQL_API SQLExecDirect(SQLHSTMT statement, SQLCHAR* text, SQLINTEGER textLength) {
  // TextIn carries the minimum along with the text. An explicit length of 0 is below it and is
  // refused, while 1 is the shortest length accepted.
  return DoTask<SQLExecDirectTask>(__func__, statement, TextIn(text, textLength, kMinSqlLength));
}
SQLRETURN SQL_API SQLExecDirectW(SQLHSTMT statement, SQLWCHAR* text, SQLINTEGER textLength) {
  // The minimum must be the same as in SQLExecDirect; otherwise the two variants would disagree
  // about a length of zero.
  return DoTask<SQLExecDirectTask>(__func__, statement, TextIn(text, textLength, kMinSqlLength));
}
SQLRETURN SQL_API SQLParamData(SQLHSTMT statement, SQLPOINTER* value) {
  // For data supplied at execution, ODBC returns through `value` the pointer that the application
  // bound for the parameter whose data is due, so that it can tell which one to send. This output
  // is an opaque pointer, not text, and needs no wrapper.
  return DoTask<SQLParamDataTask>(__func__, statement, value);
}
SQLRETURN SQL_API SQLPutData(SQLHSTMT statement, SQLPOINTER data, SQLLEN lengthOrIndicator) {
  // The data is not wrapped, because its C type was given when the parameter was bound and is not
  // an argument here. `lengthOrIndicator` is a byte count or a special value such as SQL_NTS or
  // SQL_NULL_DATA, so it must stay signed. ODBC lets the application send a long value in several
  // calls.
  return DoTask<SQLPutDataTask>(__func__, statement, data, lengthOrIndicator);
}
SQLRETURN SQL_API SQLCancel(SQLHSTMT statement) {
  // Goes around Call on purpose of its effect: Call refuses a statement with a pending
  // asynchronous task, and that is the very state in which a cancel is needed. EnterWithEvents
  // still provides the handle lookup, logging, event reports and exception translation. Without
  // Call there is no HostOf, so the class is named explicitly, and std::mem_fn makes the method
  // callable with the host.
  return EnterWithEvents<Statement>(__func__, statement, std::mem_fn(&Statement::SQLCancel));
}
SQLRETURN SQL_API SQLNumParams(SQLHSTMT statement, SQLSMALLINT* count) {
  // The task writes the count. On an invalid handle no default is stored, unlike in SQLRowCount.
  return DoTask<SQLNumParamsTask>(__func__, statement, count);
}
SQLRETURN SQL_API SQLDescribeParam(SQLHSTMT statement, SQLUSMALLINT parameter, SQLSMALLINT* type,
                                   SQLULEN* parameterSize, SQLSMALLINT* decimalDigits,
                                   SQLSMALLINT* nullable) {
  // The four outputs are passed as they came, with no null check at this level. `type` and
  // `nullable` are neighbors of other SQLSMALLINT pointers, so the compiler would not notice if
  // two of them changed places.
  return DoTask<SQLDescribeParamTask>(__func__, statement, parameter, type, parameterSize, decimalDigits,
                                      nullable);
}
SQLRETURN SQL_API SQLBindParameter(SQLHSTMT statement, SQLUSMALLINT parameter, SQLSMALLINT direction,
                                   SQLSMALLINT cType, SQLSMALLINT sqlType, SQLULEN columnSize,
                                   SQLSMALLINT decimalDigits, SQLPOINTER value, SQLLEN capacity,
                                   SQLLEN* lengthOrIndicator) {
  // ODBC binds addresses, not contents: `value` and `lengthOrIndicator` are read or written when
  // the statement runs, so the application must keep them valid until then. Several neighboring
  // arguments are integers that convert to each other silently, so their order has to be checked
  // by eye against the method.
  return Call<&Statement::SQLBindParameter>(__func__, statement, parameter, direction, cType, sqlType,
                                            columnSize, decimalDigits, value, capacity, lengthOrIndicator);
}

// Statements: results

SQLRETURN SQL_API SQLNumResultCols(SQLHSTMT statement, SQLSMALLINT* count) {
  // In ODBC a count of 0 is a successful answer: the statement produces no result set.
  return DoTask<SQLNumResultColsTask>(__func__, statement, count);
}
SQLRETURN SQL_API SQLDescribeCol(SQLHSTMT statement, SQLUSMALLINT column, SQLCHAR* name, SQLSMALLINT capacity,
                                 SQLSMALLINT* length, SQLSMALLINT* type, SQLULEN* columnSize,
                                 SQLSMALLINT* decimalDigits, SQLSMALLINT* nullable) {
  // `length` belongs to the name and goes into its TextOut, while `columnSize` describes the data.
  // For a column `id` of type VARCHAR(40), ODBC reports a length of 2 and a column size of 40.
  return DoTask<SQLDescribeColTask>(__func__, statement, column, TextOut(name, capacity, length), type,
                                    columnSize, decimalDigits, nullable);
}
SQLRETURN SQL_API SQLDescribeColW(SQLHSTMT statement, SQLUSMALLINT column, SQLWCHAR* name,
                                  SQLSMALLINT capacity, SQLSMALLINT* length, SQLSMALLINT* type,
                                  SQLULEN* columnSize, SQLSMALLINT* decimalDigits, SQLSMALLINT* nullable) {
  // The name length is in characters here too, so the column `id` has a length of 2 in both
  // variants.
  return DoTask<SQLDescribeColTask>(__func__, statement, column, TextOut(name, capacity, length), type,
                                    columnSize, decimalDigits, nullable);
}
SQLRETURN SQL_API SQLColAttribute(SQLHSTMT statement, SQLUSMALLINT column, SQLUSMALLINT field,
                                  SQLPOINTER text, SQLSMALLINT capacity, SQLSMALLINT* length,
                                  SQLLEN* number) {
  // The field decides which output is used: a text field such as SQL_DESC_NAME fills the buffer
  // and its length, and a numeric one such as SQL_DESC_COUNT fills `number`. Both are passed along
  // because this level does not examine the field.
  return DoTask<SQLColAttributeTask>(__func__, statement, column, field,
                                     ValueOut(Ansi, text, capacity, length), number);
}
SQLRETURN SQL_API SQLColAttributeW(SQLHSTMT statement, SQLUSMALLINT column, SQLUSMALLINT field,
                                   SQLPOINTER text, SQLSMALLINT capacity, SQLSMALLINT* length,
                                   SQLLEN* number) {
  // Unlike SQLDescribeColW, this function measures its text in bytes by the ODBC definition. The
  // name `id` in two-byte characters has a length of 4 here, but 2 there.
  return DoTask<SQLColAttributeTask>(__func__, statement, column, field,
                                     ValueOut(Wide, text, capacity, length), number);
}
SQLRETURN SQL_API SQLRowCount(SQLHSTMT statement, SQLLEN* count) {
  // ODBC uses -1 for a row count that is not available. A default of 0 would look like a statement
  // that affected no rows.
  return SetIfInvalid(Call<&Statement::SQLRowCount>(__func__, statement, count), count, -1);
}
SQLRETURN SQL_API SQLBindCol(SQLHSTMT statement, SQLUSMALLINT column, SQLSMALLINT type, SQLPOINTER value,
                             SQLLEN capacity, SQLLEN* lengthOrIndicator) {
  // The addresses are kept for later fetches, so the buffers must outlive this call. In ODBC a
  // null `value` removes the binding of the column. While an asynchronous call is pending, Call
  // refuses to change the bindings.
  return Call<&Statement::SQLBindCol>(__func__, statement, column, type, value, capacity, lengthOrIndicator);
}
// SQLFetch, SQLFetchScroll and SQLGetData enter through DoFetch instead of DoTask. Applications
// call them for each row or value, so extra work on this path is multiplied accordingly.
SQLRETURN SQL_API SQLFetch(SQLHSTMT statement) { return DoFetch<SQLFetchTask>(__func__, statement); }
SQLRETURN SQL_API SQLFetchScroll(SQLHSTMT statement, SQLSMALLINT orientation, SQLLEN offset) {
  // The orientation determines how the offset is read, and the offset can be negative. With a
  // rowset of one row, SQL_FETCH_ABSOLUTE and -1 mean the last row in ODBC.
  return DoFetch<SQLFetchScrollTask>(__func__, statement, orientation, offset);
}
SQLRETURN SQL_API SQLExtendedFetch(SQLHSTMT statement, SQLUSMALLINT orientation, SQLLEN offset,
                                   SQLULEN* rowCount, SQLUSMALLINT* rowStatus) {
  // The ODBC 2 form of scrolling uses Call and not DoFetch, so it fails if an asynchronous call is
  // pending. It receives the row count and row status pointers as arguments, where SQLFetchScroll
  // relies on statement attributes for them.
  return SetIfInvalid(
      Call<&Statement::SQLExtendedFetch>(__func__, statement, orientation, offset, rowCount, rowStatus),
      rowStatus, 0);
}
SQLRETURN SQL_API SQLGetData(SQLHSTMT statement, SQLUSMALLINT column, SQLSMALLINT type, SQLPOINTER value,
                             SQLLEN capacity, SQLLEN* lengthOrIndicator) {
  // `type` names the C type of the buffer, for example SQL_C_CHAR, SQL_C_WCHAR or SQL_C_SLONG. The
  // caller thus selects narrow or wide text itself, and one export serves both. ODBC allows
  // repeated calls for the same column to read a long value in parts.
  return DoFetch<SQLGetDataTask>(__func__, statement, column, type, value, capacity, lengthOrIndicator);
}
SQLRETURN SQL_API SQLSetPos(SQLHSTMT statement, SQLSETPOSIROW row, SQLUSMALLINT operation,
                            SQLUSMALLINT lockType) {
  // In ODBC the row is a position within the current rowset, counted from 1, and 0 applies the
  // operation to all its rows.
  return DoTask<SQLSetPosTask>(__func__, statement, row, operation, lockType);
}
SQLRETURN SQL_API SQLMoreResults(SQLHSTMT statement) {
  // SQL_NO_DATA is the normal end of the results in ODBC, not a failure, so callers loop until
  // they see it. The task's result is returned unchanged.
  return DoTask<SQLMoreResultsTask>(__func__, statement);
}
SQLRETURN SQL_API SQLCloseCursor(SQLHSTMT statement) {
  // Call refuses this while an asynchronous call is pending, so the cursor is not closed under a
  // running task. For a statement without an open cursor, ODBC defines an error here, unlike for
  // SQLFreeStmt with SQL_CLOSE.
  return Call<&Statement::SQLCloseCursor>(__func__, statement);
}
SQLRETURN SQL_API SQLGetCursorName(SQLHSTMT statement, SQLCHAR* name, SQLSMALLINT capacity,
                                   SQLSMALLINT* length) {
  // If the handle is invalid, the length becomes 0 and the name buffer stays unwritten.
  return SetIfInvalid(
      Call<&Statement::SQLGetCursorNameW>(__func__, statement, TextOut(name, capacity, length)), length, 0);
}
SQLRETURN SQL_API SQLGetCursorNameW(SQLHSTMT statement, SQLWCHAR* name, SQLSMALLINT capacity,
                                    SQLSMALLINT* length) {
  // The capacity is in characters and includes the terminator: a name of 18 characters needs 19.
  return SetIfInvalid(
      Call<&Statement::SQLGetCursorNameW>(__func__, statement, TextOut(name, capacity, length)), length, 0);
}
SQLRETURN SQL_API SQLSetCursorName(SQLHSTMT statement, SQLCHAR* name, SQLSMALLINT nameLength) {
  // The name is decoded with the statement's ANSI encoding before the method sees it, so the
  // method handles one string type for both exports.
  return Call<&Statement::SQLSetCursorNameW>(__func__, statement, TextIn(name, nameLength));
}
SQLRETURN SQL_API SQLSetCursorNameW(SQLHSTMT statement, SQLWCHAR* name, SQLSMALLINT nameLength) {
  return Call<&Statement::SQLSetCursorNameW>(__func__, statement, TextIn(name, nameLength));
}

// Statements: attributes

SQLRETURN SQL_API SQLGetStmtAttr(SQLHSTMT statement, SQLINTEGER attribute, SQLPOINTER value,
                                 SQLINTEGER capacity, SQLINTEGER* length) {
  // An attribute can be an integer, a pointer, a descriptor handle or a string. The capacity
  // matters for strings; for fixed-size values ODBC has the driver ignore it.
  return Call<&Statement::SQLGetStmtAttrW>(__func__, statement, attribute,
                                           ValueOut(Ansi, value, capacity, length));
}
SQLRETURN SQL_API SQLGetStmtAttrW(SQLHSTMT statement, SQLINTEGER attribute, SQLPOINTER value,
                                  SQLINTEGER capacity, SQLINTEGER* length) {
  // The capacity is in bytes, as in SQLGetConnectAttrW.
  return Call<&Statement::SQLGetStmtAttrW>(__func__, statement, attribute,
                                           ValueOut(Wide, value, capacity, length));
}
SQLRETURN SQL_API SQLSetStmtAttr(SQLHSTMT statement, SQLINTEGER attribute, SQLPOINTER value,
                                 SQLINTEGER length) {
  // Differs from SQLSetConnectAttr in using Call: setting a statement attribute takes no call
  // lock, is never asynchronous and is refused while another call is pending.
  return Call<&Statement::SQLSetStmtAttrW>(__func__, statement, attribute, ValueIn(Ansi, value, length));
}
SQLRETURN SQL_API SQLSetStmtAttrW(SQLHSTMT statement, SQLINTEGER attribute, SQLPOINTER value,
                                  SQLINTEGER length) {
  // Reaches the same method as the ANSI export; the Wide tag is what makes a string value be taken
  // as SQLWCHAR text.
  return Call<&Statement::SQLSetStmtAttrW>(__func__, statement, attribute, ValueIn(Wide, value, length));
}
// The ODBC 2 function that sets a statement attribute.
SQLRETURN SQL_API SQLSetStmtOption(SQLHSTMT statement, SQLUSMALLINT option, SQLULEN value) {
  // An integer option travels inside the pointer: a timeout of 30 becomes a pointer with the value
  // 30, which must not be dereferenced. This function has no length parameter, so SQL_NTS marks
  // string values as null-terminated. The braces around `option` allow only a conversion without
  // loss, which holds for 16 unsigned bits in an SQLINTEGER.
  return Call<&Statement::SQLSetStmtAttrW>(__func__, statement, SQLINTEGER{option},
                                           ValueIn(Ansi, reinterpret_cast<SQLPOINTER>(value), SQL_NTS));
}

// Catalog functions

SQLRETURN SQL_API SQLTables(SQLHSTMT statement, SQLCHAR* catalog, SQLSMALLINT catalogLength, SQLCHAR* schema,
                            SQLSMALLINT schemaLength, SQLCHAR* table, SQLSMALLINT tableLength,
                            SQLCHAR* tableType, SQLSMALLINT tableTypeLength) {
  // ODBC distinguishes a null name, which sets no restriction, from an empty one, which selects
  // objects without that qualifier. Null pointers are therefore handed to TextIn as they are and
  // not replaced by an empty string here. `tableType` can hold a comma-separated list, but it is
  // passed as a single string.
  return DoTask<SQLTablesTask>(__func__, statement, TextIn(catalog, catalogLength),
                               TextIn(schema, schemaLength), TextIn(table, tableLength),
                               TextIn(tableType, tableTypeLength));
}
SQLRETURN SQL_API SQLTablesW(SQLHSTMT statement, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                             SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* table,
                             SQLSMALLINT tableLength, SQLWCHAR* tableType, SQLSMALLINT tableTypeLength) {
  // Each pointer must sit beside its own length. The lengths have the same type, so pairing the
  // catalog with the schema's length would compile and cut or overrun the text.
  return DoTask<SQLTablesTask>(__func__, statement, TextIn(catalog, catalogLength),
                               TextIn(schema, schemaLength), TextIn(table, tableLength),
                               TextIn(tableType, tableTypeLength));
}
SQLRETURN SQL_API SQLTablePrivileges(SQLHSTMT statement, SQLCHAR* catalog, SQLSMALLINT catalogLength,
                                     SQLCHAR* schema, SQLSMALLINT schemaLength, SQLCHAR* table,
                                     SQLSMALLINT tableLength) {
  // In ODBC the schema and table are search patterns here, where `%` matches any sequence and `_`
  // a single character, but the catalog is not.
  return DoTask<SQLTablePrivilegesTask>(__func__, statement, TextIn(catalog, catalogLength),
                                        TextIn(schema, schemaLength), TextIn(table, tableLength));
}
SQLRETURN SQL_API SQLTablePrivilegesW(SQLHSTMT statement, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                                      SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* table,
                                      SQLSMALLINT tableLength) {
  return DoTask<SQLTablePrivilegesTask>(__func__, statement, TextIn(catalog, catalogLength),
                                        TextIn(schema, schemaLength), TextIn(table, tableLength));
}
SQLRETURN SQL_API SQLColumns(SQLHSTMT statement, SQLCHAR* catalog, SQLSMALLINT catalogLength, SQLCHAR* schema,
                             SQLSMALLINT schemaLength, SQLCHAR* table, SQLSMALLINT tableLength,
                             SQLCHAR* column, SQLSMALLINT columnLength) {
  // The column is a search pattern like the schema and table, so a column name `a_b` also matches
  // `axb` unless the underscore is escaped.
  return DoTask<SQLColumnsTask>(__func__, statement, TextIn(catalog, catalogLength),
                                TextIn(schema, schemaLength), TextIn(table, tableLength),
                                TextIn(column, columnLength));
}
SQLRETURN SQL_API SQLColumnsW(SQLHSTMT statement, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                              SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* table,
                              SQLSMALLINT tableLength, SQLWCHAR* column, SQLSMALLINT columnLength) {
  return DoTask<SQLColumnsTask>(__func__, statement, TextIn(catalog, catalogLength),
                                TextIn(schema, schemaLength), TextIn(table, tableLength),
                                TextIn(column, columnLength));
}
SQLRETURN SQL_API SQLColumnPrivileges(SQLHSTMT statement, SQLCHAR* catalog, SQLSMALLINT catalogLength,
                                      SQLCHAR* schema, SQLSMALLINT schemaLength, SQLCHAR* table,
                                      SQLSMALLINT tableLength, SQLCHAR* column, SQLSMALLINT columnLength) {
  // Takes the same strings as SQLColumns, but in ODBC only the column is a pattern here; the table
  // is an ordinary name. TextIn does not mark the difference, so it rests on the separate task
  // type.
  return DoTask<SQLColumnPrivilegesTask>(__func__, statement, TextIn(catalog, catalogLength),
                                         TextIn(schema, schemaLength), TextIn(table, tableLength),
                                         TextIn(column, columnLength));
}
SQLRETURN SQL_API SQLColumnPrivilegesW(SQLHSTMT statement, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                                       SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* table,
                                       SQLSMALLINT tableLength, SQLWCHAR* column, SQLSMALLINT columnLength) {
  return DoTask<SQLColumnPrivilegesTask>(__func__, statement, TextIn(catalog, catalogLength),
                                         TextIn(schema, schemaLength), TextIn(table, tableLength),
                                         TextIn(column, columnLength));
}
SQLRETURN SQL_API SQLForeignKeys(SQLHSTMT statement, SQLCHAR* pkCatalog, SQLSMALLINT pkCatalogLength,
                                 SQLCHAR* pkSchema, SQLSMALLINT pkSchemaLength, SQLCHAR* pkTable,
                                 SQLSMALLINT pkTableLength, SQLCHAR* fkCatalog, SQLSMALLINT fkCatalogLength,
                                 SQLCHAR* fkSchema, SQLSMALLINT fkSchemaLength, SQLCHAR* fkTable,
                                 SQLSMALLINT fkTableLength) {
  // The primary key table comes first, then the foreign key table. With only the first given, ODBC
  // lists the foreign keys that refer to it; with only the second, the foreign keys it contains.
  // Swapping the two groups would compile but reverse the question.
  return DoTask<SQLForeignKeysTask>(__func__, statement, TextIn(pkCatalog, pkCatalogLength),
                                    TextIn(pkSchema, pkSchemaLength), TextIn(pkTable, pkTableLength),
                                    TextIn(fkCatalog, fkCatalogLength), TextIn(fkSchema, fkSchemaLength),
                                    TextIn(fkTable, fkTableLength));
}
SQLRETURN SQL_API SQLForeignKeysW(SQLHSTMT statement, SQLWCHAR* pkCatalog, SQLSMALLINT pkCatalogLength,
                                  SQLWCHAR* pkSchema, SQLSMALLINT pkSchemaLength, SQLWCHAR* pkTable,
                                  SQLSMALLINT pkTableLength, SQLWCHAR* fkCatalog, SQLSMALLINT fkCatalogLength,
                                  SQLWCHAR* fkSchema, SQLSMALLINT fkSchemaLength, SQLWCHAR* fkTable,
                                  SQLSMALLINT fkTableLength) {
  // The order of the six strings must match the ANSI variant, because both feed the same task.
  return DoTask<SQLForeignKeysTask>(__func__, statement, TextIn(pkCatalog, pkCatalogLength),
                                    TextIn(pkSchema, pkSchemaLength), TextIn(pkTable, pkTableLength),
                                    TextIn(fkCatalog, fkCatalogLength), TextIn(fkSchema, fkSchemaLength),
                                    TextIn(fkTable, fkTableLength));
}
SQLRETURN SQL_API SQLPrimaryKeys(SQLHSTMT statement, SQLCHAR* catalog, SQLSMALLINT catalogLength,
                                 SQLCHAR* schema, SQLSMALLINT schemaLength, SQLCHAR* table,
                                 SQLSMALLINT tableLength) {
  // There is no column argument: in ODBC the result has one row per key column, so a key over two
  // columns gives two rows.
  return DoTask<SQLPrimaryKeysTask>(__func__, statement, TextIn(catalog, catalogLength),
                                    TextIn(schema, schemaLength), TextIn(table, tableLength));
}
SQLRETURN SQL_API SQLPrimaryKeysW(SQLHSTMT statement, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                                  SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* table,
                                  SQLSMALLINT tableLength) {
  return DoTask<SQLPrimaryKeysTask>(__func__, statement, TextIn(catalog, catalogLength),
                                    TextIn(schema, schemaLength), TextIn(table, tableLength));
}
SQLRETURN SQL_API SQLSpecialColumns(SQLHSTMT statement, SQLUSMALLINT identifierType, SQLCHAR* catalog,
                                    SQLSMALLINT catalogLength, SQLCHAR* schema, SQLSMALLINT schemaLength,
                                    SQLCHAR* table, SQLSMALLINT tableLength, SQLUSMALLINT scope,
                                    SQLUSMALLINT nullable) {
  // `identifierType` selects between the columns that best identify a row and those that change
  // with every update. It shares its type with `scope` and `nullable`, so the compiler would not
  // catch a mix-up of the three.
  return DoTask<SQLSpecialColumnsTask>(__func__, statement, identifierType, TextIn(catalog, catalogLength),
                                       TextIn(schema, schemaLength), TextIn(table, tableLength), scope,
                                       nullable);
}
SQLRETURN SQL_API SQLSpecialColumnsW(SQLHSTMT statement, SQLUSMALLINT identifierType, SQLWCHAR* catalog,
                                     SQLSMALLINT catalogLength, SQLWCHAR* schema, SQLSMALLINT schemaLength,
                                     SQLWCHAR* table, SQLSMALLINT tableLength, SQLUSMALLINT scope,
                                     SQLUSMALLINT nullable) {
  return DoTask<SQLSpecialColumnsTask>(__func__, statement, identifierType, TextIn(catalog, catalogLength),
                                       TextIn(schema, schemaLength), TextIn(table, tableLength), scope,
                                       nullable);
}
SQLRETURN SQL_API SQLStatistics(SQLHSTMT statement, SQLCHAR* catalog, SQLSMALLINT catalogLength,
                                SQLCHAR* schema, SQLSMALLINT schemaLength, SQLCHAR* table,
                                SQLSMALLINT tableLength, SQLUSMALLINT unique, SQLUSMALLINT reserved) {
  // Despite its name, `reserved` has a meaning in ODBC: SQL_QUICK or SQL_ENSURE, which state how
  // current the statistics must be. It must reach the task after `unique`, which has the same
  // type.
  return DoTask<SQLStatisticsTask>(__func__, statement, TextIn(catalog, catalogLength),
                                   TextIn(schema, schemaLength), TextIn(table, tableLength), unique,
                                   reserved);
}
SQLRETURN SQL_API SQLStatisticsW(SQLHSTMT statement, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                                 SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* table,
                                 SQLSMALLINT tableLength, SQLUSMALLINT unique, SQLUSMALLINT reserved) {
  return DoTask<SQLStatisticsTask>(__func__, statement, TextIn(catalog, catalogLength),
                                   TextIn(schema, schemaLength), TextIn(table, tableLength), unique,
                                   reserved);
}
SQLRETURN SQL_API SQLProcedures(SQLHSTMT statement, SQLCHAR* catalog, SQLSMALLINT catalogLength,
                                SQLCHAR* schema, SQLSMALLINT schemaLength, SQLCHAR* procedure,
                                SQLSMALLINT procedureLength) {
  // The procedure name takes the place that the table has in the other catalog functions, and in
  // ODBC it is a search pattern.
  return DoTask<SQLProceduresTask>(__func__, statement, TextIn(catalog, catalogLength),
                                   TextIn(schema, schemaLength), TextIn(procedure, procedureLength));
}
SQLRETURN SQL_API SQLProceduresW(SQLHSTMT statement, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                                 SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* procedure,
                                 SQLSMALLINT procedureLength) {
  return DoTask<SQLProceduresTask>(__func__, statement, TextIn(catalog, catalogLength),
                                   TextIn(schema, schemaLength), TextIn(procedure, procedureLength));
}
SQLRETURN SQL_API SQLProcedureColumns(SQLHSTMT statement, SQLCHAR* catalog, SQLSMALLINT catalogLength,
                                      SQLCHAR* schema, SQLSMALLINT schemaLength, SQLCHAR* procedure,
                                      SQLSMALLINT procedureLength, SQLCHAR* column,
                                      SQLSMALLINT columnLength) {
  // The column pattern covers the parameters of a procedure as well as the columns of its result
  // sets, so the rows are not limited to parameters.
  return DoTask<SQLProcedureColumnsTask>(__func__, statement, TextIn(catalog, catalogLength),
                                         TextIn(schema, schemaLength), TextIn(procedure, procedureLength),
                                         TextIn(column, columnLength));
}
SQLRETURN SQL_API SQLProcedureColumnsW(SQLHSTMT statement, SQLWCHAR* catalog, SQLSMALLINT catalogLength,
                                       SQLWCHAR* schema, SQLSMALLINT schemaLength, SQLWCHAR* procedure,
                                       SQLSMALLINT procedureLength, SQLWCHAR* column,
                                       SQLSMALLINT columnLength) {
  return DoTask<SQLProcedureColumnsTask>(__func__, statement, TextIn(catalog, catalogLength),
                                         TextIn(schema, schemaLength), TextIn(procedure, procedureLength),
                                         TextIn(column, columnLength));
}
SQLRETURN SQL_API SQLGetTypeInfo(SQLHSTMT statement, SQLSMALLINT type) {
  // SQL_ALL_TYPES asks for every type of the data source; another value restricts the result to
  // that SQL type.
  return DoTask<SQLGetTypeInfoTask>(__func__, statement, type);
}
SQLRETURN SQL_API SQLGetTypeInfoW(SQLHSTMT statement, SQLSMALLINT type) {
  // There is no text argument, so this body equals that of SQLGetTypeInfo. Only __func__ differs,
  // which passes on the name of the function that was really called.
  return DoTask<SQLGetTypeInfoTask>(__func__, statement, type);
}

// Descriptors

SQLRETURN SQL_API SQLGetDescField(SQLHDESC descriptor, SQLSMALLINT record, SQLSMALLINT field,
                                  SQLPOINTER value, SQLINTEGER capacity, SQLINTEGER* length) {
  // The field determines whether the value is a string, an integer or a pointer, and whether
  // `record` matters: ODBC ignores it for header fields. For events, a descriptor call counts as a
  // use of its parent connection.
  return Call<&Descriptor::SQLGetDescFieldW>(__func__, descriptor, record, field,
                                             ValueOut(Ansi, value, capacity, length));
}
SQLRETURN SQL_API SQLGetDescFieldW(SQLHDESC descriptor, SQLSMALLINT record, SQLSMALLINT field,
                                   SQLPOINTER value, SQLINTEGER capacity, SQLINTEGER* length) {
  // The capacity and the length are in bytes, in contrast to the name in SQLGetDescRecW.
  return Call<&Descriptor::SQLGetDescFieldW>(__func__, descriptor, record, field,
                                             ValueOut(Wide, value, capacity, length));
}
SQLRETURN SQL_API SQLSetDescField(SQLHDESC descriptor, SQLSMALLINT record, SQLSMALLINT field,
                                  SQLPOINTER value, SQLINTEGER length) {
  // For a field such as SQL_DESC_DATA_PTR the pointer itself is the value to store, so it must not
  // be read as text before the field is known.
  return Call<&Descriptor::SQLSetDescFieldW>(__func__, descriptor, record, field,
                                             ValueIn(Ansi, value, length));
}
SQLRETURN SQL_API SQLSetDescFieldW(SQLHDESC descriptor, SQLSMALLINT record, SQLSMALLINT field,
                                   SQLPOINTER value, SQLINTEGER length) {
  // Wide affects string fields such as SQL_DESC_NAME; integers and addresses are the same in both
  // variants.
  return Call<&Descriptor::SQLSetDescFieldW>(__func__, descriptor, record, field,
                                             ValueIn(Wide, value, length));
}
SQLRETURN SQL_API SQLGetDescRec(SQLHDESC descriptor, SQLSMALLINT record, SQLCHAR* name, SQLSMALLINT capacity,
                                SQLSMALLINT* length, SQLSMALLINT* type, SQLSMALLINT* subType,
                                SQLLEN* octetLength, SQLSMALLINT* precision, SQLSMALLINT* scale,
                                SQLSMALLINT* nullable) {
  // `length` is the length of the name and belongs to its TextOut, while `octetLength` is that of
  // the data. The neighboring SQLSMALLINT pointers must keep this order, as a swap would compile.
  return Call<&Descriptor::SQLGetDescRecW>(__func__, descriptor, record, TextOut(name, capacity, length),
                                           type, subType, octetLength, precision, scale, nullable);
}
SQLRETURN SQL_API SQLGetDescRecW(SQLHDESC descriptor, SQLSMALLINT record, SQLWCHAR* name,
                                 SQLSMALLINT capacity, SQLSMALLINT* length, SQLSMALLINT* type,
                                 SQLSMALLINT* subType, SQLLEN* octetLength, SQLSMALLINT* precision,
                                 SQLSMALLINT* scale, SQLSMALLINT* nullable) {
  // The name's capacity is in characters, so the same number fits the narrow and the wide export.
  return Call<&Descriptor::SQLGetDescRecW>(__func__, descriptor, record, TextOut(name, capacity, length),
                                           type, subType, octetLength, precision, scale, nullable);
}
SQLRETURN SQL_API SQLSetDescRec(SQLHDESC descriptor, SQLSMALLINT record, SQLSMALLINT type,
                                SQLSMALLINT subType, SQLLEN length, SQLSMALLINT precision, SQLSMALLINT scale,
                                SQLPOINTER data, SQLLEN* octetLength, SQLLEN* indicator) {
  // No argument is text, so one export serves ANSI and Unicode applications. `length` is a value,
  // but `data`, `octetLength` and `indicator` are addresses that ODBC uses in later fetches or
  // executions, so the application must keep them valid.
  return Call<&Descriptor::SQLSetDescRec>(__func__, descriptor, record, type, subType, length, precision,
                                          scale, data, octetLength, indicator);
}
