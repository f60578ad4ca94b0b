#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <type_traits>
#include <utility>

#include "ODBC/Driver/Driver.h"
#include "ODBC/ODBCDiagnostics/DiagManager.h"
#include "ODBC/ODBCTypes.h"
#include "Support/ILogger.h"
#include "Support/Tools/Trace.h"

namespace Kovra::ODBC {

// What stands behind a handle: Environment, Connection, Statement or Descriptor. Create one with
// HandleMap::Create, which makes its handle known.
//
// Parents own their children until the handle is freed; every call in progress holds its object, and children
// hold their parents. So another thread may free a handle at any time: the object dies with its last call.
class HandleObject : public std::enable_shared_from_this<HandleObject> {
 public:
  virtual ~HandleObject();
  HandleObject(const HandleObject&) = delete;
  HandleObject& operator=(const HandleObject&) = delete;

  SQLHANDLE GetHandle() const { return m_handle; }  // the value that the application holds
  SQLSMALLINT GetHandleType() const { return m_type; }
  DiagManager& GetDiagManager() { return m_diagManager; }
  Driver& GetDriver() const { return m_driver; }
  ILogger& GetLog() const { return m_log; }  // the data source's log for this handle

  // For HandleMap: whether the application may still use the handle.
  bool IsRegistered() const { return m_isRegistered; }
  void SetRegistered(bool isRegistered) { m_isRegistered = isRegistered; }

  // Inside a catch block: makes the exception the last diagnostic of the call, and returns what the call
  // does.
  SQLRETURN PostCurrentException(const char* function) noexcept;

  // How the application encodes SQLCHAR text on this handle.
  virtual EncodingType GetAnsiEncoding() const { return kovra_wstring::GetAnsiEncoding(); }

 protected:
  // Takes a handle value; throws HY014 when there is none left. The driver and the log must live until the
  // derived object is destroyed.
  HandleObject(SQLSMALLINT type, Driver& driver, ILogger& log);

  // The frame of every ODBC function of a handle. It logs the entrance, clears the diagnostics of the call
  // before, runs the body, and tells the outcome as ODBC wants it: an exception becomes a diagnostic and
  // SQL_ERROR (NoDataException: just SQL_NO_DATA), a success with warnings SQL_SUCCESS_WITH_INFO. The body
  // returns an SQLRETURN, or nothing for success.
  template <class Body>
  SQLRETURN Run(const char* function, Body&& body);
  // The same, while it holds a lock.
  template <class Lockable, class Body>
  SQLRETURN Run(const char* function, Lockable& lockable, Body&& body) {
    const std::lock_guard lock(lockable);
    return Run(function, std::forward<Body>(body));
  }

  // Logs what a call is about: "Attribute: SQL_ATTR_AUTOCOMMIT (102)". The name may be null.
  void LogSubject(const char* function, const char* kind, const char* name, std::int32_t id) const;

 private:
  void LogEntrance(const char* function) const;

  const SQLSMALLINT m_type;
  Driver& m_driver;
  ILogger& m_log;
  DiagManager m_diagManager;
  const SQLHANDLE m_handle;
  std::atomic<bool> m_isRegistered = false;
};

template <class Body>
SQLRETURN HandleObject::Run(const char* function, Body&& body) {
  try {
    if (m_log.IsWanted(LogLevel::Trace)) [[unlikely]]
      LogEntrance(function);
    m_diagManager.Clear();
    SQLRETURN result = SQL_SUCCESS;
    if constexpr (std::is_void_v<decltype(body())>) {
      body();
    } else {
      result = body();
    }
    return result == SQL_SUCCESS && m_diagManager.HasWarning() ? SQL_SUCCESS_WITH_INFO : result;
  } catch (...) {
    return PostCurrentException(function);
  }
}

}  // namespace Kovra::ODBC
