#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "DSI/Core/IStatement.h"
#include "DSI/Results/IResult.h"
#include "ODBC/Cursor/BoundColumn.h"
#include "ODBC/Cursor/BulkFetcher.h"
#include "ODBC/Cursor/FetchDiagnostics.h"
#include "ODBC/DataProcessing/SimpleDataRetriever.h"
#include "ODBC/Descriptor/AppDescriptor.h"
#include "ODBC/Descriptor/ExpectedTypes.h"
#include "ODBC/Driver/Driver.h"
#include "ODBC/ODBCDiagnostics/DiagManager.h"
#include "Support/TypedDataWrapper/Conversion/Edges/DataWriter.h"

namespace Kovra::ODBC {

// Implements SQLFetch and SQLGetData on one result: it converts the result's values into the application's
// buffers, from the first row to the last. It fills a rowset row by row, unless BulkFetcher can fill it
// column by column. QueryManager owns it, and it is used under the statement lock.
class ForwardOnlyCursor {
 public:
  // The arguments must outlive the cursor. If `expectedTypes` is null, the SQL types of the result's columns
  // determine what SQL_C_DEFAULT means.
  ForwardOnlyCursor(DSI::IStatement& statement, DSI::IResult& result, Driver& driver,
                    DiagManager& diagnostics, ExpectedTypes* expectedTypes = nullptr);
  // Closes the result's cursor.
  ~ForwardOnlyCursor();
  ForwardOnlyCursor(const ForwardOnlyCursor&) = delete;
  ForwardOnlyCursor& operator=(const ForwardOnlyCursor&) = delete;

  // Fetches the next rowset into the columns that `ard` binds. `ard` gives the rowset size; `ird` gives the
  // addresses for the row statuses and the row count. Errors in single values are posted as diagnostics.
  // Other errors are thrown, such as HY106 for an orientation other than SQL_FETCH_NEXT. Returns SQL_SUCCESS,
  // SQL_SUCCESS_WITH_INFO, SQL_ERROR (every row has an error) or SQL_NO_DATA.
  [[nodiscard]] SQLRETURN Fetch(SQLSMALLINT orientation, const AppDescriptor& ard, const Descriptor& ird);
  // Fetches the next rowset for SQLExtendedFetch, which passes the rowset size and the addresses as
  // arguments. A size of 0 counts as 1. `rowStatus` and `rowsFetched` may be null.
  [[nodiscard]] SQLRETURN Fetch(SQLSMALLINT orientation, SQLULEN rowsetSize, const AppDescriptor& ard,
                                SQLUSMALLINT* rowStatus, SQLULEN* rowsFetched);

  // Implements SQLGetData: writes the value of one column of the current row, or its next part. If `cType` is
  // SQL_ARD_TYPE, the type comes from `ard`. Returns SQL_NO_DATA if the whole value has already been read.
  [[nodiscard]] SQLRETURN GetData(SQLUSMALLINT column, SQLSMALLINT cType, SQLPOINTER data, SQLLEN capacity,
                                  SQLLEN* lengthOrIndicator, const AppDescriptor& ard);

  // Returns whether the cursor is on a row.
  bool IsPositioned() const { return m_rowsetSize > 0; }
  // Returns the number of the rowset's first row, counting from 1. Throws 24000 if the cursor isn't on a row.
  SQLULEN GetRowNumber() const;

 private:
  // The converters that SQLGetData uses for one column. They are reused until the C type changes.
  struct Reader {
    SQLSMALLINT cType;  // as the application passed it, so it may be SQL_C_DEFAULT or SQL_ARD_TYPE
    SimpleDataRetriever retriever;
    std::optional<DataWriter> partWriter;  // empty if the value can't be read in parts
  };

  struct Column {
    const SqlTypeMetadata* type;
    std::unique_ptr<SqlData> value;  // holds the current row's value; created on first use
    std::unique_ptr<Reader> reader;  // created by the first SQLGetData
  };

  // The rowset size, and the application's addresses for the row statuses and the row count.
  struct Rowset {
    SQLULEN size;
    SQLUSMALLINT* status;
    SQLULEN* rowsFetched;
  };
  // Describes the application's buffers for one rowset. The ARD can't change while this object holds `lock`.
  struct Buffers {
    std::shared_lock<LightMutex> lock;
    Rowset rowset{};
    SQLULEN wanted = 0;  // the rowset size, or less if the row limit would be exceeded
    std::uintptr_t offset = 0;
    SQLULEN bindType = SQL_BIND_BY_COLUMN;
  };
  struct RowCounts {
    SQLULEN fetched = 0, failed = 0;
    bool hasWarning = false;
  };

  // `getRowset` returns a Rowset. It is a function because the application may change the descriptors while
  // the fetch waits for its first row.
  template <class GetRowset>
  SQLRETURN FetchRowset(SQLSMALLINT orientation, const AppDescriptor& ard, GetRowset getRowset);
  // Inlining this function would take registers away from the row-by-row loop.
  template <class GetRowset>
  [[gnu::noinline]] SQLRETURN FetchInBulk(const AppDescriptor& ard, GetRowset getRowset, SQLULEN rowCount);
  template <class GetRowset>
  Buffers LockBuffers(const AppDescriptor& ard, GetRowset getRowset, SQLULEN maxRows);
  SQLRETURN EndRowset(const Buffers& buffers, const RowCounts& counts);
  void UpdateBindings(const AppDescriptor& ard);
  SqlCTypeMetadata ResolveType(SQLUSMALLINT column, const SqlCTypeMetadata& type, const Binding* binding,
                               const AppDescriptor& ard);
  SimpleDataRetriever MakeRetriever(SQLUSMALLINT column, const SqlCTypeMetadata& type);

  bool MoveToRow(SQLULEN row);
  void GoToFirstRow(std::uintptr_t offset, SQLULEN bindType);
  template <bool kIsFirstRow>
  void FetchRow(SQLUSMALLINT* rowStatus, RowCounts& counts);

  void CheckForGetDataErrors(SQLUSMALLINT column) const;
  Reader& PrepareReader(SQLUSMALLINT column, SQLSMALLINT cType, const AppDescriptor& ard);
  void WriteWholeValue(Reader& reader, SQLUSMALLINT column, std::byte* data, SQLLEN* lengthOrIndicator);
  SQLRETURN GetVariableSizeData(Reader& reader, SQLUSMALLINT column, TargetBuffer buffer,
                                SQLLEN* lengthOrIndicator);

  FetchDiagnostics m_fetchDiagnostics;  // the first member, so the fetch loop needs no register for it
  DSI::IStatement& m_statement;
  DSI::IResult& m_result;
  DSI::ODBCSemantics& m_semantics;
  DiagManager& m_diagnostics;
  const TypeFactoryProvider& m_types;
  const std::shared_ptr<const DSI::DSIResultSetColumns> m_resultColumns;
  ExpectedTypes* const m_expectedTypes;
  const bool m_hasFullGetData;  // SQLGetData may read any column in any order

  std::uint32_t m_columnCount = 0;  // equals m_columns.size(), but is cheaper to read in GetData
  std::vector<Column> m_columns;
  std::vector<BoundColumn> m_boundColumns;
  std::uint64_t m_generation = 0;  // the ARD generation that m_boundColumns were built from
  BulkFetcher m_bulkFetcher;

  // If m_isOnFirstRow is true, m_boundColumns point to the first row of the application's arrays, for the
  // bind offset and bind type below. Single-row fetches then do not have to compute the addresses again.
  bool m_isOnFirstRow = false;
  std::uintptr_t m_bindOffset = 0;
  SQLULEN m_bindType = SQL_BIND_BY_COLUMN;

  SQLULEN m_rowLimit;                   // 0 means no limit
  bool m_isLimitFromSemantics = false;  // the limit comes from ODBCSemantics, not from SQL_ATTR_MAX_ROWS
  bool m_isAtEnd = false;
  SQLULEN m_rowCount = 0;    // the number of rows before the current rowset
  SQLULEN m_rowsetSize = 0;  // the requested size of the current rowset; 0 if the cursor isn't on a row

  SQLUSMALLINT m_readColumn = 0;  // the column that SQLGetData read last on the current row, or 0
  bool m_isReadToEnd = false;     // SQLGetData has returned all of that column's value
};

}  // namespace Kovra::ODBC
