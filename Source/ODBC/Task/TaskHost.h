#pragma once

#include <atomic>
#include <mutex>

namespace Kovra::ODBC {

// The part of a connection or statement that lets DoTask run one call on it at a time. A call has its turn
// also while it waits for the connection, when it doesn't hold the statement's lock yet. Functions that don't
// go through DoTask (SQLCancel, SQLGetDiagRec, attributes) never wait for it.
class TaskHost {
 public:
  virtual ~TaskHost() = default;

  std::mutex& GetCallLock() { return m_callLock; }

  // SQL_ATTR_ASYNC_ENABLE of a statement.
  void SetAsyncEnabled(bool isEnabled) { m_isAsyncEnabled = isEnabled; }
  bool IsAsyncEnabled() const { return m_isAsyncEnabled; }

 private:
  std::mutex m_callLock;  // held while a call runs
  std::atomic<bool> m_isAsyncEnabled = false;
};

}  // namespace Kovra::ODBC
