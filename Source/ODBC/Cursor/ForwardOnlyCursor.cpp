#include "ODBC/Cursor/ForwardOnlyCursor.h"

#include <algorithm>
#include <limits>

#include "DSI/DSIProperties.h"
#include "DSI/IConnection.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::ODBC {

namespace {

// How many rows are fetched at once, and where the application learns of them.
struct Rowset {
  SQLULEN size;
  SQLUSMALLINT* status;
  SQLULEN* rowsFetched;
};

// The application's element `offset` bytes further on. The sum must be an address, the parts needn't be: some
// bind offsets and give the address as the bind offset.
template <class T>
T* Shift(T* pointer, std::uintptr_t offset) {
  return pointer ? reinterpret_cast<T*>(reinterpret_cast<std::uintptr_t>(pointer) + offset) : nullptr;
}

SQLUSMALLINT GetWorse(SQLUSMALLINT a, SQLUSMALLINT b) {
  return a == SQL_ROW_ERROR || b == SQL_ROW_SUCCESS ? a : b;
}

[[noreturn]] void ThrowAt(SQLUSMALLINT column, const Refusal& refusal) {
  KOVRA_THROW(ODBCException(refusal, {}, 0, column));
}

}  // namespace

ForwardOnlyCursor::ForwardOnlyCursor(DSI::IStatement& statement, DSI::IResult& result, Driver& driver,
                                     DiagManager& diagnostics)
    : m_statement(statement),
      m_result(result),
      m_semantics(driver.GetSemantics()),
      m_diagnostics(diagnostics),
      m_valueWarnings(diagnostics),
      m_types(statement.GetParentConnection().GetTypeFactoryProvider()),
      m_resultColumns(result.GetSelectColumns()),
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

// SQL_C_DEFAULT says nothing of a buffer, so it is replaced before anybody asks how large a value is.
SqlCTypeMetadata ForwardOnlyCursor::ResolveDefaultType(SQLUSMALLINT column, SqlCTypeMetadata type,
                                                       const AppDescriptor& ard) const {
  if (type.GetTDWType() != TDW_C_DEFAULT) return type;
  const SqlTypeMetadata& source = *m_columns[column - 1].type;
  const TDWType resolved = TypeConversionInfo::GetCDefaultType(source.GetTDWType());
  SqlCTypeMetadata result = ard.GetBufferType(column, TypeConversionInfo::GetOdbcType(resolved));
  result.SetOctetLength(type.GetOctetLength());
  if (source.IsIntervalType()) result.SetPrecision(source.GetPrecision());
  return result;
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
  m_boundColumns.clear();
  for (const auto& [number, binding] : ard.GetBindings()) {
    if (number > m_columns.size()) break;
    const SqlCTypeMetadata type = ResolveDefaultType(number, binding.type, ard);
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

template <class GetRowset>
SQLRETURN ForwardOnlyCursor::FetchRowset(SQLSMALLINT orientation, const AppDescriptor& ard,
                                         GetRowset getRowset) {
  if (orientation != SQL_FETCH_NEXT) kErrors.onlyFetchesNext.Throw();
  if (SQLULEN* const rowsFetched = getRowset().rowsFetched) *rowsFetched = 0;
  m_rowCount += m_rowsetSize;
  m_rowsetSize = 0;
  m_readColumn = 0;
  m_truncationCount = 0;
  if (m_isAtEnd) return SQL_NO_DATA;
  if (ard.GetGeneration() != m_generation) {  // the data source learns first which columns are wanted
    const auto lock = ard.LockBindings();
    UpdateBindings(ard);
  }
  const SQLULEN mostRows = m_rowLimit == 0 ? std::numeric_limits<SQLULEN>::max() : m_rowLimit - m_rowCount;
  if (mostRows == 0 && m_isLimitFromSemantics) m_semantics.OnRowLimitReached(m_statement);
  bool hasRow = mostRows > 0 && m_result.Move();

  // The first row may have taken long, so that nobody who binds has had to wait for it.
  const auto lock = ard.LockBindings();
  if (ard.GetGeneration() != m_generation) UpdateBindings(ard);
  const Rowset rowset = getRowset();
  const SQLULEN size = std::max<SQLULEN>(rowset.size, 1);
  const SQLULEN wanted = std::min(size, mostRows);
  const SQLLEN* const bindOffset = ard.GetBindOffsetPtr();
  const SQLLEN offset = bindOffset ? *bindOffset : 0;
  const SQLULEN bindType = ard.GetBindType();
  SQLULEN count = 0, errorCount = 0;
  bool hasWarning = false;
  while (hasRow) {
    const SQLUSMALLINT status = FetchRow(count, offset, bindType);
    if (rowset.status) rowset.status[count] = status;
    errorCount += status == SQL_ROW_ERROR;
    hasWarning = hasWarning || status == SQL_ROW_SUCCESS_WITH_INFO;
    ++count;
    hasRow = count < wanted && m_result.Move();
  }
  PostTruncations();
  m_isAtEnd = count < wanted || wanted == 0;
  if (count == 0) return SQL_NO_DATA;

  if (rowset.status) std::fill(rowset.status + count, rowset.status + size, SQL_ROW_NOROW);
  if (rowset.rowsFetched) *rowset.rowsFetched = count;
  m_rowsetSize = wanted;
  if (errorCount > 0) return errorCount == count ? SQL_ERROR : SQL_SUCCESS_WITH_INFO;
  return hasWarning ? SQL_SUCCESS_WITH_INFO : SQL_SUCCESS;
}

// Moves the bound columns of the current row, which is the one of that index in the rowset. Answers its
// status.
SQLUSMALLINT ForwardOnlyCursor::FetchRow(SQLULEN row, std::uintptr_t offset, SQLULEN bindType) {
  const bool isByColumn = bindType == SQL_BIND_BY_COLUMN;
  const std::uintptr_t lengthOffset = offset + row * (isByColumn ? sizeof(SQLLEN) : bindType);
  SQLUSMALLINT status = SQL_ROW_SUCCESS;
  m_valueWarnings.SetRow(row);
  for (BoundColumn& column : m_boundColumns) {
    const Binding& binding = column.binding;
    const std::uintptr_t dataOffset = isByColumn ? offset + row * column.size : lengthOffset;
    try {
      column.retriever.LoadValue();
      const ConversionResult* const result =
          column.retriever.WriteValue(Shift(binding.data, dataOffset), Shift(binding.length, lengthOffset),
                                      Shift(binding.indicator, lengthOffset));
      if (result) status = GetWorse(status, Report(*result, row, column.number));
    } catch (ErrorException& exception) {
      // The other columns can still be had.
      exception.SetRowNumber(static_cast<std::int32_t>(row + 1), false);
      exception.SetColumnNumber(column.number, false);
      m_diagnostics.PostError(exception);
      status = SQL_ROW_ERROR;
    }
  }
  return m_valueWarnings.TakeHasWarning() ? GetWorse(status, SQL_ROW_SUCCESS_WITH_INFO) : status;
}

void ForwardOnlyCursor::ValueWarnings::PostWarning(const ErrorException& warning) {
  if (warning.GetColumnNumber() == ErrorException::kUnknown) return m_diagnostics.PostWarning(warning);
  ErrorException placed = warning;
  placed.SetRowNumber(m_row, false);
  m_diagnostics.PostWarning(placed);
  m_hasWarning = true;
}

SQLUSMALLINT ForwardOnlyCursor::Report(const ConversionResult& result, SQLULEN row, SQLUSMALLINT column) {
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

// SQLGetData

void ForwardOnlyCursor::CheckForGetDataErrors(SQLUSMALLINT column) const {
  if (m_rowsetSize > 1) ThrowAt(column, kErrors.rowUnusable);
  if (column > m_columns.size()) ThrowAt(column, kErrors.noColumnInResult);
  if (column == 0) kErrors.noBookmarkColumn.Throw();
  if (!m_hasFullGetData) {
    if (!m_boundColumns.empty() && column <= m_boundColumns.back().number)
      ThrowAt(column, kErrors.noColumnInResult);
    if (column < m_readColumn) ThrowAt(column, kErrors.columnsGoRightward);
  }
  if (!IsPositioned()) kErrors.notOnRow.Throw();
}

// What reads the column into buffers of that type; the one of the last call if it still fits.
ForwardOnlyCursor::Reader& ForwardOnlyCursor::PrepareReader(SQLUSMALLINT number, SQLSMALLINT cType,
                                                            const AppDescriptor& ard) {
  Column& column = m_columns[number - 1];
  if (column.reader && column.reader->cType == cType && cType != SQL_ARD_TYPE) return *column.reader;

  const auto lock = ard.LockBindings();
  const SqlCTypeMetadata type = ResolveDefaultType(number, ard.GetBufferType(number, cType), ard);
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

SQLRETURN ForwardOnlyCursor::GetData(SQLUSMALLINT number, SQLSMALLINT cType, SQLPOINTER data, SQLLEN capacity,
                                     SQLLEN* lengthOrIndicator, const AppDescriptor& ard) {
  CheckForGetDataErrors(number);
  if (capacity < 0) ThrowAt(number, kErrors.invalidLength);
  const bool isBegun = number == m_readColumn;
  if (isBegun && m_isReadToEnd) return SQL_NO_DATA;

  Reader& reader = PrepareReader(number, cType, ard);
  SimpleDataRetriever& retriever = reader.retriever;
  auto* const buffer = static_cast<std::byte*>(data);
  const std::size_t room = buffer ? static_cast<std::size_t>(capacity) : 0;
  // Without room for anything the application asks for the length only, and the value stays unread.
  const bool isMeasuring = !isBegun && room == 0 && !retriever.GetType().IsFixedSize();

  const SqlData& value = isBegun ? retriever.GetValue() : retriever.LoadValue();
  bool hasMore = false;
  if (!reader.pieces || value.IsNull() || isMeasuring) {
    retriever.SetCapacity(room);
    const ConversionResult* const result =
        retriever.WriteValue(isMeasuring ? nullptr : buffer, lengthOrIndicator, lengthOrIndicator);
    if (result) result->PostToDiagnostics(m_diagnostics, number, 1, true);
    hasMore = isMeasuring && !value.IsNull() && retriever.GetWrittenLength() > 0;
  } else {
    if (!isBegun) reader.pieces->Start(value.GetBuffer(), value.GetLength());
    const DataWriter::Piece piece = reader.pieces->Write({buffer, static_cast<std::int64_t>(room)});
    hasMore = piece.hasMore;
    WriteLength(lengthOrIndicator, hasMore ? SQL_NO_TOTAL : static_cast<SQLLEN>(piece.length));
  }
  if (hasMore) m_diagnostics.PostStrRightTruncWarnings(std::array{DiagManager::Place{1, number}});
  if (!isMeasuring) {
    m_readColumn = number;
    m_isReadToEnd = !hasMore;
  }
  return SQL_SUCCESS;
}

}  // namespace Kovra::ODBC
