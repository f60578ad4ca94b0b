/*
 * Collects diagnostic records and hands them to the application. A normal post loads the message
 * first, then takes the lock, appends the record and raises the error or warning flag. Records
 * stay in posting order until one is read, and only then are they sorted. Errors from the data
 * source first pass through the registered mapper, which corrects their row number. Two paths
 * avoid the usual loading: truncations reuse cached messages, and an out-of-memory error relies on
 * a message and a vector slot that the constructor prepared.
 */
#include "ODBC/ODBCDiagnostics/DiagManager.h"

#include <algorithm>
#include <iterator>
#include <tuple>
#include <utility>

#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "Support/Tools/NeverDestroyed.h"
#include "Support/Tools/Trace.h"

namespace Kovra::ODBC {

namespace {

// Returns the message of kErrors.outOfMemory for a process that has no memory to load it. Only the first call
// allocates memory.
const IMessageSource::Message& GetOutOfMemoryMessage() {
  static NeverDestroyed<IMessageSource::Message> message(
      IMessageSource::Message{u"[ODBC] (10087) There was not enough memory.", 10087});
  return *message;
}

// The order of the enumerators is the sort order, because GetRank's pairs are compared by value.
enum class Severity { TransactionFailure, Error, NoData, Warning };

bool HasOdbcSubclass(DiagState state) { return kSqlStates[state].subclassOrigin == SubclassOrigin::Odbc; }

// Tests the state and not the SQLSTATE text, so the result is the same when the application sees
// ODBC 2 texts.
bool IsTransactionFailure(DiagState state) {
  switch (state) {
    case DIAG_08007:
    case DIAG_25000:
    case DIAG_25S01:
    case DIAG_25S02:
    case DIAG_25S03:
    case DIAG_40001:
    case DIAG_40002:
    case DIAG_40003:
    case DIAG_INVALID_TRANSACTION_OPCODE:
      return true;
    default:
      return false;
  }
}

// Returns the sort key of a record within its row. The order is: transaction failures, other errors, "no
// data", warnings. Within each group, the SQL standard's subclasses come before ODBC's.
std::pair<Severity, bool> GetRank(std::string_view sqlState, DiagState state) {
  // The bool is the second criterion: false sorts before true, so a subclass defined by ISO comes
  // before one defined by ODBC.
  if (sqlState.starts_with("01")) return {Severity::Warning, HasOdbcSubclass(state)};
  if (sqlState.starts_with("02")) return {Severity::NoData, false};
  return {IsTransactionFailure(state) ? Severity::TransactionFailure : Severity::Error,
          HasOdbcSubclass(state)};
}

}  // namespace

DiagManager::DiagManager(IMessageSource& messageSource, kovra_wstring serverName,
                         kovra_wstring connectionName)
    : m_messageSource(messageSource),
      m_serverName(std::move(serverName)),
      m_connectionName(std::move(connectionName)) {
  // Prepare for PostOutOfMemory.
  GetOutOfMemoryMessage();
  // Clearing a vector keeps its capacity, so one record fits without an allocation from now on.
  m_records.reserve(1);
}

// Call this without holding m_lock: GetLocale takes it, and a std::mutex cannot be locked twice by
// the same thread. The exception is copied so that the caller's object stays unchanged.
std::shared_ptr<const DiagManager::Message> DiagManager::LoadMessage(const ErrorException& exception) const {
  ErrorException loaded = exception;
  const std::string locale = GetLocale();
  kovra_wstring text = loaded.GetMessageText(&m_messageSource, locale);
  return std::make_shared<Message>(std::move(text), loaded.GetNativeErrorCode(&m_messageSource, locale));
}

// Loads the message only once, without the lock.
const std::shared_ptr<const DiagManager::Message>& DiagManager::GetTruncationMessage(
    DiagState state, std::unique_lock<std::mutex>& lock) {
  // The flag doubles as the array index: 1 for 01S07, and 0 for any other state, which then gets
  // the text of stringTruncated.
  const bool isFraction = state == DIAG_01S07;
  auto& message = m_truncationMessages[isFraction];
  if (!message) [[unlikely]] {
    // The lock must be released here, because LoadMessage takes it. Other threads may post or
    // clear records meanwhile, so callers must not keep references into m_records across this
    // call.
    lock.unlock();
    auto loaded = LoadMessage(isFraction ? ErrorException(state, COMPONENT_SUPPORT, u"FractionalTrunc")
                                         : ODBCException(kErrors.stringTruncated));
    lock.lock();
    message = std::move(loaded);
  }
  return message;
}

// The text is fixed when a record is posted. Changing the version later does not change existing
// records.
SqlState DiagManager::GetVisibleState(DiagState state) const {
  return SqlState(m_odbcVersion == SQL_OV_ODBC2 ? kSqlStates[state].odbc2Text : kSqlStates[state].text);
}

// Needs m_lock. A single record is trivially sorted; with two or more, the next read has to sort
// again.
void DiagManager::AddRecord(Record record) {
  m_records.push_back(std::move(record));
  m_areRecordsSorted = m_records.size() == 1;
}

void DiagManager::Post(const ErrorException& exception, std::atomic<bool>& flag) {
  auto message = LoadMessage(exception);
  const DiagState state = exception.GetDiagState();

  const std::lock_guard lock(m_lock);
  // A custom state is shown as it is, without translation to ODBC 2.
  AddRecord({std::move(message),
             exception.HasCustomState() ? exception.GetCustomState() : GetVisibleState(state), state,
             exception.GetRowNumber(), exception.GetColumnNumber()});
  flag = true;
}

void DiagManager::PostError(const ErrorException& error) { Post(error, m_hasError); }
void DiagManager::PostWarning(const ErrorException& warning) { Post(warning, m_hasWarning); }

void DiagManager::PostOutOfMemory() noexcept {
  const std::lock_guard lock(m_lock);
  // A full vector would have to allocate in order to grow. Emptying it gives up the older records,
  // but leaves at least the slot reserved by the constructor.
  if (m_records.size() == m_records.capacity()) m_records.clear();
  // Combining an empty owner with a raw pointer creates no control block, so nothing is allocated.
  // The message is never destroyed, so the pointer stays valid.
  const std::shared_ptr<const Message> message(std::shared_ptr<void>(),
                                               &GetOutOfMemoryMessage());  // owns nothing
  AddRecord({message, GetVisibleState(DIAG_HY001), DIAG_HY001, SQL_NO_ROW_NUMBER, SQL_NO_COLUMN_NUMBER});
  m_hasError = true;
}

void DiagManager::PostTransientError(const DiagCondition& error) {
  auto message = LoadMessage(ODBCException(error));
  const std::lock_guard lock(m_lock);
  // Erasing and adding happen under one lock, so no reader sees two transient errors.
  std::erase_if(m_records, &Record::isTransient);
  AddRecord({std::move(message), GetVisibleState(error.state), error.state, SQL_NO_ROW_NUMBER,
             SQL_NO_COLUMN_NUMBER, /*isTransient=*/true});
  m_hasError = true;
}

void DiagManager::ClearTransientError() {
  // Posting a transient error sets m_hasError, so without the flag there is nothing to remove and
  // the lock can be skipped.
  if (!m_hasError) return;
  const std::lock_guard lock(m_lock);
  std::erase_if(m_records, &Record::isTransient);
}

void DiagManager::PostTruncations(std::span<const Truncation> truncations) {
  std::unique_lock lock(m_lock);
  m_hasWarning = true;
  for (const auto& [state, row, column] : truncations)
    AddRecord({GetTruncationMessage(state, lock), GetVisibleState(state), state, row, column});
}

void DiagManager::ClearRecords() {
  const std::lock_guard lock(m_lock);
  m_records.clear();
  m_areRecordsSorted = true;
  m_header = {};
  m_hasError = m_hasWarning = false;
}

bool DiagManager::HasSqlState(DiagState state) const {
  const std::lock_guard lock(m_lock);
  // Compares the texts that the application sees. If two states have the same ODBC 2 text, an ODBC
  // 2 application's record of one also matches the other.
  return std::ranges::find(m_records, GetVisibleState(state), &Record::sqlState) != m_records.end();
}

std::size_t DiagManager::GetNumRecords() const {
  const std::lock_guard lock(m_lock);
  return m_records.size();
}

std::vector<DiagManager::Record> DiagManager::GetErrors() const {
  std::vector<Record> errors;
  if (!m_hasError) return errors;
  const std::lock_guard lock(m_lock);
  // Only class 01 is filtered out, so a record of class 02 would be returned as well. The copies
  // share their messages with the originals.
  std::ranges::copy_if(m_records, std::back_inserter(errors), [](const Record& record) {
    return !record.isTransient && !record.sqlState.GetText().starts_with("01");
  });
  return errors;
}

void DiagManager::PostAgain(const std::vector<Record>& errors) {
  // Returning early keeps m_hasError unset when there is nothing to post.
  if (errors.empty()) return;
  const std::lock_guard lock(m_lock);
  m_records.insert(m_records.end(), errors.begin(), errors.end());
  m_areRecordsSorted = false;
  m_hasError = true;
}

void DiagManager::OnNewResult(const DSI::IResult& result) {
  // The result is queried before the lock is taken, so the data source's code does not run under
  // it. An unknown count becomes -1.
  const SQLLEN rowCount = static_cast<SQLLEN>(result.GetRowCount().value_or(-1));
  const bool hasRows = result.GetResultType() == DSI::IResult::Type::ResultSet;
  const std::lock_guard lock(m_lock);
  // Only one of the two counts is filled: a result set with 10 rows gives {-1, 10}, and an update
  // of 5 rows gives {5, -1}.
  m_header = {hasRows ? -1 : rowCount, hasRows ? rowCount : -1, result.GetStatementTypeTag()};
}

void DiagManager::ResetHeader() {
  const std::lock_guard lock(m_lock);
  m_header = {};
}

// Needs m_lock and a number from 1 to the number of records. The reference is valid only while the
// lock is held.
const DiagManager::Record& DiagManager::GetRecord(SQLSMALLINT number) {
  if (!m_areRecordsSorted) {
    // The row outweighs the severity: a warning in row 1 comes before an error in row 2. Records
    // without a row have negative numbers and come first. A stable sort keeps the posting order
    // among equals.
    std::ranges::stable_sort(m_records, {}, [](const Record& record) {
      return std::make_tuple(record.row, GetRank(record.sqlState.GetText(), record.state));
    });
    m_areRecordsSorted = true;
  }
  return m_records[static_cast<std::size_t>(number) - 1];
}

SQLRETURN DiagManager::SQLGetDiagFieldW(SQLSMALLINT number, SQLSMALLINT identifier, const ValueOut& value) {
  const auto writeNumber = [&](auto number) {
    value.WriteNumber(number);
    return SQL_SUCCESS;
  };
  // A text that does not fit is reported only through the return code. No record is posted, as
  // that would change the list being read.
  const auto writeText = [&](const kovra_wstring& text) {
    return value.Write(text) ? SQL_SUCCESS : SQL_SUCCESS_WITH_INFO;
  };
  const auto writeOrigin = [&](bool isOdbc) { return writeText(isOdbc ? u"ODBC 3.0" : u"ISO 9075"); };

  const std::lock_guard lock(m_lock);
  // Header fields belong to the whole handle, so they are answered before the record number is
  // checked.
  switch (identifier) {
    case SQL_DIAG_NUMBER:
      return writeNumber(static_cast<SQLINTEGER>(m_records.size()));
    case SQL_DIAG_ROW_COUNT:
      return writeNumber(m_header.rowCount);
    case SQL_DIAG_CURSOR_ROW_COUNT:
      return writeNumber(m_header.cursorRowCount);
    case SQL_DIAG_DYNAMIC_FUNCTION:
      return writeText(m_header.dynamicFunction.name);
    case SQL_DIAG_DYNAMIC_FUNCTION_CODE:
      return writeNumber(SQLINTEGER{m_header.dynamicFunction.tag});
  }

  if (number < 1) return SQL_ERROR;
  // This lets an application loop over 1, 2, 3 and so on until it receives SQL_NO_DATA.
  if (static_cast<std::size_t>(number) > m_records.size()) return SQL_NO_DATA;
  const Record& record = GetRecord(number);
  switch (identifier) {
    case SQL_DIAG_SQLSTATE:
      return writeText(std::string(record.sqlState.GetText()));
    case SQL_DIAG_NATIVE:
      return writeNumber(record.message->nativeErrorCode);
    case SQL_DIAG_MESSAGE_TEXT:
      return writeText(record.message->text);
    case SQL_DIAG_CLASS_ORIGIN:
      return writeOrigin(record.sqlState.GetText().starts_with("IM"));
    case SQL_DIAG_SUBCLASS_ORIGIN:
      return writeOrigin(HasOdbcSubclass(record.state));
    case SQL_DIAG_CONNECTION_NAME:
      return writeText(m_connectionName);
    case SQL_DIAG_SERVER_NAME:
      return writeText(m_serverName);
    case SQL_DIAG_ROW_NUMBER:
      return writeNumber(record.row);
    case SQL_DIAG_COLUMN_NUMBER:
      return writeNumber(record.column);
  }
  return SQL_ERROR;
}

SQLRETURN DiagManager::SQLGetDiagRecW(SQLSMALLINT number, const TextOut& sqlState, SQLINTEGER* nativeError,
                                      const TextOut& message) {
  const std::lock_guard lock(m_lock);
  if (number < 1) return SQL_ERROR;
  if (static_cast<std::size_t>(number) > m_records.size()) return SQL_NO_DATA;
  const Record& record = GetRecord(number);
  sqlState.Write(std::string(record.sqlState.GetText()));
  if (nativeError) *nativeError = record.message->nativeErrorCode;
  // Only a truncated message text changes the return code.
  return message.Write(record.message->text) ? SQL_SUCCESS : SQL_SUCCESS_WITH_INFO;
}

std::string DiagManager::GetLocale() const {
  {
    // The inner block releases the lock before the driver-wide setting is read.
    const std::lock_guard lock(m_lock);
    if (!m_locale.empty()) return m_locale;
  }
  return KovraSettingReader::GetDriverLocale();
}

void DiagManager::SetLocale(const std::string& locale) {
  const std::lock_guard lock(m_lock);
  if (locale == m_locale) return;
  m_locale = locale;
  // The cached texts are in the old language. Posted records keep theirs, because they share
  // ownership of the message.
  m_truncationMessages = {};
}

void DiagManager::SetODBCVersion(SQLINTEGER version) {
  if (version != SQL_OV_ODBC2 && version != SQL_OV_ODBC3 && version != SQL_OV_ODBC3_80)
    kErrors.invalidValue.Throw();
  m_odbcVersion = version;
}

bool DiagManager::IsODBCVersion(SQLINTEGER version) const {
  // The match works in one direction only: a 3.80 application matches SQL_OV_ODBC3, but a 3.0
  // application does not match SQL_OV_ODBC3_80.
  return m_odbcVersion == version || (version == SQL_OV_ODBC3 && m_odbcVersion == SQL_OV_ODBC3_80);
}

ErrorException DiagManager::MapParameterSet(ErrorException exception) const {
  const std::lock_guard lock(m_lock);
  // Holding the lock keeps the mapper from being unregistered during the call. The mapper must not
  // call a method that takes this lock, or it would deadlock.
  if (m_parameterSetMapper) m_parameterSetMapper->MapToRowNumber(exception);
  return exception;
}

void DiagManager::RegisterParameterSetMapper(const ParameterSetMapper& mapper) {
  const std::lock_guard lock(m_lock);
  if (m_parameterSetMapper)
    KOVRA_ABORT("Calling RegisterParameterSetMapper() when a mapper is already registered!");
  // Only the address is kept, so the mapper must be unregistered before it is destroyed.
  m_parameterSetMapper = &mapper;
}

void DiagManager::UnregisterParameterSetMapper(const ParameterSetMapper& mapper) {
  const std::lock_guard lock(m_lock);
  // Also aborts when no mapper is registered, because null differs from every mapper's address.
  if (m_parameterSetMapper != &mapper) KOVRA_ABORT("Unregistering mapper which wasn't registered!");
  m_parameterSetMapper = nullptr;
}

}  // namespace Kovra::ODBC
