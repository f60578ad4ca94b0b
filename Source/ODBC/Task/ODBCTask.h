#pragma once

#include <memory>
#include <tuple>
#include <type_traits>
#include <utility>

#include "ODBC/CInterface/EntryFrame.h"
#include "ODBC/Task/TaskHost.h"

namespace Kovra::ODBC {

// Stores an argument of an asynchronous call in the form in which the operation receives it. Input strings
// are copied, so the application may free them after its first call. All other buffers must stay valid until
// the application has collected the result.
template <class T>
class StoredArgument {
 public:
  explicit StoredArgument(T value) : m_value(std::move(value)) {}
  const T& Get() const { return m_value; }
  template <class Argument>
  void CopyBack(const Argument&, HandleObject&) const {}

 private:
  const T m_value;
};

// Stores an output string of an asynchronous call. The string is copied to the buffer of the call that
// collects the result, which may differ from the buffer of the first call.
template <class T>
class DeferredText {
 public:
  explicit DeferredText(T output) : m_output(std::move(output)) {}
  T Get() {
    m_output.DeferTo(m_text);
    return m_output;
  }
  void CopyBack(const T& output, HandleObject& host) const {
    Receive(output, host).WriteDeferred(m_text, host.GetDiagManager());
  }

 private:
  T m_output;
  TextOut::Deferred m_text;
};
// Like DeferredText, but for a number that a function returns together with a string, such as the data type
// of SQLDescribeCol.
template <class T>
class DeferredNumber {
 public:
  // Starts with the application's value, because the operation may not write this output.
  explicit DeferredNumber(const T* output) : m_value(output ? *output : T{}) {}
  T* Get() { return &m_value; }
  void CopyBack(T* output, HandleObject&) const {
    if (output) *output = m_value;
  }

 private:
  T m_value;
};

template <bool kHasTextOutput, class T>
auto StoreArgument(const T& argument, const HandleObject& host) {
  if constexpr (std::is_base_of_v<TextOut, T>) {
    return DeferredText(argument);
  } else if constexpr (kHasTextOutput && std::is_pointer_v<T> && !std::is_same_v<T, void*>) {
    return DeferredNumber(argument);
  } else {
    return StoredArgument(Receive(argument, host));
  }
}

// One asynchronous call of a task's operation. The TaskHost owns it, and a worker thread runs it. Like a
// synchronous call, it keeps the handle's object alive even if the handle is freed meanwhile, and its
// exceptions become diagnostic records.
template <class Task, class... Arguments>
class ODBCTask final : public PendingTask {
 public:
  using Host = typename Task::Host;

  // Throws if an argument is invalid. `function` must be a string literal, because the task keeps the
  // pointer.
  ODBCTask(const char* function, Host& host, const Arguments&... arguments)
      : m_function(function),
        m_host(std::static_pointer_cast<Host>(host.shared_from_this())),
        m_arguments(StoreArgument<kHasTextOutput>(arguments, host)...) {}

  void Run() override {
    // If the handle has been freed, this is the last reference. Releasing it then destroys this task too.
    const std::shared_ptr<Host> host = std::move(m_host);
    const SQLRETURN result = ReportExceptions(m_function, *host, [&] {
      const CallEvents events(m_function, *host);
      return std::apply([&](auto&... stored) { return Task::Run(*host, stored.Get()...); }, m_arguments);
    });
    host->OnTaskFinished();
    SetResult(result);
  }

  // Copies the outputs to the buffers of the call that collects the result, and returns the result.
  SQLRETURN CopyBackResults(Host& host, const Arguments&... arguments) const {
    const SQLRETURN result = GetResult();
    if (!SQL_SUCCEEDED(result) && result != SQL_NEED_DATA) return result;
    std::apply([&](const auto&... stored) { (stored.CopyBack(arguments, host), ...); }, m_arguments);
    return result == SQL_SUCCESS && host.GetDiagManager().HasWarning() ? SQL_SUCCESS_WITH_INFO : result;
  }

 private:
  static constexpr bool kHasTextOutput = (std::is_base_of_v<TextOut, Arguments> || ...);

  const char* const m_function;
  std::shared_ptr<Host> m_host;  // moved out when the task starts to run
  std::tuple<decltype(StoreArgument<kHasTextOutput>(std::declval<Arguments>(),
                                                    std::declval<HandleObject&>()))...>
      m_arguments;
};

}  // namespace Kovra::ODBC
