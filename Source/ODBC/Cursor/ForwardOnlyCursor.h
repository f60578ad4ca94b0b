#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "DSI/IResult.h"
#include "DSI/IStatement.h"
#include "ODBC/Descriptor/AppDescriptor.h"
#include "ODBC/Driver/Driver.h"
#include "ODBC/ODBCDiagnostics/DiagManager.h"

namespace Kovra::ODBC {

// Moves the rows of a result into the application's buffers, from the first row to the last. Used under the
// statement's lock.
class ForwardOnlyCursor {
 public:
  // All must outlive the cursor.
  ForwardOnlyCursor(DSI::IStatement& statement, DSI::IResult& result, Driver& driver,
                    DiagManager& diagnostics);
  ~ForwardOnlyCursor();  // closes the result's cursor
  ForwardOnlyCursor(const ForwardOnlyCursor&) = delete;
  ForwardOnlyCursor& operator=(const ForwardOnlyCursor&) = delete;

  // Fetches the next rows into the columns that `ard` binds. The orientation must be SQL_FETCH_NEXT.
  // `rowStatus` has room for `rowsetSize` rows; both it and `rowsFetched` may be null. What is wrong with
  // single values becomes diagnostics, the rest is thrown. Answers SQL_SUCCESS, SQL_SUCCESS_WITH_INFO,
  // SQL_ERROR (no row is without an error) or SQL_NO_DATA.
  SQLRETURN Fetch(SQLSMALLINT orientation, SQLULEN rowsetSize, const AppDescriptor& ard,
                  SQLUSMALLINT* rowStatus, SQLULEN* rowsFetched);

  // SQLGetData: the value of one column of the current row, or its next piece. `cType` may also be
  // SQL_ARD_TYPE, for which `ard` is asked. Throws NoDataException when all of the value has been read.
  void GetData(SQLUSMALLINT column, SQLSMALLINT cType, SQLPOINTER data, SQLLEN capacity,
               SQLLEN* lengthOrIndicator, const AppDescriptor& ard);

  bool IsPositioned() const;     // on a row
  SQLULEN GetRowNumber() const;  // the first one of the rowset, from 1; throws 24000 when there is none
};

}  // namespace Kovra::ODBC
