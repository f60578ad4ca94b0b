#pragma once

#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "DSI/IWarningSource.h"
#include "ODBC/CInterface/Arguments.h"
#include "ODBC/ODBCDiagnostics/ODBCExceptions.h"
#include "Support/IMessageSource.h"

namespace Kovra::DSI {
class IResult;
}

namespace Kovra::ODBC {

class ParameterSetMapper;

// The diagnostics of one handle: what SQLGetDiagRec and SQLGetDiagField read. All layers post here; the data
// source's objects know it as their warning listener. Any thread may call it.
//
// Records stay until the next call on the handle clears them. They are read in the order that ODBC
// prescribes: by row, errors before warnings.
class DiagManager : public DSI::IWarningListener {
 public:
  explicit DiagManager(IMessageSource& messageSource, kovra_wstring serverName = u"",
                       kovra_wstring connectionName = u"");
  ~DiagManager() override;
  DiagManager(const DiagManager&) = delete;
  DiagManager& operator=(const DiagManager&) = delete;

  void PostError(const ErrorException& error) override;
  void PostWarning(const ErrorException& warning) override;
  void PostWarning(DiagState state, kovra_wstring key, MessageParameters parameters = {}) {
    PostWarning(ErrorException(state, COMPONENT_ODBC, std::move(key), std::move(parameters)));
  }
  void PostDataWarningOrError(const DataWarningOrError& exception);

  struct Place {
    std::int32_t row;
    std::int32_t column;
  };
  // "Right truncated" for many cells at once, without a look-up or a copy of the text for each.
  void PostStrRightTruncWarnings(std::span<const Place> places);

  void Clear();  // for the next call on the handle
  bool HasWarning() const;
  bool HasSqlState(SqlState state) const;
  std::size_t GetNumRecords() const;

  // Fills the header from a new result: the kind of statement and its row count.
  void OnNewResult(DSI::IResult& result);
  void ResetHeader();

  SQLRETURN SQLGetDiagFieldW(SQLSMALLINT record, SQLSMALLINT identifier, ValueOut value);
  SQLRETURN SQLGetDiagRecW(SQLSMALLINT record, TextOut sqlState, SQLINTEGER* nativeError, TextOut message);

  // The language of messages that are posted from now on.
  std::string GetLocale() const;
  void SetLocale(const std::string& locale);

  // SQL_OV_ODBC2, SQL_OV_ODBC3 or SQL_OV_ODBC3_80; throws HY024 for others. ODBC 2 applications see the
  // SQLSTATEs of their time.
  void SetODBCVersion(SQLINTEGER version);
  SQLINTEGER GetODBCVersion() const;
  bool IsODBCVersion(SQLINTEGER version) const;  // 3.80 counts as 3 too

  // While a mapper is registered, rows are numbered as the application's parameter sets are.
  void RegisterParameterSetMapper(const ParameterSetMapper& mapper);
  void UnregisterParameterSetMapper(const ParameterSetMapper& mapper);

  IMessageSource& GetMessageSource() const { return m_messageSource; }

 private:
  IMessageSource& m_messageSource;
};

}  // namespace Kovra::ODBC
