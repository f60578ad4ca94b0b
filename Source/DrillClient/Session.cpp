#include "DrillClient/Session.h"

#include <exception>
#include <new>
#include <utility>

#include "DrillClient/Log.h"
#include "DrillClient/Thread.h"

namespace Drill {
namespace {

// Returns the current exception as an error. This never throws: the text of an out-of-memory error is short
// enough to be stored within the string.
DrillClientError DescribeCurrentException() noexcept {
  try {
    try {
      throw;
    } catch (DrillClientError& error) {
      return std::move(error);
    } catch (const std::bad_alloc&) {
      throw;
    } catch (const std::exception& error) {
      return {QRY_INTERNAL_ERROR, error.what()};
    }
  } catch (const std::bad_alloc&) {
    return {QRY_CLIENT_OUTOFMEM, "out of memory"};
  }
}

// Fails a request on a session that was inherited through fork(). The request gets no thread and isn't added
// to m_requests, so the holder of the handle owns it.
status_t RefuseInherited(void* context, QueryHandle* handle, const Session::Report& report) {
  auto request = std::make_unique<RequestThread>(context, std::chrono::seconds(0));
  request->error = {QRY_COMM_ERROR, kInheritedConnectionError};
  request->status = QRY_COMM_ERROR;
  RequestThread& refused = *request;
  if (handle != nullptr) *handle = request.release();
  report(refused, &*refused.error);
  return QRY_COMM_ERROR;
}

}  // namespace

RequestThread::~RequestThread() {
  stop.cancel();
  if (thread.joinable()) thread.join();
}

void Session::connect(std::shared_ptr<Backend> backend, std::chrono::seconds queryTimeout) {
  const std::lock_guard lock(m_mutex);
  m_backend = std::move(backend);
  m_queryTimeout = queryTimeout;
}

void Session::close() noexcept {
  if (isInherited()) {
    if (m_backend && !m_hasClosedDescriptors.exchange(true)) m_backend->closeInheritedDescriptors();
    return;
  }
  std::shared_ptr<Backend> backend;
  {
    const std::lock_guard lock(m_mutex);
    backend.swap(m_backend);
    for (const auto& request : m_requests) request.second->stop.cancel();
  }
  if (backend) backend->close();
}

std::shared_ptr<Backend> Session::getBackend() {
  if (isInherited()) return nullptr;
  const std::lock_guard lock(m_mutex);
  return m_backend;
}

status_t Session::start(void* context, QueryHandle* handle, Serve serve, Report report) {
  if (isInherited()) return RefuseInherited(context, handle, report);
  std::shared_ptr<Backend> backend;
  std::unique_ptr<RequestThread> owned;
  {
    const std::lock_guard lock(m_mutex);
    backend = m_backend;
    owned = std::make_unique<RequestThread>(context, m_queryTimeout);
  }
  RequestThread& request = *owned;
  const auto finish = [&request, report = std::move(report)]() noexcept {
    if (request.error) {
      request.status = request.error->status;
      Log(LogLevel::Error, request.error->msg);
    }
    report(request, request.error ? &*request.error : nullptr);
  };
  const auto work = [&request, finish, serve = std::move(serve), backend]() noexcept {
    try {
      if (!backend) throw DrillClientError{QRY_COMM_ERROR, "[30001] There is no connection."};
      if (!serve(request, *backend)) return;
    } catch (...) {
      request.error = DescribeCurrentException();
    }
    finish();
  };

  {
    const std::lock_guard lock(m_mutex);
    m_requests.emplace(&request, std::move(owned));
    if (handle != nullptr) *handle = &request;
    try {
      request.thread = StartThread(work);
      return QRY_SUCCESS;
    } catch (...) {
      request.error = DescribeCurrentException();
      request.error->status = QRY_CLIENT_OUTOFMEM;
    }
  }
  finish();  // The caller waits for the listener even if the request didn't start.
  return QRY_CLIENT_OUTOFMEM;
}

void Session::free(QueryHandle handle) {
  if (isInherited()) {
    if (!m_requests.contains(handle)) delete handle;  // Only RefuseInherited creates such requests.
    return;
  }
  // `request` is declared before the lock, so that its thread is joined after the mutex is unlocked.
  std::unique_ptr<RequestThread> request;
  const std::lock_guard lock(m_mutex);
  if (const auto found = m_requests.find(handle); found != m_requests.end()) {
    request = std::move(found->second);
    m_requests.erase(found);
  }
}

}  // namespace Drill
