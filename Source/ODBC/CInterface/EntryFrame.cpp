/*
 * Holds the out-of-line half of the frame around exported functions: trace lines, event reports
 * and the refusal of unusable handles. Tracing and event code is reached after the header's inline
 * tests find it wanted. An event names the object in use by its address and the finished call by
 * its function id.
 */
#include "ODBC/CInterface/EntryFrame.h"

#include "ODBC/Connection/SupportedFunctions.h"
#include "ODBC/Descriptor/Descriptor.h"
#include "ODBC/Statement/Statement.h"

namespace Kovra::ODBC {

namespace {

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

void ProfileLogger::LogEntry(const char* function, ILogger& log) noexcept {
  log.Log(LogLevel::Trace, "", "CInterface", function, "+++++ enter +++++");
}

void ProfileLogger::LogExit(const char* function, ILogger& log) noexcept {
  log.Log(LogLevel::Trace, "", "CInterface", function, "----- exit -----");
}

// Called from the constructor, so if the handler throws, the destructor does not run and no
// CallEnd follows.
void CallEvents::ReportObject() const {
  const auto report = [&](Event event, const auto& object) {
    m_handler(event, reinterpret_cast<std::uintptr_t>(&object));
  };
  switch (m_host.GetHandleType()) {
    case SQL_HANDLE_ENV:
      return report(Event::EnvironmentUsed, static_cast<Environment&>(m_host).GetDSIEnvironment());
    case SQL_HANDLE_DBC:
      return report(Event::ConnectionUsed, static_cast<Connection&>(m_host).GetDSIConnection());
    case SQL_HANDLE_STMT:
      return report(Event::StatementUsed, static_cast<Statement&>(m_host).GetDSIStatement());
    case SQL_HANDLE_DESC:
      // A descriptor has no event of its own, so its parent connection is reported.
      return report(Event::ConnectionUsed,
                    static_cast<Descriptor&>(m_host).GetParentConnection().GetDSIConnection());
  }
}

void CallEvents::ReportEnd() const noexcept {
  // The destructor calls this, so a handler's exception is logged here and must not escape.
  try {
    m_handler(Event::CallEnd, GetFunctionId(m_function));
  } catch (...) {
    ErrorException::LogCurrentException(&m_host.GetDriver().GetDriverLog(), "Kovra::ODBC", "CallEvents",
                                        m_function);
  }
}

void LogHandle(ILogger& log, LogLevel level, const char* function, const char* what,
               SQLSMALLINT handleType) noexcept {
  log.Log(level, "", "CInterface", function, "%s %s handle.", what, GetHandleTypeName(handleType));
}

SQLRETURN RefuseHandle(const char* function, SQLSMALLINT handleType) noexcept {
  // There is no object to hold a diagnostic record, so the driver log takes the message, if a
  // driver instance exists.
  if (const auto driver = Driver::GetInstance())
    LogHandle(driver->GetDriverLog(), LogLevel::Error, function, "Invalid", handleType);
  return SQL_INVALID_HANDLE;
}

}  // namespace Kovra::ODBC
