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

/// A query or metadata request of the library's user, and the thread that runs it. The session owns it. The
/// error and the response that the listener receives stay valid as long as this object.
class RequestThread {
 public:
  RequestThread(void* givenContext, std::chrono::seconds timeout) : context(givenContext), stop(timeout) {}
  ~RequestThread();  ///< cancels the request and joins its thread

  void* const context;
  std::atomic<status_t> status = QRY_SUCCESS;
  StopSignal stop;
  std::optional<DrillClientError> error;
  std::shared_ptr<const void> response;
  std::thread thread;
};

/// Holds the backend and the requests of one DrillClient, which owns it. Any thread may call it.
///
/// A child process inherits a session without its threads, which may have held locks at the time of fork().
/// An inherited session therefore locks, joins and sends nothing, fails all requests, and must not be
/// destroyed.
class Session {
 public:
  bool isInherited() const { return m_process != getpid(); }

  /// Sets the backend for new requests. `queryTimeout` limits each wait for a batch or a response; 0 means no
  /// limit.
  void connect(std::shared_ptr<Backend> backend, std::chrono::seconds queryTimeout);
  /// Cancels all running requests and closes the backend.
  void close() noexcept;
  /// Returns the backend, or null if the session is closed or inherited.
  std::shared_ptr<Backend> getBackend();

  /// Does the work of a request. Returns false to skip the report, if the listener wants no further calls.
  using Serve = std::function<bool(RequestThread&, Backend&)>;
  /// Makes the last call to the listener. The error is null on success.
  using Report = std::function<void(RequestThread&, const DrillClientError*)>;
  /// Starts a thread that runs `serve` and then `report`. If the request can't be started, the calling thread
  /// runs `report` with the error.
  status_t start(void* context, QueryHandle* handle, Serve serve, Report report);
  /// Cancels the request, waits for its thread and destroys it.
  void free(QueryHandle handle);

  ConnectionFailure connectFailure{ConnectionStatus::Success, ""};

 private:
  const pid_t m_process = getpid();
  std::atomic<bool> m_hasClosedDescriptors = false;

  std::mutex m_mutex;  // guards the members below
  std::shared_ptr<Backend> m_backend;
  std::chrono::seconds m_queryTimeout{0};
  std::map<QueryHandle, std::unique_ptr<RequestThread>> m_requests;
};

}  // namespace Drill
