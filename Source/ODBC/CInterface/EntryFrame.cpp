#include "ODBC/CInterface/EntryFrame.h"

namespace Kovra::ODBC {

namespace {

// A call doesn't fail because it can't be logged.
template <class... Arguments>
void LogQuietly(ILogger& log, LogLevel level, const char* function, const char* format,
                Arguments... arguments) noexcept {
  if (!log.IsOn(level)) return;
  try {
    log.Log(level, "", "CInterface", function, format, arguments...);
  } catch (...) {
  }
}

const char* GetHandleTypeName(SQLSMALLINT handleType) {
  switch (handleType) {
    case SQL_HANDLE_ENV:
      return "environment";
    case SQL_HANDLE_DBC:
      return "connection";
    case SQL_HANDLE_STMT:
      return "statement";
    case SQL_HANDLE_DESC:
      return "descriptor";
    default:
      return "";
  }
}

}  // namespace

ProfileLogger::ProfileLogger(const char* function, ILogger& log) : m_function(function), m_log(log) {
  KOVRA_TRACE(4, "Entering function %s", function);
  LogQuietly(m_log, LogLevel::Trace, m_function, "+++++ enter +++++");
}

ProfileLogger::~ProfileLogger() {
  KOVRA_TRACE(4, "----- exit ----- %s", m_function);
  LogQuietly(m_log, LogLevel::Trace, m_function, "----- exit -----");
}

void LogHandle(ILogger& log, LogLevel level, const char* function, const char* what,
               SQLSMALLINT handleType) noexcept {
  KOVRA_TRACE(3, "%s: %s %s handle.", function, what, GetHandleTypeName(handleType));
  LogQuietly(log, level, function, "%s %s handle.", what, GetHandleTypeName(handleType));
}

SQLRETURN RefuseHandle(const char* function, SQLSMALLINT handleType) noexcept {
  if (const auto driver = Driver::GetInstance())
    LogHandle(driver->GetDriverLog(), LogLevel::Error, function, "Invalid", handleType);
  return SQL_INVALID_HANDLE;
}

}  // namespace Kovra::ODBC
