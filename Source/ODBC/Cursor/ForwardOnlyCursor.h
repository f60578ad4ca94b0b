#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "DSI/Core/IStatement.h"
#include "DSI/Results/IResult.h"
#include "ODBC/DataProcessing/SimpleDataRetriever.h"
#include "ODBC/DataProcessing/SqlToCBulkConverterWrapper.h"
#include "ODBC/Descriptor/AppDescriptor.h"
#include "ODBC/Descriptor/ExpectedTypes.h"
#include "ODBC/Driver/Driver.h"
#include "ODBC/ODBCDiagnostics/DiagManager.h"
#include "Support/TypedDataWrapper/Conversion/Edges/DataWriter.h"

namespace Kovra::ODBC {

// Moves the rows of a result into the application's buffers, from the first row to the last: one by one, or
// column by column where the result can. Used under the statement's lock.
class ForwardOnlyCursor : private IBulkRowset {
 public:
  // All must outlive the cursor. Without `expectedTypes`, SQL_C_DEFAULT follows the result's own types.
  ForwardOnlyCursor(DSI::IStatement& statement, DSI::IResult& result, Driver& driver,
                    DiagManager& diagnostics, ExpectedTypes* expectedTypes = nullptr);
  ~ForwardOnlyCursor() override;  // closes the result's cursor
  ForwardOnlyCursor(const ForwardOnlyCursor&) = delete;
  ForwardOnlyCursor& operator=(const ForwardOnlyCursor&) = delete;

  // Fetches the next rows into the columns that `ard` binds; it and `ird` say how many and where their status
  // goes. The orientation must be SQL_FETCH_NEXT. What is wrong with single values becomes diagnostics, the
  // rest is thrown. Answers SQL_SUCCESS, SQL_SUCCESS_WITH_INFO, SQL_ERROR (every row has an error) or
  // SQL_NO_DATA.
  [[nodiscard]] SQLRETURN Fetch(SQLSMALLINT orientation, const AppDescriptor& ard, const Descriptor& ird);
  // The same for SQLExtendedFetch, which says that itself. A size of 0 counts as 1. `rowStatus` has room for
  // that many rows; both it and `rowsFetched` may be null.
  [[nodiscard]] SQLRETURN Fetch(SQLSMALLINT orientation, SQLULEN rowsetSize, const AppDescriptor& ard,
                                SQLUSMALLINT* rowStatus, SQLULEN* rowsFetched);

  // SQLGetData: the value of one column of the current row, or its next piece. `cType` may also be
  // SQL_ARD_TYPE, for which `ard` is asked. SQL_NO_DATA when all of the value has been read.
  [[nodiscard]] SQLRETURN GetData(SQLUSMALLINT column, SQLSMALLINT cType, SQLPOINTER data, SQLLEN capacity,
                                  SQLLEN* lengthOrIndicator, const AppDescriptor& ard);

  bool IsPositioned() const { return m_rowsetSize > 0; }  // on a row
  SQLULEN GetRowNumber() const;                           // from 1; throws 24000 when there is none

 private:
  // Hears what the data source has to say of a value, which doesn't know in which row of the rowset it
  // stands.
  class ValueWarnings : public DSI::IWarningListener {
   public:
    explicit ValueWarnings(DiagManager& diagnostics) : m_diagnostics(diagnostics) {}

    void SetRow(SQLULEN row) { m_row = static_cast<std::int32_t>(row + 1); }  // its index
    void ForgetRow() { m_row = ErrorException::kUnknown; }                    // whole columns come
    // Whether there was one since the last question.
    bool TakeHasWarning() { return m_hasWarning && std::exchange(m_hasWarning, false); }

    void PostError(const ErrorException& error) override { m_diagnostics.PostError(error); }
    void PostWarning(const ErrorException& warning) override;

   private:
    DiagManager& m_diagnostics;
    std::int32_t m_row = 1;
    bool m_hasWarning = false;
  };

  struct BoundColumn {
    void GoToNextRow() {
      data += dataStride;
      length = reinterpret_cast<SQLLEN*>(reinterpret_cast<std::uintptr_t>(length) + lengthStride);
      indicator = reinterpret_cast<SQLLEN*>(reinterpret_cast<std::uintptr_t>(indicator) + indicatorStride);
    }

    SQLUSMALLINT number;
    Binding binding;
    std::size_t size;  // of one value, in an array of them
    SimpleDataRetriever retriever;

    // Where the current row's value belongs, and how far the next one's is from there.
    std::byte* data = nullptr;
    SQLLEN* length = nullptr;
    SQLLEN* indicator = nullptr;
    std::size_t dataStride = 0, lengthStride = 0, indicatorStride = 0;
  };

  // How SQLGetData reads a column. Made for one type of buffer and kept until another is asked for.
  struct Reader {
    SQLSMALLINT cType;  // as the application gave it
    SimpleDataRetriever retriever;
    std::optional<DataWriter> pieces;  // none: the value is delivered as a whole
  };

  struct Column {
    const SqlTypeMetadata* type;
    std::unique_ptr<SqlData> value;  // of the current row; both are made when they are needed
    std::unique_ptr<Reader> reader;
  };

  // How many rows are fetched at once, and where the application learns of them.
  struct Rowset {
    SQLULEN size;
    SQLUSMALLINT* status;
    SQLULEN* rowsFetched;
  };
  // Where the application wants a rowset. They stay there while this exists.
  struct Buffers {
    std::shared_lock<LightMutex> lock;
    Rowset rowset{};
    SQLULEN wanted = 0;
    std::uintptr_t offset = 0;
    SQLULEN bindType = SQL_BIND_BY_COLUMN;
  };
  struct Tally {
    SQLULEN count = 0, errorCount = 0;
    bool hasWarning = false;
  };
  template <class GetRowset>
  SQLRETURN FetchRowset(SQLSMALLINT orientation, const AppDescriptor& ard, GetRowset getRowset);
  template <class GetRowset>
  SQLRETURN FetchColumnByColumn(const AppDescriptor& ard, GetRowset getRowset, SQLULEN asked);
  template <class GetRowset>
  Buffers LockBuffers(const AppDescriptor& ard, GetRowset getRowset, SQLULEN mostRows);
  SQLRETURN EndRowset(const Buffers& buffers, const Tally& tally);
  void UpdateBindings(const AppDescriptor& ard);
  SqlCTypeMetadata ResolveType(SQLUSMALLINT column, const SqlCTypeMetadata& type, const Binding* binding,
                               const AppDescriptor& ard);
  SimpleDataRetriever MakeRetriever(SQLUSMALLINT column, const SqlCTypeMetadata& type);

  bool CanFetchColumns();
  std::unique_ptr<ISqlToCBulkConverter> MakeBulkConverter(const BoundColumn& column) const;
  SQLULEN FetchColumns(SQLULEN rows, const std::function<void()>& prepareBuffers);
  void SetBulkBuffers(SQLULEN rows, std::uintptr_t offset, SQLULEN bindType);
  void PrepareBuffers() override { (*m_prepareBuffers)(); }
  void Report(SQLULEN row, SQLUSMALLINT column, const ConversionResult& result) override;
  void Report(SQLULEN row, SQLUSMALLINT column, ErrorException& error) override;
  void SetBulkStatus(SQLULEN row, SQLUSMALLINT status);

  bool MoveToRow(SQLULEN row);
  void GoToFirstRow(std::uintptr_t offset, SQLULEN bindType);
  template <bool kIsFirstRow>
  void FetchRow(SQLUSMALLINT* rowStatus, Tally& tally);
  SQLUSMALLINT Tell(const ConversionResult& result, SQLULEN row, SQLUSMALLINT column);
  void Tell(ErrorException& error, SQLULEN row, SQLUSMALLINT column);
  void PostTruncations();

  void CheckForGetDataErrors(SQLUSMALLINT column) const;
  Reader& PrepareReader(SQLUSMALLINT column, SQLSMALLINT cType, const AppDescriptor& ard);
  void WriteWholeValue(Reader& reader, SQLUSMALLINT column, std::byte* data, SQLLEN* lengthOrIndicator);
  SQLRETURN GetVariableSizeData(Reader& reader, SQLUSMALLINT column, TargetBuffer buffer,
                                SQLLEN* lengthOrIndicator);

  DSI::IStatement& m_statement;
  DSI::IResult& m_result;
  DSI::ODBCSemantics& m_semantics;
  DiagManager& m_diagnostics;
  ValueWarnings m_valueWarnings;
  const TypeFactoryProvider& m_types;
  const std::shared_ptr<const DSI::DSIResultSetColumns> m_resultColumns;
  ExpectedTypes* const m_expectedTypes;
  const bool m_hasFullGetData;  // any column in any order

  std::uint32_t m_columnCount = 0;
  std::vector<Column> m_columns;
  std::vector<BoundColumn> m_boundColumns;
  std::uint64_t m_generation = 0;  // of the bindings in use
  bool m_isOnFirstRow = false;     // of the application's arrays; then the next two hold
  std::uintptr_t m_bindOffset = 0;
  SQLULEN m_bindType = SQL_BIND_BY_COLUMN;

  // The same columns for whole rowsets; none if the result or a converter refuses.
  std::vector<std::unique_ptr<SqlToCBulkConverterWrapper>> m_bulkColumns;
  std::vector<DSI::IBulkColumn*> m_bulkPointers;  // to them
  std::uint64_t m_bulkGeneration = 0;             // of the bindings that they were made for
  const std::function<void()>* m_prepareBuffers = nullptr;
  std::vector<SQLUSMALLINT> m_bulkStatus;  // up to the last row that isn't simply a success

  SQLULEN m_rowLimit;  // 0 is none
  bool m_isLimitFromSemantics = false;
  bool m_isAtEnd = false;
  SQLULEN m_rowCount = 0;    // fetched before the current rowset
  SQLULEN m_rowsetSize = 0;  // as it was asked for; 0 when the cursor isn't on a row

  SQLUSMALLINT m_readColumn = 0;  // the last one that SQLGetData has read from on the current row
  bool m_isReadToEnd = false;

  std::array<DiagManager::Cell, 100> m_truncations;  // not posted yet
  std::size_t m_truncationCount = 0;
};

}  // namespace Kovra::ODBC
