#include "ODBC/Cursor/ForwardOnlyCursor.h"

#include <algorithm>
#include <limits>

#include "DSI/Core/DSIProperties.h"
#include "DSI/Core/IConnection.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::ODBC {

namespace {

SQLUSMALLINT GetWorse(SQLUSMALLINT a, SQLUSMALLINT b) {
  return a == SQL_ROW_ERROR || b == SQL_ROW_SUCCESS ? a : b;
}

[[noreturn]] void ThrowAt(SQLUSMALLINT column, const DiagCondition& condition) {
  KOVRA_THROW(ODBCException(condition, {}, 0, column));
}

}  // namespace

ForwardOnlyCursor::ForwardOnlyCursor(DSI::IStatement& statement, DSI::IResult& result, Driver& driver,
                                     DiagManager& diagnostics, ExpectedTypes* expectedTypes)
    : m_statement(statement),
      m_result(result),
      m_semantics(driver.GetSemantics()),
      m_diagnostics(diagnostics),
      m_valueWarnings(diagnostics),
      m_types(statement.GetParentConnection().GetTypeFactoryProvider()),
      m_resultColumns(result.GetSelectColumns()),
      m_expectedTypes(expectedTypes),
      m_hasFullGetData(driver.GetDSIDriver().Get(DSI::DSI_DRIVER_FULL_GETDATA) == 1),
      m_rowLimit(statement.Get(DSI::DSI_STMT_MAX_ROWS)) {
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
  for (std::uint16_t i = 0; i < count; ++i) {
    m_columns[i].type = &m_resultColumns->GetColumn(i).GetMetadata();
    if (m_hasFullGetData) result.SetDataNeeded(i, true);
  }
  statement.RegisterWarningListener(&m_valueWarnings);
}

ForwardOnlyCursor::~ForwardOnlyCursor() {
  m_statement.RegisterWarningListener(&m_diagnostics);
  try {
    m_result.CloseCursor();
  } catch (...) {
    ErrorException::LogCurrentException(&m_statement.GetLog(), "Kovra::ODBC", "ForwardOnlyCursor",
                                        "~ForwardOnlyCursor");
  }
}

SQLULEN ForwardOnlyCursor::GetRowNumber() const {
  if (!IsPositioned()) kErrors.notOnRow.Throw();
  return m_rowCount + 1;
}

// Bindings

// Replaces SQL_C_DEFAULT with the C type that it stands for. `binding` is null for SQLGetData.
SqlCTypeMetadata ForwardOnlyCursor::ResolveType(SQLUSMALLINT number, const SqlCTypeMetadata& type,
                                                const Binding* binding, const AppDescriptor& ard) {
  if (!m_expectedTypes || type.GetTDWType() != TDW_C_DEFAULT)
    return ard.ResolveDefaultType(number, type, *m_columns[number - 1].type);
  const ExpectedTypes::Type expected = binding
                                           ? m_expectedTypes->GetForBinding(number, *binding, m_resultColumns)
                                           : m_expectedTypes->Get(number, m_resultColumns);
  return ard.ResolveDefaultType(number, type, *expected);
}

SimpleDataRetriever ForwardOnlyCursor::MakeRetriever(SQLUSMALLINT number, const SqlCTypeMetadata& type) {
  Column& column = m_columns[number - 1];
  if (!column.value) column.value = m_types.GetSqlDataFactory().CreateNewSqlData(*column.type);
  try {
    return {m_result, static_cast<std::uint16_t>(number - 1), *column.value, m_types, type};
  } catch (const InvalidTypeConversionException&) {
    ThrowAt(number, kErrors.cannotConvert);
  }
}

void ForwardOnlyCursor::UpdateBindings(const AppDescriptor& ard) {
  m_generation = 0;  // until everything is well
  m_isOnFirstRow = false;
  m_boundColumns.clear();
  for (const auto& [number, binding] : ard.GetBindings()) {
    if (number > m_columns.size()) break;
    const SqlCTypeMetadata type = ResolveType(number, binding.type, &binding, ard);
    m_boundColumns.push_back({number, binding, type.GetBufferLength(), MakeRetriever(number, type)});
  }
  if (!m_hasFullGetData) {
    const SQLUSMALLINT last = m_boundColumns.empty() ? 0 : m_boundColumns.back().number;
    for (std::uint16_t i = 0; i < m_columns.size(); ++i) m_result.SetDataNeeded(i, i >= last);
    for (const BoundColumn& column : m_boundColumns) m_result.SetDataNeeded(column.number - 1, true);
  }
  m_generation = ard.GetGeneration();
}

// Fetching

SQLRETURN ForwardOnlyCursor::Fetch(SQLSMALLINT orientation, const AppDescriptor& ard, const Descriptor& ird) {
  return FetchRowset(orientation, ard, [&] {
    return Rowset{ard.GetArraySize(), ird.GetArrayStatusPtr(), ird.GetRowsProcessedPtr()};
  });
}

SQLRETURN ForwardOnlyCursor::Fetch(SQLSMALLINT orientation, SQLULEN rowsetSize, const AppDescriptor& ard,
                                   SQLUSMALLINT* rowStatus, SQLULEN* rowsFetched) {
  return FetchRowset(orientation, ard, [&] { return Rowset{rowsetSize, rowStatus, rowsFetched}; });
}

// Moves to the result's next row, which becomes this row of the rowset. The result may warn of its values.
[[gnu::always_inline]] inline bool ForwardOnlyCursor::MoveToRow(SQLULEN row) {
  m_valueWarnings.SetRow(row);
  return m_result.Move();
}

// Writes the bound columns of the current row into the next row of the rowset, and counts that row.
template <bool kIsFirstRow>
[[gnu::always_inline]] inline void ForwardOnlyCursor::FetchRow(SQLUSMALLINT* rowStatus, Tally& tally) {
  const SQLULEN row = kIsFirstRow ? 0 : tally.count;
  SQLUSMALLINT status = SQL_ROW_SUCCESS;
  for (BoundColumn& column : m_boundColumns) {
    if constexpr (!kIsFirstRow) column.GoToNextRow();
    try {
      column.retriever.LoadValue();
      const ConversionResult* const result =
          column.retriever.WriteValue(column.data, column.length, column.indicator);
      if (result) [[unlikely]]
        status = GetWorse(status, Tell(*result, row, column.number));
    } catch (ErrorException& exception) {
      Tell(exception, row, column.number);  // The other columns can still be read.
      status = SQL_ROW_ERROR;
    }
  }
  if (m_valueWarnings.TakeHasWarning() || status != SQL_ROW_SUCCESS) [[unlikely]] {
    status = GetWorse(status, SQL_ROW_SUCCESS_WITH_INFO);
    tally.errorCount += status == SQL_ROW_ERROR;
    tally.hasWarning = true;
  }
  if (rowStatus) rowStatus[row] = status;
  ++tally.count;
}

// The first row may take long, so this comes after it: nobody who binds shall have to wait.
template <class GetRowset>
[[gnu::always_inline]] inline ForwardOnlyCursor::Buffers ForwardOnlyCursor::LockBuffers(
    const AppDescriptor& ard, GetRowset getRowset, SQLULEN mostRows) {
  Buffers buffers{ard.LockBindings()};
  if (ard.GetGeneration() != m_generation) UpdateBindings(ard);
  buffers.rowset = getRowset();
  buffers.rowset.size = std::max<SQLULEN>(buffers.rowset.size, 1);
  buffers.wanted = std::min(buffers.rowset.size, mostRows);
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
  if (requested.rowsFetched) *requested.rowsFetched = 0;
  m_rowCount += m_rowsetSize;
  m_rowsetSize = 0;
  m_readColumn = 0;
  m_truncationCount = 0;
  m_valueWarnings.TakeHasWarning();  // SQLGetData may have left one
  if (m_isAtEnd) return SQL_NO_DATA;
  if (ard.GetGeneration() != m_generation) {  // the data source learns first which columns are wanted
    const auto lock = ard.LockBindings();
    UpdateBindings(ard);
  }
  const SQLULEN mostRows = m_rowLimit == 0 ? std::numeric_limits<SQLULEN>::max() : m_rowLimit - m_rowCount;
  if (mostRows == 0 && m_isLimitFromSemantics) m_semantics.OnRowLimitReached(m_statement);

  const SQLULEN asked = std::min(requested.size, mostRows);
  if (asked > 1 && CanFetchColumns()) return FetchColumnByColumn(ard, getRowset, asked);
  const bool hasRow = mostRows > 0 && MoveToRow(0);
  const Buffers buffers = LockBuffers(ard, getRowset, mostRows);
  if (!m_isOnFirstRow || buffers.offset != m_bindOffset || buffers.bindType != m_bindType)
    GoToFirstRow(buffers.offset, buffers.bindType);
  Tally tally;
  if (hasRow) {
    FetchRow<true>(buffers.rowset.status, tally);
    m_isOnFirstRow = buffers.wanted == 1;
    while (tally.count < buffers.wanted && MoveToRow(tally.count))
      FetchRow<false>(buffers.rowset.status, tally);
  }
  m_isAtEnd = tally.count < buffers.wanted || buffers.wanted == 0;
  return EndRowset(buffers, tally);
}

template <class GetRowset>
SQLRETURN ForwardOnlyCursor::FetchColumnByColumn(const AppDescriptor& ard, GetRowset getRowset,
                                                 SQLULEN asked) {
  m_valueWarnings.ForgetRow();
  std::optional<Buffers> buffers;
  const auto prepareBuffers = [&] {
    if (buffers) return;
    buffers = LockBuffers(ard, getRowset, asked);
    SetBulkBuffers(buffers->wanted, buffers->offset, buffers->bindType);
  };
  Tally tally;
  tally.count = FetchColumns(asked, std::ref(prepareBuffers));
  prepareBuffers();
  m_isAtEnd = tally.count < asked;
  tally.errorCount = std::ranges::count(m_bulkStatus, SQL_ROW_ERROR);
  tally.hasWarning =
      m_valueWarnings.TakeHasWarning() || std::ranges::count(m_bulkStatus, SQL_ROW_SUCCESS_WITH_INFO) > 0;
  if (SQLUSMALLINT* const status = buffers->rowset.status) {
    std::ranges::copy(m_bulkStatus, status);
    std::fill(status + m_bulkStatus.size(), status + tally.count, SQL_ROW_SUCCESS);
  }
  return EndRowset(*buffers, tally);
}

[[gnu::always_inline]] inline SQLRETURN ForwardOnlyCursor::EndRowset(const Buffers& buffers,
                                                                     const Tally& tally) {
  if (m_truncationCount > 0) PostTruncations();
  if (tally.count == 0) return SQL_NO_DATA;
  const Rowset& rowset = buffers.rowset;
  if (rowset.status) std::fill(rowset.status + tally.count, rowset.status + rowset.size, SQL_ROW_NOROW);
  if (rowset.rowsFetched) *rowset.rowsFetched = tally.count;
  m_rowsetSize = buffers.wanted;
  if (tally.errorCount > 0) return tally.errorCount == tally.count ? SQL_ERROR : SQL_SUCCESS_WITH_INFO;
  return tally.hasWarning ? SQL_SUCCESS_WITH_INFO : SQL_SUCCESS;
}

// Values lie `offset` bytes behind the addresses that were bound.
void ForwardOnlyCursor::GoToFirstRow(std::uintptr_t offset, SQLULEN bindType) {
  const bool isByColumn = bindType == SQL_BIND_BY_COLUMN;
  const std::size_t stride = isByColumn ? sizeof(SQLLEN) : bindType;
  for (BoundColumn& column : m_boundColumns) {
    column.data = Shift(column.binding.data, offset);
    column.dataStride = isByColumn ? column.size : bindType;
    column.length = Shift(column.binding.length, offset);
    column.lengthStride = column.length ? stride : 0;
    column.indicator = Shift(column.binding.indicator, offset);
    column.indicatorStride = column.indicator ? stride : 0;
  }
  m_isOnFirstRow = true;
  m_bindOffset = offset;
  m_bindType = bindType;
}

void ForwardOnlyCursor::ValueWarnings::PostWarning(const ErrorException& warning) {
  if (warning.GetColumnNumber() == ErrorException::kUnknown) return m_diagnostics.PostWarning(warning);
  ErrorException placed = warning;
  placed.SetRowNumber(m_row, false);
  m_diagnostics.PostWarning(placed);
  m_hasWarning = true;
}

void ForwardOnlyCursor::Tell(ErrorException& error, SQLULEN row, SQLUSMALLINT column) {
  error.SetRowNumber(static_cast<std::int32_t>(row + 1), false);
  error.SetColumnNumber(column, false);
  m_diagnostics.PostError(error);
}

SQLUSMALLINT ForwardOnlyCursor::Tell(const ConversionResult& result, SQLULEN row, SQLUSMALLINT column) {
  const auto number = static_cast<std::int32_t>(row + 1);
  if (result.GetKind() == CONV_STRING_RIGHT_TRUNCATION) {
    if (m_truncationCount == m_truncations.size()) PostTruncations();
    m_truncations[m_truncationCount++] = {number, column};
    return SQL_ROW_SUCCESS_WITH_INFO;
  }
  return result.PostToDiagnostics(m_diagnostics, column, number, false) ? SQL_ROW_ERROR
                                                                        : SQL_ROW_SUCCESS_WITH_INFO;
}

void ForwardOnlyCursor::PostTruncations() {
  m_diagnostics.PostStrRightTruncWarnings(std::span(m_truncations).first(m_truncationCount));
  m_truncationCount = 0;
}

// Whole columns

// Whether the bound columns can be fetched so. The result is asked once for each change of the bindings.
bool ForwardOnlyCursor::CanFetchColumns() {
  if (m_bulkGeneration == m_generation) return !m_bulkColumns.empty();
  m_bulkGeneration = m_generation;
  m_bulkColumns.clear();
  m_bulkPointers.clear();
  std::vector<std::uint16_t> indexes;
  for (const BoundColumn& column : m_boundColumns)
    indexes.push_back(static_cast<std::uint16_t>(column.number - 1));
  if (indexes.empty() || !m_result.SupportsBulkFetch(indexes)) return false;
  IBulkRowset& rowset = *this;
  std::vector<std::unique_ptr<SqlToCBulkConverterWrapper>> columns;
  for (const BoundColumn& column : m_boundColumns) {
    auto converter = MakeBulkConverter(column);
    if (!converter) return false;
    columns.push_back(std::make_unique<SqlToCBulkConverterWrapper>(rowset, column.number));
    columns.back()->SetConverter(std::move(converter));
    m_bulkPointers.push_back(columns.back().get());
  }
  m_bulkColumns = std::move(columns);
  return true;
}

std::unique_ptr<ISqlToCBulkConverter> ForwardOnlyCursor::MakeBulkConverter(const BoundColumn& column) const {
  return m_types.GetSqlConverterFactory().CreateNewSqlToCBulkConverter(*m_columns[column.number - 1].type,
                                                                       column.retriever.GetType());
}

SQLULEN ForwardOnlyCursor::FetchColumns(SQLULEN rows, const std::function<void()>& prepareBuffers) {
  m_prepareBuffers = &prepareBuffers;
  m_bulkStatus.clear();
  for (const auto& column : m_bulkColumns) column->BeginRowset();
  SQLULEN count = 0;
  while (count < rows) {
    const SQLULEN fetched = m_result.BulkFetch(rows - count, m_bulkPointers);
    count += fetched;
    for (const auto& column : m_bulkColumns)
      if (column->GetRowCount() != count) kErrors.wrongRowCount.Throw();
    if (fetched == 0) break;
  }
  return count;
}

// Tells each column where its values belong. Whoever has bound anew while the first row was waited for gets
// them in the new buffers; a column that was bound only then begins with the next rowset.
void ForwardOnlyCursor::SetBulkBuffers(SQLULEN rows, std::uintptr_t offset, SQLULEN bindType) {
  const bool isByColumn = bindType == SQL_BIND_BY_COLUMN;
  for (const auto& column : m_bulkColumns) {
    const SQLUSMALLINT number = column->GetColumnIndex() + 1;
    const auto bound = std::ranges::find(m_boundColumns, number, &BoundColumn::number);
    const bool isBound = bound != m_boundColumns.end();
    if (m_bulkGeneration != m_generation) {
      auto converter = isBound ? MakeBulkConverter(*bound) : nullptr;
      if (isBound && !converter) ThrowAt(number, kErrors.cannotConvert);
      column->SetConverter(std::move(converter));
    }
    if (!isBound) {
      column->SetBuffers({}, rows);
      continue;
    }
    const Binding& binding = bound->binding;
    column->SetBuffers({Shift(binding.data, offset), bound->size, isByColumn ? bound->size : bindType,
                        Shift(binding.length, offset), Shift(binding.indicator, offset),
                        isByColumn ? sizeof(SQLLEN) : bindType},
                       rows);
  }
}

void ForwardOnlyCursor::Report(SQLULEN row, SQLUSMALLINT column, const ConversionResult& result) {
  SetBulkStatus(row, Tell(result, row, column));
}

void ForwardOnlyCursor::Report(SQLULEN row, SQLUSMALLINT column, ErrorException& error) {
  Tell(error, row, column);
  SetBulkStatus(row, SQL_ROW_ERROR);
}

void ForwardOnlyCursor::SetBulkStatus(SQLULEN row, SQLUSMALLINT status) {
  if (row >= m_bulkStatus.size()) m_bulkStatus.resize(row + 1, SQL_ROW_SUCCESS);
  m_bulkStatus[row] = GetWorse(m_bulkStatus[row], status);
}

// SQLGetData

void ForwardOnlyCursor::CheckForGetDataErrors(SQLUSMALLINT column) const {
  if (m_rowsetSize > 1) ThrowAt(column, kErrors.invalidCursorPosition);
  if (column > m_columns.size()) ThrowAt(column, kErrors.noColumnInResult);
  if (column == 0) kErrors.noBookmarkColumn.Throw();
  if (!m_hasFullGetData) {
    if (!m_boundColumns.empty() && column <= m_boundColumns.back().number)
      ThrowAt(column, kErrors.noColumnInResult);
    if (column < m_readColumn) ThrowAt(column, kErrors.columnOutOfOrder);
  }
  if (!IsPositioned()) kErrors.notOnRow.Throw();
}

// What reads the column into buffers of another type than before.
ForwardOnlyCursor::Reader& ForwardOnlyCursor::PrepareReader(SQLUSMALLINT number, SQLSMALLINT cType,
                                                            const AppDescriptor& ard) {
  Column& column = m_columns[number - 1];
  const auto lock = ard.LockBindings();
  const SqlCTypeMetadata type = ResolveType(number, ard.GetBufferType(number, cType), nullptr, ard);
  if (number == m_readColumn) {  // in the middle of the value
    if (type.GetCType() != column.reader->retriever.GetType().GetCType())
      ThrowAt(number, kErrors.typeChangedWithinValue);
    return *column.reader;
  }
  column.reader = std::make_unique<Reader>(Reader{cType, MakeRetriever(number, type), {}});
  if (column.type->IsCharacterOrBinaryType() && type.IsCharacterOrBinaryType())
    column.reader->pieces.emplace(*column.type, type);
  return *column.reader;
}

inline void ForwardOnlyCursor::WriteWholeValue(Reader& reader, SQLUSMALLINT number, std::byte* data,
                                               SQLLEN* lengthOrIndicator) {
  const ConversionResult* const result =
      reader.retriever.WriteValue(data, lengthOrIndicator, lengthOrIndicator);
  if (result) [[unlikely]]
    result->PostToDiagnostics(m_diagnostics, number, 1, true);
}

inline SQLRETURN ForwardOnlyCursor::GetVariableSizeData(Reader& reader, SQLUSMALLINT number,
                                                        TargetBuffer buffer, SQLLEN* lengthOrIndicator) {
  SimpleDataRetriever& retriever = reader.retriever;
  const bool isBegun = number == m_readColumn;
  // Without room for anything the application asks for the length only, and the value stays unread.
  const bool isMeasuring = !isBegun && buffer.capacity == 0;

  const SqlData& value = isBegun ? retriever.GetValue() : retriever.LoadValue();
  bool hasMore = false;
  if (!reader.pieces || value.IsNull() || isMeasuring) {
    retriever.SetCapacity(buffer.capacity);
    WriteWholeValue(reader, number, isMeasuring ? nullptr : buffer.data, lengthOrIndicator);
    hasMore = isMeasuring && !value.IsNull() && retriever.GetWrittenLength() > 0;
  } else {
    const DataWriter::Part part =
        isBegun ? reader.pieces->WriteNextPart(buffer)
                : reader.pieces->WriteFirstPart(value.GetBuffer(), value.GetLength(), buffer);
    hasMore = part.hasMore;
    WriteLength(lengthOrIndicator, hasMore ? SQL_NO_TOTAL : static_cast<SQLLEN>(part.length));
  }
  if (hasMore) m_diagnostics.PostStrRightTruncWarnings(std::array{DiagManager::Cell{1, number}});
  if (!isMeasuring) {
    m_readColumn = number;
    m_isReadToEnd = !hasMore;
  }
  return SQL_SUCCESS;
}

SQLRETURN ForwardOnlyCursor::GetData(SQLUSMALLINT number, SQLSMALLINT cType, SQLPOINTER data, SQLLEN capacity,
                                     SQLLEN* lengthOrIndicator, const AppDescriptor& ard) {
  m_semantics.OnGetData(m_statement, number, cType, capacity);
  const bool isUsual = m_hasFullGetData && m_rowsetSize == 1 && number - 1u < m_columnCount;
  if (!isUsual) [[unlikely]]
    CheckForGetDataErrors(number);
  if (capacity < 0) ThrowAt(number, kErrors.invalidLength);
  if (number == m_readColumn && m_isReadToEnd) return SQL_NO_DATA;

  const auto& lastReader = m_columns[number - 1].reader;
  const bool fits = lastReader && lastReader->cType == cType && cType != SQL_ARD_TYPE;
  Reader& reader = fits ? *lastReader : PrepareReader(number, cType, ard);
  auto* const buffer = static_cast<std::byte*>(data);
  if (!reader.retriever.GetType().IsFixedSize())
    return GetVariableSizeData(reader, number, {buffer, buffer ? capacity : 0}, lengthOrIndicator);

  reader.retriever.LoadValue();
  WriteWholeValue(reader, number, buffer, lengthOrIndicator);
  m_readColumn = number;
  m_isReadToEnd = true;
  return SQL_SUCCESS;
}

}  // namespace Kovra::ODBC
