#include "ODBC/CInterface/EntryFrame.h"

namespace Kovra::ODBC {

namespace {

void LogQuietly(ILogger& log, const char* function, LogLevel level, const char* text) noexcept {
  try {
    log.Log(level, "", "CInterface", function, "%s", text);
  } catch (...) {
    // A call doesn't fail because it can't be logged.
  }
}

}  // namespace

ProfileLogger::ProfileLogger(const char* function, ILogger& log) : m_function(function), m_log(log) {
  KOVRA_TRACE(4, "Entering function %s", function);
  if (m_log.IsOn(LogLevel::Trace)) LogQuietly(m_log, m_function, LogLevel::Trace, "+++++ enter +++++");
}

ProfileLogger::~ProfileLogger() {
  KOVRA_TRACE(4, "----- exit ----- %s", m_function);
  if (m_log.IsOn(LogLevel::Trace)) LogQuietly(m_log, m_function, LogLevel::Trace, "----- exit -----");
}

SQLRETURN RefuseHandle(const char* function, SQLSMALLINT handleType) noexcept {
  const char* text = "Invalid handle.";
  switch (handleType) {
    case SQL_HANDLE_ENV:
      text = "Invalid environment handle.";
      break;
    case SQL_HANDLE_DBC:
      text = "Invalid connection handle.";
      break;
    case SQL_HANDLE_STMT:
      text = "Invalid statement handle.";
      break;
    case SQL_HANDLE_DESC:
      text = "Invalid descriptor handle.";
      break;
  }
  KOVRA_TRACE(1, "%s: %s", function, text);
  if (const auto driver = Driver::GetInstance())
    LogQuietly(driver->GetDriverLog(), function, LogLevel::Error, text);
  return SQL_INVALID_HANDLE;
}

}  // namespace Kovra::ODBC
