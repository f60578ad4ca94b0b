#pragma once

#include <unistd.h>

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "DrillClient/Backend.h"
#include "DrillClient/DrillClient.h"

namespace Drill {

/// A request at work, on its own thread. What its listener was given lives as long as the request.
class Request {
 public:
  Request(void* givenContext, std::chrono::seconds timeout) : context(givenContext), stop(timeout) {}
  ~Request();  ///< waits for the thread's end

  void* const context;
  std::atomic<status_t> status = QRY_SUCCESS;
  StopSignal stop;
  std::optional<DrillClientError> error;
  std::shared_ptr<const void> answer;
  std::thread thread;
};

/// A connection's requests, and what serves them. Any thread may use it.
///
/// A child process inherits a session without its threads, which may have held locks at the time of fork().
/// An inherited session therefore locks, joins and sends nothing, fails all requests, and must not be
/// destroyed.
class Session {
 public:
  bool isInherited() const { return m_process != getpid(); }

  /// Requests wait so long for their next rows; 0 waits for ever.
  void connect(std::shared_ptr<Backend> backend, std::chrono::seconds queryTimeout);
  void close();                           ///< ends the requests that still run
  std::shared_ptr<Backend> getBackend();  ///< null while not connected

  /// Runs `serve` on a thread of its own, then `report` with the error if serving failed. `serve` returns
  /// false when the listener wants no report.
  using Serve = std::function<bool(Request&, Backend&)>;
  using Report = std::function<void(Request&, const DrillClientError*)>;
  status_t start(void* context, QueryHandle* handle, Serve serve, Report report);
  void free(QueryHandle handle);

  ConnectionFailure connectFailure{ConnectionStatus::Success, ""};

 private:
  const pid_t m_process = getpid();
  std::atomic<bool> m_hasClosedDescriptors = false;

  std::mutex m_mutex;
  std::shared_ptr<Backend> m_backend;
  std::chrono::seconds m_queryTimeout{0};
  std::map<QueryHandle, std::unique_ptr<Request>> m_requests;
};

}  // namespace Drill
