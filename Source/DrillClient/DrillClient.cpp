#include "DrillClient/DrillClient.h"

#include <csignal>
#include <exception>
#include <system_error>

#include "DrillClient/Log.h"
#include "DrillClient/Query.h"
#include "DrillClient/Session.h"

namespace Drill {
namespace {

std::atomic<std::int32_t> g_queryTimeout = 0;

// Threads made while it lives take no signals: those are for the threads of the application.
class WithoutSignals {
 public:
  WithoutSignals() {
    sigset_t all;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &m_before);
  }
  ~WithoutSignals() { pthread_sigmask(SIG_SETMASK, &m_before, nullptr); }

 private:
  sigset_t m_before;
};

}  // namespace

void DrillClientConfig::setQueryTimeout(std::int32_t seconds) { g_queryTimeout = seconds; }

// There is no server to shake hands with, to log in to, to keep awake or to tell a name.
void DrillClientConfig::setHandshakeTimeout(std::int32_t) {}
void DrillClientConfig::setHeartbeatFrequency(std::int32_t) {}
void DrillClientConfig::setApplicationName(const std::string&) {}
void DrillClientConfig::setClientName(const std::string&) {}
void DrillClientConfig::setSaslPluginPath(const std::string&) {}

Request::~Request() {
  stop.cancel();
  if (thread.joinable()) thread.join();
}

void Session::setEngine(std::shared_ptr<Engine> engine) {
  const std::lock_guard lock(m_mutex);
  m_engine = std::move(engine);
  if (m_engine) return;
  for (const auto& request : m_requests) request.second->stop.cancel();
}

std::shared_ptr<Engine> Session::getEngine() {
  const std::lock_guard lock(m_mutex);
  return m_engine;
}

status_t Session::start(void* context, QueryHandle* handle, Serve serve, Report report) {
  const std::shared_ptr<Engine> engine = getEngine();
  auto owned = std::make_unique<Request>(
      context, engine ? engine->getOptions().queryTimeout : std::chrono::seconds(0));
  Request& request = *owned;
  const auto finish = [&request, report = std::move(report)] {
    if (request.error) {
      request.status = request.error->status;
      Log(LogLevel::Error, request.error->msg);
    }
    report(request, request.error ? &*request.error : nullptr);
  };
  const auto work = [&request, finish, serve = std::move(serve), engine] {
    try {
      if (!engine) throw DrillClientError{QRY_COMM_ERROR, "[30001] There is no connection."};
      const auto connection = engine->connect(request.stop);
      if (!serve(request, *engine, *connection)) return;
    } catch (const DrillClientError& error) {
      request.error = error;
    } catch (const std::bad_alloc& error) {
      request.error = {QRY_CLIENT_OUTOFMEM, error.what()};
    } catch (const std::exception& error) {
      request.error = {QRY_INTERNAL_ERROR, error.what()};
    }
    finish();
  };

  {
    const std::lock_guard lock(m_mutex);
    m_requests.emplace(&request, std::move(owned));
    if (handle != nullptr) *handle = &request;
    try {
      const WithoutSignals guard;
      request.thread = std::thread(work);
      return QRY_SUCCESS;
    } catch (const std::system_error& error) {
      request.error = {QRY_CLIENT_OUTOFMEM,
                       std::string("No thread for the request could be started: ") + error.what()};
    }
  }
  finish();  // the listener waits for an answer in any case
  return QRY_CLIENT_OUTOFMEM;
}

void Session::free(QueryHandle handle) {
  std::unique_ptr<Request> request;
  const std::lock_guard lock(m_mutex);
  if (const auto found = m_requests.find(handle); found != m_requests.end()) {
    request = std::move(found->second);
    m_requests.erase(found);
  }
}

DrillClient::DrillClient() : m_session(std::make_unique<Session>()) {}
DrillClient::~DrillClient() = default;

ConnectionStatus DrillClient::connect(const std::string& address, const DrillUserProperties& properties) {
  close();
  ConnectionFailure failure{ConnectionStatus::Success, ""};
  try {
    Options options = ReadOptions(address, properties);
    options.queryTimeout = std::chrono::seconds(g_queryTimeout);
    m_session->setEngine(std::make_shared<Engine>(std::move(options)));
  } catch (const ConnectionFailure& thrown) {
    failure = thrown;
  } catch (const DrillClientError& error) {
    failure = {ConnectionStatus::Failure, error.msg};
  } catch (const std::exception& error) {
    failure = {ConnectionStatus::Failure, error.what()};
  }
  Log(LogLevel::Info, "Connect to ", address, ": ", failure.text.empty() ? "done" : failure.text);
  m_session->connectError = failure.text;
  return failure.status;
}

const std::string& DrillClient::getError() const { return m_session->connectError; }
void DrillClient::close() { m_session->setEngine(nullptr); }

status_t DrillClient::submitQuery(QueryType, const std::string& sql, QueryResultsListener listener,
                                  void* context, QueryHandle* handle) {
  return executeQuery({sql, {}}, listener, context, handle);
}

status_t DrillClient::executeQuery(const PreparedStatement& statement, QueryResultsListener listener,
                                   void* context, QueryHandle* handle) {
  const auto serve = [statement, listener](Request& request, Engine& engine, Connection& connection) {
    Log(LogLevel::Debug, "Query: ", statement.sql);
    const Options& options = engine.getOptions();
    Query query(engine, connection, statement.sql, options.rowsPerBatch);
    query.useTypes(statement.columns);
    for (std::size_t batches = 0;; ++batches) {
      if (batches == options.failAfterBatches)
        throw DrillClientError{QRY_COMM_ERROR,
                               "[30014] The user property failAfterBatches asks for this failure."};
      std::unique_ptr<RecordBatch> batch = query.next();
      if (!batch) break;
      request.stop.sleep(options.delay);
      if (listener(&request, batch.release(), nullptr) != QRY_SUCCESS) {
        request.status = QRY_CANCELED;
        return false;
      }
      request.stop.restart();
    }
    request.status = QRY_COMPLETED;
    return true;
  };
  const auto report = [listener](Request& request, const DrillClientError* error) {
    const bool isCancelled = request.status == QRY_CANCELED;
    listener(&request, nullptr, isCancelled ? nullptr : error);
  };
  return m_session->start(context, handle, serve, report);
}

status_t DrillClient::prepareQuery(const std::string& sql, PreparedStatementListener listener, void* context,
                                   QueryHandle* handle) {
  const auto serve = [sql](Request& request, Engine& engine, Connection& connection) {
    Log(LogLevel::Debug, "Prepare: ", sql);
    request.stop.sleep(engine.getOptions().delay);
    Query query(engine, connection, sql, engine.getOptions().rowsPerBatch, Query::Columns);
    query.next();
    request.answer = std::make_shared<PreparedStatement>(PreparedStatement{sql, query.describeColumns()});
    return true;
  };
  const auto report = [listener](Request& request, const DrillClientError* error) {
    listener(request.context, static_cast<const PreparedStatement*>(request.answer.get()), error);
  };
  return m_session->start(context, handle, serve, report);
}

void DrillClient::cancelQuery(QueryHandle handle) {
  if (handle != nullptr) handle->stop.cancel();
}
void DrillClient::freeQueryResources(QueryHandle handle) { m_session->free(handle); }
void DrillClient::freeRecordBatch(RecordBatch* batch) { delete batch; }

status_t DrillClient::getQueryStatus(QueryHandle handle) {
  return handle == nullptr ? QRY_FAILURE : handle->status.load();
}
void* DrillClient::getApplicationContext(QueryHandle handle) {
  return handle == nullptr ? nullptr : handle->context;
}

}  // namespace Drill
