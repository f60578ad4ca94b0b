#pragma once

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

// The base of the objects behind handles: Environment, Connection, Statement and Descriptor. Create them with
// HandleMap::Create, which registers the handle.
//
// A parent owns its children until their handles are freed. In addition, each child holds a reference to its
// parent, and each call in progress holds one to its object, except that a fetch holds the statement lock
// instead. Any thread may therefore free a handle at any time; the object is destroyed when its last call
// returns.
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

  // Posts the current exception as a diagnostic record and returns SQL_ERROR. For a NoDataException, posts
  // nothing and returns SQL_NO_DATA. Must be called from a catch block.
  SQLRETURN PostCurrentException(const char* function) noexcept;

  // Returns the encoding of the application's SQLCHAR strings on this handle.
  virtual EncodingType GetAnsiEncoding() const { return kovra_wstring::GetAnsiEncoding(); }

 protected:
  // Reserves a handle value, and throws HY014 if none is left. The driver and the log must stay alive until
  // the derived object has been destroyed.
  HandleObject(SQLSMALLINT type, Driver& driver, ILogger& log);

  // Runs the body of an ODBC function, after logging the call and clearing the previous call's diagnostic
  // records. The body returns a SQLRETURN, or nothing for success. A success with warnings becomes
  // SQL_SUCCESS_WITH_INFO, and an exception goes to PostCurrentException.
  template <class Body>
  SQLRETURN Run(const char* function, Body&& body);
  // Like the other overload, but holds `lockable` during the call.
  template <class Lockable, class Body>
  SQLRETURN Run(const char* function, Lockable& lockable, Body&& body) {
    const std::lock_guard lock(lockable);
    return Run(function, std::forward<Body>(body));
  }

  // Logs the attribute, field or information type that a call refers to, for example "Attribute:
  // SQL_ATTR_AUTOCOMMIT (102)". `name` may be null.
  void LogSubject(const char* function, const char* kind, const char* name, std::int32_t id) const;

 private:
  void LogEntrance(const char* function) const;

  const SQLSMALLINT m_type;
  Driver& m_driver;
  ILogger& m_log;
  DiagManager m_diagManager;
  const SQLHANDLE m_handle;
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
