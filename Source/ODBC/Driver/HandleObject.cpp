/*
 * Implements what all handle objects share: a handle number held from construction to destruction,
 * log lines labelled with the class name, and the translation of exceptions into return codes and
 * diagnostic records.
 */
#include "ODBC/Driver/HandleObject.h"

#include "ODBC/Driver/HandleMap.h"

namespace Kovra::ODBC {

namespace {

// Relies on the ODBC handle types being consecutive from SQL_HANDLE_ENV, which is 1:
// SQL_HANDLE_STMT is 3 and gives index 2.
const char* GetClassName(SQLSMALLINT handleType) {
  constexpr const char* kNames[] = {"Environment", "Connection", "Statement", "Descriptor"};
  return kNames[handleType - SQL_HANDLE_ENV];
}

}  // namespace

// m_handle is declared last, so no number is taken if another member's initialization throws.
HandleObject::HandleObject(SQLSMALLINT type, Driver& driver, ILogger& log)
    : m_type(type),
      m_driver(driver),
      m_log(log),
      m_diagManager(driver.GetDSIDriver().GetMessageSource()),
      m_handle(HandleMap::TakeHandle()) {}

// The number becomes reusable only here, when no call holds the object any more.
HandleObject::~HandleObject() { HandleMap::ReturnHandle(m_handle); }

void HandleObject::LogEntrance(const char* function) const {
  m_log.LogFunctionEntrance("Kovra::ODBC", GetClassName(m_type), function);
}

void HandleObject::LogSubject(const char* function, const char* kind, const char* name,
                              std::int32_t id) const {
  m_log.Log(LogLevel::Info, "Kovra::ODBC", GetClassName(m_type), function, "%s: %s (%d)", kind,
            name ? name : "unknown", id);
}

SQLRETURN HandleObject::PostCurrentException(const char* function) noexcept {
  try {
    // Rethrows the exception in flight to sort it by type. Without one, this would terminate the
    // process.
    throw;
  } catch (const NoDataException&) {
    return SQL_NO_DATA;
  } catch (...) {
    try {
      const ErrorException error = TranslateCurrentException();
      m_diagManager.PostError(error);
      m_log.LogException("Kovra::ODBC", GetClassName(m_type), function, error);
    } catch (...) {
      m_diagManager.PostOutOfMemory();  // Reporting an error fails only for lack of memory.
    }
  }
  return SQL_ERROR;
}

}  // namespace Kovra::ODBC
