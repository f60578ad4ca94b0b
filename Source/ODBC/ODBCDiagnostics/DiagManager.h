#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "DSI/Core/IWarningSource.h"
#include "DSI/Results/IResult.h"
#include "ODBC/Arguments.h"
#include "ODBC/ODBCDiagnostics/ODBCExceptions.h"
#include "Support/IMessageSource.h"

namespace Kovra::ODBC {

// An execution may skip some of the application's parameter sets. Tells the application's number of a set
// that is executed; both count from 0.
class ParameterSetMapper {
 public:
  virtual ~ParameterSetMapper() = default;
  virtual std::uint64_t GetApplicationSet(std::uint64_t executedSet) const = 0;
};

// The diagnostics of one handle: what SQLGetDiagRec and SQLGetDiagField read. All layers post here; the data
// source's objects know it as their warning listener. Any thread may call it.
//
// Records stay until the next call on the handle clears them. They are read in the order that ODBC
// prescribes: by row, errors before warnings.
class DiagManager : public DSI::IWarningListener {
 public:
  explicit DiagManager(IMessageSource& messageSource, kovra_wstring serverName = u"",
                       kovra_wstring connectionName = u"");
  DiagManager(const DiagManager&) = delete;
  DiagManager& operator=(const DiagManager&) = delete;

  void PostError(const ErrorException& error) override;
  void PostWarning(const ErrorException& warning) override;
  void PostWarning(const DiagCondition& warning, MessageParameters parameters = {}) {
    PostWarning(ODBCException(warning, std::move(parameters)));
  }

  // Why a function can't run beside an asynchronous call, whose own diagnostics stay as they are. The next
  // one replaces it, and collecting the call drops it.
  void PostTransientError(const DiagCondition& error);
  void ClearTransientError();

  struct Cell {
    std::int32_t row;
    std::int32_t column;
  };
  // "Right truncated" (01004) for many cells at once, without a look-up or a copy of the text for each.
  void PostStrRightTruncWarnings(std::span<const Cell> cells);

  [[gnu::always_inline]] void Clear() {  // for the next call on the handle
    if (m_hasError || m_hasWarning) [[unlikely]]
      ClearRecords();
  }
  bool HasError() const { return m_hasError; }
  bool HasWarning() const { return m_hasWarning; }
  bool HasSqlState(DiagState state) const;
  std::size_t GetNumRecords() const;

  // Fills the header from a new result: the kind of statement and its row count.
  void OnNewResult(const DSI::IResult& result);
  void ResetHeader();

  SQLRETURN SQLGetDiagFieldW(SQLSMALLINT record, SQLSMALLINT identifier, const ValueOut& value);
  SQLRETURN SQLGetDiagRecW(SQLSMALLINT record, const TextOut& sqlState, SQLINTEGER* nativeError,
                           const TextOut& message);

  // The language of messages that are posted from now on.
  std::string GetLocale() const;
  void SetLocale(const std::string& locale);

  // SQL_OV_ODBC2, SQL_OV_ODBC3 or SQL_OV_ODBC3_80; throws HY024 for others. ODBC 2 applications see the
  // SQLSTATEs of their time.
  void SetODBCVersion(SQLINTEGER version);
  SQLINTEGER GetODBCVersion() const { return m_odbcVersion; }
  bool IsODBCVersion(SQLINTEGER version) const;  // 3.80 counts as 3 too

  // While a mapper is registered, rows are numbered as the application's parameter sets are.
  void RegisterParameterSetMapper(const ParameterSetMapper& mapper);
  void UnregisterParameterSetMapper(const ParameterSetMapper& mapper);

 private:
  using Message = IMessageSource::Message;

  struct Record {
    std::shared_ptr<const Message> message;
    SqlState sqlState;
    DiagState state;
    SQLLEN row;
    SQLINTEGER column;
    bool isTransient = false;
  };

  struct Header {
    SQLLEN rowCount = 0;
    SQLLEN cursorRowCount = 0;
    DSI::TaggedName dynamicFunction;
  };

  void ClearRecords();
  void Post(const ErrorException& exception, std::atomic<bool>& flag);
  void AddRecord(std::shared_ptr<const Message> message, SqlState sqlState, DiagState state, Cell cell);
  std::shared_ptr<const Message> LoadMessage(const ErrorException& exception) const;
  std::shared_ptr<const Message> GetTruncationMessage();
  SqlState GetVisibleState(DiagState state) const;
  const Record& GetRecord(SQLSMALLINT number);

  IMessageSource& m_messageSource;
  const kovra_wstring m_serverName;
  const kovra_wstring m_connectionName;
  std::atomic<SQLINTEGER> m_odbcVersion = SQL_OV_ODBC3_80;

  // Every call looks at these two, nearly all find nothing to clear.
  std::atomic<bool> m_hasError = false;
  std::atomic<bool> m_hasWarning = false;

  mutable std::mutex m_lock;  // guards everything below; never held while a message is loaded
  Header m_header;
  std::vector<Record> m_records;
  bool m_areRecordsSorted = true;
  std::string m_locale;  // empty: that of the driver's settings
  std::shared_ptr<const Message> m_truncationMessage;
  const ParameterSetMapper* m_parameterSetMapper = nullptr;
};

}  // namespace Kovra::ODBC
