/*
 * Moves forward through a result, writes rowsets into the application's bound buffers, and serves
 * SQLGetData for single values. Both Fetch overloads lead to FetchRowset, which brings the bound
 * columns up to date with the ARD and then fills the rowset in bulk or row by row; EndRowset
 * finishes both ways. m_rowCount and m_rowsetSize hold the position, and the generation tells when
 * m_boundColumns is out of date. SQLGetData works on the current row only, and m_readColumn and
 * m_isReadToEnd record how far it has read until the next fetch resets them.
 */
#include "ODBC/Cursor/ForwardOnlyCursor.h"

#include <algorithm>
#include <functional>
#include <limits>

#include "DSI/Core/DSIProperties.h"
#include "DSI/Core/IConnection.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::ODBC {

ForwardOnlyCursor::ForwardOnlyCursor(DSI::IStatement& statement, DSI::IResult& result, Driver& driver,
                                     DiagManager& diagnostics, ExpectedTypes* expectedTypes)
    : m_fetchDiagnostics(diagnostics, m_rowCount),
      m_statement(statement),
      m_result(result),
      m_semantics(driver.GetSemantics()),
      m_diagnostics(diagnostics),
      m_types(statement.GetParentConnection().GetTypeFactoryProvider()),
      m_resultColumns(result.GetSelectColumns()),
      m_expectedTypes(expectedTypes),
      m_hasFullGetData(driver.GetDSIDriver().Get(DSI::DSI_DRIVER_FULL_GETDATA) == 1),
      m_bulkFetcher(result, m_types, m_fetchDiagnostics),
      m_rowLimit(statement.Get(DSI::DSI_STMT_MAX_ROWS)) {
  // A limit of 0 means no limit, and the smaller of two limits wins: 500 from the statement and
  // 100 from the semantics give 100. If both are equal, the statement's limit stays in force, and
  // OnRowLimitReached isn't called.
  const SQLULEN semanticLimit = m_semantics.GetRowLimit(statement);
  if (semanticLimit > 0 && (m_rowLimit == 0 || semanticLimit < m_rowLimit)) {
    m_rowLimit = semanticLimit;
    m_isLimitFromSemantics = true;
  }

  const std::uint16_t count = m_resultColumns ? m_resultColumns->GetColumnCount() : 0;
  if (count == 0) {
    statement.GetLog().Log(LogLevel::Warning, "Kovra::ODBC", "Cursor", "Cursor",
                           "Treating the result set as a row count because no columns have been returned.");
  }
  result.SetCursorType(SQL_CURSOR_FORWARD_ONLY);
  m_columnCount = count;
  m_columns.resize(count);
  // With full SQLGetData support, the application may ask for any column at any time, so all are
  // requested once here. Otherwise UpdateBindings chooses them.
  for (std::uint16_t i = 0; i < count; ++i) {
    m_columns[i].type = &m_resultColumns->GetColumn(i).GetMetadata();
    if (m_hasFullGetData) result.SetDataNeeded(i, true);
  }
  // This comes last because the destructor doesn't run if the constructor throws, and the
  // statement would then keep a pointer to a destroyed listener.
  statement.RegisterWarningListener(&m_fetchDiagnostics);
}

ForwardOnlyCursor::~ForwardOnlyCursor() {
  // m_fetchDiagnostics is about to be destroyed, so the statement gets its former kind of listener
  // back before CloseCursor can cause warnings.
  m_statement.RegisterWarningListener(&m_diagnostics.GetDataSourceListener());
  // An exception that left a destructor would end the process, so a failure to close is only
  // logged.
  try {
    m_result.CloseCursor();
  } catch (...) {
    ErrorException::LogCurrentException(&m_statement.GetLog(), "Kovra::ODBC", "ForwardOnlyCursor",
                                        "~ForwardOnlyCursor");
  }
}

// Returns the number of the rowset's first row, counted from 1 over the whole result. In the third
// rowset of 10 rows, m_rowCount is 20 and the result is 21.
SQLULEN ForwardOnlyCursor::GetRowNumber() const {
  if (!IsPositioned()) kErrors.notOnRow.Throw();
  return m_rowCount + 1;
}

// Bindings

// Replaces SQL_C_DEFAULT with the C type that it stands for. `binding` is null for SQLGetData.
SqlCTypeMetadata ForwardOnlyCursor::ResolveType(SQLUSMALLINT number, const SqlCTypeMetadata& type,
                                                const Binding* binding, const AppDescriptor& ard) {
  // The expected types matter only for SQL_C_DEFAULT. An explicit C type is resolved against the
  // column's own type.
  if (!m_expectedTypes || type.GetTDWType() != TDW_C_DEFAULT)
    return ard.ResolveDefaultType(number, type, *m_columns[number - 1].type);
  const ExpectedTypes::Type expected = binding
                                           ? m_expectedTypes->GetForBinding(number, *binding, m_resultColumns)
                                           : m_expectedTypes->Get(number, m_resultColumns);
  return ard.ResolveDefaultType(number, type, *expected);
}

SimpleDataRetriever ForwardOnlyCursor::MakeRetriever(SQLUSMALLINT number, const SqlCTypeMetadata& type) {
  Column& column = m_columns[number - 1];
  // The value object is created on first use and kept, so the bound column and the SQLGetData
  // reader of one column are given the same object. m_columns isn't resized after the constructor.
  if (!column.value) column.value = m_types.GetSqlDataFactory().CreateNewSqlData(*column.type);
  try {
    return {m_result, static_cast<std::uint16_t>(number - 1), *column.value, m_types, type};
  } catch (const InvalidTypeConversionException&) {
    ThrowAtColumn(number, kErrors.cannotConvert);
  }
}

void ForwardOnlyCursor::UpdateBindings(const AppDescriptor& ard) {
  m_generation = 0;  // If this function throws, the next fetch calls it again.
  // The new columns start with null addresses, so GoToFirstRow has to run before anything is
  // written.
  m_isOnFirstRow = false;
  m_boundColumns.clear();
  for (const auto& [number, binding] : ard.GetBindings()) {
    // The bindings come in ascending column order, so the rest lie beyond the result too and are
    // ignored. The uses of m_boundColumns.back() as the highest bound column rely on the same
    // order.
    if (number > m_columns.size()) break;
    const SqlCTypeMetadata type = ResolveType(number, binding.type, &binding, ard);
    m_boundColumns.push_back(
        {number, m_columns[number - 1].type, binding, type.GetBufferLength(), MakeRetriever(number, type)});
  }
  if (!m_hasFullGetData) {
    // This data source lets SQLGetData read only the columns after the last bound one.
    const SQLUSMALLINT last = m_boundColumns.empty() ? 0 : m_boundColumns.back().number;
    // With 5 columns, of which 1 and 3 are bound, this requests 4 and 5, and the next loop adds 1
    // and 3. Column 2 isn't requested, and CheckForGetDataErrors refuses it.
    for (std::uint16_t i = 0; i < m_columns.size(); ++i) m_result.SetDataNeeded(i, i >= last);
    for (const BoundColumn& column : m_boundColumns) m_result.SetDataNeeded(column.number - 1, true);
  }
  m_generation = ard.GetGeneration();
}

// Fetching

SQLRETURN ForwardOnlyCursor::Fetch(SQLSMALLINT orientation, const AppDescriptor& ard, const Descriptor& ird) {
  // FetchRowset calls this function twice: before the fetch for the requested size, and under the
  // ARD lock once the first row has arrived, because the descriptor may have changed in between.
  return FetchRowset(orientation, ard, [&] {
    return Rowset{ard.GetArraySize(), ird.GetArrayStatusPtr(), ird.GetRowsProcessedPtr()};
  });
}

SQLRETURN ForwardOnlyCursor::Fetch(SQLSMALLINT orientation, SQLULEN rowsetSize, const AppDescriptor& ard,
                                   SQLUSMALLINT* rowStatus, SQLULEN* rowsFetched) {
  // Here the layout comes from the arguments, so only the bindings, the offset and the bind type
  // can change during the fetch.
  return FetchRowset(orientation, ard, [&] { return Rowset{rowsetSize, rowStatus, rowsFetched}; });
}

// Moves to the result's next row, which becomes row `row` of the rowset. The data source may post warnings
// about that row's values while it moves.
[[gnu::always_inline]] inline bool ForwardOnlyCursor::MoveToRow(SQLULEN row) {
  m_fetchDiagnostics.SetRow(row);
  return m_result.Move();
}

// Writes the bound columns of the current row into the next row of the rowset, and counts that row.
template <bool kIsFirstRow>
[[gnu::always_inline]] inline void ForwardOnlyCursor::FetchRow(SQLUSMALLINT* rowStatus, RowCounts& counts) {
  const SQLULEN row = kIsFirstRow ? 0 : counts.fetched;
  for (BoundColumn& column : m_boundColumns) {
    // The addresses advance before a row is written, not after it, so a rowset of one row leaves
    // them on the first row for the next fetch.
    if constexpr (!kIsFirstRow) column.GoToNextRow();
    try {
      column.retriever.LoadValue();
      const ConversionResult* const result =
          column.retriever.WriteValue(column.data, column.length, column.indicator);
      if (result) [[unlikely]]
        m_fetchDiagnostics.UpdateRowStatus(m_fetchDiagnostics.Report(*result, row, column.number));
    } catch (ErrorException& exception) {
      // The row fails, but its other columns are still written.
      m_fetchDiagnostics.Report(exception, row, column.number);
      m_fetchDiagnostics.UpdateRowStatus(SQL_ROW_ERROR);
    }
  }
  // This status combines the warnings that the data source posted during MoveToRow with the
  // conversion results of all columns, and taking it resets it for the next row.
  const SQLUSMALLINT status = m_fetchDiagnostics.TakeRowStatus();
  if (status != SQL_ROW_SUCCESS) [[unlikely]] {
    counts.failed += status == SQL_ROW_ERROR;
    counts.hasWarning = true;
  }
  if (rowStatus) rowStatus[row] = status;
  ++counts.fetched;
}

// Locks the ARD and reads the rowset's layout from it. A fetch calls this only after its first row has
// arrived, so that a thread that changes the ARD doesn't have to wait for a slow query.
template <class GetRowset>
[[gnu::always_inline]] inline ForwardOnlyCursor::Buffers ForwardOnlyCursor::LockBuffers(
    const AppDescriptor& ard, GetRowset getRowset, SQLULEN maxRows) {
  // The lock lives in the returned object, so the bindings can't change until the caller has
  // written the whole rowset and destroys it.
  Buffers buffers{ard.LockBindings()};
  if (ard.GetGeneration() != m_generation) UpdateBindings(ard);
  buffers.rowset = getRowset();
  // A rowset size of 0 counts as 1, so `wanted` is 0 only if the row limit is used up.
  buffers.rowset.size = std::max<SQLULEN>(buffers.rowset.size, 1);
  // With a size of 100 and 50 rows left below the limit, 50 rows are wanted. EndRowset marks the
  // other 50 as SQL_ROW_NOROW.
  buffers.wanted = std::min(buffers.rowset.size, maxRows);
  if (const SQLLEN* const offset = ard.GetBindOffsetPtr())
    buffers.offset = static_cast<std::uintptr_t>(*offset);
  buffers.bindType = ard.GetBindType();
  return buffers;
}

template <class GetRowset>
SQLRETURN ForwardOnlyCursor::FetchRowset(SQLSMALLINT orientation, const AppDescriptor& ard,
                                         GetRowset getRowset) {
  if (orientation != SQL_FETCH_NEXT) kErrors.fetchTypeUnsupported.Throw();
  const Rowset requested = getRowset();
  // Cleared early, so that the application finds 0 here if the fetch throws later or finds no
  // rows.
  if (requested.rowsFetched) *requested.rowsFetched = 0;
  // The previous rowset now lies behind the cursor. Its size is cleared at once, so that a fetch
  // that throws doesn't make the next one count it twice.
  m_rowCount += m_rowsetSize;
  m_rowsetSize = 0;
  m_readColumn = 0;
  m_fetchDiagnostics.BeginRowset();
  if (m_isAtEnd) return SQL_NO_DATA;
  // The data source must know which columns are needed before it moves to a row.
  if (ard.GetGeneration() != m_generation) {
    const auto lock = ard.LockBindings();
    UpdateBindings(ard);
  }
  // This can't underflow, because no rowset adds more than its maxRows to m_rowCount. With a limit
  // of 250 and 200 rows passed, 50 remain.
  const SQLULEN maxRows = m_rowLimit == 0 ? std::numeric_limits<SQLULEN>::max() : m_rowLimit - m_rowCount;
  // The limit counts as reached only when the application fetches again after the last permitted
  // row. If the call returns, no row is read, and the fetch ends with SQL_NO_DATA.
  if (maxRows == 0 && m_isLimitFromSemantics) m_semantics.OnRowLimitReached(m_statement);

  const SQLULEN rowCount = std::min(requested.size, maxRows);
  if (rowCount > 1 && m_bulkFetcher.CanFetch(m_boundColumns, m_generation))
    return FetchInBulk(ard, getRowset, rowCount);
  const bool hasRow = maxRows > 0 && MoveToRow(0);
  const Buffers buffers = LockBuffers(ard, getRowset, maxRows);
  // Repeated fetches of single rows with the same bindings, offset and bind type skip this,
  // because the addresses still point to the first row.
  if (!m_isOnFirstRow || buffers.offset != m_bindOffset || buffers.bindType != m_bindType)
    GoToFirstRow(buffers.offset, buffers.bindType);
  RowCounts counts;
  if (hasRow) {
    FetchRow<true>(buffers.rowset.status, counts);
    // Set before the loop, so that the flag is already false if MoveToRow throws after the
    // addresses have advanced.
    m_isOnFirstRow = buffers.wanted == 1;
    while (counts.fetched < buffers.wanted && MoveToRow(counts.fetched))
      FetchRow<false>(buffers.rowset.status, counts);
  }
  // Too few rows mean that the result is exhausted. The next fetch then returns SQL_NO_DATA
  // without calling Move again.
  m_isAtEnd = counts.fetched < buffers.wanted || buffers.wanted == 0;
  return EndRowset(buffers, counts);
}

template <class GetRowset>
SQLRETURN ForwardOnlyCursor::FetchInBulk(const AppDescriptor& ard, GetRowset getRowset, SQLULEN rowCount) {
  m_fetchDiagnostics.ClearRow();
  std::optional<Buffers> buffers;
  const auto prepareBuffers = [&] {
    // The writers may call this before each batch, but the ARD must be locked and the buffers set
    // only once for a rowset.
    if (buffers) return;
    buffers = LockBuffers(ard, getRowset, rowCount);
    m_bulkFetcher.SetBuffers(m_boundColumns, m_generation, buffers->wanted, buffers->offset,
                             buffers->bindType);
  };
  RowCounts counts;
  // std::ref makes the std::function refer to the closure instead of copying it. The function
  // object lasts until Fetch returns, which is as long as the fetcher uses it.
  counts.fetched = m_bulkFetcher.Fetch(rowCount, std::ref(prepareBuffers));
  prepareBuffers();  // Fetch hasn't called it if there were no rows.
  m_isAtEnd = counts.fetched < rowCount;
  counts.failed = m_bulkFetcher.CountRowsWithStatus(SQL_ROW_ERROR);
  // Warnings that the data source posts about values during a bulk fetch have no row. They affect
  // the return code but not the status array.
  counts.hasWarning = m_fetchDiagnostics.TakeRowStatus() != SQL_ROW_SUCCESS ||
                      m_bulkFetcher.CountRowsWithStatus(SQL_ROW_SUCCESS_WITH_INFO) > 0;
  if (SQLUSMALLINT* const status = buffers->rowset.status)
    m_bulkFetcher.CopyStatusesTo({status, counts.fetched});
  return EndRowset(*buffers, counts);
}

[[gnu::always_inline]] inline SQLRETURN ForwardOnlyCursor::EndRowset(const Buffers& buffers,
                                                                     const RowCounts& counts) {
  // Posts the truncations that are still held back. It comes before the return below, so that none
  // are lost when there are no rows.
  m_fetchDiagnostics.EndRowset();
  if (counts.fetched == 0) return SQL_NO_DATA;
  const Rowset& rowset = buffers.rowset;
  if (rowset.status) std::fill(rowset.status + counts.fetched, rowset.status + rowset.size, SQL_ROW_NOROW);
  if (rowset.rowsFetched) *rowset.rowsFetched = counts.fetched;
  // This is the wanted number, not the fetched one. If 3 of 10 wanted rows arrive, the size is
  // still 10, and SQLGetData is refused.
  m_rowsetSize = buffers.wanted;
  // If 3 of 10 rows fail, the call still succeeds with information; only a rowset in which all
  // rows fail is an error.
  if (counts.failed > 0) return counts.failed == counts.fetched ? SQL_ERROR : SQL_SUCCESS_WITH_INFO;
  return counts.hasWarning ? SQL_SUCCESS_WITH_INFO : SQL_SUCCESS;
}

// Points the bound columns to the first row of the application's arrays. `offset` is the ARD's bind offset.
void ForwardOnlyCursor::GoToFirstRow(std::uintptr_t offset, SQLULEN bindType) {
  // In column-wise binding, each array advances by its own element size, for example 4 bytes for a
  // 4-byte integer and sizeof(SQLLEN) for its length. In row-wise binding, the bind type is the
  // size of the application's row structure, so a bind type of 32 moves all addresses by 32.
  const bool isByColumn = bindType == SQL_BIND_BY_COLUMN;
  const std::size_t stride = isByColumn ? sizeof(SQLLEN) : bindType;
  for (BoundColumn& column : m_boundColumns) {
    column.data = AddOffset(column.binding.data, offset);
    column.dataStride = isByColumn ? column.elementSize : bindType;
    column.length = AddOffset(column.binding.length, offset);
    column.lengthStride = column.length ? stride : 0;
    column.indicator = AddOffset(column.binding.indicator, offset);
    column.indicatorStride = column.indicator ? stride : 0;
  }
  // FetchRowset compares these three values to decide whether the addresses can be used again.
  m_isOnFirstRow = true;
  m_bindOffset = offset;
  m_bindType = bindType;
}

// SQLGetData

void ForwardOnlyCursor::CheckForGetDataErrors(SQLUSMALLINT column) const {
  if (m_rowsetSize > 1) ThrowAtColumn(column, kErrors.invalidCursorPosition);
  if (column > m_columns.size()) ThrowAtColumn(column, kErrors.noColumnInResult);
  if (column == 0) kErrors.noBookmarkColumn.Throw();
  // Without full support, columns can be read only after the last bound one and in ascending
  // order. If 3 is the last bound column and 5 was read last, 2 and 4 are refused, while 5 may
  // continue.
  if (!m_hasFullGetData) {
    if (!m_boundColumns.empty() && column <= m_boundColumns.back().number)
      ThrowAtColumn(column, kErrors.noColumnInResult);
    if (column < m_readColumn) ThrowAtColumn(column, kErrors.columnOutOfOrder);
  }
  if (!IsPositioned()) kErrors.notOnRow.Throw();
}

// Creates the column's reader for `cType`. If a part of the value has already been read, the existing reader
// is kept, and the C type must not change.
ForwardOnlyCursor::Reader& ForwardOnlyCursor::PrepareReader(SQLUSMALLINT number, SQLSMALLINT cType,
                                                            const AppDescriptor& ard) {
  Column& column = m_columns[number - 1];
  const auto lock = ard.LockBindings();
  const SqlCTypeMetadata type = ResolveType(number, ard.GetBufferType(number, cType), nullptr, ard);
  // GetData has already returned for a value that was read to its end, so a part is still unread
  // here. Types are compared after resolution, so SQL_C_DEFAULT may continue a value if it stands
  // for the same C type.
  if (number == m_readColumn) {
    if (type.GetCType() != column.reader->retriever.GetType().GetCType())
      ThrowAtColumn(number, kErrors.typeChangedWithinValue);
    return *column.reader;
  }
  // Only a character or binary value that stays character or binary can be delivered in parts.
  // Other variable-size conversions, such as a number to text, have no part writer and are written
  // whole.
  column.reader = std::make_unique<Reader>(Reader{cType, MakeRetriever(number, type), {}});
  if (column.type->IsCharacterOrBinaryType() && type.IsCharacterOrBinaryType())
    column.reader->partWriter.emplace(*column.type, type);
  return *column.reader;
}

inline void ForwardOnlyCursor::WriteWholeValue(Reader& reader, SQLUSMALLINT number, std::byte* data,
                                               SQLLEN* lengthOrIndicator) {
  // SQLGetData has a single argument for the length and the indicator, so both point to the same
  // place.
  const ConversionResult* const result =
      reader.retriever.WriteValue(data, lengthOrIndicator, lengthOrIndicator);
  if (result) [[unlikely]]
    m_fetchDiagnostics.PostOrThrow(*result, /*row=*/0, number);
}

inline SQLRETURN ForwardOnlyCursor::GetVariableSizeData(Reader& reader, SQLUSMALLINT number,
                                                        TargetBuffer buffer, SQLLEN* lengthOrIndicator) {
  SimpleDataRetriever& retriever = reader.retriever;
  const bool isContinued = number == m_readColumn;
  // With a buffer length of 0, the application only requests the value's length, and the value stays unread.
  const bool isLengthRequest = !isContinued && buffer.capacity == 0;

  // A continued value is already loaded, and the part writer knows its position in it, so it isn't
  // loaded again.
  const SqlData& value = isContinued ? retriever.GetValue() : retriever.LoadValue();
  bool hasMore = false;
  // Values written here as a whole set m_isReadToEnd, so GetData doesn't come back for more of
  // them. A continued call therefore goes to the part writer.
  if (!reader.partWriter || value.IsNull() || isLengthRequest) {
    retriever.SetCapacity(buffer.capacity);
    WriteWholeValue(reader, number, isLengthRequest ? nullptr : buffer.data, lengthOrIndicator);
    // A length request truncates nothing if the value is null or empty, so those cases post no
    // warning.
    hasMore = isLengthRequest && !value.IsNull() && retriever.GetWrittenLength() > 0;
  } else {
    const DataWriter::Part part =
        isContinued ? reader.partWriter->WriteNextPart(buffer)
                    : reader.partWriter->WriteFirstPart(value.GetBuffer(), value.GetLength(), buffer);
    hasMore = part.hasMore;
    const std::size_t rest = hasMore ? reader.partWriter->GetRestLength() : 0;
    // Reports the length that was left before this call. If 10 bytes are read in parts of 4, the
    // calls report 10, 6 and 2, and the first two also post a truncation warning.
    WriteLength(lengthOrIndicator, static_cast<SQLLEN>(part.length + rest));
  }
  if (hasMore) m_diagnostics.PostTruncation({DIAG_01004, /*row=*/1, number});
  // After a length request the column still counts as unread, so the next call starts at the
  // beginning of the value.
  if (!isLengthRequest) {
    m_readColumn = number;
    m_isReadToEnd = !hasMore;
  }
  return SQL_SUCCESS;
}

SQLRETURN ForwardOnlyCursor::GetData(SQLUSMALLINT number, SQLSMALLINT cType, SQLPOINTER data, SQLLEN capacity,
                                     SQLLEN* lengthOrIndicator, const AppDescriptor& ard) {
  m_semantics.OnGetData(m_statement, number, cType, capacity);
  // This condition lets the common case skip the detailed checks. The subtraction is unsigned, so column 0
  // fails the condition too.
  const bool isKnownValid = m_hasFullGetData && m_rowsetSize == 1 && number - 1u < m_columnCount;
  if (!isKnownValid) [[unlikely]]
    CheckForGetDataErrors(number);
  if (capacity < 0) ThrowAtColumn(number, kErrors.invalidLength);
  // The value has been delivered completely, so asking for it again in the same row yields no
  // data. This also holds for null and fixed-size values.
  if (number == m_readColumn && m_isReadToEnd) return SQL_NO_DATA;

  const auto& lastReader = m_columns[number - 1].reader;
  // A reader stays usable across rows and saves locking the ARD. SQL_ARD_TYPE is excluded, because
  // the type it refers to may have changed in the ARD since the last call.
  const bool canReuseReader = lastReader && lastReader->cType == cType && cType != SQL_ARD_TYPE;
  Reader& reader = canReuseReader ? *lastReader : PrepareReader(number, cType, ard);
  auto* const buffer = static_cast<std::byte*>(data);
  // A null buffer gets a capacity of 0, which turns the first call for a value into a length
  // request.
  if (!reader.retriever.GetType().IsFixedSize())
    return GetVariableSizeData(reader, number, {buffer, buffer ? capacity : 0}, lengthOrIndicator);

  reader.retriever.LoadValue();
  WriteWholeValue(reader, number, buffer, lengthOrIndicator);
  // Set only after the write, so a value whose conversion throws isn't marked as read, and the
  // application can request it again.
  m_readColumn = number;
  m_isReadToEnd = true;
  return SQL_SUCCESS;
}

}  // namespace Kovra::ODBC
