#pragma once

#include <memory>
#include <tuple>
#include <type_traits>
#include <utility>

#include "ODBC/CInterface/EntryFrame.h"
#include "ODBC/Task/TaskHost.h"

namespace Kovra::ODBC {

// How an asynchronous call keeps an argument: as its operation receives it. So text is read at once, and the
// application may throw it away after its first call. Its other buffers it has to leave alone until it has
// the result.
template <class T>
class KeptArgument {
 public:
  explicit KeptArgument(T value) : m_value(std::move(value)) {}
  const T& Get() const { return m_value; }
  template <class Argument>
  void CopyBack(const Argument&, HandleObject&) const {}

 private:
  const T m_value;
};

// But a text that describes something, and the numbers that are told with it, wait in the task. They go where
// the call wants them that collects the result.
template <class T>
class KeptText {
 public:
  explicit KeptText(T output) : m_output(std::move(output)) {}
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
template <class T>
class KeptNumber {
 public:
  explicit KeptNumber(const T* output) : m_value(output ? *output : T{}) {}  // it may stay as it is
  T* Get() { return &m_value; }
  void CopyBack(T* output, HandleObject&) const {
    if (output) *output = m_value;
  }

 private:
  T m_value;
};

template <bool kDescribes, class T>
auto KeepArgument(const T& argument, const HandleObject& host) {
  if constexpr (std::is_base_of_v<TextOut, T>) {
    return KeptText(argument);
  } else if constexpr (kDescribes && std::is_pointer_v<T> && !std::is_same_v<T, void*>) {
    return KeptNumber(argument);
  } else {
    return KeptArgument(Receive(argument, host));
  }
}

// An asynchronous call of a task's operation. To the rest of the driver it is one more thread that has called
// the function: it holds its object, which may be freed meanwhile, and runs in the same frame.
template <class Task, class... Arguments>
class ODBCTask final : public PendingTask {
 public:
  using Host = typename Task::Host;

  // Throws what is wrong with the arguments. `function` must be a literal.
  ODBCTask(const char* function, Host& host, const Arguments&... arguments)
      : m_function(function),
        m_host(std::static_pointer_cast<Host>(host.shared_from_this())),
        m_arguments(KeepArgument<kDescribes>(arguments, host)...) {}

  void Run() override {
    const std::shared_ptr<Host> host = std::move(m_host);  // if it is freed, the task dies with it at the end
    const SQLRETURN result = ReportExceptions(m_function, *host, [&] {
      const CallEvents events(m_function, *host);
      return std::apply([&](auto&... kept) { return Task::Run(*host, kept.Get()...); }, m_arguments);
    });
    host->OnTaskFinished();
    SetResult(result);
  }

  // Gives the result to the call that asks for it, whose buffers may be others than those of the first call.
  SQLRETURN CopyBackResults(Host& host, const Arguments&... arguments) const {
    const SQLRETURN result = GetResult();
    if (!SQL_SUCCEEDED(result) && result != SQL_NEED_DATA) return result;
    std::apply([&](const auto&... kept) { (kept.CopyBack(arguments, host), ...); }, m_arguments);
    return result == SQL_SUCCESS && host.GetDiagManager().HasWarning() ? SQL_SUCCESS_WITH_INFO : result;
  }

 private:
  static constexpr bool kDescribes = (std::is_base_of_v<TextOut, Arguments> || ...);

  const char* const m_function;
  std::shared_ptr<Host> m_host;  // until the task runs
  std::tuple<decltype(KeepArgument<kDescribes>(std::declval<Arguments>(), std::declval<HandleObject&>()))...>
      m_arguments;
};

}  // namespace Kovra::ODBC
