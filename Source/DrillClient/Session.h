#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "DrillClient/DrillClient.h"
#include "DrillClient/Engine.h"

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

/// A connection's requests, and the engine that serves them. Any thread may use it.
class Session {
 public:
  void setEngine(std::shared_ptr<Engine> engine);  ///< null ends the requests that still run
  std::shared_ptr<Engine> getEngine();

  /// Runs `serve` on a thread of its own, then `report` with the error if serving failed. `serve` returns
  /// false when the listener wants no report.
  using Serve = std::function<bool(Request&, Engine&, Connection&)>;
  using Report = std::function<void(Request&, const DrillClientError*)>;
  status_t start(void* context, QueryHandle* handle, Serve serve, Report report);
  void free(QueryHandle handle);

  std::string connectError;

 private:
  std::mutex m_mutex;
  std::shared_ptr<Engine> m_engine;
  std::map<QueryHandle, std::unique_ptr<Request>> m_requests;
};

}  // namespace Drill
