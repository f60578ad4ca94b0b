#pragma once

#include <functional>
#include <memory>
#include <type_traits>
#include <utility>

#include "ODBC/Arguments.h"
#include "ODBC/Driver/HandleMap.h"
#include "ODBC/Driver/HandleObject.h"

// The code that runs before and after the work of every exported function: handle lookup, logging and
// exception translation. Applications call some functions for every value, so these wrappers are inlined.
namespace Kovra::ODBC {

// Logs the entry into an exported function when it is constructed, and the exit when it is destroyed.
class ProfileLogger {
 public:
  ProfileLogger(const char* function, ILogger& log)
      : m_function(function), m_log(log), m_isWanted(log.IsWanted(LogLevel::Trace)) {
    if (m_isWanted) [[unlikely]]
      LogEntry(m_function, m_log);
  }
  ~ProfileLogger() {
    if (m_isWanted) [[unlikely]]
      LogExit(m_function, m_log);
  }
  ProfileLogger(const ProfileLogger&) = delete;
  ProfileLogger& operator=(const ProfileLogger&) = delete;

 private:
  // These are static so that the compiler can keep the members in registers.
  static void LogEntry(const char* function, ILogger& log) noexcept;
  static void LogExit(const char* function, ILogger& log) noexcept;

  const char* const m_function;
  ILogger& m_log;
  const bool m_isWanted;
};

// Reports a call to the data source's event handler, if there is one. The constructor reports the data source
// object that the call uses, and the destructor reports the end of the call. DoTask does not use this class
// for synchronous calls, so they are not reported.
class CallEvents {
 public:
  CallEvents(const char* function, HandleObject& host)
      : m_function(function), m_host(host), m_handler(host.GetDriver().GetEventHandler()) {
    if (m_handler) [[unlikely]]
      ReportObject();
  }
  ~CallEvents() {
    if (m_handler) [[unlikely]]
      ReportEnd();
  }
  CallEvents(const CallEvents&) = delete;
  CallEvents& operator=(const CallEvents&) = delete;

 private:
  void ReportObject() const;
  void ReportEnd() const noexcept;

  const char* const m_function;
  HandleObject& m_host;
  const EventHandler m_handler;
};

// Logs an action on a handle, for example "Freeing statement handle."
void LogHandle(ILogger& log, LogLevel level, const char* function, const char* what,
               SQLSMALLINT handleType) noexcept;

// Logs that the application passed an invalid handle, and returns SQL_INVALID_HANDLE.
SQLRETURN RefuseHandle(const char* function, SQLSMALLINT handleType) noexcept;

// Runs the body. If it throws, the exception replaces all diagnostic records of the handle.
template <class Body>
[[gnu::always_inline]] inline SQLRETURN ReportExceptions(const char* function, HandleObject& host,
                                                         Body&& body) noexcept {
  try {
    return body();
  } catch (...) {
    host.GetDiagManager().Clear();
    return host.PostCurrentException(function);
  }
}

// Logs the call and runs the body with the handle's object. An exception becomes a diagnostic record.
template <class Host, class Body>
[[gnu::always_inline]] inline SQLRETURN RunCall(const char* function, Host& host, Body&& body) noexcept {
  return ReportExceptions(function, host, [&] {
    const ProfileLogger logger(function, host.GetDriver().GetDriverLog());
    return body(host);
  });
}

// Looks up the handle and calls RunCall with its object, which stays alive during the call. Returns
// SQL_INVALID_HANDLE if the handle is not a `Host`.
template <class Host, class Body>
[[gnu::always_inline]] inline SQLRETURN EnterHandle(const char* function, SQLHANDLE handle,
                                                    Body&& body) noexcept {
  const std::shared_ptr<Host> host = HandleMap::Lookup<Host>(handle);
  return host ? RunCall(function, *host, body) : RefuseHandle(function, Host::kHandleType);
}

// Like EnterHandle, but also reports the call to the data source's event handler.
template <class Host, class Body>
SQLRETURN EnterWithEvents(const char* function, SQLHANDLE handle, Body&& body) noexcept {
  return EnterHandle<Host>(function, handle, [&](Host& host) {
    const CallEvents events(function, host);
    return body(host);
  });
}

// Converts an argument of an exported function to the form that its operation (the method that does the work)
// receives. An input string is decoded, a buffer is given the handle's ANSI encoding, and any other argument
// is passed unchanged.
inline kovra_wstring Receive(const TextIn& text, const HandleObject& host) {
  return text.Read(host.GetAnsiEncoding());
}
template <class T>
T Receive(T argument, const HandleObject& host) {
  if constexpr (requires { argument.SetAnsiEncoding(host.GetAnsiEncoding()); })
    argument.SetAnsiEncoding(host.GetAnsiEncoding());
  return argument;
}

// HostOf is the class that an operation works on: the class of a method, or the first parameter of a
// function.
template <class Result, class Host, class... Arguments>
Host GetHost(Result (Host::*)(Arguments...));
template <class Result, class Host, class... Arguments>
Host GetHost(Result (*)(Host&, Arguments...));
template <auto kOperation>
using HostOf = decltype(GetHost(kOperation));

// Runs an exported function that needs no call lock and is never asynchronous. If the handle is a statement
// with a pending asynchronous call, the function fails instead of waiting for that call.
template <auto kOperation, class... Arguments>
SQLRETURN Call(const char* function, SQLHANDLE handle, const Arguments&... arguments) noexcept {
  return EnterWithEvents<HostOf<kOperation>>(function, handle, [&](auto& host) -> SQLRETURN {
    if constexpr (requires { host.RefuseWhileTaskPending(arguments...); }) {
      if (host.HasPendingTask()) [[unlikely]]
        return host.RefuseWhileTaskPending(arguments...);
    }
    return std::invoke(kOperation, host, Receive(arguments, host)...);
  });
}

// Sets `output` to `value` if `result` is SQL_INVALID_HANDLE, so that an application that ignores the return
// code does not read garbage. Returns `result`.
template <class T>
SQLRETURN SetIfInvalid(SQLRETURN result, T* output, std::type_identity_t<T> value) noexcept {
  if (result == SQL_INVALID_HANDLE && output) *output = value;
  return result;
}

}  // namespace Kovra::ODBC
