#pragma once

#include <array>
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

// Translates the parameter sets of errors and warnings that come from the data source.
class ParameterSetMapper {
 public:
  virtual ~ParameterSetMapper() = default;
  // Replaces the data source's number of a parameter set, which is in the row number, with the set's position
  // in the application's arrays. The two differ when the application ignores sets (SQL_PARAM_IGNORE).
  virtual void MapToRowNumber(ErrorException& error) const = 0;
};

// Holds the diagnostic records of one handle, which SQLGetDiagRec and SQLGetDiagField read. All layers post
// here. The handle's HandleObject owns it, and any thread may call it.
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

  // Returns the listener for a data source's statement. It posts to this object, and uses the registered
  // ParameterSetMapper.
  DSI::IWarningListener& GetDataSourceListener() { return m_dataSourceListener; }
  void RegisterParameterSetMapper(const ParameterSetMapper& mapper);
  void UnregisterParameterSetMapper(const ParameterSetMapper& mapper);

  // Posts HY001 without allocating memory. If there is no room for one more record, it replaces all others.
  void PostOutOfMemory() noexcept;

  // Posts the error of a function that was rejected because an asynchronous call is running. That call's own
  // records are kept. A handle has at most one transient error: a new one replaces the previous one.
  void PostTransientError(const DiagCondition& error);
  // Removes the transient error. It is called when the application collects the asynchronous call's result.
  void ClearTransientError();

  // A value that has lost its end (DIAG_01004) or its fraction (DIAG_01S07), and its position in the rowset.
  // Both numbers count from 1.
  struct Truncation {
    DiagState state;
    std::int32_t row = ErrorException::kUnknown;
    std::int32_t column = ErrorException::kUnknown;
  };
  // Posts a warning for each truncation. The records share their messages, so many of them are cheap.
  void PostTruncations(std::span<const Truncation> truncations);
  void PostTruncation(const Truncation& truncation) { PostTruncations({&truncation, 1}); }

  // Clears the records and the header at the start of an ODBC call. If nothing has been posted, the header is
  // kept.
  [[gnu::always_inline]] void Clear() {
    if (m_hasError || m_hasWarning) [[unlikely]]
      ClearRecords();
  }
  bool HasError() const { return m_hasError; }
  bool HasWarning() const { return m_hasWarning; }
  bool HasSqlState(DiagState state) const;
  std::size_t GetNumRecords() const;

  struct Record {
    std::shared_ptr<const IMessageSource::Message> message;
    SqlState sqlState;
    DiagState state;
    SQLLEN row;
    SQLINTEGER column;
    bool isTransient = false;
  };
  // Returns the records that are errors. A later call can post them again, because Clear removes them.
  std::vector<Record> GetErrors() const;
  void PostAgain(const std::vector<Record>& errors);

  // Fills the header from a new result: the kind of statement and its row count.
  void OnNewResult(const DSI::IResult& result);
  void ResetHeader();

  SQLRETURN SQLGetDiagFieldW(SQLSMALLINT record, SQLSMALLINT identifier, const ValueOut& value);
  SQLRETURN SQLGetDiagRecW(SQLSMALLINT record, const TextOut& sqlState, SQLINTEGER* nativeError,
                           const TextOut& message);

  // The locale selects the language of messages that are posted afterward.
  std::string GetLocale() const;
  void SetLocale(const std::string& locale);

  // Sets SQL_OV_ODBC2, SQL_OV_ODBC3 or SQL_OV_ODBC3_80, and throws HY024 for any other value. An ODBC 2
  // application receives ODBC 2 SQLSTATEs, such as S1000 instead of HY000.
  void SetODBCVersion(SQLINTEGER version);
  SQLINTEGER GetODBCVersion() const { return m_odbcVersion; }
  bool IsODBCVersion(SQLINTEGER version) const;  // SQL_OV_ODBC3 also matches version 3.80

 private:
  using Message = IMessageSource::Message;

  struct DataSourceListener final : DSI::IWarningListener {
    explicit DataSourceListener(DiagManager& owner) : owner(owner) {}
    void PostError(const ErrorException& error) override { owner.PostError(owner.MapParameterSet(error)); }
    void PostWarning(const ErrorException& warning) override {
      owner.PostWarning(owner.MapParameterSet(warning));
    }
    DiagManager& owner;
  };

  struct Header {
    SQLLEN rowCount = 0;
    SQLLEN cursorRowCount = 0;
    DSI::TaggedName dynamicFunction;
  };

  ErrorException MapParameterSet(ErrorException exception) const;
  void ClearRecords();
  void Post(const ErrorException& exception, std::atomic<bool>& flag);
  void AddRecord(Record record);
  std::shared_ptr<const Message> LoadMessage(const ErrorException& exception) const;
  const std::shared_ptr<const Message>& GetTruncationMessage(DiagState state,
                                                             std::unique_lock<std::mutex>& lock);
  SqlState GetVisibleState(DiagState state) const;
  const Record& GetRecord(SQLSMALLINT number);

  DataSourceListener m_dataSourceListener{*this};
  IMessageSource& m_messageSource;
  const kovra_wstring m_serverName;
  const kovra_wstring m_connectionName;
  std::atomic<SQLINTEGER> m_odbcVersion = SQL_OV_ODBC3_80;

  // These flags are atomic so that Clear, which every ODBC call runs, usually needs no lock.
  std::atomic<bool> m_hasError = false;
  std::atomic<bool> m_hasWarning = false;

  mutable std::mutex m_lock;  // guards everything below; never held while a message is loaded
  Header m_header;
  std::vector<Record> m_records;
  bool m_areRecordsSorted = true;
  std::string m_locale;  // if empty, the driver-wide locale applies
  std::array<std::shared_ptr<const Message>, 2> m_truncationMessages;  // for DIAG_01004 and DIAG_01S07
  const ParameterSetMapper* m_parameterSetMapper = nullptr;
};

}  // namespace Kovra::ODBC
