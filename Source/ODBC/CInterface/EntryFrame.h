#pragma once

#include <functional>
#include <memory>
#include <type_traits>
#include <utility>

#include "ODBC/Arguments.h"
#include "ODBC/Driver/HandleMap.h"
#include "ODBC/Driver/HandleObject.h"

// What every exported function does before and after its real work.
// Applications call some for every value, so the frames must not become calls of their own.
namespace Kovra::ODBC {

// Logs that an application entered a function and, when it dies, that the application got its answer.
class ProfileLogger {
 public:
  ProfileLogger(const char* function, ILogger& log)
      : m_function(function), m_log(log), m_isWanted(log.IsWanted(LogLevel::Trace)) {
    if (m_isWanted) [[unlikely]]
      LogEntry();
  }
  ~ProfileLogger() {
    if (m_isWanted) [[unlikely]]
      LogExit();
  }
  ProfileLogger(const ProfileLogger&) = delete;
  ProfileLogger& operator=(const ProfileLogger&) = delete;

 private:
  void LogEntry() const noexcept;
  void LogExit() const noexcept;

  const char* const m_function;
  ILogger& m_log;
  const bool m_isWanted;
};

// Tells the data source's event handler, if it has one, on which of its objects a call works and, when it
// dies, that the call is over. For the functions that don't go through DoTask, and for asynchronous calls.
class CallEvents {
 public:
  CallEvents(const char* function, HandleObject& host)
      : m_function(function), m_host(host), m_handler(host.GetDriver().GetEventHandler()) {
    if (m_handler) [[unlikely]]
      TellObject();
  }
  ~CallEvents() {
    if (m_handler) [[unlikely]]
      TellEnd();
  }
  CallEvents(const CallEvents&) = delete;
  CallEvents& operator=(const CallEvents&) = delete;

 private:
  void TellObject() const;
  void TellEnd() const noexcept;

  const char* const m_function;
  HandleObject& m_host;
  const EventHandler m_handler;
};

// Logs what becomes of a handle, such as "Freeing" it.
void LogHandle(ILogger& log, LogLevel level, const char* function, const char* what,
               SQLSMALLINT handleType) noexcept;

// Logs that a handle is none of ours. Returns SQL_INVALID_HANDLE.
SQLRETURN RefuseHandle(const char* function, SQLSMALLINT handleType) noexcept;

// What the body throws becomes the only diagnostic of the handle.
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

// Runs the body with the object behind a handle, which stays alive meanwhile, and reports its exceptions.
template <class Host, class Body>
[[gnu::always_inline]] inline SQLRETURN EnterHandle(const char* function, SQLHANDLE handle,
                                                    Body&& body) noexcept {
  const std::shared_ptr<Host> host = HandleMap::Lookup<Host>(handle);
  if (!host) return RefuseHandle(function, Host::kHandleType);
  return ReportExceptions(function, *host, [&] {
    const ProfileLogger logger(function, host->GetDriver().GetDriverLog());
    return body(*host);
  });
}

// The same, and the data source hears of it.
template <class Host, class Body>
SQLRETURN EnterDirectly(const char* function, SQLHANDLE handle, Body&& body) noexcept {
  return EnterHandle<Host>(function, handle, [&](Host& host) {
    const CallEvents events(function, host);
    return body(host);
  });
}

// What an operation receives for an argument of the application: text as text, buffers with the encoding of
// the handle, everything else as it is.
inline kovra_wstring Receive(const TextIn& text, const HandleObject& host) {
  return text.Read(host.GetAnsiEncoding());
}
template <class T>
T Receive(T argument, const HandleObject& host) {
  if constexpr (requires { argument.SetAnsiEncoding(host.GetAnsiEncoding()); })
    argument.SetAnsiEncoding(host.GetAnsiEncoding());
  return argument;
}

// The kind of handle that an operation works on: a method's class, or a function's first parameter.
template <class Result, class Host, class... Arguments>
Host GetHost(Result (Host::*)(Arguments...));
template <class Result, class Host, class... Arguments>
Host GetHost(Result (*)(Host&, Arguments...));
template <auto kOperation>
using HostOf = decltype(GetHost(kOperation));

// Runs an exported function that needs no call lock and is never asynchronous. On a statement with a pending
// asynchronous call, the function fails, because it would have to wait for that call.
template <auto kOperation, class... Arguments>
SQLRETURN Call(const char* function, SQLHANDLE handle, const Arguments&... arguments) noexcept {
  return EnterDirectly<HostOf<kOperation>>(function, handle, [&](auto& host) -> SQLRETURN {
    if constexpr (requires { host.RefuseBesideTask(arguments...); }) {
      if (host.HasPendingTask()) [[unlikely]]
        return host.RefuseBesideTask(arguments...);
    }
    return std::invoke(kOperation, host, Receive(arguments, host)...);
  });
}

// Applications that don't look at the return code shall at least not read garbage.
template <class T>
SQLRETURN SetIfInvalid(SQLRETURN result, T* output, std::type_identity_t<T> value) noexcept {
  if (result == SQL_INVALID_HANDLE && output) *output = value;
  return result;
}

}  // namespace Kovra::ODBC
